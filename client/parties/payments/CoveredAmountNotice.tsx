import type { Direction } from '../../../contract/money/payments.ts'
import { type Rupees, subtractRupees } from '../../../contract/money.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { Notice } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Props {
  direction: Direction
  /** `unpaid`: the unpaid part of the bill. `coveredAmount`: how much of it is already covered, for example by an advance. */
  unpaid: Rupees
  coveredAmount: Rupees
}

/** Tells the user how much of a bill is already covered, for example by an advance, so that he pays or collects only the rest. */
export function CoveredAmountNotice({ direction, unpaid, coveredAmount }: Props) {
  if (coveredAmount <= 0) return null
  const amountToPay = subtractRupees(unpaid, coveredAmount)
  return (
    <Notice
      tone="khata"
      title={withValues(amountToPay ? `pay.held.${direction}` : `pay.heldAll.${direction}`, {
        held: formatNumber(coveredAmount),
        owed: formatNumber(amountToPay),
      })}
    />
  )
}
