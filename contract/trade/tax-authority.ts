import { z } from 'zod'
import { money, record, timestamp } from '../answers.ts'
import { optionalText, text } from '../fields.ts'
import { fbrKinds } from './values.ts'

const env = z.enum(['sandbox', 'production'])
const kinds = z.record(z.enum(fbrKinds), z.object({ sale_type: text(200, 0), hs_code: text(20, 0) }))

/** The token itself never comes back. */
export const FbrSettings = record({
  enabled: z.boolean(),
  env,
  token_set: z.boolean(),
  /** From the shop's record: its NTN, or its owner's CNIC. */
  ntn: z.string(),
  kinds,
})
export type FbrSettings = z.output<typeof FbrSettings>

export const FbrSubmission = record({
  id: z.string(),
  invoice_id: z.string(),
  invoice_no: z.string(),
  created_at: timestamp,
  status: z.enum(['pending', 'sent', 'rejected']),
  fbr_invoice_no: z.string().nullable(),
  /** To be read by `translateAuthorityReason`. */
  last_error: z.string(),
  /** Filed, but deleted, edited or returned since: the tax that the authority has of it, and that in the books. */
  to_correct: record({ filed_tax: money, tax: money }).nullable(),
  /** When somebody last saw to it in the authority's portal, and who: whatever its status, it is not sent again. */
  corrected: record({ at: timestamp, by: z.string() }).nullable(),
})
export type FbrSubmission = z.output<typeof FbrSubmission>

/** The error is read like `last_error`. */
export const FbrTestResult = record({ ok: z.boolean(), error: z.string() })
export type FbrTestResult = z.output<typeof FbrTestResult>

const nothing = z.object({}).optional()

export const taxAuthorityApi = {
  'GET /fbr/settings': { answer: FbrSettings },
  'PUT /fbr/settings': {
    /** Without a token the stored one stays. */
    body: z.object({ enabled: z.boolean(), env, kinds, token: optionalText(2000) }),
    answer: FbrSettings,
  },
  'POST /fbr/test': { body: nothing, answer: FbrTestResult },
  'GET /fbr/submissions': {
    query: z.object({ limit: z.coerce.number().int().min(1).max(200).default(30) }),
    answer: record({
      counts: record({
        pending: z.number(),
        rejected: z.number(),
        sent: z.number(),
        /** Among those that were sent. */
        to_correct: z.number(),
      }),
      /** First all that need somebody, turned down or to be corrected; then as many others as were asked for, the newest first. */
      rows: z.array(FbrSubmission),
    }),
  },
  'POST /fbr/submissions/:id/send': { body: nothing, answer: FbrSubmission },
  'POST /fbr/submissions/:id/corrected': { body: nothing, answer: FbrSubmission },
  'POST /fbr/send-pending': { body: nothing },
  /** By the sale's id. Null: that bill does not go to the authority. */
  'GET /fbr/invoice/:id': { answer: FbrSubmission.nullable() },
} as const
