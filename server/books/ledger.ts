import type { EntryType, KhataMovement, MoneyReason } from '../../contract/books.ts'
import { type Day, middayOf } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'

/**
 * The one place that writes money. Every bill, payment, expense and correction posts a balanced entry here, in its
 * own transaction; the stored balances of money accounts and khatas move with it. Nothing is changed afterwards:
 * what was wrong is undone by a counter entry.
 */

/** An account of the ledger. Money says why it moved, a khata what moved it. */
export type Account =
  | { cash: string; reason: MoneyReason }
  | { party: string; movement: KhataMovement }
  | 'inventory'
  | 'tax_payable'
  | 'suspense'
  | 'opening_cash'
  | 'equity'
  | 'owner_drawing'
  | 'sales'
  | 'discounts'
  | 'repair_income'
  | 'other_income'
  | 'cogs'
  | 'purchases'
  | 'branch_transfer'
  | `expense:${string}`

interface Line {
  account: Account
  /** Above 0 on the debit side, below 0 on the credit side. */
  amount: Paisa
}

/** What comes in, is owed to the shop or is spent. A negative amount stands on the other side. */
export const debit = (account: Account, amount: Paisa): Line => ({ account, amount })
/** What goes out, is owed by the shop or is earned. */
export const credit = (account: Account, amount: Paisa): Line => ({ account, amount: -amount })

interface NewEntry {
  type: EntryType
  /** The record that it books: undoing that record undoes all its entries. */
  document: { id: string; no?: string | null }
  /** The day on which it counts. Without one, the day on which the request was made. */
  day?: Day
  party?: string | null
  memo?: string | null
}

/** Posts one entry. Lines of nothing are left out, so that a bill may name its discount whether it has one or not. */
export async function post(tx: Transaction, asker: Asker, entry: NewEntry, lines: Line[]) {
  const written = lines.filter((line) => line.amount !== 0).map(toRow)
  if (!written.length) return
  const day = entry.day ?? asker.day
  const at = day === asker.day ? asker.at : middayOf(day)
  const { id } = await tx.one<{ id: string }>(sql`
    insert into journal_entry (shop_id, type, day, at, document_id, document_no, party_id, memo, user_id)
    values (${asker.shop}, ${entry.type}, ${day}, ${at}, ${entry.document.id}, ${entry.document.no ?? null},
      ${entry.party ?? null}, ${entry.memo ?? null}, ${asker.user.id})
    returning id`)
  await tx.run(sql`
    insert into journal_line
      (shop_id, entry_id, day, account, cash_account_id, money_reason, party_id, khata_movement, debit_paisa, credit_paisa)
    select ${asker.shop}::uuid, ${id}::uuid, ${day}::date, account, cash, reason, party, movement,
      greatest(amount, 0), greatest(-amount, 0)
    from jsonb_to_recordset(${JSON.stringify(written)}::jsonb)
      as line (account text, cash uuid, reason text, party uuid, movement text, amount bigint)`)
  await moveBalances(tx, asker.shop, id, at)
}

const toRow = ({ account, amount }: Line) => {
  if (typeof account === 'string') return { account, amount }
  return { account: 'cash' in account ? 'cash' : 'people', ...account, amount }
}

export interface Reversal {
  cause: 'void' | 'correction'
  reason: string
  /** The number of the record that takes the place of this one. */
  replaced_by?: string
}

/**
 * Undoes everything that a record has posted. A voided record's money moves today, and earlier days stay as they
 * then stood; a corrected record's counter entries stand on the days of the first ones, so that nothing counts twice.
 */
export async function reverse(tx: Transaction, asker: Asker, documentId: string, why: Reversal) {
  const entries = await tx.list<{ id: string; type: EntryType; day: Day }>(sql`
    select id, type, day from journal_entry
    where shop_id = ${asker.shop} and document_id = ${documentId} and not reversed
    order by at, id`)
  const memo = why.replaced_by ? `Edited, replaced by ${why.replaced_by}` : null
  for (const entry of entries) {
    const day = why.cause === 'correction' ? entry.day : asker.day
    const at = day === asker.day ? asker.at : middayOf(day)
    const { id } = await tx.one<{ id: string }>(sql`
      insert into journal_entry (shop_id, type, day, at, document_id, document_no, party_id, memo, user_id, reverses_id, cause, reason)
      select shop_id, ${typeWhenReversed(entry.type)}, ${day}, ${at}, document_id, document_no, party_id, coalesce(${memo}, memo),
        ${asker.user.id}, id, ${why.cause}, ${why.reason}
      from journal_entry where shop_id = ${asker.shop} and id = ${entry.id}
      returning id`)
    await tx.run(sql`
      update journal_entry set reversed_by_id = ${id} where shop_id = ${asker.shop} and id = ${entry.id}`)
    await tx.run(sql`
      insert into journal_line
        (shop_id, entry_id, day, account, cash_account_id, money_reason, party_id, khata_movement, debit_paisa, credit_paisa)
      select shop_id, ${id}, ${day}, account, cash_account_id, 'reversal_of_' || money_reason, party_id, khata_movement,
        credit_paisa, debit_paisa
      from journal_line where shop_id = ${asker.shop} and entry_id = ${entry.id}
      order by journal_line.id`)
    await moveBalances(tx, asker.shop, id, at)
    // An entry made by mistake must not make an old debt look fresh.
    await tx.run(sql`
      update party set last_entry_on = (
        select line.day from journal_line line
        join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
        where line.shop_id = party.shop_id and line.party_id = party.id and not entry.reversed
        order by line.day desc, line.id desc limit 1
      )
      where shop_id = ${asker.shop} and id in (
        select party_id from journal_line where shop_id = ${asker.shop} and entry_id = ${id} and party_id is not null
      )`)
  }
}

const typeWhenReversed = (type: EntryType): EntryType =>
  type === 'invoice' || type === 'purchase' || type === 'sale_return' || type === 'purchase_return'
    ? `${type}_void`
    : type

/** Adds an entry's lines to the balances that are kept of khatas and money accounts. */
async function moveBalances(tx: Transaction, shop: string, entryId: string, at: Date) {
  await tx.run(sql`
    update party set
      balance_paisa = balance_paisa + moved.paisa,
      last_entry_on = greatest(last_entry_on, moved.day),
      dealt_at = greatest(dealt_at, ${at})
    from (
      select party_id, day, sum(debit_paisa - credit_paisa) as paisa from journal_line
      where shop_id = ${shop} and entry_id = ${entryId} and party_id is not null
      group by party_id, day
    ) moved
    where party.shop_id = ${shop} and party.id = moved.party_id`)
  await tx.run(sql`
    update cash_account set balance_paisa = balance_paisa + moved.paisa
    from (
      select cash_account_id, sum(debit_paisa - credit_paisa) as paisa from journal_line
      where shop_id = ${shop} and entry_id = ${entryId} and cash_account_id is not null
      group by cash_account_id
    ) moved
    where cash_account.shop_id = ${shop} and cash_account.id = moved.cash_account_id`)
}
