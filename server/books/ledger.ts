import { randomUUID } from 'node:crypto'
import { type Day, middayOf, shopDay } from '../../contract/days.ts'
import type { EntryType, KhataMovement, MoneyReason } from '../../contract/money/books.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { emptySql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { shopDaySql } from '../core/periods.ts'
import { findFirstOpenDay, isDayOpen } from './days.ts'

/** The only file that writes the ledger. Entries are never changed: a mistake is corrected by a reversal. */

/**
 * An account of the ledger. Money accounts need the reason for the movement, khatas the kind of movement, and stock the unit or
 * item.
 */
export type Account =
  | { cash: string; reason: MoneyReason }
  | { party: string; movement: KhataMovement }
  | { unit: string }
  | { item: string }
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

export interface JournalLine {
  account: Account
  /** Positive: debit. Negative: credit. */
  amount: Paisa
}

/** A line for what the shop received, is owed or spent. A negative amount becomes a credit. */
export const debit = (account: Account, amount: Paisa): JournalLine => ({ account, amount })
/** A line for what the shop gave away, owes or earned. A negative amount becomes a debit. */
export const credit = (account: Account, amount: Paisa): JournalLine => ({ account, amount: -amount })

interface NewEntry {
  type: EntryType
  /** The record that this entry belongs to. Reversing the record reverses all its entries. */
  document: { id: string; no?: string | null }
  /**
   * The day under which the entry is booked. Absent: the day of the request. If the day is closed, the entry's cash is booked
   * today instead.
   */
  day?: Day
  /** What `reverseEntries` returned for the old version of a corrected record. Absent: the entry corrects nothing. */
  replaces?: ReversalResult | undefined
  party?: string | null
  memo?: string | null
}

/** Posts one entry. Lines with the amount 0 are left out, so a caller can always include the line for a discount. */
export const postEntry = (tx: Transaction, asker: Asker, entry: NewEntry, lines: JournalLine[]) =>
  postEntries(tx, asker, [{ ...entry, lines }])

/** Posts many entries in one statement, for example one for each phone of the old stock. */
export async function postEntries(
  tx: Transaction,
  asker: Asker,
  entries: (NewEntry & { lines: JournalLine[] })[],
) {
  const entriesWithRows = entries
    .map(({ lines, ...entry }) => ({ ...entry, rows: lines.filter((line) => line.amount !== 0).map(toRow) }))
    .filter(({ rows }) => rows.length)
  if (entriesWithRows.length) await saveEntries(tx, asker, entriesWithRows)
}

/** A line as the table `journal_line` stores it. */
interface Row {
  account: string
  amount: Paisa
  cash?: string | null
  reason?: string | null
  party?: string | null
  movement?: string | null
  unit?: string | null
  item?: string | null
}

/** Converts a line for the table `journal_line`. There, all khatas are the account `people`, and all goods are `inventory`. */
function toRow({ account, amount }: JournalLine): Row {
  if (typeof account === 'string') return { account, amount }
  return {
    account: 'cash' in account ? 'cash' : 'party' in account ? 'people' : 'inventory',
    ...account,
    amount,
  }
}

export interface Reversal {
  kind: 'void' | 'correction'
  reason: string
  /** Only for corrections: the number and the day of the record that replaces the reversed one. */
  replaced_by?: string
  replacement_day?: Day
}

/** What `reverseEntries` returns about a corrected record. The entries that replace the record need it. */
export interface ReversalResult {
  /** True if the cash of the old and the new version is booked today, because one of their days is closed. */
  is_cash_booked_today: boolean
  /** The day on which the record was first entered. The day under which it is booked can be earlier. */
  first_entered_on: Day
}

/**
 * Decides under which day a reversal is booked: the record's own day if the record is corrected or was backdated, otherwise
 * today.
 */
export async function readReversalDays(
  tx: Transaction,
  asker: Asker,
  documentId: string,
  reversal: Reversal,
) {
  const { first_entered_on, is_backdated } = await tx.one<{
    first_entered_on: Day | null
    is_backdated: boolean
  }>(sql`
    select first_entered_on, coalesce(first_day < first_entered_on, false) as is_backdated from (
      select min(day) as first_day, min(coalesce(first_entered_on, ${shopDaySql(sql`written_at`)})) as first_entered_on
      from journal_entry where shop_id = ${asker.shop} and document_id = ${documentId} and not reversed
    ) entry`)
  const isBookedOnOwnDay = reversal.kind === 'correction' || is_backdated
  return {
    first_entered_on: first_entered_on ?? asker.day,
    chooseReversalDay: (day: Day) => (isBookedOnOwnDay ? day : asker.day),
  }
}

