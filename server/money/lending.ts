import { addDays, type Day } from '../../contract/days.ts'
import type {
  Direction,
  LendingDue,
  LendingEntry,
  LendingSummary,
  SettleResult,
} from '../../contract/money/payments.ts'
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { cancelOutdatedMessages, readLastSentAt } from '../core/messages.ts'
import { stateTokenSql } from '../core/state-tokens.ts'
import { changeDebt, settleAfterKhataChange } from './debts.ts'
import { isDocument, listOpenDebts, type OpenDebt, sortInCoveringOrder } from './open-debts.ts'
import { type Settlement, saveSettlements, settle } from './settlements.ts'

/** Len-den: money lent or borrowed without a bill. It is repaid by len-den in the other direction, or by a normal payment. */
export const lending = defineRoutes((on) => {
  on.get('/payments/lending/:party_id', { who: shopStaff }, readLending)
  on.post('/payments/settle/:party_id', { who: shopStaff, idempotent: true }, settleOpenBills)
  on.patch('/payments/:id/due-date', { who: shopStaff }, changeLendingDueDate)
})

async function readLending(
  tx: Transaction,
  asker: Asker,
  { party_id: partyId }: RequestTo<'GET /payments/lending/:party_id'>,
): Promise<LendingSummary> {
  const { balance_paisa } = await readKhata(tx, asker.shop, partyId)
  const lendingSums = await sumLending(tx, asker.shop, partyId)
  const plannedSettlements = await planSettlement(tx, asker.shop, partyId)
  const entries = await tx.list<LendingEntry>(sql`
    select id, no, day as date, notes, direction, rupees(amount_paisa) as amount, rupees(open_paisa) as open, due_date,
      case when voided_at is null then 'posted' else 'voided' end as status, ${paymentTokenSql} as payment_token
    from ${lendingEntries} where shop_id = ${asker.shop} and party_id = ${partyId}
    order by day desc, at desc, no desc`)
  const earliestDue = await findEarliestDue(tx, asker, partyId)
  return {
    lending: toRupees(lendingSums.open_paisa),
    lent: toRupees(lendingSums.lent_paisa),
    borrowed: toRupees(lendingSums.borrowed_paisa),
    bills: toRupees(balance_paisa - lendingSums.open_paisa),
    settle: {
      in: { amount: sumSettled(plannedSettlements, 'in') },
      out: { amount: sumSettled(plannedSettlements, 'out') },
      both: { amount: sumSettled(plannedSettlements, 'both') },
    },
    due: earliestDue
      ? { ...earliestDue, reminded_at: await readLastSentAt(tx, asker.shop, 'lending_reminder', partyId) }
      : null,
    entries,
  }
}

/** SQL for a table of all len-den entries, with what is still open of each (`open_paisa`). */
export const lendingEntries = sql`(
  select payment.*, coalesce(due_paisa, 0) as open_paisa
  from payment left join debt on debt.shop_id = payment.shop_id and document_id = payment.id where is_lending
) payment`

/** SQL for the state token of a saved payment. It contains only the due date, because any other edit saves a new payment. */
export const paymentTokenSql = stateTokenSql(sql`json_build_array(payment.due_date)`)

/** What was lent to the party and borrowed from it, and what is still open. Negative `open_paisa`: the shop owes. */
export const sumLending = (tx: Transaction, shop: string, partyId: string) =>
  tx.one<{ lent_paisa: Paisa; borrowed_paisa: Paisa; open_paisa: Paisa }>(sql`
    select coalesce(sum(amount_paisa) filter (where direction = 'out'), 0)::bigint as lent_paisa,
      coalesce(sum(amount_paisa) filter (where direction = 'in'), 0)::bigint as borrowed_paisa,
      coalesce(sum(case direction when 'out' then open_paisa else -open_paisa end), 0)::bigint as open_paisa
    from ${lendingEntries} where shop_id = ${shop} and party_id = ${partyId} and voided_at is null`)

/** The earliest date on which open len-den must be returned. */
const findEarliestDue = (tx: Transaction, { shop, day }: Asker, partyId: string) =>
  tx.find<Omit<LendingDue, 'reminded_at'>>(sql`
    select due_date, case direction when 'in' then 'we_owe' else 'they_owe' end as side,
      case when late_paisa > 0 then ${day}::date - due_date else 0 end as days_late,
      case when late_paisa > 0 then 'late' when due_date = ${day} then 'today' else 'later' end as status
    from ${dueLendings(shop, day)} where party_id = ${partyId} order by due_date, no limit 1`)

/**
 * Pays the party's open bills with everything on its khata that can pay them: money of either side, len-den too, and what the shop
 * owes the party. No money moves, and the khata's balance stays the same.
 */
async function settleOpenBills(
  tx: Transaction,
  asker: Asker,
  { party_id }: RequestTo<'POST /payments/settle/:party_id'>,
): Promise<SettleResult> {
  const party = await readKhata(tx, asker.shop, party_id)
  const settlements = await planSettlement(tx, asker.shop, party.id)
  await saveSettlements(tx, asker, party.id, settlements)
  await settleAfterKhataChange(tx, asker, party.id)
  const total = sumOf(settlements, ({ amount_paisa }) => amount_paisa)
  await logActivity(tx, asker, { action: 'update', entity: 'payment', ref: party.name, amount_paisa: total })
  return { total: toRupees(total) }
}

