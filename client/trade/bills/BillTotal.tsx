import { MoneyAmount } from '../../foundation/kit/index.ts'

/** In the header of a bill's page: on a phone its sums stand below its lines, screens away. */
export const BillTotal = ({ value }: { value: number }) => (
  <span className="wide:hidden">
    <MoneyAmount value={value} tone="ink" />
  </span>
)