/** The timestamp of an entry: now if it is booked today, otherwise noon of its day. */
export const timestampOn = (asker: Asker, day: Day) => (day === asker.day ? asker.at : middayOf(day))

/** Reverses the entries of a record, on the days that `readReversalDays` decides. */
export async function reverseEntries(
  tx: Transaction,
  asker: Asker,
  documentId: string,
  reversal: Reversal,
  /** SQL that begins with `and` and selects some of the record's entries (`journal_entry entry`). Default: all of them. */
  entryFilter = emptySql,
): Promise<ReversalResult> {
  const { first_entered_on, chooseReversalDay } = await readReversalDays(tx, asker, documentId, reversal)
  const entries = await listEntriesToReverse(tx, asker.shop, documentId, entryFilter)
  // If the old or the new version of a corrected record belongs to a closed day, the cash of both versions is booked today.
  const oldAndNewDays = [...entries.map(({ day }) => day), reversal.replacement_day ?? asker.day].sort()
  const is_cash_booked_today =
    reversal.kind === 'correction' &&
    (entries.some(({ cash_was_moved }) => cash_was_moved) ||
      !(await isDayOpen(tx, asker.shop, oldAndNewDays[0]!)))
  for (const { id, reversing_rows, cash_was_moved, ...entry } of entries) {
    const day = chooseReversalDay(entry.day)
    const reversingEntry = {
      ...entry,
      type: typeWhenReversed(entry.type),
      day,
      replaces: {
        is_cash_booked_today: is_cash_booked_today || (cash_was_moved && day !== asker.day),
        first_entered_on,
      },
      memo: reversal.replaced_by ? `Edited, replaced by ${reversal.replaced_by}` : entry.memo,
    }
    await saveEntries(tx, asker, [{ ...reversingEntry, rows: reversing_rows }], { ...reversal, id })
  }
  await updateLastEntryDays(
    tx,
    asker.shop,
    entries.flatMap(({ reversing_rows }) => reversing_rows.flatMap((row) => row.party ?? [])),
  )
  return { is_cash_booked_today, first_entered_on }
}

interface EntryToReverse extends Omit<Required<NewEntry>, 'replaces'> {
  id: string
  /** True if the entry's cash was moved to another day, because its own day was closed. */
  cash_was_moved: boolean
  /** The lines that reverse the entry. */
  reversing_rows: Row[]
}

/** Lists the entries of a record that aren't reversed yet, each with the lines that will reverse it. */
const listEntriesToReverse = (tx: Transaction, shop: string, documentId: string, entryFilter: Sql) =>
  tx.list<EntryToReverse>(sql`
    select id, type, day, party_id as party, memo, json_build_object('id', document_id, 'no', document_no) as document, exists (
      select from journal_line where shop_id = entry.shop_id and entry_id = entry.id and account = 'suspense'
      having sum(debit_paisa) = sum(credit_paisa)
    ) as cash_was_moved, (
      select json_agg(json_build_object(
        'account', account, 'amount', amount, 'cash', cash_account_id, 'reason', 'reversal_of_' || money_reason,
        'party', line.party_id, 'movement', khata_movement, 'unit', device_id, 'item', item_id
      ) order by line.id)
      from (
        select min(id) as id, account, cash_account_id, money_reason, party_id, khata_movement, device_id, item_id,
          sum(credit_paisa - debit_paisa) as amount
        from journal_line where shop_id = entry.shop_id and entry_id = entry.id
        -- Leave out lines of the account "suspense" that only carry cash from one day to another: their sum is 0.
        group by case when account <> 'suspense' then id end, 2, 3, 4, 5, 6, 7, 8
        having sum(debit_paisa) <> sum(credit_paisa)
      ) line
    ) as reversing_rows
    from journal_entry entry
    where shop_id = ${shop} and document_id = ${documentId} and not reversed ${entryFilter}
    order by at, id`)

/** Updates the day of each khata's last entry. Reversed entries are ignored: a mistake must not make an old debt look recent. */
async function updateLastEntryDays(tx: Transaction, shop: string, parties: string[]) {
  if (!parties.length) return
  await tx.run(sql`
    update party set last_entry_on = (
      select line.day from journal_line line
      join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
      where line.shop_id = party.shop_id and line.party_id = party.id and not entry.reversed
      order by line.day desc, line.id desc limit 1
    )
    where shop_id = ${shop} and id = any(${parties}::uuid[])`)
}

