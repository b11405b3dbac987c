import { formatNumber } from '../foundation/format/index.ts'
import { MoneyAmount } from '../foundation/kit/index.ts'

/** An entry of a book, with the balance after it. Below zero it went out. */
export const RunningAmount = ({ amount, balance }: { amount: number; balance: number }) => (
  <span className="flex flex-col items-end">
    <MoneyAmount value={amount} tone={amount > 0 ? 'ink' : 'auto'} />
    <span className="number text-xs text-muted">= {formatNumber(balance)}</span>
  </span>
)
