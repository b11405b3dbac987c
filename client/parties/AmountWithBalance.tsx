import { formatNumber } from '../foundation/format/index.ts'
import { MoneyAmount } from '../foundation/kit/index.ts'

interface Props {
  amount: number
  balance: number
  tone?: 'ink' | 'auto'
}

/** The amount of an account entry, with the balance after it. Negative: money that was paid out. */
export const AmountWithBalance = ({ amount, balance, tone = amount > 0 ? 'ink' : 'auto' }: Props) => (
  <span className="flex flex-col items-end">
    <MoneyAmount value={amount} tone={tone} signed />
    <span className="number text-xs text-muted">= {formatNumber(balance)}</span>
  </span>
)
