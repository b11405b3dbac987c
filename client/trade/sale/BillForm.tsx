import type { KeyboardEvent, ReactNode } from 'react'
import { ApiError } from '../../foundation/connection/requests.ts'
import { Badge, BottomBar, Button, clickMainButton, ErrorNote } from '../../foundation/kit/index.ts'
import { IdCheckNotice } from '../../stock/IdCheckNotice.tsx'
import { isReservedForOther, ReservedNotice } from '../../stock/reservations/ReservedNotice.tsx'
import { isFlagged, isPending } from './bill.ts'
import { PaymentSection } from './money/PaymentSection.tsx'
import type { MoneyProps } from './money/pieces.tsx'
import { TotalCard } from './money/TotalCard.tsx'

interface Props extends MoneyProps {
  /** The `data-part` of the element that prevents the sale from being completed. */
  unfinished: string | undefined
  isBusy: boolean
  error: unknown
  onComplete: () => void
  /** The lines of the bill. */
  children: ReactNode
  /** Another button, next to the main one. */
  otherWay: ReactNode
}

/** The second step: prices and payment. The total and the main button stay visible, however long the bill is. */
export function BillForm({ unfinished, isBusy, error, onComplete, children, otherWay, ...money }: Props) {
  // Enter completes the sale. A `<form>` could do the same, but the sheets that open from here contain forms of their own.
  function heedEnter(event: KeyboardEvent) {
    const { key, target, currentTarget, defaultPrevented } = event
    const isField = target instanceof HTMLInputElement && currentTarget.contains(target)
    if (key !== 'Enter' || !isField || defaultPrevented || target.inputMode === 'search') return
    // Prevent the browser's default action. Without this, the same key press would also activate the button that gets the focus
    // next.
    event.preventDefault()
    clickMainButton()
  }

  const { bill, change } = money
  const unchecked = bill.lines.find(isFlagged) ?? bill.lines.find(isPending)
  const kept = bill.lines.find(({ device }) => isReservedForOther(device, bill.party?.id))
  const isUnsellable = error instanceof ApiError && ['not_sellable', 'device_flagged'].includes(error.code)
  return (
    <div role="group" className="space-y-4" onKeyDown={heedEnter}>
      {children}
      <PaymentSection {...money} />
      {kept && <ReservedNotice unit={kept.device} />}
      {unchecked && (
        <IdCheckNotice
          unit={unchecked.device}
          reason={bill.overrideReason}
          onReason={(overrideReason) => change({ overrideReason })}
        />
      )}
      <BottomBar>
        <div className="flex-1 space-y-2">
          <TotalCard {...money} />
          {isUnsellable && <Badge text="sale.notSellable" tone="bad" />}
          <ErrorNote error={error} />
          <div className="flex gap-2">
            <Button
              type="button"
              data-main
              className="flex-1"
              text="sale.complete"
              missing={unfinished}
              loading={isBusy}
              onClick={onComplete}
            />
            {otherWay}
          </div>
        </div>
      </BottomBar>
    </div>
  )
}
