import { accounts } from './accounts.ts'
import { dayClose } from './day-close.ts'
import { expenseCategories } from './expense-categories.ts'
import { expenses } from './expenses.ts'
import { lending } from './lending.ts'
import { openingBalances } from './opening-balances.ts'
import { payments } from './payments.ts'
import { receipts } from './receipt.ts'
import { statements } from './statements.ts'

export const moneyRoutes = [
  statements,
  openingBalances,
  payments,
  receipts,
  lending,
  accounts,
  expenses,
  expenseCategories,
  dayClose,
].flat()
