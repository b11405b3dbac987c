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
}

/** Beside what is left on a bill: nobody is asked for more than his khata holds, and his paper and messages say so, too. */
export const HeldMoney = ({ direction, due, held }: Props) =>
  held > 0 && (
    <Notice
      tone="khata"
      title={withValues(`pay.held.${direction}`, {
        held: formatNumber(held),
        owed: formatNumber(remainingRupees(due, held)),
      })}
    />
  )
