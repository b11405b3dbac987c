import type { Direction } from '../../../contract/money/payments.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import type { BillToPay } from './billTargets.ts'

interface Props {
  bills: BillToPay[]
  /** The total that is still owed on these bills. */
  unpaid: number
  direction: Direction
}

/** Shows which bills a payment is for. */
export function BillsToPay({ bills, unpaid, direction }: Props) {
  const billNumbers = [...new Set(bills.map((bill) => bill.document_no))]
  return (
    <div className="flex items-center justify-between gap-3 rounded-card bg-khata-tint px-4 py-3 text-khata">
      <div className="min-w-0">
        <div className="flex items-center gap-1">
          <Text text={billNumbers.length > 1 ? 'unit.forBills' : 'unit.forBill'} size="sm" tone="muted" />
          <HelpButton term="payment.forBill" size="sm" />
        </div>
        <p className="number w-fit font-bold">{billNumbers.join(', ')}</p>
      </div>
      <div className="shrink-0">
        <Text
          text={direction === 'in' ? 'unit.stillToGet' : 'unit.stillToPay'}
          size="sm"
          tone="muted"
          align="end"
        />
        <p className="number ms-auto w-fit text-lg font-bold">{formatNumber(unpaid)}</p>
      </div>
    </div>
  )
}
