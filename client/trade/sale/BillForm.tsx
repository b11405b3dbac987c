import type { KeyboardEvent } from 'react'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { Badge, BottomBar, Button, clickMainButton, ErrorNote } from '../../foundation/kit/index.ts'
import { MissingFieldsNote } from '../../stock/form/Details.tsx'
import { IdCheckNotice } from '../../stock/IdCheckNotice.tsx'
import { isUnavailableTo, UnavailableNotice } from '../../stock/reservations/UnavailableNotice.tsx'
import { useSaleRules } from '../saleRules.ts'
import { CartLines } from './cart/CartLines.tsx'
import type { Cart } from './cart/useCart.ts'
import { hasLines, isIdCheckFlagged, isIdCheckPending } from './draft.ts'
import type { SaleDraftProps } from './figures.ts'
import { PaymentSection } from './money/PaymentSection.tsx'
import { TotalCard } from './money/TotalCard.tsx'
import { billPartNames, findNeededApproval, findUnfinishedPart } from './rules.ts'
import type { SaleSubmission } from './sending.ts'

interface Props extends SaleDraftProps {
  cart: Cart
  submission: SaleSubmission
  allowsNegativeStock: boolean
  /** The sheet that confirms the sale is open, and shows whether it is being saved. */
  isConfirming: boolean
  /** Whether the bill can be put aside. */
  canHold: boolean
  onSend: () => void
  onOpenSheet: (sheet: 'unit' | 'item' | 'hold' | 'confirm') => void
  onBackToGoods: () => void
}

const sideButtonProps = { type: 'button', size: 'md', variant: 'secondary' } as const

/** The second step: prices and payment. The total and the main button stay visible, however long the bill is. */
export function BillForm({
  cart,
  submission,
  allowsNegativeStock,
  isConfirming,
  canHold,
  onSend,
  onOpenSheet,
  onBackToGoods,
  ...draftProps
}: Props) {
  const { draft, figures, changeDraft } = draftProps
  const role = useSession(({ me }) => me?.user.role)
  const rules = useSaleRules()
  const unfinishedPart = findUnfinishedPart(draft, figures, { role, allowsNegativeStock })
  const uncheckedLine = draft.lines.find(isIdCheckFlagged) ?? draft.lines.find(isIdCheckPending)
  const unavailableLine = draft.lines.find(({ device }) => isUnavailableTo(device, draft.party?.id))
  const hasUnsellableUnit =
    submission.error instanceof ApiError && ['not_sellable', 'device_flagged'].includes(submission.error.code)

  function confirmOrSend() {
    if (cart.isLookingUpGoods) return
    submission.clearError()
    const neededApproval = findNeededApproval(draft, figures, rules)
    // The owner may just have allowed this price, so load the shop's price rules again.
    if (neededApproval === 'manager') cart.refreshTerms()
    // If free money pays a part of the bill, show again what the customer pays now: his free money may have changed in the
    // meantime.
    if (draft.lines.length || neededApproval || draft.fromKhata) onOpenSheet('confirm')
    else onSend()
  }

  // Enter completes the sale. A `<form>` could do the same, but the sheets that open from here contain forms of their own.
  function handleEnter(event: KeyboardEvent) {
    const { key, target, currentTarget, defaultPrevented } = event
    const isField = target instanceof HTMLInputElement && currentTarget.contains(target)
    if (key !== 'Enter' || !isField || defaultPrevented || target.inputMode === 'search') return
    // Prevent the browser's default action. Without this, the same key press would also activate the button that gets the focus
    // next.
    event.preventDefault()
    clickMainButton()
  }

  return (
    <div role="group" className="space-y-4" onKeyDown={handleEnter}>
      <CartLines
        {...draftProps}
        allowsNegativeStock={allowsNegativeStock}
        onPickUnit={() => onOpenSheet('unit')}
        onPickItem={() => onOpenSheet('item')}
        onAddTypedLine={() => cart.addTypedLine()}
        onAddItem={cart.addItemLine}
      />
      <PaymentSection {...draftProps} />
      {unavailableLine && <UnavailableNotice unit={unavailableLine.device} />}
      {uncheckedLine && (
        <IdCheckNotice
          unit={uncheckedLine.device}
          reason={draft.overrideReason}
          onReason={(overrideReason) => changeDraft({ overrideReason })}
        />
      )}
      {unfinishedPart && (
        // This note sticks to the bar. As a part of the bar, it would make it too tall to stay visible on a small phone.
        <div className="sticky bottom-[calc(4rem+env(safe-area-inset-bottom)+var(--foot,0px))] z-10 -mx-1 mb-0 bg-ground px-1 py-1.5 wide:bottom-(--foot,0px)">
          <MissingFieldsNote fields={[billPartNames[unfinishedPart]]} />
        </div>
      )}
      <BottomBar>
        <div className="flex-1 space-y-2">
          <TotalCard {...draftProps} />
          {hasUnsellableUnit && <Badge text="sale.notSellable" tone="bad" />}
          <ErrorNote error={submission.error} />
          <div className="flex gap-2">
            <Button
              type="button"
              data-main
              className="flex-1"
              text="sale.complete"
              missingField={unfinishedPart}
              loading={submission.isBusy && !isConfirming}
              onClick={confirmOrSend}
            />
            {!hasLines(draft) ? (
              <Button {...sideButtonProps} text="counter.whichPhone" onClick={onBackToGoods} />
            ) : (
              canHold && (
                <Button
                  {...sideButtonProps}
                  text="hold.button"
                  disabled={submission.isBusy}
                  onClick={() => onOpenSheet('hold')}
                />
              )
            )}
          </div>
        </div>
      </BottomBar>
    </div>
  )
}
