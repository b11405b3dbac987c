import { addDays, type Day, daysBetween } from '../../contract/days.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import {
  type Direction,
  DueDateRequest,
  type LendingDue,
  type LendingEntry,
  type LendingSummary,
  type SettleResult,
} from '../../contract/payments.ts'
import { findParty, lockParty } from '../books/khata.ts'
import { note } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database.ts'
import { lastSent } from '../core/messages.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, subject } from '../core/requests.ts'
import { allocate, listOpenDebts, payOldestFirst } from './debts.ts'

/** Len-den: money given or taken without a bill. A loan that comes back is an entry the other way. */
export const lending = subject((on) => {
  on.get('/payments/lending/:party_id', { who: everyone }, (tx, asker, { party_id }) =>
    readLending(tx, asker, party_id),
  )
  on.post('/payments/settle/:party_id', { who: everyone, once: true }, settle)
  on.patch('/payments/:id/due-date', { who: everyone, body: DueDateRequest }, changeDueDate)
})

interface Entry {
  id: string
  direction: Direction
  /** Not yet set against a bill. */
  free_paisa: Paisa
}

/** What of each entry is still open: money that went one way and came back cancels out, the oldest first. */
export function openParts(oldestFirst: Entry[]): Map<string, Paisa> {
  const total = (direction: Direction) =>
    oldestFirst.reduce((sum, entry) => sum + (entry.direction === direction ? entry.free_paisa : 0), 0)
  const back = Math.min(total('in'), total('out'))
  const left = { in: back, out: back }
  return new Map(
    oldestFirst.map((entry) => {
      const cancelled = Math.min(left[entry.direction], entry.free_paisa)
      left[entry.direction] -= cancelled
      return [entry.id, entry.free_paisa - cancelled]
    }),
  )
}

/** Stores what is open after any change of a party's len-den, so that due lists and the home screen need not work it out. */
export async function recountLending(tx: Transaction, shop: string, party: string) {
  const entries = await tx.list<Entry & { open_paisa: Paisa }>(sql`
    select id, direction, open_paisa, amount_paisa - coalesce((
      select sum(allocation.amount_paisa) from allocation
      where allocation.shop_id = payment.shop_id and payment_id = payment.id
    ), 0)::bigint as free_paisa
    from payment where shop_id = ${shop} and party_id = ${party} and is_lending and voided_at is null
    order by day, created_at, id`)
  const open = openParts(entries)
  for (const entry of entries) {
    const paisa = open.get(entry.id) ?? 0
    if (paisa !== entry.open_paisa) {
      await tx.run(sql`update payment set open_paisa = ${paisa} where shop_id = ${shop} and id = ${entry.id}`)
    }
  }
}

async function readLending(tx: Transaction, asker: Asker, party: string): Promise<LendingSummary> {
  const { balance_paisa: balance } = await findParty(tx, asker.shop, party)
  const rows = await tx.list<
    Omit<LendingEntry, 'amount' | 'open'> & { amount_paisa: Paisa; open_paisa: Paisa }
  >(sql`
    select id, no, day as date, notes, direction, amount_paisa, open_paisa, due_on as due_date,
      case when voided_at is null then 'posted' else 'voided' end as status
    from payment where shop_id = ${asker.shop} and party_id = ${party} and is_lending
    order by day desc, created_at desc, id`)
  const total = (direction: Direction, part: 'amount_paisa' | 'open_paisa') =>
    rows.reduce(
      (sum, row) => sum + (row.direction === direction && row.status === 'posted' ? row[part] : 0),
      0,
    )
  const open = total('out', 'open_paisa') - total('in', 'open_paisa')
  const due = findDue(rows, asker.day)
  return {
    lending: toRupees(open),
    lent: toRupees(total('out', 'amount_paisa')),
    borrowed: toRupees(total('in', 'amount_paisa')),
    bills: toRupees(balance - open),
    settle: {
      in: { amount: toRupees((await matchFreeMoney(tx, asker.shop, party, 'in')).total) },
      out: { amount: toRupees((await matchFreeMoney(tx, asker.shop, party, 'out')).total) },
    },
    due: due && { ...due, reminded_at: await lastSent(tx, asker.shop, 'lending_reminder', party) },
    entries: rows.map(({ amount_paisa, open_paisa, ...entry }) => ({
      ...entry,
      amount: toRupees(amount_paisa),
      open: toRupees(open_paisa),
    })),
  }
}

