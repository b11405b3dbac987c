import type { ReactNode } from 'react'
import type { Direction } from '../../../contract/ledger/payments.ts'
import { type Rupees, remainingRupees } from '../../../contract/money.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { Notice } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Props {
  direction: Direction
  /** What no money has paid yet, and how much of that the khata holds already. */
  due: Rupees
  held: Rupees
  children?: ReactNode
}

/** Beside what is left on a bill: nobody is asked for more than his khata holds, and his paper and messages say so, too. */
export function HeldMoney({ direction, due, held, children }: Props) {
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
