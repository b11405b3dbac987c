import { z } from 'zod'
import { record, secret } from '../answers.ts'
import { AuditQuery } from './periods.ts'

/** Two figures that must be the same: rupees for `cash`, `groups_balanced` and `party_balances`, else counts. */
export const BooksCheck = record({
  key: z.enum(['cash', 'groups_balanced', 'party_balances', 'stock_units', 'allocations', 'account_kinds']),
  ok: z.boolean(),
  /** Null for those who may not see the shop's money. */
  left: secret(z.number().nullable()),
  right: secret(z.number().nullable()),
  /** Only on failure: the account, person or paper that is furthest off, and by how much all of them are. */
  name: z.string().optional(),
  diff: z.number().optional(),
})
export type BooksCheck = z.output<typeof BooksCheck>

export const BooksChecks = record({ ok: z.boolean(), checks: z.array(BooksCheck) })
export type BooksChecks = z.output<typeof BooksChecks>

export const booksChecksApi = {
  'GET /shop-audit/reconcile': { query: AuditQuery, answer: BooksChecks },
} as const
