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
  /** The `data-part` that keeps the sale from being completed. */
  unfinished: string | undefined
  isBusy: boolean
  error: unknown
  onComplete: () => void
  /** The lines of the bill. */
  children: ReactNode
  /** Stands beside the main button. */
  otherWay: ReactNode
}

/** The second step: how much, and how is it paid? The total and the way on stay in sight, however long the bill is. */
export function BillForm({ unfinished, isBusy, error, onComplete, children, otherWay, ...money }: Props) {
  // No <form>: the cards hold buttons of every kind, and a sheet opened from here has a form of its own.
  function heedEnter(event: KeyboardEvent) {
    const { key, target, currentTarget, defaultPrevented } = event
    const isField = target instanceof HTMLInputElement && currentTarget.contains(target)
    if (key !== 'Enter' || !isField || defaultPrevented || target.inputMode === 'search') return
    // Or the same stroke would press the button that takes the focus next.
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
