/*
 * Works out how money moved through the shop's accounts in a period and lays the result out as the
 * cash and bank section. Movements and balances come from two separate reads, are matched by
 * account id, and stay in paisa until the sums are done. `cashSection` prints what `readAuditCash`
 * returns and adds a table of remittances, which it reads itself.
 */
import { sumOf, toRupees } from '../../../../contract/money.ts'
import type { AuditCash } from '../../../../contract/reports/audit-finance.ts'
import { paymentMethodWords } from '../../../books/entry-words.ts'
import { sql, type Transaction } from '../../../core/database/database.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import { bilingualName } from '../../../core/documents/paper.ts'
import type { Asker } from '../../../core/http/requests.ts'
import { listMoneyAccountsOn, moneyReasons, readMoneyFlows } from '../../figures/money.ts'
import { type AuditPeriod, type BalanceDayName, balanceDays, dayInPeriodSql } from '../../figures/periods.ts'
import { eachInRupees } from '../../figures/rupees.ts'
import { type AuditSection, inEnglish, withTotal } from '../section.ts'
import { remittanceTable } from './international.ts'
import { translateMoneyReason } from './words.ts'

/**
 * Used twice: the report takes the English texts only, the paper takes both languages. The texts
 * describe how the sums are built, so they must change together with them.
 */
const explanations = [
  {
    en: "Money moved between the shop's own accounts is part of money in and of money out. Only the list by account type leaves it out.",
    ur: 'اپنے اکاؤنٹس کے درمیان منتقل رقم آئے اور گئے پیسے میں شامل ہے۔ صرف اکاؤنٹ کی قسم والی فہرست میں شامل نہیں۔',
  },
  {
    en: 'What was both entered and deleted within these days is left out. What was deleted later still counts here. What an older bill or payment gave back stands as a reversal, on the day of the delete.',
    ur: 'جو انہی دنوں میں لکھا اور ڈیلیٹ کیا گیا وہ شامل نہیں۔ جو بعد میں ڈیلیٹ ہوا وہ یہاں شامل ہے۔ پہلے کے ڈیلیٹ شدہ بل یا ادائیگی کی رقم ڈیلیٹ کے دن منسوخی کے طور پر درج ہے۔',
  },
]

/**
 * Shows how the money changed in the period: start + in − out = end, for each account and for all together. `flows`: the money that
 * went into and out of this account. `as_of`: the balance on the day that the user has chosen, or else at the end of the period.
 */
export async function readAuditCash(tx: Transaction, asker: Asker, period: AuditPeriod): Promise<AuditCash> {
  const moneyFlows = await readMoneyFlows(tx, asker.shop, period, 'expenses')
  // Each account comes with its balance on several days: `opening`, `closing`, `as_of` and
  // `current`.
  const allAccounts = await listMoneyAccountsOn(tx, asker.shop, balanceDays(period, asker.day))
  // Adds in paisa and converts once at the end. By default this covers hidden accounts too, even
  // those that the list below leaves out.
  const sumBalances = (day: BalanceDayName, accounts = allAccounts) =>
    toRupees(sumOf(accounts, ({ paisa }) => paisa[day]))
  // Drops a hidden account only if it started at zero and nothing moved. Such an account also
  // ended at zero, so the listed accounts still add up to the totals. A hidden account that took
  // in 500 and gave out 500 stays, although its end balance is zero.
  const visibleAccounts = allAccounts
    .map((account) => ({ ...account, flows: moneyFlows.forAccount(account.cash_account_id) }))
    .filter(({ is_hidden, paisa, flows }) => !is_hidden || paisa.opening || flows.in_paisa || flows.out_paisa)
  // The key lists start with the known reasons and then add others that occurred, each once. The
  // transfers of an account are what remains of its movements without the flows that count as in
  // or out: 1500 in, of which 1000 are inflows, makes 500 of transfers. In the payments by method,
  // a sum without matching rows would be null, so a method with incoming payments only needs
  // `coalesce` to get 0 for out.
  return {
    opening: sumBalances('opening'),
    in_total: toRupees(moneyFlows.in_paisa),
    out_total: toRupees(moneyFlows.out_paisa),
    in_keys: Object.keys({ ...moneyReasons.in, ...moneyFlows.in }),
    out_keys: Object.keys({ ...moneyReasons.out, ...moneyFlows.out }),
    in: eachInRupees(moneyFlows.in),
    out: eachInRupees(moneyFlows.out),
    closing: sumBalances('closing'),
    as_of: sumBalances('as_of'),
    current: sumBalances('current'),
    accounts: visibleAccounts.map(({ is_hidden: _, paisa, flows, ...account }) => ({
      ...account,
      opening: toRupees(paisa.opening),
      cash_in: toRupees(flows.in_paisa),
      cash_out: toRupees(flows.out_paisa),
      closing: toRupees(paisa.closing),
      transfers_in: toRupees(flows.in_paisa - flows.inflows_paisa),
      transfers_out: toRupees(flows.out_paisa - flows.outflows_paisa),
      in: eachInRupees(flows.in),
      out: eachInRupees(flows.out),
    })),
    by_kind: [...new Set(visibleAccounts.map(({ kind }) => kind))].map((kind) => {
      const accountsOfKind = visibleAccounts.filter((account) => account.kind === kind)
      // Leaves out transfers between the shop's own accounts, unlike `cash_in` and `cash_out`
      // above. If 1000 goes from the drawer to the bank, the closing balances of both kinds
      // change, but neither in nor out does. So start + in − out = end need not hold for a kind.
      return {
        kind,
        in: toRupees(sumOf(accountsOfKind, ({ flows }) => flows.inflows_paisa)),
        out: toRupees(sumOf(accountsOfKind, ({ flows }) => flows.outflows_paisa)),
        closing: sumBalances('closing', accountsOfKind),
      }
    }),
    payments_by_method: await tx.list(sql`
      select method, count(*) as count,
        rupees(coalesce(sum(amount_paisa) filter (where direction = 'in'), 0)) as "in",
        rupees(coalesce(sum(amount_paisa) filter (where direction = 'out'), 0)) as out
      from payment where shop_id = ${asker.shop} and ${dayInPeriodSql(period)} and voided_at is null
      group by method order by count desc, method`),
    notes: inEnglish(explanations),
  }
}

