/*
 * Reads the movements of one account in a period, with a running balance, as a page or as an
 * exported paper. Both routes resolve the period and the account first, then call readLedger,
 * which takes the sums from ledger_day and the lines from journal_line. Amounts stay in paisa
 * until the page converts them or the paper formats them. Receivable and payable are a special
 * case: they share one journal account, and their opening balance is counted back from the
 * balances stored in party.
 */
import type { Day } from '../../../contract/days.ts'
import { maxLedgerRows } from '../../../contract/money/books.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { LedgerPage, LedgerRow } from '../../../contract/reports/books.ts'
import { entryWords, translateMemo } from '../../books/entry-words.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, figure, figures, table } from '../../core/documents/content.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { listMonthByMonth } from '../../core/periods.ts'
import { entryPartySql, urduExpenseMemoSql } from '../../money/account-book.ts'
import { dayInPeriodSql, type Period, readPeriod } from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'
import {
  type Account,
  accountWords,
  balanceSign,
  deletedExpenseAccount,
  listLedgerAccounts,
} from './accounts.ts'

/** Lists every journal line of one account. */
export const generalLedger = defineRoutes((on) => {
  on.get('/reports/general-ledger', { who: ownerOrManager }, readLedgerPage)
  on.get('/exports/general-ledger', { who: ownerOrManager, toleratesChanges: true }, exportLedger)
})

async function readLedgerPage(
  tx: Transaction,
  asker: Asker,
  query: RequestTo<'GET /reports/general-ledger'>,
): Promise<LedgerPage> {
  const period = readPeriod(asker, query)
  const account = await readAccount(tx, asker.shop, query.account)
  const { rows, ...sums } = await readLedger(
    tx,
    asker.shop,
    account,
    period,
    Math.min(query.limit, maxLedgerRows),
  )
  // Counts the lines without the limit. The truncated flag compares this count with maxLedgerRows
  // and not with the requested limit, so asking for 2 rows of a short ledger doesn't set it.
  const { count } = await tx.one<{ count: number }>(
    sql`select count(*) as count ${fromJournalLinesSql(asker.shop, account, period)}`,
  )
  return {
    account: { key: account.key, ...account.customName },
    ...inRupees(sums),
    rows: rows.map(inRupees),
    count,
    truncated: count > maxLedgerRows,
  }
}

async function exportLedger(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/general-ledger'>) {
  const period = readPeriod(asker, query)
  const account = await readAccount(tx, asker.shop, query.account)
  const paper = await createPaper(tx, asker, query)
  // Reads the months one at a time and without a row limit. Each month has its own opening
  // balance, which continues from the month before it, so the running balances fit together across
  // months.
  const months = await listMonthByMonth(period, async (month) => [
    await readLedger(tx, asker.shop, account, month, null),
  ])
  // The months arrive latest first, so the last element holds the opening balance of the whole
  // period and the first its closing balance. The call to reverse changes the array in place, so
  // both must be read before it, as the order of these properties ensures.
  const ledger = {
    opening_paisa: months.at(-1)!.opening_paisa,
    debit_paisa: sumOf(months, (month) => month.debit_paisa),
    credit_paisa: sumOf(months, (month) => month.credit_paisa),
    closing_paisa: months[0]!.closing_paisa,
    rows: months.reverse().flatMap(({ rows }) => rows),
  }
  const name = accountWords(account)
  const closingText = paper.formatPaisa(ledger.closing_paisa)
  return exportReport(paper, {
    title: { en: `General ledger: ${name.en}`, ur: `جنرل لیجر: ${name.ur}` },
    secret: true,
    period,
    about: [
      isKhataAccount(account) && {
        en: 'Above zero people owe the shop, below zero the shop owes them.',
        ur: 'صفر سے اوپر لوگوں نے دکان کو دینا ہے، صفر سے نیچے دکان نے لوگوں کو۔',
      },
    ],
    content: ledgerBlocks(ledger),
    result: { en: `The balance at the end is ${closingText}.`, ur: `آخر میں بیلنس ${closingText} ہے۔` },
  })
}

