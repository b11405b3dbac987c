import type { DeleteCheck } from '../../contract/corrections.ts'
import { type Sql, sql } from '../core/database.ts'
import { Refusal } from '../core/refusal.ts'
import { everyone, subject } from '../core/requests.ts'

/**
 * What stands in the way of deleting a record, asked before the user gives a reason. It only informs: the delete
 * itself checks again. Nothing is ever built on a payment or an expense, so nothing holds them.
 */
export const deleteCheck = subject((on) => {
  on.get(
    '/delete-check/:kind/:id',
    { who: everyone },
    async (tx, asker, { kind, id }): Promise<DeleteCheck> => {
      const table = records.get(kind)
      if (
        !table ||
        !(await tx.find(sql`select 1 as there from ${table} where shop_id = ${asker.shop} and id = ${id}`))
      ) {
        throw new Refusal('not_found')
      }
      return { ok: true, blockers: [] }
    },
  )
})

const records = new Map<string, Sql>([
  ['payment', sql`payment`],
  ['lending', sql`payment`],
  ['expense', sql`expense`],
])