export const typeWhenReversed = (type: EntryType): EntryType =>
  type === 'invoice' || type === 'purchase' || type === 'sale_return' || type === 'purchase_return'
    ? `${type}_void`
    : type

/**
 * Saves entries, their lines and the new balances of khatas and money accounts. One statement does this faster than several, and
 * the shop's other tills can't save anything in the meantime.
 */
async function saveEntries(
  tx: Transaction,
  asker: Asker,
  newEntries: (NewEntry & { rows: Row[] })[],
  reversal?: Reversal & { id: string },
) {
  const { shop } = asker
  const datedEntries = newEntries.map(({ day = asker.day, replaces, ...entry }) => ({
    ...entry,
    ...replaces,
    id: randomUUID(),
    day,
    at: timestampOn(asker, day),
  }))
  const entries = datedEntries.map(({ rows, ...entry }) => entry)
  const today = shopDay(new Date())
  const earliestOpenDay = datedEntries.some(({ day }) => day < today)
    ? await findFirstOpenDay(tx, shop)
    : today
  const lines = datedEntries.flatMap((entry) => {
    const movesCashToToday = entry.is_cash_booked_today || entry.day < earliestOpenDay
    const rows = movesCashToToday ? moveCashToToday(entry.rows, today) : entry.rows
    return rows.map((row) => ({ day: entry.day, ...row, entry_id: entry.id, at: entry.at }))
  })
  await tx.run(sql`
    with line as (
      select * from jsonb_to_recordset(${JSON.stringify(lines)}::jsonb) as line (entry_id uuid, day date, at timestamptz,
        account text, amount bigint, cash uuid, reason text, party uuid, movement text, unit uuid, item uuid)
    ),
    entry as (
      insert into journal_entry
        (shop_id, id, type, day, at, document_id, document_no, party_id, memo, user_id, first_entered_on,
        reverses_id, reversal_kind, reason)
      select ${shop}::uuid, id, type, day, at, (document ->> 'id')::uuid, document ->> 'no', party, memo, ${asker.user.id}::uuid, first_entered_on,
        ${reversal?.id ?? null}::uuid, ${reversal?.kind ?? null}::text, ${reversal?.reason ?? null}::text
      from jsonb_to_recordset(${JSON.stringify(entries)}::jsonb)
        as entry (id uuid, type text, day date, at timestamptz, document jsonb, party uuid, memo text, first_entered_on date)
    ),
    ${reversal ? sql`marked as (update journal_entry set reversed_by_id = ${entries[0]!.id} where shop_id = ${shop} and id = ${reversal.id}),` : emptySql}
    khatas as (
      update party set (balance_paisa, last_entry_on, last_dealt_at, deleted_at) = (
        select balance_paisa + sum(amount), greatest(last_entry_on, max(day)), greatest(last_dealt_at, max(at)),
          -- List a deleted party again when its balance is no longer 0, unless another party has its phone number now.
          case when deleted_at is null then null when balance_paisa + sum(amount) = 0 or ${reversal?.kind === 'correction'}::boolean or exists (
            select from party other where other.shop_id = party.shop_id and other.phone = party.phone and other.id <> party.id
          ) then deleted_at end
        from line where line.party = party.id
      )
      where shop_id = ${shop} and id = any(array(select party from line where party is not null))
    ),
    accounts as (
      update cash_account set balance_paisa = balance_paisa + (select sum(amount) from line where cash = cash_account.id)
      where shop_id = ${shop} and id = any(array(select cash from line where cash is not null))
    )
    insert into journal_line (shop_id, entry_id, day, account, cash_account_id, money_reason, party_id, khata_movement,
      device_id, item_id, debit_paisa, credit_paisa)
    select ${shop}::uuid, entry_id, day, account, cash, reason, party, movement, unit, item,
      greatest(amount, 0), greatest(-amount, 0)
    from line`)
}

/**
 * Moves the cash lines of an entry to today, because the cash of the entry's own day was already counted. Two lines of the
 * account `suspense` keep both days balanced.
 */
function moveCashToToday(rows: Row[], today: Day): (Row & { day?: Day })[] {
  const amount = sumOf(rows, (row) => (row.cash ? row.amount : 0))
  const suspenseRows = [
    { account: 'suspense', amount },
    { account: 'suspense', amount: -amount, day: today },
  ]
  return [...rows.map((row) => (row.cash ? { ...row, day: today } : row)), ...(amount ? suspenseRows : [])]
}
