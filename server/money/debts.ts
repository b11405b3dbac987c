import type { DeleteBlocker } from '../../contract/corrections.ts'
import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, shareBy, toRupees } from '../../contract/money.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { dayOf } from '../core/periods.ts'
import { giveBackCredits, release } from './allocations.ts'
import { recount } from './recount.ts'

/*
 * The one door for what is owed on documents. Whatever a document posts to a khata it also tells here, before or after:
 * a khata is always the sum of its debts and its free money. Payments, len-den and credits follow by themselves.
 *
 * To read, join `debt` by `document_id`: `due_paisa` is still owed, `credit_paisa` is owed the other way,
 * `settled_paisa` was paid later, and `laterPayments` says by which payments.
 */

/** The payments that settle each kind: `in` when the party owes, `out` when the shop does. */
const directions = { invoice: 'in', repair: 'in', purchase: 'out', lab: 'out' } as const

export type NewDebt = {
  /** For a lab's charge the trip's id, and its job's number. */
  document: { id: string; no: string }
  party: string
  /** Without one, the day of the request. */
  day?: Day
  /** What the document leaves on the khata: its total less what was paid or set off with it. Below 0 when that was more. */
  amount_paisa: Paisa
  due_date?: Day | null
} & ({ type: keyof typeof directions } | { type: 'opening_balance'; direction: Direction })

/** For every document that stands on a khata, also one that is paid in full: a return may still leave a credit on it. */
export async function openDebt(tx: Transaction, asker: Asker, debt: NewDebt) {
  const { document, amount_paisa: amount } = debt
  const direction = debt.type === 'opening_balance' ? debt.direction : directions[debt.type]
  await tx.run(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa,
      due_date, credit_since)
    values (${asker.shop}, ${debt.type}, ${document.id}, ${document.no}, ${debt.party}, ${direction}, ${debt.day ?? asker.day},
      ${asker.at}, ${amount}, ${debt.due_date ?? null}, ${amount < 0 ? asker.at : null})`)
  if (amount !== 0) await recount(tx, asker.shop, debt.party)
}

/**
 * The debt of an edited document goes over to the one that takes its place, with all that has paid it and what it has paid itself: no
 * other debt moves but by what the edit has changed. Answers what is due by that, below 0 what is too much. On another khata it is
 * a new debt.
 */
export async function replaceDebt(tx: Transaction, asker: Asker, old: string, debt: NewDebt): Promise<Paisa> {
  const { shop, at } = asker
  const { document, day, amount_paisa: amount, due_date = null } = debt
  const before = await findDebt(tx, shop, old)
  if (before?.party_id !== debt.party) {
    await closeDebt(tx, asker, old)
    await openDebt(tx, asker, debt)
    return amount
  }
  await tx.run(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa,
      settled_paisa, covered_paisa, due_date, credit_since)
    select shop_id, document_type, ${document.id}, ${document.no}, party_id, direction, ${day ?? asker.day}, created_at, ${amount},
      settled_paisa, covered_paisa, ${due_date}, case when amount_paisa < settled_paisa then credit_since else ${at} end
    from debt where shop_id = ${shop} and document_id = ${old}`)
  for (const [table, column] of [
    ['cover', 'document_id'],
    ['credit_use', 'document_id'],
    ['credit_use', 'credit_id'],
  ] as const)
    await tx.run(sql`
      update ${rawSql(table)} set ${rawSql(column)} = ${document.id} where shop_id = ${shop} and ${rawSql(column)} = ${old}`)
  await tx.run(sql`delete from debt where shop_id = ${shop} and document_id = ${old}`)
  await giveBackCredits(tx, shop, document.id, before.amount_paisa - amount)
  if (amount || before.amount_paisa || before.settled_paisa) await recount(tx, shop, debt.party)
  return before.due_paisa + amount - before.amount_paisa
}

interface Change {
  /** Below 0 less is owed: a return, as far as it goes to the khata. Above 0 more: that return undone, a higher price. */
  by_paisa?: Paisa
  /** Null takes it away. */
  due_date?: Day | null
}

/** What falls below the due becomes a credit, owed the other way. Later payments stay on the document. */
export async function changeDebt(tx: Transaction, asker: Asker, document: string, change: Change) {
  const { by_paisa = 0, due_date } = change
  const { party_id } = await tx.one<{ party_id: string }>(sql`
    update debt set amount_paisa = amount_paisa + ${by_paisa},
      due_date = ${due_date === undefined ? sql`due_date` : due_date},
      credit_since = case when amount_paisa < settled_paisa then credit_since else ${asker.at} end
    where shop_id = ${asker.shop} and document_id = ${document} returning party_id`)
  if (by_paisa !== 0) await recount(tx, asker.shop, party_id)
}

