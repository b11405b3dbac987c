import type { DeleteBlocker } from '../../../contract/corrections.ts'
import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { SavedReturn } from '../../../contract/trade/returns.ts'
import { findOrCreateCashAccount, readOpenCashAccount } from '../../books/cash-accounts.ts'
import type { ReversalResult } from '../../books/ledger.ts'
import { authorColumns, logActivity } from '../../core/activity.ts'
import { joinSql, listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { describeEdit } from '../../core/security-events.ts'
import { checkNotVoided } from '../../core/state-tokens.ts'
import { changeDebt, findDebt } from '../../money/debts.ts'
import type { BoxItemHandover } from '../../stock/box-items.ts'
import { type BillKind, billKinds } from '../bill-kinds.ts'
import { correctPartyMessage } from '../bill-messages.ts'
import { paidLaterPaisaSql } from '../bill-sql.ts'
import type { LiveBill } from '../bills.ts'
import { updateReturnTotals } from './sums.ts'

/* The rules that returns from customers and to suppliers share. */

export interface BillLine {
  id: string
  label: string
  device_id: string | null
  round: number | null
  item_id: string | null
  movement_id: string | null
  /** The line's part of the bill's total: after the discount, with tax, without freight. */
  amount_paisa: Paisa
  tax_paisa: Paisa
  /** What the line's goods cost in the books when they were sold or bought. */
  booked_paisa: Paisa
}

const amountColumnsSql = {
  sale: sql`net_total_paisa as amount_paisa, tax_paisa, cost_paisa as booked_paisa`,
  purchase: sql`net_cost_paisa as amount_paisa, 0 as tax_paisa, landed_cost_paisa as booked_paisa`,
}

/**
 * Reads the lines to return, in the bill's order. Refuses lines of other bills, duplicates, and lines that were returned already.
 */
export async function readReturnableLines(
  tx: Transaction,
  asker: Asker,
  kind: BillKind,
  bill: LiveBill,
  lineIds: string[],
): Promise<BillLine[]> {
  const { shop } = asker
  const lines = await listViaJson<
    BillLine & { returned_with: string | null; amount: number; return_id: string | null }
  >(
    tx,
    sql`
    select id, label, device_id, round, item_id, movement_id, ${amountColumnsSql[kind]}, return_id,
      (select no from bill_return where shop_id = line.shop_id and id = line.return_id) as returned_with,
      (select rupees(amount_paisa) from bill_return where shop_id = line.shop_id and id = line.return_id) as amount
    from ${rawSql(kind)}_line line
    where shop_id = ${shop} and ${rawSql(kind)}_id = ${bill.id} and id = any(${lineIds}::uuid[]) order by position`,
  )
  if (lines.length < new Set(lineIds).size) throw new Refusal('not_found')
  const duplicateLine = lines.find(({ id }) => lineIds.indexOf(id) < lineIds.lastIndexOf(id))
  if (duplicateLine) throw new Refusal('line_twice', { what: duplicateLine.label })
  const returnedLine = lines.find((line) => line.returned_with)
  if (!returnedLine) return lines
  const no = returnedLine.returned_with!
  const to = `/returns?id=${returnedLine.return_id}`
  // The amount of a return to the seller reveals what the goods cost.
  const amount = kind === 'sale' || canManage(asker) ? returnedLine.amount : null
  const blockers: DeleteBlocker[] = [{ code: 'has_return', ref: no, amount, to }]
  throw new Refusal('already_returned', { what: returnedLine.label, no }, { blockers })
}

export function refuseIfBlocked(bill: LiveBill, blockers: DeleteBlocker[]) {
  const [firstBlocker] = blockers
  if (firstBlocker)
    throw new Refusal('not_returnable', { what: firstBlocker.phone!, no: bill.no }, { blockers })
}

/** Returns the cash account that pays the refund: the given one, or else the cash drawer. `null`: there is no refund. */
export async function chooseRefundAccount(
  tx: Transaction,
  asker: Asker,
  refund: Paisa,
  chosenAccountId?: string | null,
) {
  if (!refund) return null
  return chosenAccountId
    ? (await readOpenCashAccount(tx, asker.shop, chosenAccountId)).id
    : findOrCreateCashAccount(tx, asker.shop, asker.day, null)
}

interface NewReturn {
  id: string
  no: string
  kind: BillKind
  party_id: string | null
  day: Day
  at: Date
  refund_paisa: Paisa
  cut_paisa: Paisa
  cash_account_id: string | null
  reason_code: string | null
  reason: string | null
  settlement?: string
  item_condition?: string | null
  replaces_id?: string | null
}

interface ReturnedLine {
  line: BillLine
  /** For an item: the movement with which its pieces came back or left. */
  movement_id: string | null
  /** The cost of the line's goods in the books. 0 for a line that names neither a unit nor an item. */
  cost_paisa: Paisa
  accessories?: BoxItemHandover | undefined
}

/** Saves the return, and updates its bill and the bill's debt. The caller moves the goods and posts the journal entry. */
export async function saveReturn(
  tx: Transaction,
  asker: Asker,
  bill: LiveBill,
  newReturn: NewReturn,
  lines: ReturnedLine[],
  replacedReturn?: ReplacedReturn,
): Promise<SavedReturn> {
  const { shop } = asker
  const { id, no, kind, refund_paisa, cut_paisa } = newReturn
  const amount_paisa = sumOf(lines, ({ line }) => line.amount_paisa)
  const to_khata_paisa = amount_paisa - refund_paisa - cut_paisa
  const debt = await findDebt(tx, shop, bill.id)
  const oldVersion = replacedReturn?.bill_id === bill.id ? replacedReturn : undefined
  const due = oldVersion?.due_without_paisa ?? debt?.due_paisa ?? 0
  const row = {
    ...newReturn,
    [`${kind}_id`]: bill.id,
    amount_paisa,
    to_khata_paisa,
    cancelled_debt_paisa: Math.min(to_khata_paisa, due),
    tax_paisa: sumOf(lines, ({ line }) => line.tax_paisa),
    cost_paisa: sumOf(lines, (line) => line.cost_paisa),
    ...authorColumns(asker, replacedReturn),
  }
  const rows = lines.map(({ line, ...lineFields }, position) => ({
    ...lineFields,
    shop_id: shop,
    return_id: id,
    position,
    [`${kind}_line_id`]: line.id,
    amount_paisa: line.amount_paisa,
  }))
  await tx.run(sql`
    with saved as (
      insert into bill_return (shop_id, ${rawSql(Object.keys(row).join(', '))}) values (${shop}, ${joinSql(Object.values(row))})
    ),
    taken as (
      update ${rawSql(kind)}_line set return_id = ${id}
      where shop_id = ${shop} and id = any(${lines.map(({ line }) => line.id)}::uuid[])
    )
    insert into bill_return_line select * from jsonb_populate_recordset(null::bill_return_line, ${JSON.stringify(rows)}::jsonb)`)
  await updateReturnTotals(tx, shop, kind, bill.id)
  if (debt)
    await changeDebt(tx, asker, bill.id, {
      difference_paisa: (oldVersion?.to_khata_paisa ?? 0) - to_khata_paisa,
    })
  await correctPartyMessage(tx, shop, kind, bill.id)
  await logActivity(tx, asker, {
    action: 'return',
    entity: billKinds[kind].document,
    ref: no,
    amount_paisa,
    security: replacedReturn && {
      ...describeReturn(replacedReturn),
      ...describeEdit(pickComparedAmounts(replacedReturn), pickComparedAmounts(row)),
      reason: replacedReturn.edit_reason,
      // Negative: the customer gets more than before.
      amount_paisa:
        replacedReturn.refund_paisa + replacedReturn.to_khata_paisa - refund_paisa - to_khata_paisa,
    },
  })
  return { id, no, refund_amount: toRupees(refund_paisa), kept_amount: toRupees(cut_paisa) }
}

/** For a row `back` of `bill_return`: what would be due on its bill without this return. */
export const dueWithoutReturnSql = sql`coalesce((
  select greatest(0, amount_paisa - ${paidLaterPaisaSql} + case when back.voided_at is null then back.to_khata_paisa else 0 end)
  from debt where shop_id = back.shop_id and document_id = coalesce(back.sale_id, back.purchase_id)
), 0)`

export interface LiveReturn {
  id: string
  no: string
  kind: BillKind
  bill_id: string
  party_name: string | null
  at: Date
  amount_paisa: Paisa
  refund_paisa: Paisa
  to_khata_paisa: Paisa
  /** What would be due on the bill without this return. */
  due_without_paisa: Paisa
  user_id: string
}

/**
 * A return that was reversed to be replaced by a new one. If both belong to the same bill, the bill's debt still contains the old
 * return.
 */
export type ReplacedReturn = LiveReturn & { reversalResult: ReversalResult; edit_reason: string }

const pickComparedAmounts = ({
  refund_paisa,
  to_khata_paisa,
}: Pick<LiveReturn, 'refund_paisa' | 'to_khata_paisa'>) => ({
  refund: toRupees(refund_paisa),
  to_khata: toRupees(to_khata_paisa),
})

/** The return in an entry of the owner's security list. */
export const describeReturn = ({ kind, party_name, no, bill_id }: LiveReturn) =>
  ({
    kind: 'reversal',
    label: party_name,
    ref: no,
    link: { type: billKinds[kind].document, id: bill_id },
  }) as const

export async function readLiveReturn(tx: Transaction, shop: string, id: string): Promise<LiveReturn> {
  const row = await tx.read<LiveReturn & { is_void: boolean; successor: string | null }>(sql`
    select id, no, kind, coalesce(sale_id, purchase_id) as bill_id, at, amount_paisa, refund_paisa, to_khata_paisa,
      ${dueWithoutReturnSql} as due_without_paisa, user_id,
      voided_at is not null as is_void,
      (select name from party where shop_id = back.shop_id and id = back.party_id) as party_name,
      (select max(no) from bill_return where shop_id = back.shop_id and replaces_id = back.id) as successor
    from bill_return back where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...liveReturn } = row
  checkNotVoided({ is_void, successor })
  return liveReturn
}