function ledgerBlocks({ rows, ...sums }: Awaited<ReturnType<typeof readLedger>>): Block[] {
  // A void is marked as reversed too, but its type already says what it is. The suffix therefore
  // goes to the original alone: a reversed invoice gets it, and invoice_void doesn't.
  const describeType = ({ type, reversed }: Row) => {
    const { en, ur } = entryWords[type]
    return reversed && !type.endsWith('_void') ? { en: `${en} (deleted)`, ur: `${ur} (ڈیلیٹ)` } : { en, ur }
  }
  // A debit or credit of zero becomes an empty cell. The balance column ends with the closing
  // balance, because a sum of running balances has no meaning.
  return [
    figures([
      figure('money', 'Balance before', 'پہلے کا بیلنس', sums.opening_paisa),
      figure('money', 'Debit', 'ڈیبٹ', sums.debit_paisa),
      figure('money', 'Credit', 'کریڈٹ', sums.credit_paisa),
      figure('money', 'Balance at the end', 'آخر کا بیلنس', sums.closing_paisa, { strong: true }),
    ]),
    table(rows, [
      column('day', 'Date', 'تاریخ', (row) => row.date),
      column('text', 'Type', 'قسم', describeType),
      column('code', 'No.', 'نمبر', (row) => row.no),
      column('text', 'Person', 'نام', (row) => row.party_name),
      column('text', 'Details', 'تفصیل', ({ memo, memo_ur }) => memo && { en: memo, ur: memo_ur ?? memo }),
      column('money', 'Debit', 'ڈیبٹ', (row) => row.debit_paisa || null, { total: 'sum' }),
      column('money', 'Credit', 'کریڈٹ', (row) => row.credit_paisa || null, { total: 'sum' }),
      column('money', 'Balance', 'بیلنس', (row) => row.balance_paisa, { total: () => sums.closing_paisa }),
    ]),
  ]
}

/**
 * Compares the requested key with the keys of this shop's accounts, so a cash id reaches the
 * ledger queries only if it is one of them. A malformed id and an account of another shop end in
 * the same refusal.
 */
async function readAccount(tx: Transaction, shop: string, key: string): Promise<Account> {
  const account = (await listLedgerAccounts(tx, shop)).find((candidate) => candidate.key === key)
  if (account) return account
  // A category that is no longer listed can still have entries. Its ledger stays readable if
  // ledger_day has a row for it in this shop.
  const wasUsed =
    key.startsWith('expense:') &&
    (await tx.find(
      sql`select true as found from ledger_day where shop_id = ${shop} and account = ${key} limit 1`,
    ))
  if (!wasUsed) throw new Refusal('unknown_account')
  return deletedExpenseAccount(key)
}

/**
 * The journal keeps both under the one account people, so the two keys select the same lines and
 * give the same net balance.
 */
const isKhataAccount = ({ key }: Account) => key === 'receivable' || key === 'payable'

/** Condition for a row of `journal_line` or `ledger_day` that belongs to the account. */
const belongsToAccountSql = (account: Account) =>
  account.key.startsWith('cash:')
    ? sql`cash_account_id = ${account.key.slice('cash:'.length)}`
    : sql`account = ${isKhataAccount(account) ? 'people' : account.key} and cash_account_id is null`

// The condition `party_id is null` is true for every account except khatas. PostgreSQL uses the index `journal_line_account` only
// if the query contains this condition.
const fromJournalLinesSql = (shop: string, account: Account, period: Period) => sql`
  from journal_line where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${belongsToAccountSql(account)}
    and ${isKhataAccount(account) ? sql`true` : sql`party_id is null`}`

