import { MoneyAmount } from '../../foundation/kit/index.ts'

/** Shows a bill's total at the top of the page. Only on a phone, where the sums are far down, below the goods. */
export const BillTotal = ({ value }: { value: number }) => (
  <span className="wide:hidden">
    <MoneyAmount value={value} tone="ink" />
  </span>
)
