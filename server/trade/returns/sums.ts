import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { BillKind } from '../bill-kinds.ts'

/**
 * Updates the totals of a bill's returns. If the supplier keeps a part of the price, that part isn't included in
 * `returned_paisa`.
 */
export function updateReturnTotals(tx: Transaction, shop: string, kind: BillKind, billId: string) {
  const fromLiveReturns = sql`from bill_return where shop_id = ${shop} and ${rawSql(kind)}_id = ${billId} and voided_at is null`
  const totalsSql = {
    sale: sql`returned_paisa = (select coalesce(sum(amount_paisa), 0) ${fromLiveReturns}),
      is_fully_returned = not exists (select from sale_line where shop_id = ${shop} and sale_id = ${billId} and return_id is null)`,
    purchase: sql`returned_paisa = (select coalesce(sum(amount_paisa - cut_paisa), 0) ${fromLiveReturns})`,
  }
  return tx.run(sql`update ${rawSql(kind)} set ${totalsSql[kind]} where shop_id = ${shop} and id = ${billId}`)
}
