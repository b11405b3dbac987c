import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { minReasonLength } from '../../../contract/reasons.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { isBeingSent, useResumeIfSending } from '../../foundation/connection/entries.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { isStaleRecordError } from '../../foundation/corrections/index.ts'
import { useDraftedEntry, useDraftState, useFormKey } from '../../foundation/drafts.ts'
import { blockTapsBriefly, EmptyNote, LoadState, PageHeader, StepsBar } from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { reloadPartyIfFreeMoneySpent } from '../customer.ts'
import { useSaleRules } from '../saleRules.ts'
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
import { HeldSalesButton, HeldSalesSheet } from './held/HeldSales.tsx'
import { HoldSheet } from './held/HoldSheet.tsx'
import type { ResumedSale } from './held/resume.ts'
import { toSaleRequest } from './request.ts'
import { findNeededApproval, findUnfinishedPart } from './rules.ts'
import { isApprovalError, SaleConfirmDialog } from './SaleConfirmDialog.tsx'
import { SaleDone } from './SaleDone.tsx'
import { type SaleNoticeState, SaleNotices } from './SaleNotices.tsx'
import { useSaleSubmission } from './sending.ts'

const [pickStepIndex, billStepIndex, doneStepIndex] = [0, 1, 2]

/** The sale screen: goods, prices, payment, receipt. It also edits a saved sale by replacing it. */
export function SaleWizard() {
  return <SaleForm key={useFormKey()} />
}

