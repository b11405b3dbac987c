import type { ReactNode } from 'react'
import type { Direction } from '../../../contract/ledger/payments.ts'
import { type Rupees, remainingRupees } from '../../../contract/money.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { Notice } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Props {
  direction: Direction
  /** `due`: the unpaid part of the bill. `held`: how much of it is already covered, for example by an advance. */
  due: Rupees
  held: Rupees
  children?: ReactNode
}

/** Tells the user how much of a bill is already covered, for example by an advance, so that he pays or collects only the rest. */
export function CoveredAmountNotice({ direction, due, held, children }: Props) {
  if (held <= 0) return null
  const owed = remainingRupees(due, held)
  return (
    <Notice
      tone="khata"
      title={withValues(owed ? `pay.held.${direction}` : `pay.heldAll.${direction}`, {
        held: formatNumber(held),
        owed: formatNumber(owed),
      })}
    >
      {children}
    </Notice>
  )
}
