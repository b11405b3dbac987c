import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { itemLabelSql } from '../accessories/item-sql.ts'
import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { unitLabelSql } from '../stock/unit-sql.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { queueBillMessages } from './bill-messages.ts'
import { queueForTaxAuthority } from './tax-authority/sending.ts'

/* Runs after every new bill, in the bill's own transaction. Nothing here may wait for another server; queue a job for that. */

export interface BookedBill {
  id: string
  no: string
  party_id: string | null
  total_paisa: Paisa
  /** The day that the user has chosen for the purchase: reports list it under this day. Absent for sales. */
  day?: Day
  /** The voided bill that this one replaces. */
  replaces_id: string | null
}

export async function runSaleFollowUps(tx: Transaction, asker: Asker, sale: BookedBill) {
  await runBillFollowUps(tx, asker, 'sale', sale)
  await queueForTaxAuthority(tx, asker.shop, sale.id)
}

export const runPurchaseFollowUps = (tx: Transaction, asker: Asker, purchase: BookedBill) =>
  runBillFollowUps(tx, asker, 'purchase', purchase)

/** Logs a new or edited bill, and queues the messages about it. */
async function runBillFollowUps(tx: Transaction, asker: Asker, kind: BillKind, bill: BookedBill) {
  const { id, no, total_paisa, replaces_id, day } = bill
  await logActivity(tx, asker, {
    action: replaces_id ? 'update' : 'create',
    entity: billKinds[kind].document,
    documentId: id,
    ref: no,
    amount_paisa: total_paisa,
    ...(day && { day }),
  })
  if (replaces_id) await saveChangedGoods(tx, asker.shop, kind, id, replaces_id)
  await queueBillMessages(tx, asker, kind, id)
}

/** Saves which goods an edit has changed: `goods_before` are on the old bill only, `goods_after` on the new one only. */
const saveChangedGoods = (
  tx: Transaction,
  shop: string,
  kind: BillKind,
  newBillId: string,
  oldBillId: string,
) => {
  const [billTable, billIdColumn] = [rawSql(kind), rawSql(`${kind}_id`)]
  return tx.run(sql`
    with goods as (
      select ${billIdColumn} = ${newBillId} as is_new, device_id, item_id, sum(${rawSql(billKinds[kind].pieces)}) as pieces
      from ${billTable}_line
      where shop_id = ${shop} and ${billIdColumn} in (${newBillId}, ${oldBillId}) and return_id is null and coalesce(device_id, item_id) is not null
      group by 1, 2, 3
    ),
    -- Goods that are on both bills have two rows. They haven't changed, so leave them out.
    changed as (
      select bool_and(is_new) as is_new, device_id, item_id, pieces from goods
      group by device_id, item_id, pieces having count(*) = 1
    ),
    named as (
      select is_new, coalesce(
        (select ${unitLabelSql} || ' (' || imei1 || ')' from device where shop_id = ${shop} and id = device_id),
        (select pieces || ' × ' || ${itemLabelSql} from item where shop_id = ${shop} and id = item_id)
      ) as name
      from changed
    ),
    summary as (
      select is_new, concat_ws(' … ', min(name), nullif(max(name), min(name))) as text from named group by is_new
    )
    update ${billTable} set goods_before = was, goods_after = becomes
    from (
      select max(text) filter (where not is_new) as was, max(text) filter (where is_new) as becomes from summary
    ) change
    where shop_id = ${shop} and id = ${newBillId} and was is distinct from becomes`)
}
