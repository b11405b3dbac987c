import type { ReactNode } from 'react'
import { formatNumber } from '../../../foundation/format/index.ts'
import { tooLargeMessage } from '../../../foundation/kit/fieldMessages.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'
import { HeldMoney } from '../../../parties/payments/HeldMoney.tsx'
import type { Bill, ChangeBill } from '../bill.ts'
import type { BillFigures } from '../figures.ts'

export interface MoneyProps {
  bill: Bill
  figures: BillFigures
  change: ChangeBill
}

/** The panel for payments that change the balance of a khata. */
export const KhataPanel = ({ children }: { children: ReactNode }) => (
  <div className="space-y-4 rounded-card bg-khata-tint p-3">{children}</div>
)

export const CustomerPicker = ({
  bill,
  change,
  label = 'counter.whoTakes',
}: Omit<MoneyProps, 'figures'> & { label?: TextValue }) => (
  <div data-part="customer">
    <PartyPicker kind="customer" label={label} value={bill.party} onChange={(party) => change({ party })} />
  </div>
)

/** Shows the customer's free money, so that the user doesn't enter it as a payment again. */
export const HeldForBill = ({ figures: { total, held } }: Pick<MoneyProps, 'figures'>) => (
  <HeldMoney direction="in" due={total} held={Math.min(held, total)} />
)

/** The error message of an amount field whose value is too high. */
export const tooMuchError = (typed: number, most: number) =>
  typed > most ? tooLargeMessage(formatNumber(most)) : undefined