function findDue(
  entries: { due_date: Day | null; direction: Direction; open_paisa: Paisa }[],
  today: Day,
): Omit<LendingDue, 'reminded_at'> | null {
  const [first] = entries
    .flatMap(({ due_date, direction, open_paisa }) =>
      due_date && open_paisa > 0 ? [{ due_date, direction }] : [],
    )
    .sort((a, b) => (a.due_date < b.due_date ? -1 : 1))
  if (!first) return null
  const daysLate = Math.max(0, daysBetween(first.due_date, today))
  return {
    status: daysLate > 0 ? 'late' : first.due_date === today ? 'today' : 'later',
    due_date: first.due_date,
    days_late: daysLate,
    side: first.direction === 'in' ? 'we_owe' : 'they_owe',
  }
}

/** Sets free money against what is open in its direction. No account moves and the khata stays as it is. */
async function settle(
  tx: Transaction,
  asker: Asker,
  { party_id }: { party_id: string },
): Promise<SettleResult> {
  const party = await lockParty(tx, asker.shop, party_id)
  let total = 0
  for (const direction of ['in', 'out'] as const) {
    const matched = await matchFreeMoney(tx, asker.shop, party.id, direction)
    for (const { payment, shares } of matched.payments) await allocate(tx, asker.shop, payment, shares, true)
    total += matched.total
  }
  await recountLending(tx, asker.shop, party.id)
  await note(tx, asker, { action: 'update', entity: 'payment', ref: party.name, amountPaisa: total })
  return { total: toRupees(total) }
}

/** Which free money could pay which open debts: the oldest money pays the oldest debt. */
async function matchFreeMoney(tx: Transaction, shop: string, party: string, direction: Direction) {
  const debts = await listOpenDebts(tx, shop, party, direction)
  if (!debts.length) return { total: 0, payments: [] }
  const free = await tx.list<{ id: string; free_paisa: Paisa }>(sql`
    select id, free_paisa from payment
    cross join lateral (
      select case when is_lending then open_paisa else amount_paisa - coalesce((
        select sum(allocation.amount_paisa) from allocation
        where allocation.shop_id = payment.shop_id and payment_id = payment.id
      ), 0)::bigint end as free_paisa
    ) free
    where shop_id = ${shop} and party_id = ${party} and direction = ${direction} and voided_at is null and free_paisa > 0
    order by day, created_at, id`)
  let total = 0
  const payments = free.flatMap(({ id, free_paisa }) => {
    const shares = payOldestFirst(free_paisa, debts)
    for (const share of shares) {
      const debt = debts.find((known) => known.document_id === share.document_id)
      if (debt) debt.open_paisa -= share.amount_paisa
      total += share.amount_paisa
    }
    return shares.length ? [{ payment: id, shares }] : []
  })
  return { total, payments }
}

async function changeDueDate(
  tx: Transaction,
  asker: Asker,
  { id, due_date }: { id: string; due_date: Day | null },
) {
  const entry = await tx.find<{ no: string; open_paisa: Paisa }>(sql`
    select no, open_paisa from payment where shop_id = ${asker.shop} and id = ${id} and is_lending for update`)
  if (!entry) throw new Refusal('not_found')
  if (entry.open_paisa === 0) throw new Refusal('lending_closed')
  await tx.run(sql`update payment set due_on = ${due_date} where shop_id = ${asker.shop} and id = ${id}`)
  await note(tx, asker, { action: 'update', entity: 'payment', ref: entry.no })
}

/** What the party owes on len-den; below 0 the shop owes it. */
export async function sumLending(tx: Transaction, shop: string, party: string): Promise<Paisa> {
  const { open } = await tx.one<{ open: Paisa }>(sql`
    select coalesce(sum(case direction when 'out' then open_paisa else -open_paisa end), 0)::bigint as open
    from payment where shop_id = ${shop} and party_id = ${party} and open_paisa > 0`)
  return open
}

/** People who are late in returning len-den, and len-den that the shop must soon return. */
export const countDueLending = (tx: Transaction, shop: string, today: Day) =>
  tx.one<{ lending_late: number; lending_we_owe_due: number }>(sql`
    select count(distinct party_id) filter (where direction = 'out' and due_on < ${today})::int as lending_late,
      count(*) filter (where direction = 'in')::int as lending_we_owe_due
    from payment
    where shop_id = ${shop} and open_paisa > 0 and due_on is not null and due_on <= ${addDays(today, 3)}`)