/** The balance before a day, as debits minus credits. */
function balanceBeforeSql(shop: string, account: Account, day: Day) {
  const sumMovementsSql = (dayConditionSql: Sql) => sql`(
    select coalesce(sum(debit_paisa - credit_paisa), 0) from ledger_day where shop_id = ${shop} and ${dayConditionSql} and ${belongsToAccountSql(account)}
  )`
  // Other accounts add up the days before the period, while khatas count back from today. If
  // 10,000 is stored now and 3,000 was added since the day began, the balance before it was 7,000.
  // The day itself must be in the subtraction, and a wrong stored balance shifts the result.
  if (!isKhataAccount(account)) return sumMovementsSql(sql`day < ${day}`)
  const todaysBalanceSql = sql`(select coalesce(sum(balance_paisa), 0) from party where shop_id = ${shop} and balance_paisa <> 0)`
  return sql`${todaysBalanceSql} - ${sumMovementsSql(sql`day >= ${day}`)}`
}

type Row = Omit<LedgerRow, 'debit' | 'credit' | 'balance'> &
  Record<`${'debit' | 'credit' | 'balance'}_paisa`, Paisa>

/** Reads the first `limit` lines of the period, or all lines if `limit` is `null`. */
async function readLedger(
  tx: Transaction,
  shop: string,
  account: Account,
  period: Period,
  limit: number | null,
) {
  // Turns debits minus credits into the sign in which the account is shown. Sales grow with
  // credits, so a debit of 60,000 takes them from 97,100 down to 37,100. Khatas keep 1, where
  // above zero means that people owe the shop.
  const sign = isKhataAccount(account) ? 1 : balanceSign(account)
  // Without a group by, this gives one row even if no day matches, and coalesce turns the empty
  // sums into 0. A period without movements therefore still has its opening balance.
  const sums = await tx.one<Record<`${'opening' | 'debit' | 'credit'}_paisa`, Paisa>>(sql`
    select (${sign}::int * (${balanceBeforeSql(shop, account, period.date_from)}))::bigint as opening_paisa,
      coalesce(sum(debit_paisa), 0)::bigint as debit_paisa, coalesce(sum(credit_paisa), 0)::bigint as credit_paisa
    from ledger_day where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${belongsToAccountSql(account)}`)
  // The limit applies in the subquery, before the running balance is added up. The balances stay
  // right because the limit keeps the earliest lines and the sum starts from the opening balance.
  // Both steps must sort by day and then id, which breaks ties within a day. In PostgreSQL a null
  // limit means no limit, and offset 0 keeps the planner from merging the entry lookup into the
  // outer query.
  const rows = await listViaJson<Omit<Row, 'memo_ur'> & { expense_ur: string | null }>(
    tx,
    sql`
    select entry.type, entry.document_no as no, line.day as date, entry.memo, ${urduExpenseMemoSql} as expense_ur, entry.reversed, debit_paisa, credit_paisa,
      (select name from party where shop_id = ${shop} and id = coalesce(line.party_id, ${entryPartySql})) as party_name,
      (${sums.opening_paisa}::bigint + ${sign}::int * sum(debit_paisa - credit_paisa) over (order by line.day, line.id))::bigint as balance_paisa
    from (
      select entry_id, id, day, party_id, debit_paisa, credit_paisa ${fromJournalLinesSql(shop, account, period)} order by day, id limit ${limit}
    ) line
    cross join lateral (select * from journal_entry where shop_id = ${shop} and id = line.entry_id offset 0) entry
    order by line.day, line.id`,
  )
  // The closing balance comes from the sums, so it is right even if the limit cut off rows. The
  // Urdu memo is the expense text if there is one, then the translated memo, then null.
  return {
    ...sums,
    closing_paisa: sums.opening_paisa + sign * (sums.debit_paisa - sums.credit_paisa),
    rows: rows.map(({ expense_ur, ...row }) => ({
      ...row,
      memo_ur: expense_ur ?? translateMemo(row.memo)?.ur ?? null,
    })),
  }
}
