import type { Day } from '../../contract/days.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import { itemLabelSql } from '../accessories/item-sql.ts'
import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import { formatDay } from '../core/documents/format.ts'
import type { Asker } from '../core/http/requests.ts'
import { describeBackdatedRecord, describeEdit, type NewSecurityEvent } from '../core/security-events.ts'
import { unitLabelSql } from '../stock/unit-sql.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { queueBillMessages } from './bill-messages.ts'
import { queueForTaxAuthority } from './tax-authority/sending.ts'

/* Runs after every new bill, in the bill's own transaction. Nothing here may wait for another server; queue a job for that. */

export interface BookedBill {
  id: string
  no: string
  party_id: string | null
  day: Day
  total_paisa: Paisa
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
  const { id, no, day, total_paisa, replaces_id } = bill
  await logActivity(tx, asker, {
    action: replaces_id ? 'update' : 'create',
    entity: billKinds[kind].document,
    ref: no,
    amount_paisa: total_paisa,
    security: replaces_id
      ? await describeBillEdit(tx, asker.shop, kind, replaces_id, id)
      : describeBackdatedRecord({ ...asker, day }, { type: billKinds[kind].document, id }),
  })
  await queueBillMessages(tx, asker, kind, id)
}

interface BillVersion {
  no: string
  void_reason: string
  party: string | null
  day: Day
  /** The goods that the other version doesn't have. */
  goods: string
  /** The money account that was paid into or from. */
  account: string | null
  total_paisa: Paisa
  paid_paisa: Paisa
}

/** What the owner's security list says about an edited bill. */
async function describeBillEdit(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  oldId: string,
  newId: string,
): Promise<NewSecurityEvent> {
  const goodsSql = (billId: string) => sql`
    select coalesce(
      (select ${unitLabelSql} || ' (' || imei1 || ')' from device where shop_id = ${shop} and id = device_id),
      (select pieces || ' × ' || ${itemLabelSql} from item where shop_id = ${shop} and id = item_id)
    ) as name
    from (
      select device_id, item_id, sum(${rawSql(billKinds[kind].pieces)}) as pieces from ${rawSql(kind)}_line
      where shop_id = ${shop} and ${rawSql(kind)}_id = ${billId} and return_id is null and coalesce(device_id, item_id) is not null
      group by device_id, item_id
    ) line`
  const readVersion = (id: string, otherId: string) =>
    tx.one<BillVersion>(sql`
      select no, void_reason, (select name from party where shop_id = ${shop} and id = party_id) as party, day, total_paisa, paid_paisa,
        (select name from cash_account where shop_id = ${shop} and id = cash_account_id) as account, (
        select concat_ws(' … ', min(name), nullif(max(name), min(name))) from (${goodsSql(id)} except ${goodsSql(otherId)}) goods
      ) as goods
      from ${rawSql(kind)} where shop_id = ${shop} and id = ${id}`)
  const previous = await readVersion(oldId, newId)
  const edited = await readVersion(newId, oldId)
  // Negative: the shop gets less than before, or pays more.
  const gain = (column: 'total_paisa' | 'paid_paisa') =>
    (edited[column] - previous[column]) * (kind === 'sale' ? 1 : -1)
  // Show what was paid if the total is the same, or if more money is missing there.
  const amountColumn =
    !gain('total_paisa') || gain('paid_paisa') < Math.min(0, gain('total_paisa'))
      ? 'paid_paisa'
      : 'total_paisa'
  const listFields = ({ party, day, goods, account, [amountColumn]: amount }: BillVersion) => ({
    party,
    day: formatDay(day),
    goods,
    // List the money accounts only if both versions were paid. Otherwise the amounts already show the difference.
    account: previous.account && edited.account && account,
    amount: toRupees(amount),
  })
  return {
    kind: 'void',
    label: previous.party,
    ref: previous.no,
    reason: previous.void_reason,
    ...describeEdit(listFields(previous), listFields(edited)),
    amount_paisa: gain(amountColumn),
    link: { type: billKinds[kind].document, id: oldId },
  }
}
