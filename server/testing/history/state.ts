import { heldPiecesSql } from '../../accessories/item-sql.ts'
import { sql } from '../../core/database/database.ts'
import { isOwnedByShopSql } from '../../stock/unit-sql.ts'
import { testApp } from '../shop.ts'

/**
 * Reads the stock, the money and the khatas of the branches. Tests compare them before a deed and after it was undone: they must
 * be the same.
 */
export async function readState(branches: { id: string }[]) {
  const inBranchesSql = sql`shop_id = any(${branches.map(({ id }) => id)}::uuid[])`
  const { database } = await testApp()
  const rows = await database.snapshot((tx) =>
    tx.list<{ line: string; item: string | null; is_short: boolean }>(sql`
      with state (id, line, item, is_short) as (
        select id, concat_ws(' ', imei1, status, faults, cost_paisa, current_party_id, reserved_party_id, round), null::uuid, false
        from device where ${inBranchesSql} and (${isOwnedByShopSql} or status = 'sold')
        union all
        select id, concat_ws(' ', name, qty, 'pieces'), null, false from item where ${inBranchesSql} and qty <> 0
        union all
        select id, concat_ws(' ', name, 'worth', value_paisa), id, qty < ${heldPiecesSql()} from item where ${inBranchesSql} and (qty <> 0 or ${heldPiecesSql()} > 0)
        union all
        select id, concat_ws(' ', 'batch', source, qty_left), item_id, false from item_batch where ${inBranchesSql} and qty_left > 0
        union all
        select id, concat_ws(' ', 'kept', qty_left), null, false from item_reservation where ${inBranchesSql} and status = 'open'
        union all
        select id, 'amanat', null, false from loan where ${inBranchesSql} and status = 'out'
        union all
        select id, concat_ws(' ', name, balance_paisa), null, false from cash_account where ${inBranchesSql} and balance_paisa <> 0
        union all
        select id, concat_ws(' ', name, balance_paisa), null, false from party where ${inBranchesSql}
        union all
        -- Leave out debts of 0: a reopened repair may have such a debt or none.
        select document_id, concat_ws(' ', document_no, amount_paisa), null, false from debt where ${inBranchesSql} and amount_paisa <> 0
        union all
        select document_id, concat_ws(' ', 'settled', document_no, settled_paisa), null, false from debt where ${inBranchesSql} and settled_paisa <> 0
      )
      select line, item, is_short from state order by id, line`),
  )
  return {
    /** The items of which more pieces were sold or reserved than exist. */
    oversoldItemIds: rows.flatMap(({ item, is_short }) => (is_short ? item! : [])),
    /** Lists the whole state, but of these items only the number of pieces: not their value and their batches. */
    linesWithout: (items: string[]) =>
      rows.filter(({ item }) => !items.includes(item!)).map(({ line }) => line),
  }
}