function SaleForm() {
  const isWide = useIsWideScreen()
  const role = useSession(({ me }) => me?.user.role)
  const { shop, allowsNegativeStock } = useShopSettingsForSale()
  const rules = useSaleRules()

  const [step, setStep] = useDraftState('sale.step', pickStepIndex)
  const wizard = useWizardStep(step, setStep, doneStepIndex)
  const [draft, changeDraft] = useSaleDraft()
  const entry = useDraftedEntry('sale.')
  const [sheet, setSheet] = useState<'unit' | 'item' | 'hold' | 'heldSales' | 'confirm'>()
  const [noticeState, setNoticeState] = useState<SaleNoticeState>({})
  const [receipt, setReceipt] = useState<{ sale: SavedSale; changeToGive: number }>()
  const closeSheet = () => setSheet(undefined)

  const editedSale = draft.replaces
  // The sale on the screen, if it is also in the outbox. Such a sale can't be held, because it could then be booked twice. An edit
  // can't be held, either.
  const waitingSale = useOutbox(({ queue }) => queue.find(({ id }) => id === entry.key))
  const canHold = !waitingSale && !editedSale
  const submission = useSaleSubmission(draft, shop, entry)
  const search = useStockSearch()
  const cart = useCart(draft, changeDraft, allowsNegativeStock, () => {
    closeSheet()
    if (search.units && search.units.length < 2) {
      // Clear the search text: it matches only the phone that was just added, and would hide all others.
      search.setText('')
      // The list has changed under the user's finger, so a quick second tap would add another phone.
      blockTapsBriefly()
    }
    wizard.go(billStepIndex)
  })
  const editLoadState = useFillFromUrl(draft, changeDraft, cart, () => wizard.go(billStepIndex))
  const loadState =
    useReopenWaitingSale(draft, entry, (sale) => openResumedSale(sale, false)) ?? editLoadState
  const scans = useCartScans(cart, {
    isEnabled: !receipt,
    underSheet: sheet === 'unit' || sheet === 'confirm',
    isLocked: () => isBeingSent(entry) || submission.isPending || loadState !== undefined,
    allowsNegativeStock,
  })

  const isBusy = submission.isPending || cart.isLookingUpGoods
  const figures = calculateSaleFigures(draft, shop)
  const unfinishedPart =
    findUnfinishedPart(draft, figures, { role, allowsNegativeStock }) ??
    (editedSale && draft.reason.trim().length < minReasonLength ? 'edit' : undefined)

  function confirmOrSend() {
    if (cart.isLookingUpGoods) return
    submission.clearError()
    const needsManager = findNeededApproval(draft, figures, rules) === 'manager'
    // The owner may just have allowed this price, so load the shop's price rules again.
    if (needsManager) cart.refreshTerms()
    // If free money pays a part of the bill, show again what the customer pays now: his free money may have changed in the
    // meantime.
    if (draft.lines.length || needsManager || draft.fromKhata) setSheet('confirm')
    else send()
  }

  function send(pin?: string) {
    if (isBusy) return
    submission.submitSale(toSaleRequest(draft, figures, pin)).then(
      (sale) => {
        startNewSale(sale)
        if (!sale) setNoticeState({ isQueued: true })
      },
      // If the sale needs the owner's approval, open the confirm sheet, where he can enter his PIN.
      (error) => {
        if (isApprovalError(error)) setSheet('confirm')
        // A price, a tax or the shop's settings have changed. Show what this bill comes to now.
        if (isStaleRecordError(error) || (error instanceof ApiError && error.code === 'asking_changed'))
          cart.refreshTerms()
        // The bill has changed. What was typed stays on the screen, but a reload opens the bill as it is now.
        if (isStaleRecordError(error) && editedSale) entry.end()
        void reloadPartyIfFreeMoneySpent(error, draft.party, (party) =>
          changeDraft((latestDraft) => (latestDraft.party?.id === party.id ? { party } : {})),
        )
      },
    )
  }

  useResumeIfSending(entry, send)

  /** Starts a new bill. With a saved sale, shows its receipt first. */
  function startNewSale(savedSale?: SavedSale) {
    changeDraft(newSaleDraft())
    setReceipt(savedSale && { sale: savedSale, changeToGive: figures.changeToGive })
    setNoticeState({})
    closeSheet()
    scans.clearMissedScan()
    search.clear()
    submission.clearError()
    wizard.finish(savedSale ? doneStepIndex : pickStepIndex)
    if (!savedSale) entry.begin()
  }

  function handleHeld() {
    entry.end()
    startNewSale()
    setNoticeState({ isHeld: true })
  }

  function openResumedSale({ draft, ...unavailableGoods }: ResumedSale, isPreviousBillHeld: boolean) {
    changeDraft(draft)
    setNoticeState({ isHeld: isPreviousBillHeld, ...unavailableGoods })
    closeSheet()
    submission.clearError()
    wizard.go(billStepIndex)
  }

  // The confirm sheet must not show old amounts, so close it.
  const closeConfirmSheet = useEffectEvent(() => sheet === 'confirm' && !submission.isPending && closeSheet())
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever the amounts change
  useEffect(() => void closeConfirmSheet(), [figures.total, figures.paid])

  // On a wide screen, the first two steps are one page.
  const pageIndex = isWide && !receipt ? pickStepIndex : step
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls each new page to its top
  useLayoutEffect(() => void window.scrollTo(0, 0), [pageIndex])

  // While the last receipt is shown, F2 or the menu starts the next sale.
  useRestartOnNewVisit(Boolean(receipt), () => startNewSale())

  const firstStep = (
    <div className="flex min-w-0 flex-col gap-3 wide:sticky wide:top-24 wide:max-h-[calc(100dvh-11rem)]">
      {canHold && <HeldSalesButton disabled={cart.isLookingUpGoods} onClick={() => setSheet('heldSales')} />}
      <PickStep
        search={search}
        cart={cart}
        allowsNegativeStock={allowsNegativeStock}
        onPickItem={() => setSheet('item')}
      />
    </div>
  )

  const secondStep = (
    <BillForm
      draft={draft}
      figures={figures}
      changeDraft={changeDraft}
      cart={cart}
      allowsNegativeStock={allowsNegativeStock}
      unfinishedPart={unfinishedPart}
      isBusy={isBusy}
      isConfirming={sheet === 'confirm'}
      canHold={canHold}
      error={submission.error}
      onComplete={confirmOrSend}
      onOpenSheet={setSheet}
      onBackToGoods={() => wizard.go(pickStepIndex)}
    />
  )

  const wideLayout = (
    <div className="grid grid-cols-[minmax(0,1fr)_minmax(0,1.15fr)] items-start gap-6">
      {firstStep}
      {hasLines(draft) ? (
        secondStep
      ) : (
        <div className="rounded-card border-2 border-dashed border-line py-16">
          <EmptyNote text="counter.tapPhone" />
        </div>
      )}
    </div>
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
      <SaleNotices
        draft={draft}
        changeDraft={changeDraft}
        refusedSale={waitingSale?.error ? waitingSale : undefined}
        noticeState={noticeState}
      />
      <PendingScans codes={scans.codesBeingLookedUp} />
      {scans.missed && <MissedScanNote missedScan={scans.missed} />}

      {receipt ? (
        <SaleDone {...receipt} onNewSale={() => startNewSale()} />
      ) : loadState ? (
        <LoadState {...loadState} />
      ) : isWide ? (
        wideLayout
      ) : step === pickStepIndex ? (
        firstStep
      ) : (
        secondStep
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
        <HoldSheet draft={draft} total={figures.total} onHeld={handleHeld} onClose={closeSheet} />
      )}
      {sheet === 'heldSales' && (
        <HeldSalesSheet draft={draft} total={figures.total} onResume={openResumedSale} onClose={closeSheet} />
      )}
      {sheet === 'confirm' && (
        <SaleConfirmDialog
          draft={draft}
          figures={figures}
          error={submission.error}
          isBusy={isBusy}
          onConfirm={send}
          onHold={canHold ? () => setSheet('hold') : undefined}
          onClose={closeSheet}
        />
      )}
    </div>
  )
}
