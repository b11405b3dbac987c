import { formatNumber } from '../foundation/format/index.ts'
import { MoneyAmount } from '../foundation/kit/index.ts'

interface Props {
  amount: number
  balance: number
}

/**
 * The amount of an entry, with the balance after it. Negative: the entry lowers the balance. The colour tells that, and the amount
 * has no sign.
 */
export const AmountWithBalance = ({ amount, balance }: Props) => (
  <span className="flex flex-col items-end">
    <MoneyAmount value={amount} tone={amount > 0 ? 'ink' : 'auto'} />
    <span className="number text-xs text-muted">= {formatNumber(balance)}</span>
  </span>
)
