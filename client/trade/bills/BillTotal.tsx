import { MoneyAmount } from '../../foundation/kit/index.ts'

/** The total in the header of a bill's page, for phones: there, the totals are far down, below the lines. */
export const BillTotal = ({ value }: { value: number }) => (
  <span className="wide:hidden">
    <MoneyAmount value={value} tone="ink" />
  </span>
)
