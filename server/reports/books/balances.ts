import { type AccountKind, accountKinds } from '../../../contract/ledger/books.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { BalanceSheet, LedgerAccount, TrialBalance } from '../../../contract/reports/books.ts'
import { defineRoutes, ownerOrManager } from '../../core/http/requests.ts'
import { allowedAsOfDay } from '../figures/periods.ts'
import { type Balance, balanceSign, listAccountsOn } from './accounts.ts'

/** Three reports on the same balances: balance sheet, trial balance and chart of accounts. */
export const bookBalances = defineRoutes((on) => {
  on.get('/reports/balance-sheet', { who: ownerOrManager }, async (tx, asker, { as_of }) =>
    balanceSheetOf(await listAccountsOn(tx, asker.shop, allowedAsOfDay(asker, as_of))),
  )
  on.get('/reports/trial-balance', { who: ownerOrManager }, async (tx, asker, { as_of }) =>
    trialBalanceOf(await listAccountsOn(tx, asker.shop, allowedAsOfDay(asker, as_of))),
  )
  on.get('/reports/chart-of-accounts', { who: ownerOrManager }, async (tx, asker) =>
    chartOf(await listAccountsOn(tx, asker.shop, asker.day)),
  )
})

type Line = Pick<Balance, 'key' | 'named' | 'paisa' | 'count'>

const total = (lines: Line[]): Paisa => sumOf(lines, (line) => line.paisa)
const alwaysShown = ['receivable', 'payable', 'inventory', 'capital', 'profit']

function balanceSheetOf(accounts: Balance[]): BalanceSheet {
  const ofKind = (...kinds: AccountKind[]) => accounts.filter((account) => kinds.includes(account.kind))
  const credited = (key: string, lines: Line[]): Line => ({ key, paisa: 0 - total(lines) })
  const isDrawing = (line: Line) => line.key === 'owner_drawing'

  const assets = ofKind('asset')
  const liabilities = ofKind('liability').map((account) => ({ ...account, paisa: 0 - account.paisa }))
  const owner = [
    credited(
      'capital',
      ofKind('equity').filter((line) => !isDrawing(line)),
    ),
    // Includes the profit of bills that were live on the day of the balance sheet and voided later.
    credited('profit', ofKind('income', 'expense')),
    credited('owner_drawing', accounts.filter(isDrawing)),
    credited('branch_transfer', ofKind('other')),
  ]
  const shown = (lines: Line[]) =>
    lines
      .filter((line) => line.paisa !== 0 || line.named || alwaysShown.includes(line.key))
      .map(({ key, named, paisa, count }) => ({ key, ...named, amount: toRupees(paisa), count }))
  return {
    assets: shown(assets),
    total_assets: toRupees(total(assets)),
    liabilities: shown(liabilities),
    total_liabilities: toRupees(total(liabilities)),
    owner: shown(owner),
    total_owner: toRupees(total(owner)),
    balanced: total(assets) === total(liabilities) + total(owner),
  }
}

const byKind = (accounts: Balance[]) =>
  accountKinds.flatMap((kind) => accounts.filter((account) => account.kind === kind))

function trialBalanceOf(accounts: Balance[]): TrialBalance {
  const debit = ({ paisa }: Line) => Math.max(paisa, 0)
  const credit = ({ paisa }: Line) => Math.max(-paisa, 0)
  return {
    rows: byKind(accounts)
      .filter((account) => account.paisa !== 0)
      .map((line) => ({
        key: line.key,
        ...line.named,
        debit: toRupees(debit(line)),
        credit: toRupees(credit(line)),
      })),
    debit: toRupees(sumOf(accounts, debit)),
    credit: toRupees(sumOf(accounts, credit)),
    balanced: total(accounts) === 0,
  }
}

const chartOf = (accounts: Balance[]): LedgerAccount[] =>
  byKind(accounts).map((account) => ({
    key: account.key,
    kind: account.kind,
    ...account.named,
    balance: toRupees(balanceSign(account) * account.paisa),
  }))
