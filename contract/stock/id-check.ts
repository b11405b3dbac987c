import { z } from 'zod'
import { file, strictObject } from '../answers.ts'
import { PrintQuery } from '../documents.ts'
import { id, optionalText, stateToken, text } from '../fields.ts'
import { minOverrideReasonLength } from '../reasons.ts'
import { ptaStatuses } from './values.ts'

/** The result of the police's portal for stolen phones. */
const egadgetResult = z.enum(['clear', 'flagged', 'not_checked'])
const picture = optionalText(100)

/** The seller of a used phone, and the shop's checks. */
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
  /** The picture of the signature that the seller drew on the screen. */
  declaration_path: picture,
  physical_notes: optionalText(2000),
})
export type Verification = z.output<typeof VerificationRequest>

export const VerificationResult = strictObject({
  /** What the ID check has found. Skipping the check doesn't change this result. */
  result: z.enum(['clear', 'flagged', 'pending']),
  missing: z.array(
    z.enum(['cnic_no', 'cnic_front_path', 'cnic_back_path', 'seller_photo_path', 'egadget', 'declaration']),
  ),
  override_reason: z.string().nullable(),
})
export type VerificationResult = z.output<typeof VerificationResult>

const textOrNull = z.string().nullable()

export const SavedVerification = VerificationResult.extend({
  /** The seller's khata. `null` in all branches except the one that bought the phone. */
  seller_party_id: textOrNull,
  /** The seller's details, from the branch that bought the phone. */
  seller: strictObject({ name: z.string(), phone: textOrNull, cnic: textOrNull }).nullable(),
  /** The state token, sent back when the ID check is saved. */
  check_token: z.string(),
  /** The name of the branch that bought the phone, if it is another one. */
  bought_in: textOrNull,
  /** True: this is the ID check of an earlier seller, which can't be changed. */
  is_past: z.boolean(),
  cnic_no: textOrNull,
  cnic_front_path: textOrNull,
  cnic_back_path: textOrNull,
  seller_photo_path: textOrNull,
  thumb_path: textOrNull,
  device_photos: z.array(z.string()),
  egadget_result: egadgetResult,
  egadget_ref: textOrNull,
  pta_checked: z.boolean(),
  pta_result: z.enum(ptaStatuses).nullable(),
  declaration_signed: z.boolean(),
  declaration_path: textOrNull,
  physical_notes: textOrNull,
})
export type SavedVerification = z.output<typeof SavedVerification>

/** `at`: the number `check` of an entry in the unit's history, to get the ID check of that time. Default: the latest ID check. */
const HistoryEntryQuery = z.object({ at: z.coerce.number().int().min(1).max(1_000_000).optional() })

export const idCheckApi = {
  /** Answers 404 until an ID check of the unit was saved or skipped. */
  'GET /devices/:id/verification': { query: HistoryEntryQuery, answer: SavedVerification },
  'PUT /devices/:id/verification': {
    body: VerificationRequest.extend({ check_token: stateToken }),
    answer: VerificationResult,
  },
  'POST /devices/:id/verification/override': {
    body: z.object({ reason: text(500, minOverrideReasonLength) }),
    answer: VerificationResult,
  },
  'GET /devices/:id/verification/declaration': {
    query: HistoryEntryQuery.extend(PrintQuery.pick({ lang: true }).shape),
    answer: file,
  },
} as const