/** The document stood under the wrong name. What the first party had paid of it is his free money again. */
export async function moveDebt(tx: Transaction, asker: Asker, document: string, party: string) {
  const before = await tx.one<{ party_id: string }>(sql`
    select party_id from debt where shop_id = ${asker.shop} and document_id = ${document}`)
  if (before.party_id === party) return
  await release(tx, asker.shop, { document })
  // A recount looks only at what its party has now, and would leave it covered by the first one's money.
  await tx.run(sql`delete from cover where shop_id = ${asker.shop} and document_id = ${document}`)
  await tx.run(sql`
    update debt set party_id = ${party}, covered_paisa = 0 where shop_id = ${asker.shop} and document_id = ${document}`)
  for (const id of [before.party_id, party]) await recount(tx, asker.shop, id)
}

/** Takes back the debt of a voided or replaced document, if it has one. The money that paid it is free again. */
export async function closeDebt(tx: Transaction, asker: Asker, document: string) {
  const debt = await findDebt(tx, asker.shop, document)
  if (!debt) return
  await release(tx, asker.shop, { document })
  await tx.run(sql`delete from debt where shop_id = ${asker.shop} and document_id = ${document}`)
  // A bill that was paid at the counter never moved the khata: what waits to be sent about that is still so.
  if (debt.amount_paisa || debt.settled_paisa) await recount(tx, asker.shop, debt.party_id)
}

interface Debt {
  party_id: string
  amount_paisa: Paisa
  settled_paisa: Paisa
  due_paisa: Paisa
  credit_paisa: Paisa
  due_date: Day | null
}

/** A walk-in's bill has none, nor has a voided one. */
export const findDebt = (tx: Transaction, shop: string, document: string) =>
  tx.find<Debt>(sql`
    select party_id, amount_paisa, settled_paisa, due_paisa, credit_paisa, due_date from debt
    where shop_id = ${shop} and document_id = ${document}`)

/**
 * What was paid on documents after they were made, one row a part of a payment:
 * `join ${laterPayments} later on later.shop_id = … and later.document_id = …`.
 * `device_id`: the phone it was meant for. `is_cover`: free money that lowers a repair, a lab's charge or a credit; on a
 * bill it went the other way, so it is no part of what the bill was paid. `is_credit`: no payment, but what came back of
 * another document, whose number it tells. `whole_paisa`: the payment with its parts on other documents.
 */
export const laterPayments = sql`(
  select part.shop_id, part.document_id, part.device_id, part.amount_paisa, part.is_cover, false as is_credit,
    payment.id as payment_id, payment.no, payment.day, payment.at, payment.method, payment.is_lending, payment.amount_paisa as whole_paisa
  from (
    select shop_id, document_id, payment_id, device_id, amount_paisa, false as is_cover from allocation
    union all
    select shop_id, document_id, payment_id, null, amount_paisa, true from cover
  ) part
  join payment on payment.shop_id = part.shop_id and payment.id = part.payment_id
  union all
  select use.shop_id, use.document_id, null, use.amount_paisa, false, true, credit_id, document_no,
    ${dayOf(sql`use.at`)}, use.at, 'other', false, use.amount_paisa
  from credit_use use join debt credit on credit.shop_id = use.shop_id and credit.document_id = credit_id
)`

/**
 * The money that stands in the way of deleting or replacing a bill, or of giving it to another party. A payment goes as a
 * whole, so it is told as a whole; of len-den only the part that was adjusted here.
 */
export async function listPaymentBlockers(
  tx: Transaction,
  shop: string,
  document: string,
): Promise<DeleteBlocker[]> {
  const payments = await tx.list<{
    payment_id: string
    no: string
    is_lending: boolean
    amount_paisa: Paisa
  }>(sql`
    select payment_id, no, is_lending, case when is_lending then sum(amount_paisa) else max(whole_paisa) end::bigint as amount_paisa
    from ${laterPayments} later
    where shop_id = ${shop} and document_id = ${document} and not is_cover and not is_credit
    group by payment_id, no, is_lending order by min(day), no`)
  return payments.map(({ payment_id, no, is_lending, amount_paisa }) => ({
    code: is_lending ? 'khata_adjusted' : 'later_payment',
    ref: no,
    amount: toRupees(amount_paisa),
    to: `/payments?id=${payment_id}`,
  }))
}

interface BillLine {
  /** Its part of the bill's total; 0 once it has come back. */
  value_paisa: Paisa
  /** The later payments that named its phone. */
  meant_paisa: Paisa
}

/**
 * What each line of a bill still owes; together exactly the bill's due. Money lowers the lines by their value, unless it
 * was meant for one phone: that lowers its own line first.
 */
export function shareDue(due: Paisa, lines: BillLine[]): Paisa[] {
  const meant = lines.map(({ value_paisa, meant_paisa }) => Math.min(value_paisa, meant_paisa))
  const without = shareBy(
    meant.reduce((sum, paisa) => sum + paisa, due),
    lines.map((line) => line.value_paisa),
  )
  return shareBy(
    due,
    without.map((paisa, at) => Math.max(0, paisa - meant[at]!)),
  )
}
