import { type AccountKind, accountKinds } from '../../../contract/money/books.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { BalanceSheet, LedgerAccount, TrialBalance } from '../../../contract/reports/books.ts'
import { defineRoutes, ownerOrManager } from '../../core/http/requests.ts'
import { allowedAsOfDay } from '../figures/periods.ts'
import { type AccountWithBalance, balanceSign, listAccountsOn } from './accounts.ts'

/** Three reports on the same balances: balance sheet, trial balance and chart of accounts. */
export const bookBalances = defineRoutes((on) => {
  on.get('/reports/balance-sheet', { who: ownerOrManager }, async (tx, asker, { as_of }) =>
    toBalanceSheet(await listAccountsOn(tx, asker.shop, allowedAsOfDay(asker, as_of))),
  )
  on.get('/reports/trial-balance', { who: ownerOrManager }, async (tx, asker, { as_of }) =>
    toTrialBalance(await listAccountsOn(tx, asker.shop, allowedAsOfDay(asker, as_of))),
  )
  on.get('/reports/chart-of-accounts', { who: ownerOrManager }, async (tx, asker) =>
    toChartOfAccounts(await listAccountsOn(tx, asker.shop, asker.day)),
  )
})

type Line = Pick<AccountWithBalance, 'key' | 'customName' | 'paisa' | 'count'>

const sumLines = (lines: Line[]): Paisa => sumOf(lines, (line) => line.paisa)
const alwaysShownKeys = ['receivable', 'payable', 'inventory', 'capital', 'profit']

function toBalanceSheet(accounts: AccountWithBalance[]): BalanceSheet {
  const accountsOfKind = (...kinds: AccountKind[]) =>
    accounts.filter((account) => kinds.includes(account.kind))
  const createOwnerLine = (key: string, lines: Line[]): Line => ({ key, paisa: 0 - sumLines(lines) })
  const isOwnerDrawing = (line: Line) => line.key === 'owner_drawing'

  const assets = accountsOfKind('asset')
  const liabilities = accountsOfKind('liability').map((account) => ({ ...account, paisa: 0 - account.paisa }))
  const ownerLines = [
    createOwnerLine(
      'capital',
      accountsOfKind('equity').filter((line) => !isOwnerDrawing(line)),
    ),
    // Includes the profit of bills that were live on the day of the balance sheet and voided later.
    createOwnerLine('profit', accountsOfKind('income', 'expense')),
    createOwnerLine('owner_drawing', accounts.filter(isOwnerDrawing)),
    createOwnerLine('branch_transfer', accountsOfKind('other')),
  ]
  const toAnswerLines = (lines: Line[]) =>
    lines
      .filter((line) => line.paisa !== 0 || line.customName || alwaysShownKeys.includes(line.key))
      .map(({ key, customName, paisa, count }) => ({ key, ...customName, amount: toRupees(paisa), count }))
  return {
    assets: toAnswerLines(assets),
    total_assets: toRupees(sumLines(assets)),
    liabilities: toAnswerLines(liabilities),
    total_liabilities: toRupees(sumLines(liabilities)),
    owner: toAnswerLines(ownerLines),
    total_owner: toRupees(sumLines(ownerLines)),
    balanced: sumLines(assets) === sumLines(liabilities) + sumLines(ownerLines),
  }
}

const sortByKind = (accounts: AccountWithBalance[]) =>
  accountKinds.flatMap((kind) => accounts.filter((account) => account.kind === kind))

function toTrialBalance(accounts: AccountWithBalance[]): TrialBalance {
  const debitAmount = ({ paisa }: Line) => Math.max(paisa, 0)
  const creditAmount = ({ paisa }: Line) => Math.max(-paisa, 0)
  return {
    rows: sortByKind(accounts)
      .filter((account) => account.paisa !== 0)
      .map((line) => ({
        key: line.key,
        ...line.customName,
        debit: toRupees(debitAmount(line)),
        credit: toRupees(creditAmount(line)),
      })),
    debit: toRupees(sumOf(accounts, debitAmount)),
    credit: toRupees(sumOf(accounts, creditAmount)),
    balanced: sumLines(accounts) === 0,
  }
}

const toChartOfAccounts = (accounts: AccountWithBalance[]): LedgerAccount[] =>
  sortByKind(accounts).map((account) => ({
    key: account.key,
    kind: account.kind,
    ...account.customName,
    balance: toRupees(balanceSign(account) * account.paisa),
  }))
