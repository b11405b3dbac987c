import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { itemLabelSql } from '../accessories/item-sql.ts'
import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { unitLabelSql } from '../stock/unit-sql.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { writeBillMessages } from './bill-messages.ts'
import { queueForAuthority } from './tax-authority/sending.ts'

/* Runs after every new bill, in the bill's own transaction. Nothing here may wait for another server; queue a job for that. */

export interface BookedBill {
  id: string
  no: string
  party_id: string | null
  total_paisa: Paisa
  /** The day on which the purchase counts, which the user can choose. Absent for sales. */
  day?: Day
  /** The voided bill that this one replaces. */
  replaces_id: string | null
}

export async function afterSale(tx: Transaction, asker: Asker, sale: BookedBill) {
  await afterBill(tx, asker, 'sale', sale)
  await queueForAuthority(tx, asker.shop, sale.id)
}

export const afterPurchase = (tx: Transaction, asker: Asker, purchase: BookedBill) =>
  afterBill(tx, asker, 'purchase', purchase)

async function afterBill(tx: Transaction, asker: Asker, kind: BillKind, bill: BookedBill) {
  const { id, no, total_paisa, replaces_id, day } = bill
  await logActivity(tx, asker, {
    action: replaces_id ? 'update' : 'create',
    entity: billKinds[kind].document,
    documentId: id,
    ref: no,
    amount_paisa: total_paisa,
    ...(day && { day }),
  })
  if (replaces_id) await saveChangedGoods(tx, asker.shop, kind, id)
  await writeBillMessages(tx, asker, kind, id)
}

/** Saves which goods an edit has changed: `goods_before` are on the old bill only, `goods_after` on the new one only. */
const saveChangedGoods = (tx: Transaction, shop: string, kind: BillKind, id: string) => {
  const goodsOnBillSql = (bill: string) => sql`
    select device_id, item_id, sum(${rawSql(billKinds[kind].pieces)}) as pieces from ${rawSql(kind)}_line
    where shop_id = ${shop} and ${rawSql(kind)}_id = ${rawSql(bill)} and coalesce(device_id, item_id) is not null and return_id is null
    group by device_id, item_id`
  const goodsOnlyOnSql = (bill: string, otherBill: string) => sql`(
    select concat_ws(' … ', min(name), nullif(max(name), min(name))) from (
      select coalesce(
        (select ${unitLabelSql} || ' (' || imei1 || ')' from device where shop_id = ${shop} and id = device_id),
        (select pieces || ' × ' || ${itemLabelSql} from item where shop_id = ${shop} and id = item_id)
      ) as name
      from (${goodsOnBillSql(bill)} except ${goodsOnBillSql(otherBill)}) goods
    ) named
  )`
  return tx.run(sql`
    update ${rawSql(kind)} set goods_before = nullif(was, ''), goods_after = nullif(becomes, '')
    from (
      select ${goodsOnlyOnSql('bill.replaces_id', 'bill.id')} as was, ${goodsOnlyOnSql('bill.id', 'bill.replaces_id')} as becomes
      from ${rawSql(kind)} bill where shop_id = ${shop} and id = ${id}
    ) changed
    where shop_id = ${shop} and id = ${id} and was <> becomes`)
}
