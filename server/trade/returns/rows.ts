import type { DeleteBlocker } from '../../../contract/corrections.ts'
import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { SavedReturn } from '../../../contract/trade/returns.ts'
import { accountFor, readOpenAccount } from '../../books/cash-accounts.ts'
import type { Corrected } from '../../books/ledger.ts'
import { logActivity, madeBy } from '../../core/activity.ts'
import { joinSql, listAsJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { checkNotVoided } from '../../core/state-tokens.ts'
import { changeDebt, findDebt } from '../../money/debts.ts'
import type { HandedOver } from '../../stock/box-items.ts'
import { type BillKind, billKinds } from '../bill-kinds.ts'
import { rewriteBillMessages } from '../bill-messages.ts'
import type { LiveBill } from '../bills.ts'
import { sumUpReturns } from './sums.ts'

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

const amounts = {
  sale: sql`net_total_paisa as amount_paisa, tax_paisa, cost_paisa as booked_paisa`,
  purchase: sql`net_cost_paisa as amount_paisa, 0 as tax_paisa, landed_cost_paisa as booked_paisa`,
}

/**
 * Reads the lines to return, in the bill's order. Refuses lines of other bills, duplicates, and lines that were returned already.
 */
export async function readOpenLines(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  bill: LiveBill,
  ids: string[],
): Promise<BillLine[]> {
  const lines = await listAsJson<BillLine & { returned_with: string | null; return_id: string | null }>(
    tx,
    sql`
    select id, label, device_id, round, item_id, movement_id, ${amounts[kind]}, return_id,
      (select no from bill_return where shop_id = line.shop_id and id = line.return_id) as returned_with
    from ${rawSql(kind)}_line line
    where shop_id = ${shop} and ${rawSql(kind)}_id = ${bill.id} and id = any(${ids}::uuid[]) order by position`,
  )
  if (lines.length < new Set(ids).size) throw new Refusal('not_found')
  const twice = lines.find(({ id }) => ids.indexOf(id) < ids.lastIndexOf(id))
  if (twice) throw new Refusal('line_twice', { what: twice.label })
  const gone = lines.find((line) => line.returned_with)
  if (!gone) return lines
  const no = gone.returned_with!
  const to = `/returns?id=${gone.return_id}`
  const blockers: DeleteBlocker[] = [{ code: 'has_return', phone: gone.label, ref: no, to }]
  throw new Refusal('already_returned', { what: gone.label, no }, { blockers })
}

export function refuseWhileBlocked(bill: LiveBill, blockers: DeleteBlocker[]) {
  const [first] = blockers
  if (first) throw new Refusal('not_returnable', { what: first.phone!, no: bill.no }, { blockers })
}

/** Returns the cash account that pays the refund: the given one, or else the cash drawer. `null`: there is no refund. */
export async function accountOfRefund(tx: Transaction, asker: Asker, refund: Paisa, named?: string | null) {
  if (!refund) return null
  return named
    ? (await readOpenAccount(tx, asker.shop, named)).id
    : accountFor(tx, asker.shop, asker.day, null)
}

interface NewReturn {
  id: string
  no: string
  kind: BillKind
  party_id: string | null
  day: Day
  at: Date
  refund_paisa: Paisa
  kept_paisa: Paisa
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
  accessories?: HandedOver | undefined
}

/** Saves the return, and updates its bill and the bill's debt. The caller moves the goods and posts the journal entry. */
export async function saveReturn(
  tx: Transaction,
  asker: Asker,
  bill: LiveBill,
  saved: NewReturn,
  lines: ReturnedLine[],
  corrected?: LiveReturn,
): Promise<SavedReturn> {
  const { shop } = asker
  const { id, no, kind, refund_paisa, kept_paisa } = saved
  const amount_paisa = sumOf(lines, ({ line }) => line.amount_paisa)
  const to_khata_paisa = amount_paisa - refund_paisa - kept_paisa
  const debt = await findDebt(tx, shop, bill.id)
  const row = {
    ...saved,
    [`${kind}_id`]: bill.id,
    amount_paisa,
    to_khata_paisa,
    cleared_paisa: Math.min(to_khata_paisa, debt?.due_paisa ?? 0),
    tax_paisa: sumOf(lines, ({ line }) => line.tax_paisa),
    cost_paisa: sumOf(lines, (line) => line.cost_paisa),
    ...madeBy(asker, corrected),
  }
  const rows = lines.map(({ line, ...own }, position) => ({
    ...own,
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
  await sumUpReturns(tx, shop, kind, bill.id)
  if (debt) await changeDebt(tx, asker, bill.id, { by_paisa: -to_khata_paisa })
  await rewriteBillMessages(tx, asker, kind, bill.id)
  await logActivity(tx, asker, {
    action: 'return',
    entity: billKinds[kind].document,
    paper: bill.id,
    ref: no,
    amount_paisa,
  })
  return { id, no, refund_amount: toRupees(refund_paisa), kept_amount: toRupees(kept_paisa) }
}

export interface LiveReturn {
  id: string
  no: string
  kind: BillKind
  bill_id: string
  at: Date
  amount_paisa: Paisa
  to_khata_paisa: Paisa
  user_id: string
}

/** A return that was reversed to be replaced by a new one. */
export type ReplacedReturn = LiveReturn & { books: Corrected }

export async function readLiveReturn(tx: Transaction, shop: string, id: string): Promise<LiveReturn> {
  const found = await tx.read<LiveReturn & { is_void: boolean; successor: string | null }>(sql`
    select id, no, kind, coalesce(sale_id, purchase_id) as bill_id, at, amount_paisa, to_khata_paisa, user_id,
      voided_at is not null as is_void,
      (select max(no) from bill_return where shop_id = back.shop_id and replaces_id = back.id) as successor
    from bill_return back where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...live } = found
  checkNotVoided({ is_void, successor })
  return live
}