export const cashSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  const cash = await readAuditCash(tx, asker, period)
  // Takes its rows from the amounts in `cash.in` or `cash.out`, not from the longer key lists.
  const reasonsTable = (side: 'in' | 'out', en: string, ur: string) =>
    table(
      Object.entries(cash[side]),
      [
        column('text', 'Reason', 'وجہ', ([reason]) => translateMoneyReason(reason)),
        column('rupees', 'Amount', 'رقم', ([, amount]) => amount, withTotal),
      ],
      { title: { en, ur } },
    )
  // A generic function instead of a shared array, because two tables with different row types use
  // these columns.
  const inAndOutColumns = <Row extends { in: number; out: number }>() => [
    column('rupees', 'In', 'آئے', (row: Row) => row.in, withTotal),
    column('rupees', 'Out', 'گئے', (row: Row) => row.out, withTotal),
  ]
  // The figure for the chosen day appears only if that day isn't the end of the period, where it
  // would repeat the end balance. The table of accounts includes transfers, so that each of its
  // rows adds up from start to end.
  return section({ en: 'Cash & bank', ur: 'نقد اور بینک' }, [
    figures([
      figure('rupees', 'Start', 'شروع', cash.opening),
      figure('rupees', 'Money in', 'پیسہ آیا', cash.in_total),
      figure('rupees', 'Money out', 'پیسہ گیا', cash.out_total),
      figure('rupees', 'End', 'آخر', cash.closing, { strong: true }),
      period.as_of !== period.date_to && figure('rupees', 'On the chosen day', 'چنے ہوئے دن', cash.as_of),
      figure('rupees', 'Now', 'ابھی', cash.current),
    ]),
    reasonsTable('in', 'Where money came from', 'پیسہ کہاں سے آیا'),
    reasonsTable('out', 'Where money went', 'پیسہ کہاں گیا'),
    table(
      cash.accounts,
      [
        column('text', 'Account', 'اکاؤنٹ', (row) => bilingualName(row.name, row.name_ur)),
        column('rupees', 'Start', 'شروع', (row) => row.opening, withTotal),
        column('rupees', 'In', 'آئے', (row) => row.cash_in, withTotal),
        column('rupees', 'Out', 'گئے', (row) => row.cash_out, withTotal),
        column('rupees', 'End', 'آخر', (row) => row.closing, withTotal),
      ],
      { title: { en: 'Each account', ur: 'ہر اکاؤنٹ' } },
    ),
    table(
      cash.by_kind,
      [
        column('text', 'Account type', 'اکاؤنٹ کی قسم', (row) => paymentMethodWords[row.kind]),
        ...inAndOutColumns(),
        column('rupees', 'End', 'آخر', (row) => row.closing, withTotal),
      ],
      { title: { en: 'By channel', ur: 'اکاؤنٹ کی قسم کے حساب سے' } },
    ),
    cash.payments_by_method.length > 0 &&
      table(
        cash.payments_by_method,
        [
          column('text', 'Method', 'طریقہ', (row) => paymentMethodWords[row.method]),
          column('count', 'Payments', 'ادائیگیاں', (row) => row.count, withTotal),
          ...inAndOutColumns(),
        ],
        { title: { en: 'Khata payments by method', ur: 'کھاتے کی ادائیگیاں، طریقے کے حساب سے' } },
      ),
    await remittanceTable(tx, asker, period, maxRows),
    notes(explanations),
  ])
}
