import { z } from 'zod'
import { secret, strictObject } from '../answers.ts'
import { AuditQuery } from './periods.ts'

/** Compares two figures that must be equal. Some checks compare rupees, others compare counts. */
export const BooksCheck = strictObject({
  key: z.enum(['cash', 'groups_balanced', 'party_balances', 'stock_units', 'allocations', 'account_kinds']),
  ok: z.boolean(),
  /** The two figures that must be equal. `null` for users who may not see the shop's money. */
  left: secret(z.number().nullable()),
  right: secret(z.number().nullable()),
  /**
   * Only if the check failed. `name`: the account, party or document with the largest difference. `diff`: the sum of all
   * differences.
   */
  name: z.string().optional(),
  diff: z.number().optional(),
})
export type BooksCheck = z.output<typeof BooksCheck>

export const BooksChecks = strictObject({ ok: z.boolean(), checks: z.array(BooksCheck) })
export type BooksChecks = z.output<typeof BooksChecks>

export const booksChecksApi = {
  'GET /shop-audit/reconcile': { query: AuditQuery, answer: BooksChecks },
} as const