/**
 * Plans which debts the button "Adjust against bills" sets against each other. The plan uses the order in which other money on the
 * khata covers the debts already, so that nobody is asked for more afterwards. Len-den pays only documents.
 */
async function planSettlement(tx: Transaction, shop: string, partyId: string) {
  const openDebts = sortInCoveringOrder(await listOpenDebts(tx, shop, partyId))
  const selectDebts = (direction: Direction, isWanted: (debt: OpenDebt) => boolean) =>
    openDebts.filter((debt) => debt.direction === direction && isWanted(debt))
  const isLending = ({ type }: OpenDebt) => type === 'lending'
  return [
    ...settle(
      selectDebts('in', (debt) => !isLending(debt)),
      selectDebts('out', (debt) => !isLending(debt)),
    ),
    ...settle(selectDebts('in', isDocument), selectDebts('out', isLending)),
    ...settle(selectDebts('out', isDocument), selectDebts('in', isLending)),
  ]
}

/**
 * Adds up the settlements of one kind. `in`: money from the party pays what the party owes for goods or work. `out`: money from
 * the shop pays what the shop owes. `both`: documents of both sides pay each other. Money from the party is a debt of the shop,
 * so its direction is `out`.
 */
function sumSettled(settlements: Settlement[], source: keyof LendingSummary['settle']) {
  const findSource = (settlement: Settlement) => {
    const [moneyDebt, ...otherMoneyDebts] = [settlement.payingDebt, settlement.paidDebt].filter(
      (debt) => !isDocument(debt),
    )
    if (!moneyDebt || otherMoneyDebts.length) return 'both'
    return moneyDebt.direction === 'out' ? 'in' : 'out'
  }
  return toRupees(
    sumOf(settlements, (settlement) => (findSource(settlement) === source ? settlement.amount_paisa : 0)),
  )
}

async function changeLendingDueDate(
  tx: Transaction,
  asker: Asker,
  { id, due_date }: RequestTo<'PATCH /payments/:id/due-date'>,
) {
  const lendingEntry = await tx.read<{ no: string; party_id: string; open_paisa: Paisa }>(sql`
    select no, party_id, open_paisa from ${lendingEntries} where shop_id = ${asker.shop} and id = ${id}`)
  if (lendingEntry.open_paisa === 0) throw new Refusal('lending_closed')
  await tx.run(sql`update payment set due_date = ${due_date} where shop_id = ${asker.shop} and id = ${id}`)
  await changeDebt(tx, asker, id, { due_date })
  await cancelOutdatedMessages(tx, asker.shop, lendingEntry.party_id)
  await logActivity(tx, asker, { action: 'update', entity: 'payment', ref: lendingEntry.no })
}

/**
 * SQL for a table of the open len-den that has a due date. `late_paisa`: how much of an entry is late. In all, a party is never
 * late with more than its khata's balance, minus the len-den that it has promised for a later day.
 */
export const dueLendings = (shop: string, today: Day) => sql`(
  select *, case when due_date >= ${today} then 0 when direction = 'in' then open_paisa
    else greatest(0, least(open_paisa, asked_paisa - earlier_paisa)) end as late_paisa
  from (
    select payment.*, name as party_name,
      balance_paisa - coalesce(sum(open_paisa) filter (where direction = 'out' and due_date >= ${today}) over (partition by party_id), 0)::bigint as asked_paisa,
      (sum(open_paisa) over (partition by party_id, direction order by due_date, no))::bigint - open_paisa as earlier_paisa
    from ${lendingEntries} join party on party.shop_id = payment.shop_id and party.id = party_id
    where payment.shop_id = ${shop} and open_paisa > 0 and due_date is not null
  ) entry
) entry`

/** Counts the parties that are late in returning len-den, and the len-den that the shop must return within three days. */
export function countDueLending(tx: Transaction, shop: string, today: Day) {
  const isLateSql = sql`direction = 'out' and late_paisa > 0`
  const mustShopReturnSoonSql = sql`direction = 'in' and due_date <= ${addDays(today, 3)}`
  return tx.one<{
    lending_late: number
    lending_late_amount_paisa: Paisa
    lending_we_owe_due: number
    lending_we_owe_amount_paisa: Paisa
  }>(sql`
    select count(distinct party_id) filter (where ${isLateSql})::int as lending_late,
      coalesce(sum(late_paisa) filter (where ${isLateSql}), 0)::bigint as lending_late_amount_paisa,
      count(*) filter (where ${mustShopReturnSoonSql})::int as lending_we_owe_due,
      coalesce(sum(open_paisa) filter (where ${mustShopReturnSoonSql}), 0)::bigint as lending_we_owe_amount_paisa
    from ${dueLendings(shop, today)}`)
}
