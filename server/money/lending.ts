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
import { allocate, listOpenDebts, payOldestFirst, sumFreeMoney } from './debts.ts'

/** Len-den: money given or taken without a bill. A loan comes back as an entry the other way, or as a plain payment. */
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

const notAllocated = sql`amount_paisa - coalesce((
  select sum(allocation.amount_paisa) from allocation
  where allocation.shop_id = payment.shop_id and payment_id = payment.id
), 0)::bigint`

/**
 * What of each entry is still open: money that went one way and came back cancels out, the oldest first. A loan also
 * comes back as a plain payment, so never more is open than the khata holds as free money.
 */
export function openParts(oldestFirst: Entry[], freeMoney: Paisa): Map<string, Paisa> {
  const total = (direction: Direction) =>
    oldestFirst.reduce((sum, entry) => sum + (entry.direction === direction ? entry.free_paisa : 0), 0)
  const [given, taken] = [total('out'), total('in')]
  const back = {
    out: given - Math.max(0, Math.min(given - taken, freeMoney)),
    in: taken - Math.max(0, Math.min(taken - given, -freeMoney)),
  }
  return new Map(
    oldestFirst.map((entry) => {
      const cancelled = Math.min(back[entry.direction], entry.free_paisa)
      back[entry.direction] -= cancelled
      return [entry.id, entry.free_paisa - cancelled]
    }),
  )
}

/**
 * Stores what is open, so that due lists and the home screen need not work it out. Called last, once the khata and its
 * debts have moved, by everything that changes a party's free money.
 */
export async function recountLending(tx: Transaction, shop: string, party: string) {
  const entries = await tx.list<Entry & { open_paisa: Paisa }>(sql`
    select id, direction, open_paisa, ${notAllocated} as free_paisa from payment
    where shop_id = ${shop} and party_id = ${party} and is_lending and voided_at is null
    order by day, created_at, id`)
  if (!entries.length) return
  const open = openParts(entries, await sumFreeMoney(tx, shop, party))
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
  const settling = await matchFreeMoney(tx, asker.shop, party)
  return {
    lending: toRupees(open),
    lent: toRupees(total('out', 'amount_paisa')),
    borrowed: toRupees(total('in', 'amount_paisa')),
    bills: toRupees(balance - open),
    settle: {
      in: { amount: toRupees(settling.in.total) },
      out: { amount: toRupees(settling.out.total) },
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
  const settling = await matchFreeMoney(tx, asker.shop, party.id)
  for (const { payment, shares } of [...settling.in.payments, ...settling.out.payments])
    await allocate(tx, asker.shop, payment, shares)
  const total = settling.in.total + settling.out.total
  await recountLending(tx, asker.shop, party.id)
  await note(tx, asker, { action: 'update', entity: 'payment', ref: party.name, amountPaisa: total })
  return { total: toRupees(total) }
}

/** Which free money can pay which open debts: the oldest money pays the oldest debt. */
async function matchFreeMoney(tx: Transaction, shop: string, party: string) {
  const received = await readSide(tx, shop, party, 'in')
  const paid = await readSide(tx, shop, party, 'out')
  const free = received.payable || paid.payable ? await sumFreeMoney(tx, shop, party) : 0
  // Money that went back the other way pays no bill, unless it pays one on that side.
  return {
    in: match(received, paid.payable + Math.max(0, -free)),
    out: match(paid, received.payable + Math.max(0, free)),
  }
}

type Side = Awaited<ReturnType<typeof readSide>>

async function readSide(tx: Transaction, shop: string, party: string, direction: Direction) {
  const debts = await listOpenDebts(tx, shop, party, direction)
  const money = debts.length ? await listFreeMoney(tx, shop, party, direction) : []
  const payable = Math.min(
    money.reduce((sum, { free_paisa }) => sum + free_paisa, 0),
    debts.reduce((sum, { open_paisa }) => sum + open_paisa, 0),
  )
  return { debts, money, payable }
}

const listFreeMoney = (tx: Transaction, shop: string, party: string, direction: Direction) =>
  tx.list<{ id: string; free_paisa: Paisa }>(sql`
    select id, free_paisa from payment
    cross join lateral (select ${notAllocated} as free_paisa) free
    where shop_id = ${shop} and party_id = ${party} and direction = ${direction} and voided_at is null and free_paisa > 0
    order by day, created_at, id`)

function match({ debts, money }: Side, most: Paisa) {
  let total = 0
  const payments = money.flatMap(({ id, free_paisa }) => {
    const shares = payOldestFirst(Math.min(free_paisa, most - total), debts)
    for (const share of shares) {
      const debt = debts.find((known) => known.document_id === share.document_id)
      if (debt) debt.open_paisa -= share.amount_paisa
      total += share.amount_paisa
    }
    return [{ payment: id, shares: shares.map((share) => ({ ...share, adjusted: true })) }]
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
