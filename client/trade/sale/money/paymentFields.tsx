import type { ReactNode } from 'react'
import { formatNumber } from '../../../foundation/format/index.ts'
import { tooLargeMessage } from '../../../foundation/kit/fieldMessages.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'
import { CoveredAmountNotice } from '../../../parties/payments/CoveredAmountNotice.tsx'
import type { SaleDraftProps } from '../figures.ts'

/** The panel for payments that change the balance of a khata. */
export const KhataPanel = ({ children }: { children: ReactNode }) => (
  <div className="space-y-4 rounded-card bg-khata-tint p-3">{children}</div>
)

export const CustomerPicker = ({
  draft,
  changeDraft,
  label = 'counter.whoTakes',
}: Omit<SaleDraftProps, 'figures'> & { label?: TextValue }) => (
  <div data-part="customer">
    <PartyPicker
      kind="customer"
      label={label}
      value={draft.party}
      onChange={(party) => changeDraft({ party })}
    />
  </div>
)

/** Shows the customer's free money, so that the user doesn't enter it as a payment again. */
export const FreeMoneyNotice = ({ figures: { total, freeMoney } }: Pick<SaleDraftProps, 'figures'>) => (
  <CoveredAmountNotice direction="in" unpaid={total} coveredAmount={Math.min(freeMoney, total)} />
)

/** The error message of an amount field whose value is too high. */
export const tooLargeError = (value: number, max: number) =>
  value > max ? tooLargeMessage(formatNumber(max)) : undefined
