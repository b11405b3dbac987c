import type { Day } from '../../contract/days.ts'
import type { AccountBook, BookRow } from '../../contract/money/accounts.ts'
import { pageSize } from '../../contract/pagination.ts'
import { readCashAccount } from '../books/cash-accounts.ts'
import { translateMemo } from '../books/entry-words.ts'
import { emptySql, listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker, RequestTo } from '../core/http/requests.ts'

/** An account's entries, newest first. The running balance is calculated backwards from today's balance. */
export async function readAccountBook(
  tx: Transaction,
  { shop }: Asker,
  { id: accountId, before: beforeEntryId }: RequestTo<'GET /ledger/accounts/:id/book'>,
): Promise<AccountBook> {
  await readCashAccount(tx, shop, accountId)
  const accountLinesSql = sql`from journal_line where shop_id = ${shop} and cash_account_id = ${accountId}`
  const cursorLine =
    beforeEntryId &&
    (await tx.find<{ day: Day; id: number }>(
      sql`select day, id ${accountLinesSql} and entry_id = ${beforeEntryId} order by id limit 1`,
    ))
  if (beforeEntryId && !cursorLine) throw new Refusal('not_found')
  const cursorPositionSql = cursorLine && sql`(${cursorLine.day}::date, ${cursorLine.id}::bigint)`
  const sumOfNewerEntriesSql = cursorPositionSql
    ? sql`select sum(debit_paisa - credit_paisa) ${accountLinesSql} and (day, id) >= ${cursorPositionSql}`
    : sql`0`

  const rows = await listViaJson<StoredRow>(
    tx,
    sql`
    with entries as (
      select distinct entry_id from (
        select entry_id ${accountLinesSql} ${cursorPositionSql ? sql`and (day, id) < ${cursorPositionSql}` : emptySql}
        order by day desc, id desc limit ${pageSize}
      ) newest
    ),
    -- Load whole entries, because the next page starts after an entry, not after a line.
    shown as (
      select line.* from entries cross join lateral (
        select entry_id, day, id, cash_account_id, debit_paisa, credit_paisa from journal_line
        where shop_id = ${shop} and entry_id = entries.entry_id offset 0
      ) line
      where cash_account_id = ${accountId}
    )
    select entry.id as entry_id, moment(case when shown.day = entry.day then entry.at else entry.written_at end) as at, entry.reversed,
      entry.document_no as no, party.name, party.name_ur, entry.memo, ${urduExpenseMemoSql} as expense_ur,
      rupees(debit_paisa) as "in", rupees(credit_paisa) as "out",
      rupees(cash_account.balance_paisa - (${sumOfNewerEntriesSql}) - coalesce(sum(debit_paisa - credit_paisa) over (
        order by shown.day desc, shown.id desc rows between unbounded preceding and 1 preceding), 0)) as balance
    from shown
    join cash_account on cash_account.shop_id = ${shop} and cash_account.id = ${accountId}
    join journal_entry entry on entry.shop_id = ${shop} and entry.id = shown.entry_id
    left join party on party.shop_id = ${shop} and party.id = ${entryPartySql}
    order by shown.day desc, shown.id desc`,
  )
  return { rows: rows.map(toBookRow) }
}

type StoredRow = Omit<BookRow, 'memo_ur'> &
  Record<'no' | 'name' | 'name_ur' | 'memo' | 'expense_ur', string | null>

function toBookRow({ no, name, name_ur, memo, expense_ur, ...row }: StoredRow): BookRow {
  const memoTexts = translateMemo(memo)
  const joinNonEmpty = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ') || null
  return {
    ...row,
    memo: joinNonEmpty(no, name, memoTexts?.en),
    memo_ur: joinNonEmpty(no, name_ur ?? name, expense_ur ?? memoTexts?.ur),
  }
}

/**
 * SQL for the party of the journal entry `entry`. For a bill, this is the bill's party: if a bill was moved to another party, its
 * old entries still name the first one.
 */
export const entryPartySql = sql`coalesce(
  (select party_id from sale where sale.shop_id = entry.shop_id and sale.id = entry.document_id),
  (select party_id from purchase where purchase.shop_id = entry.shop_id and purchase.id = entry.document_id),
  entry.party_id
)`

/** SQL for the memo of an expense entry with the category's name in Urdu. Such a memo starts with the category's English name. */
export const urduExpenseMemoSql = sql`case when entry.type = 'expense' then (
  select name_ur || substr(entry.memo, length(name) + 1) from expense_category category
  where (category.shop_id is null or category.shop_id = entry.shop_id) and name = split_part(entry.memo, ' · ', 1)
  order by name_ur limit 1
) end`
