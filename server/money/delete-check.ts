import type { DeleteCheck } from '../../contract/corrections.ts'
import { type Sql, sql, type Transaction } from '../core/database.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, subject } from '../core/requests.ts'

/** What stands in the way of deleting a record, asked before the user gives a reason. The delete itself checks again. */
export const deleteCheck = subject((on) => {
  on.get('/delete-check/:kind/:id', { who: everyone }, checkDelete)
})

const tables = new Map<string, Sql>([
  ['payment', sql`payment`],
  ['lending', sql`payment`],
  ['expense', sql`expense`],
])

/** Nothing is ever built on a payment or an expense, so nothing holds them. */
async function checkDelete(
  tx: Transaction,
  asker: Asker,
  { kind, id }: { kind: string; id: string },
): Promise<DeleteCheck> {
  const table = tables.get(kind)
  const record =
    table && (await tx.find(sql`select id from ${table} where shop_id = ${asker.shop} and id = ${id}`))
  if (!record) throw new Refusal('not_found')
  return { ok: true, blockers: [] }
}
