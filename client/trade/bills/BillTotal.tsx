import { MoneyAmount } from '../../foundation/kit/index.ts'

/** Shows the total at the top of the page on a phone, where the goods come first. */
export const BillTotal = ({ value }: { value: number }) => (
  <span className="wide:hidden">
    <MoneyAmount value={value} tone="ink" />
  </span>
)
