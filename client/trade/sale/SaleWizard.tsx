import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { isBeingSent, useResumeIfSending } from '../../foundation/connection/entries.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { useDraftedEntry, useDraftState, useFormKey } from '../../foundation/drafts.ts'
import { EmptyNote, LoadState, PageHeader, StepsBar } from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { BillForm } from './BillForm.tsx'
import { PickSheets } from './cart/PickSheets.tsx'
import { PickStep } from './cart/PickStep.tsx'
import { useStockSearch } from './cart/StockList.tsx'
import { MissedScanNote, PendingScans, useCartScans } from './cart/scanning.tsx'
import { useCart } from './cart/useCart.ts'
import { useShopSettingsForSale } from './counterReads.ts'
import { hasLines, newSaleDraft, useSaleDraft } from './draft.ts'
import { calculateSaleFigures } from './figures.ts'
import { useFillFromUrl, useReopenWaitingSale } from './fillFromUrl.ts'
import { HeldSalesSheet } from './held/HeldSales.tsx'
import { HoldSheet } from './held/HoldSheet.tsx'
import type { ResumedSale } from './held/resume.ts'
import { isApprovalError, SaleConfirmDialog } from './SaleConfirmDialog.tsx'
import { SaleDone } from './SaleDone.tsx'
import { type LastBill, SaleNotices } from './SaleNotices.tsx'
import { useSaleSubmission } from './sending.ts'

const [pickStepIndex, billStepIndex, doneStepIndex] = [0, 1, 2]

/** The sale screen: goods, prices, payment, receipt. It also edits a saved sale by replacing it. */
export function SaleWizard() {
  return <SaleForm key={useFormKey()} />
}

