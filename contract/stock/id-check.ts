import { z } from 'zod'
import { file, record } from '../answers.ts'
import { PrintQuery } from '../documents.ts'
import { id, optionalText, stateToken, text } from '../fields.ts'
import { minOverrideReasonLength } from '../reasons.ts'
import { ptaStatuses } from './values.ts'

/** What the police's portal for stolen phones said. */
const egadgetResult = z.enum(['clear', 'flagged', 'not_checked'])
const picture = optionalText(100)

/** Who sold a used phone, and what the shop has checked. */
export const VerificationRequest = z.object({
  seller_party_id: id.nullable().default(null),
  cnic_no: optionalText(30),
  cnic_front_path: picture,
  cnic_back_path: picture,
  seller_photo_path: picture,
  thumb_path: picture,
  device_photos: z.array(text(100)).max(20).default([]),
  egadget_result: egadgetResult.default('not_checked'),
  egadget_ref: optionalText(120),
  pta_checked: z.boolean().default(false),
  pta_result: z.enum(ptaStatuses).nullable().default(null),
  declaration_signed: z.boolean().default(false),
  /** The signature that he gave on the screen. */
  declaration_path: picture,
  physical_notes: optionalText(2000),
})
export type Verification = z.output<typeof VerificationRequest>

export const VerificationResult = record({
  /** What the check itself comes to: an override does not complete it. */
  result: z.enum(['clear', 'flagged', 'pending']),
  missing: z.array(
    z.enum(['cnic_no', 'cnic_front_path', 'cnic_back_path', 'seller_photo_path', 'egadget', 'declaration']),
  ),
  override_reason: z.string().nullable(),
})
export type VerificationResult = z.output<typeof VerificationResult>

const word = z.string().nullable()

export const SavedVerification = VerificationResult.extend({
  /** Null also in a branch: he has his khata where the unit was bought. */
  seller_party_id: word,
  /** As he stands in the books of the shop that bought it. */
  seller: record({ name: z.string(), phone: word, cnic: word }).nullable(),
  /** Sent back with the next save: another shop's is not overwritten unseen. */
  check_token: z.string(),
  /** The other branch that bought it. */
  bought_in: word,
  /** Of somebody before the latest seller: it stays as it was. */
  is_past: z.boolean(),
  cnic_no: word,
  cnic_front_path: word,
  cnic_back_path: word,
  seller_photo_path: word,
  thumb_path: word,
  device_photos: z.array(z.string()),
  egadget_result: egadgetResult,
  egadget_ref: word,
  pta_checked: z.boolean(),
  pta_result: z.enum(ptaStatuses).nullable(),
  declaration_signed: z.boolean(),
  declaration_path: word,
  physical_notes: word,
})
export type SavedVerification = z.output<typeof SavedVerification>

/** An entry of the unit's history: whose check is asked for. Without one it is that of the latest seller. */
const OfEntry = z.object({ at: z.coerce.number().int().min(1).max(1_000_000).optional() })

export const idCheckApi = {
  /** 404 until the unit was checked or let pass. */
  'GET /devices/:id/verification': { query: OfEntry, answer: SavedVerification },
  /** Replaces the check before. */
  'PUT /devices/:id/verification': {
    body: VerificationRequest.extend({ check_token: stateToken }),
    answer: VerificationResult,
  },
  'POST /devices/:id/verification/override': {
    body: z.object({ reason: text(500, minOverrideReasonLength) }),
    answer: VerificationResult,
  },
  'GET /devices/:id/verification/declaration': {
    query: OfEntry.extend(PrintQuery.pick({ lang: true }).shape),
    answer: file,
  },
} as const
