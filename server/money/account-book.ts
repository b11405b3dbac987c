import type { AccountBook, BookRow } from '../../contract/accounts.ts'
import type { Day } from '../../contract/days.ts'
import { rowsAtOnce } from '../../contract/long-lists.ts'
import { readAccount } from '../books/cash-accounts.ts'
import { listLong, noSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker, RequestTo } from '../core/http/requests.ts'

/** An account's entries, newest first. The running balance is counted back from today's. */
export async function readBook(
  tx: Transaction,
  { shop }: Asker,
  { id: account, before }: RequestTo<'GET /ledger/accounts/:id/book'>,
): Promise<AccountBook> {
  await readAccount(tx, shop, account)
  const lines = sql`from journal_line where shop_id = ${shop} and cash_account_id = ${account}`
  const last =
    before &&
    (await tx.find<{ day: Day; id: number }>(
      sql`select day, id ${lines} and entry_id = ${before} order by id limit 1`,
    ))
  if (before && !last) throw new Refusal('not_found')
  const place = last && sql`(${last.day}::date, ${last.id}::bigint)`
  const movedSince = place
    ? sql`select sum(debit_paisa - credit_paisa) ${lines} and (day, id) >= ${place}`
    : sql`0`

  const rows = await listLong<BookRow>(
    tx,
    sql`
    with entries as (
      select distinct entry_id from (
        select entry_id ${lines} ${place ? sql`and (day, id) < ${place}` : noSql}
        order by day desc, id desc limit ${rowsAtOnce}
      ) newest
    ),
    -- Whole entries: one may move the account twice, and the next rows are asked for by the entry.
    shown as (
      select line.* from entries cross join lateral (
        select entry_id, day, id, cash_account_id, debit_paisa, credit_paisa from journal_line
        where shop_id = ${shop} and entry_id = entries.entry_id offset 0
      ) line
      where cash_account_id = ${account}
    )
    select entry.id as entry_id, moment(case when shown.day = entry.day then entry.at else entry.written_at end) as at, entry.reversed,
      nullif(concat_ws(' · ', entry.document_no, party.name, entry.memo), '') as memo,
      nullif(concat_ws(' · ', entry.document_no, coalesce(party.name_ur, party.name), ${memoInUrdu}), '') as memo_ur,
      rupees(debit_paisa) as "in", rupees(credit_paisa) as "out",
      rupees(cash_account.balance_paisa - (${movedSince}) - coalesce(sum(debit_paisa - credit_paisa) over (
        order by shown.day desc, shown.id desc rows between unbounded preceding and 1 preceding), 0)) as balance
    from shown
    join cash_account on cash_account.shop_id = ${shop} and cash_account.id = ${account}
    join journal_entry entry on entry.shop_id = ${shop} and entry.id = shown.entry_id
    left join party on party.shop_id = ${shop} and party.id = entry.party_id
    order by shown.day desc, shown.id desc`,
  )
  return { rows }
}

// The ledger keeps one text, in English where the words are ours. What people typed stays as they typed it.
const memoInUrdu = sql`case
  when entry.cause = 'correction' and entry.memo like 'Edited, replaced by %'
    then replace(entry.memo, 'Edited, replaced by', 'درست کیا گیا، نیا اندراج')
  when entry.type = 'opening_balance' then 'ابتدائی بیلنس'
  when entry.type = 'expense' then coalesce((
    select name_ur || substr(entry.memo, length(name) + 1) from expense_category category
    where (category.shop_id is null or category.shop_id = entry.shop_id) and name = split_part(entry.memo, ' · ', 1)
    order by name_ur limit 1
  ), entry.memo)
  else entry.memo
end`