/** Holds the bill, which both steps and all sheets share, and decides which of them is shown. */
function SaleForm() {
  const isWide = useIsWideScreen()
  const { shop, allowsNegativeStock } = useShopSettingsForSale()

  const [step, setStep] = useDraftState('sale.step', pickStepIndex)
  const wizard = useWizardStep(step, setStep, doneStepIndex)
  const [draft, changeDraft] = useSaleDraft()
  const figures = calculateSaleFigures(draft, shop)
  const draftProps = { draft, figures, changeDraft }
  const entry = useDraftedEntry('sale.')
  const [sheet, setSheet] = useState<'unit' | 'item' | 'hold' | 'heldSales' | 'confirm'>()
  const closeSheet = () => setSheet(undefined)
  const [lastBill, setLastBill] = useState<LastBill>({})
  const { receipt } = lastBill

  const search = useStockSearch()
  const cart = useCart(draft, changeDraft, allowsNegativeStock, handleGoodsAdded)
  const submission = useSaleSubmission(draftProps, cart, entry)
  const editLoadState = useFillFromUrl(draft, changeDraft, cart, () => wizard.go(billStepIndex))
  const loadState = useReopenWaitingSale(draft, entry, openResumedSale) ?? editLoadState
  const scans = useCartScans(cart, {
    isEnabled: !receipt,
    underSheet: sheet === 'unit' || sheet === 'confirm',
    isLocked: () => isBeingSent(entry) || submission.isPending || loadState !== undefined,
    allowsNegativeStock,
  })
  // The sale on the screen, if it is also in the outbox. Such a sale can't be held, because it could then be booked twice. An edit
  // can't be held, either.
  const waitingSale = useOutbox(({ queue }) => queue.find(({ id }) => id === entry.key))
  const canHold = !waitingSale && !draft.replaces

  const isHeldSaleEmptied = canHold && draft.heldSaleId !== null && !hasLines(draft)
  // If the user removes all goods of a resumed sale, what he adds next is another sale. The held one stays in the list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, when the last goods are removed
  useEffect(() => {
    if (!isHeldSaleEmptied) return
    entry.key = newUuid()
    entry.isTypedAnew = false
    changeDraft({ heldSaleId: null })
  }, [isHeldSaleEmptied])

  function handleGoodsAdded() {
    closeSheet()
    search.clearSingleMatch()
    wizard.go(billStepIndex)
  }

  function openResumedSale({ draft, ...unavailableGoods }: ResumedSale, isPreviousBillHeld = false) {
    changeDraft(draft)
    setLastBill({ isHeld: isPreviousBillHeld, ...unavailableGoods })
    closeSheet()
    submission.clearError()
    wizard.go(billStepIndex)
  }

  function send(pin?: string) {
    if (submission.isBusy) return
    submission.submitSale(pin).then(
      (sale) =>
        startNewSale(sale ? { receipt: { sale, changeToGive: figures.changeToGive } } : { isQueued: true }),
      // If the sale needs the owner's approval, open the confirm sheet, where he can enter his PIN.
      (error) => isApprovalError(error) && setSheet('confirm'),
    )
  }

  function handleHeld() {
    entry.end()
    startNewSale({ isHeld: true })
  }

  /** Starts a new bill, and shows what became of the last one. Its receipt hides the new bill until the user continues. */
  function startNewSale(lastBill: LastBill = {}) {
    changeDraft(newSaleDraft())
    setLastBill(lastBill)
    closeSheet()
    scans.clearMissedScan()
    search.clear()
    submission.clearError()
    wizard.finish(lastBill.receipt ? doneStepIndex : pickStepIndex)
    if (!lastBill.receipt) entry.begin()
  }

  useResumeIfSending(entry, send)
  // While the last receipt is shown, F2 or the menu starts the next sale.
  useRestartOnNewVisit(Boolean(receipt), () => startNewSale())

  // The confirm sheet must not show old amounts, so close it.
  const closeConfirmSheet = useEffectEvent(() => sheet === 'confirm' && !submission.isPending && closeSheet())
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever the amounts change
  useEffect(() => void closeConfirmSheet(), [figures.total, figures.paid])

  // On a wide screen, the first two steps are one page.
  const pageIndex = isWide && !receipt ? pickStepIndex : step
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls each new page to its top
  useLayoutEffect(() => void window.scrollTo(0, 0), [pageIndex])

  const stepProps = { cart, canHold, onOpenSheet: setSheet }
  const pickStep = <PickStep {...stepProps} search={search} heldSaleId={draft.heldSaleId} />
  const billStep = (
    <BillForm
      {...stepProps}
      {...draftProps}
      allowsNegativeStock={allowsNegativeStock}
      submission={submission}
      isConfirming={sheet === 'confirm'}
      onSend={send}
      onBackToGoods={() => wizard.go(pickStepIndex)}
    />
  )
  return (
    // Ignore taps while the bill is being sent: what is changed then wouldn't be saved. `inert` would also remove the focus.
    <div className={`space-y-3 ${submission.isPending ? 'pointer-events-none' : ''}`}>
      <PageHeader title="counter.sell" help="sale.page" onBack={wizard.back} />
      {!isWide && (
        <StepsBar
          steps={['counter.whichPhone', 'counter.howMuch', 'counter.doneTitle']}
          current={step}
          onStep={receipt ? undefined : wizard.go}
        />
      )}
      <SaleNotices {...draftProps} waitingSale={waitingSale} lastBill={lastBill} />
      <PendingScans codes={scans.codesBeingLookedUp} />
      {scans.missed && <MissedScanNote missedScan={scans.missed} />}

      {receipt ? (
        <SaleDone {...receipt} onNewSale={() => startNewSale()} />
      ) : loadState ? (
        <LoadState {...loadState} />
      ) : isWide ? (
        <div className="grid grid-cols-[minmax(0,1fr)_minmax(0,1.15fr)] items-start gap-6">
          {pickStep}
          {hasLines(draft) ? billStep : <EmptyBill />}
        </div>
      ) : step === pickStepIndex ? (
        pickStep
      ) : (
        billStep
      )}

      <PickSheets
        kind={sheet === 'unit' || sheet === 'item' ? sheet : undefined}
        draft={draft}
        search={search}
        cart={cart}
        allowsNegativeStock={allowsNegativeStock}
        onClose={closeSheet}
      />
      {sheet === 'hold' && (
        <HoldSheet
          draft={draft}
          total={figures.total}
          entry={entry}
          onHeld={handleHeld}
          onClose={closeSheet}
        />
      )}
      {sheet === 'heldSales' && (
        <HeldSalesSheet
          draft={draft}
          total={figures.total}
          entry={entry}
          onResume={openResumedSale}
          onClose={closeSheet}
        />
      )}
      {sheet === 'confirm' && (
        <SaleConfirmDialog
          {...draftProps}
          submission={submission}
          onConfirm={send}
          onHold={canHold ? () => setSheet('hold') : undefined}
          onClose={closeSheet}
        />
      )}
    </div>
  )
}

const EmptyBill = () => (
  <div className="rounded-card border-2 border-dashed border-line py-16">
    <EmptyNote text="counter.tapPhone" />
  </div>
)
