import { cashAccountKinds } from '../../../contract/money/books.ts'
import { sumOf, toRupees } from '../../../contract/money.ts'
import { BooksCheck, type BooksChecks } from '../../../contract/reports/checks.ts'
import { type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { isOnShelfSql } from '../../stock/unit-sql.ts'
import { countDays, dayInPeriodSql, type Period, readInChunks } from './periods.ts'
import { shelfMoveSql } from './stock.ts'

/** Runs the six checks of the books, which compare stored figures with what the records add up to. */
export async function checkTheBooks(tx: Transaction, shop: string, period: Period): Promise<BooksChecks> {
  const checks: BooksCheck[] = []
  for (const key of BooksCheck.shape.key.options) {
    const compare = (comparedPeriod: Period, isCheckedUnitSql?: Sql) =>
      comparePairs(tx, comparisonQueries(shop, comparedPeriod, isCheckedUnitSql)[key])
    const comparisons = checksReadInChunks.includes(key)
      ? await readInChunks(period, (chunk) => compare(chunk))
      : []
    // Over years, nearly every unit changes. Check a sixteenth of the units at a time, so that no statement takes long.
    if (key === 'stock_units' && countDays(period) > 366)
      for (const digit of '0123456789abcdef') comparisons.push(await compare(period, idBeginsWithSql(digit)))
    if (!comparisons.length) comparisons.push(await compare(period))
    const [left, right, diff] = (['left', 'right', 'diff'] as const).map((figureName) =>
      sumOf(comparisons, (comparison) => comparison[figureName]),
    )
    const { name } = comparisons.toSorted((a, b) => b.diff - a.diff)[0]!
    const toShownNumber = ['cash', 'groups_balanced', 'party_balances'].includes(key) ? toRupees : Number
    checks.push({
      key,
      ok: diff === 0,
      left: toShownNumber(left!),
      right: toShownNumber(right!),
      ...(diff !== 0 && { diff: toShownNumber(diff!), ...(name && { name }) }),
    })
  }
  return { ok: checks.every((check) => check.ok), checks }
}

const idBeginsWithSql = (digit: string) =>
  sql`id between ${`${digit}0000000-0000-0000-0000-000000000000`} and ${`${digit}fffffff-ffff-ffff-ffff-ffffffffffff`}`

/** The checks that can read a long period in chunks, because each day is correct or wrong by itself. */
const checksReadInChunks: BooksCheck['key'][] = ['groups_balanced', 'allocations']

/** Adds up the pairs of figures of one check. `diff`: by how much they differ. `name`: the record with the largest difference. */
const comparePairs = (tx: Transaction, pairsSql: Sql) =>
  // Without `offset 0`, PostgreSQL calculates the two figures again for every sum that uses them.
  tx.one<{ left: number; right: number; diff: number; name: string | null }>(sql`
    select coalesce(sum(stored) filter (where is_in_report), 0)::bigint as left, coalesce(sum(counted) filter (where is_in_report), 0)::bigint as right,
      greatest(sum(abs(stored - counted)) filter (where is_in_report), sum(abs(stored - counted)) filter (where not is_in_report), 0)::bigint as diff,
      (array_agg(name order by abs(stored - counted) desc) filter (where stored <> counted and name is not null))[1] as name
    from (${pairsSql} offset 0) pair (name, stored, counted, is_in_report)`)

/**
 * SQL for each check. Its rows have four columns: a name, two figures that must be equal, and whether the report shows the sums of
 * these figures. `false`: the row compares money that another row has already counted, so that it would appear twice in the sums.
 */
const comparisonQueries = (
  shop: string,
  period: Period,
  isCheckedUnitSql = sql`id = any(array(
    select id from device where shop_id = ${shop} and ${isOnShelfSql}
    union
    select device_id from device_event where shop_id = ${shop} and ${dayInPeriodSql(period)} and from_status <> to_status
  ))`,
): Record<BooksCheck['key'], Sql> => ({
  // The balance of a money account must equal the sum of its journal lines.
  cash: sql`
    select name, balance_paisa, coalesce(paisa, 0) + (
      select coalesce(sum(debit_paisa - credit_paisa), 0) from ledger_day
      where shop_id = ${shop} and cash_account_id = cash_account.id and not ${dayInPeriodSql(period)}
    ), true
    from cash_account left join (
      select cash_account_id as id, sum(debit_paisa - credit_paisa) as paisa from journal_line
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and account = 'cash' group by 1
    ) moved using (id) where shop_id = ${shop}`,

  // Each journal entry must balance. The stored sums of each day (`ledger_day`), from which profits are read, must match the
  // journal lines.
  groups_balanced: sql`
    with line as materialized (
      select entry_id, account, sum(debit_paisa)::bigint as debit, sum(credit_paisa)::bigint as credit
      from journal_line where shop_id = ${shop} and ${dayInPeriodSql(period)} group by grouping sets ((entry_id), (account))
    )
    select case when debit <> credit then (select document_no from journal_entry where shop_id = ${shop} and id = entry_id) end,
      debit, credit, true
    from line where entry_id is not null
    union all
    select account, sum(stored), sum(counted), false from (
      select account, debit_paisa - credit_paisa as stored, 0 as counted from ledger_day where shop_id = ${shop} and ${dayInPeriodSql(period)}
      union all
      select account, 0, debit - credit from line where account is not null
    ) part group by account`,

  party_balances: sql`
    select null, (select coalesce(sum(balance_paisa), 0) from party where shop_id = ${shop} and balance_paisa <> 0),
      (select coalesce(sum(debit_paisa - credit_paisa), 0) from ledger_day where shop_id = ${shop} and account = 'people'), true
    union all
    select name, balance_paisa, paisa, false from party join (
      select party_id as id, sum(debit_paisa - credit_paisa) as paisa from journal_line
      where shop_id = ${shop} and party_id = any(array(
        select distinct party_id from journal_line where shop_id = ${shop} and ${dayInPeriodSql(period)} and account = 'people'
      )) group by 1
    ) moved using (id) where shop_id = ${shop}`,

  // For each unit, the number of times it came onto the shelf minus the number of times it left must be 1 if it is on the shelf
  // now, otherwise 0.
  stock_units: sql`
    select imei1, (${isOnShelfSql})::int,
      (select coalesce(sum(${shelfMoveSql}), 0) from device_event where shop_id = device.shop_id and device_id = device.id), true
    from device where shop_id = ${shop} and ${isCheckedUnitSql}`,

  // What is settled of each debt must match its settlements.
  allocations: sql`
    select document_no, 1, (settled_paisa = (
      select coalesce(sum(case when (document_id = debit_id) = (direction = 'in') then amount_paisa else -amount_paisa end), 0)
      from settlement where settlement.shop_id = debt.shop_id and document_id in (debit_id, credit_id)
    ))::int, true
    from debt where shop_id = ${shop} and ${dayInPeriodSql(period)}`,

  account_kinds: sql`
    select name, 1, (kind = any(${cashAccountKinds}))::int, true from cash_account where shop_id = ${shop}
    union all
    select account, 1, exists (
      select from expense_category where (shop_id = ${shop} or shop_id is null) and 'expense:' || key = account
    )::int, true
    from ledger_day where shop_id = ${shop} and ${dayInPeriodSql(period)} and account like 'expense:%'
    group by account having sum(live_net_paisa) <> 0`,
})
