import { z } from 'zod'
import { strictObject, timestamp } from '../answers.ts'
import { optionalText, text } from '../fields.ts'
import { fbrKinds } from './values.ts'

const env = z.enum(['sandbox', 'production'])
const kinds = z.record(z.enum(fbrKinds), z.object({ sale_type: text(200, 0), hs_code: text(20, 0) }))

/** `token_set` only says whether there is a token: the token itself is never returned. */
export const FbrSettings = strictObject({
  enabled: z.boolean(),
  env,
  token_set: z.boolean(),
  /** Empty if the shop has entered none. */
  ntn: z.string(),
  kinds,
})
export type FbrSettings = z.output<typeof FbrSettings>

export const FbrSubmission = strictObject({
  id: z.string(),
  invoice_id: z.string(),
  invoice_no: z.string(),
  created_at: timestamp,
  status: z.enum(['pending', 'sent', 'rejected']),
  fbr_invoice_no: z.string().nullable(),
  /** Why the bill could not be sent the last time. Screens translate this text with `translateAuthorityReason`. */
  last_error: z.string(),
  /** The bill was sent, but no clear answer came. If it was filed, sending it again would file it twice. */
  may_be_filed: z.boolean(),
  /** The amount has changed since the bill was filed: the bill was deleted, or a return was entered or deleted. */
  has_changed: z.boolean(),
})
export type FbrSubmission = z.output<typeof FbrSubmission>

/** Tells whether the shop can reach the tax authority. Screens translate `error` with `translateAuthorityReason`. */
export const FbrTestResult = strictObject({ ok: z.boolean(), error: z.string() })
export type FbrTestResult = z.output<typeof FbrTestResult>

const emptyBody = z.object({}).optional()

export const taxAuthorityApi = {
  'GET /fbr/settings': { answer: FbrSettings },
  'PUT /fbr/settings': {
    /** Without `token`, the stored token stays. */
    body: z.object({ enabled: z.boolean(), env, kinds, token: optionalText(2000) }),
    answer: FbrSettings,
  },
  'POST /fbr/test': { body: emptyBody, answer: FbrTestResult },
  'GET /fbr/submissions': {
    query: z.object({ limit: z.coerce.number().int().min(1).max(200).default(30) }),
    answer: strictObject({
      counts: strictObject({ pending: z.number(), rejected: z.number(), sent: z.number() }),
      /** Rejected bills are first, then the newest others. */
      rows: z.array(FbrSubmission),
    }),
  },
  'POST /fbr/submissions/:id/send': { body: emptyBody, answer: FbrSubmission },
  'POST /fbr/send-pending': { body: emptyBody },
  /** `:id` is the id of the sale. `null`: the bill isn't filed. */
  'GET /fbr/invoice/:id': { answer: FbrSubmission.nullable() },
} as const
