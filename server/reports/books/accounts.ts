import type { Day } from '../../../contract/days.ts'
import type { AccountKind } from '../../../contract/money/books.ts'
import { nonExpenseCategories } from '../../../contract/money/expenses.ts'
import type { Paisa } from '../../../contract/money.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type BilingualText, bilingualName } from '../../core/documents/paper.ts'
import { listAccountBalances } from '../figures/by-book.ts'
import { sumKhatasOn } from '../figures/khatas.ts'

/*
 * The chart of accounts as screens show it. The ledger has one account for all khatas, which is shown as two: what people owe the
 * shop, and what the shop owes.
 */

export interface Account {
  key: string
  kind: AccountKind
  /** The name that the shop gave the account. Absent: a built-in account. */
  customName?: { name: string; name_ur: string | null }
  /** Hides the account while its balance is 0. Set for deleted money accounts and for expense categories. */
  isHiddenWhenZero?: boolean
}

const builtInAccounts: Record<string, [AccountKind, en: string, ur: string]> = {
  receivable: ['asset', "People's khatas (everyone)", 'لوگوں کے کھاتے (سب)'],
  inventory: ['asset', 'Stock at cost', 'اسٹاک (لاگت پر)'],
  payable: ['liability', "People's khatas (everyone)", 'لوگوں کے کھاتے (سب)'],
  tax_payable: ['liability', 'Tax collected, still to pay', 'وصول کیا ہوا ٹیکس، ابھی جمع کرانا ہے'],
  suspense: ['liability', 'Money not yet matched', 'مرمت وغیرہ کی رقم جس کا حساب ابھی ہونا ہے'],
  opening_cash: ['equity', 'Opening money in accounts', 'اکاؤنٹس میں شروع کی رقم'],
  equity: ['equity', "Owner's capital / opening stock", 'مالک کا سرمایہ / شروع کا اسٹاک'],
  owner_drawing: ['equity', 'Owner took', 'مالک نے لیا'],
  sales: ['income', 'Sales', 'فروخت'],
  discounts: ['income', 'Discounts', 'رعایت'],
  repair_income: ['income', 'Repair income', 'مرمت کی آمدنی'],
  other_income: ['income', 'Other income', 'دیگر آمدنی'],
  cogs: ['expense', 'Cost of goods sold', 'بکے مال کی قیمتِ خرید'],
  purchases: ['expense', 'Purchases (items)', 'خریداری (آئٹم)'],
  branch_transfer: ['other', 'Moved to / from branches', 'برانچوں کو گیا / سے آیا'],
}

export function accountWords({ key, customName }: Account): BilingualText {
  const [, en = key, ur = key] = builtInAccounts[key] ?? []
  return customName ? bilingualName(customName.name, customName.name_ur) : { en, ur }
}

/** The sign that turns debits minus credits into the account's balance: -1 for liabilities, equity and income, otherwise 1. */
export const balanceSign = ({ kind }: Account) => (['liability', 'equity', 'income'].includes(kind) ? -1 : 1)

/** Lists money accounts first and expense categories last. */
export async function listLedgerAccounts(tx: Transaction, shop: string): Promise<Account[]> {
  type Row = { key: string; hide_when_zero: boolean } & NonNullable<Account['customName']>
  const moneyAccounts = await tx.list<Row>(sql`
    select 'cash:' || id as key, name, name_ur, deleted_at is not null as hide_when_zero from cash_account where shop_id = ${shop}
    order by is_default desc, kind in ('cheque', 'remittance'), created_at, id`)
  const expenseAccounts = await tx.list<Row>(sql`
    select 'expense:' || key as key, name, name_ur, true as hide_when_zero from expense_category
    where (shop_id = ${shop} or shop_id is null) and key <> all(${nonExpenseCategories}) order by position, name`)
  const toAccounts = (kind: AccountKind, rows: Row[]) =>
    rows.map(
      ({ key, hide_when_zero, ...customName }): Account => ({
        key,
        kind,
        customName,
        isHiddenWhenZero: hide_when_zero,
      }),
    )
  return [
    ...toAccounts('asset', moneyAccounts),
    ...Object.entries(builtInAccounts).map(([key, [kind]]) => ({ key, kind })),
    ...toAccounts('expense', expenseAccounts),
  ]
}

export interface AccountWithBalance extends Account {
  /** Positive: debit. Negative: credit. */
  paisa: Paisa
  /** The number of parties behind `receivable` and `payable`. */
  count?: number
}

/**
 * Lists every account with its balance at the end of a day. The khatas are summed from the parties' stored balances, not from the
 * ledger. So if a stored balance is wrong, the balance sheet doesn't balance, and somebody notices the error.
 */
export async function listAccountsOn(tx: Transaction, shop: string, day: Day): Promise<AccountWithBalance[]> {
  const balances = new Map(
    (await listAccountBalances(tx, shop, day)).map((balance) => [balance.key, balance.balance_paisa]),
  )
  const { khatas: khataSums } = await sumKhatasOn(tx, shop, { khatas: day })
  const khataBalances: Record<string, Pick<AccountWithBalance, 'paisa' | 'count'>> = {
    receivable: { paisa: khataSums.receivable_paisa, count: khataSums.receivable_parties },
    payable: { paisa: 0 - khataSums.payable_paisa, count: khataSums.payable_parties },
  }
  const accounts = await listLedgerAccounts(tx, shop)
  // On a past day, the ledger may contain expenses of a category that was deleted later.
  const deletedAccounts = [...balances.keys()]
    .filter((key) => key.startsWith('expense:') && !accounts.some((account) => account.key === key))
    .map(deletedExpenseAccount)
  return [...accounts, ...deletedAccounts]
    .map((account) => ({ ...account, paisa: balances.get(account.key) ?? 0, ...khataBalances[account.key] }))
    .filter((account) => !account.isHiddenWhenZero || account.paisa !== 0)
}

export const deletedExpenseAccount = (key: string): Account => ({
  key,
  kind: 'expense',
  customName: { name: 'A deleted kind of expense', name_ur: 'خرچے کی ڈیلیٹ شدہ قسم' },
  isHiddenWhenZero: true,
})
