import { Pencil } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { minReasonLength } from '../../../contract/reasons.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { ItemPicker } from '../../accessories/ItemPicker.tsx'
import { isBeingSent, useResumeIfSending } from '../../foundation/connection/entries.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { DeleteBlockers, isChangedSince } from '../../foundation/corrections/index.ts'
import { useDraftedEntry, useDraftState, useFormKey } from '../../foundation/drafts.ts'
import {
  Alert,
  BottomSheet,
  Button,
  blockTapsBriefly,
  EmptyNote,
  LoadState,
  Notice,
  PageHeader,
  StepsBar,
  TextField,
} from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { ChangedMeanwhile } from '../ChangedMeanwhile.tsx'
import { reloadCustomer, useReloadedCustomer } from '../customer.ts'
import { useEditedAddress } from '../editedAddress.ts'
import { useSaleRules } from '../saleRules.ts'
import { BillForm } from './BillForm.tsx'
import { hasLines, newBill, useBill } from './bill.ts'
import { CartLines } from './cart/CartLines.tsx'
import { PickStep } from './cart/PickStep.tsx'
import { StockList, StockSearchBox, useStockSearch } from './cart/StockList.tsx'
import { AwaitedScans, ScanNote, useCartScans } from './cart/scanning.tsx'
import { useCart } from './cart/useCart.ts'
import { useCounterReads } from './counterReads.ts'
import { reloadEdited } from './edit.ts'
import { billFigures, cashGivenBack } from './figures.ts'
import { useFillFromUrl } from './fillFromUrl.ts'
import { HeldSalesButton, HeldSalesSheet } from './held/HeldSales.tsx'
import { HoldSheet } from './held/HoldSheet.tsx'
import type { Resumed } from './held/resume.ts'
import { saleRequestOf } from './request.ts'
import { approvalFor, findUnfinished } from './rules.ts'
import { SaleConfirmDialog, wantsApproval } from './SaleConfirmDialog.tsx'
import { SaleDone } from './SaleDone.tsx'
import { useSaleSending } from './sending.ts'

const [whichPhone, howMuch, done] = [0, 1, 2]

/** The sale screen: goods, prices, payment, receipt. It also edits a saved sale by replacing it. */
export function SaleWizard() {
  return <Counter key={useFormKey()} />
}

function Counter() {
  const isWide = useIsWideScreen()
  const role = useSession(({ me }) => me?.user.role)
  const { shop, sellsPastZero } = useCounterReads()
  const rules = useSaleRules()

  const [step, setStep] = useDraftState('sale.step', whichPhone)
  const wizard = useWizardStep(step, setStep, done)
  const [bill, change] = useBill()
  const entry = useDraftedEntry('sale.')
  const [sheet, setSheet] = useState<'unit' | 'item' | 'hold' | 'held' | 'confirm'>()
  const [notice, setNotice] = useState<{
    isHeld?: boolean
    gone?: number
    areSold?: boolean
    changed?: string[]
  }>({})
  const [saved, setSaved] = useState<{ sale: SavedSale; gaveBack: number }>()
  const closeSheet = () => setSheet(undefined)

  const edit = bill.replaces
  useReloadedCustomer(edit ? null : bill.party, entry, (party) =>
    change((now) => (now.party?.id === party.id && !now.replaces ? { party } : {})),
  )
  const setEditedAddress = useEditedAddress()
  const sending = useSaleSending(bill, shop, entry)
  const search = useStockSearch()
  const cart = useCart(bill, change, sellsPastZero, () => {
    closeSheet()
    if (search.units && search.units.length < 2) {
      // Clear the search text: it matches only the phone that was just added, and would hide all others.
      search.setText('')
      // The list has changed under the user's finger, so a quick second tap would add another phone.
      blockTapsBriefly()
    }
    wizard.go(howMuch)
  })
  const loading = useFillFromUrl(bill, change, cart, () => wizard.go(howMuch))
  const scans = useCartScans(cart, {
    listens: !saved,
    underSheet: sheet === 'unit' || sheet === 'confirm',
    isLocked: () => isBeingSent(entry) || sending.isPending || loading !== undefined,
    sellsPastZero,
  })

  const isBusy = sending.isPending || cart.isWaiting
  const figures = billFigures(bill, shop)
  const unfinished =
    findUnfinished(bill, figures, { role, sellsPastZero }) ??
    (edit && bill.reason.trim().length < minReasonLength ? 'edit' : undefined)

  function complete() {
    if (cart.isWaiting) return
    sending.forgetError()
    const isRefused = approvalFor(bill, figures, rules) === 'manager'
    // The owner may just have allowed this price, so load the shop's price rules again.
    if (isRefused) cart.refreshLimits()
    if (bill.lines.length || isRefused) setSheet('confirm')
    else send()
  }

  function send(pin?: string) {
    if (isBusy) return
    sending.submitSale(saleRequestOf(bill, figures, pin)).then(
      startAnew,
      // If the sale needs the owner's approval, open the confirm sheet, where he can enter his PIN.
      (error) => {
        if (wantsApproval(error)) setSheet('confirm')
        if (isChangedSince(error)) void showChanged()
      },
    )
  }

  async function showChanged() {
    if (!edit) return change({ party: await reloadCustomer(bill.party!), fromKhata: null })
    const now = await reloadEdited(bill)
    change(now.bill)
    setEditedAddress(now.bill.replaces!.id)
    setNotice({ changed: now.gone })
    sending.forgetError()
    closeSheet()
    window.scrollTo(0, 0)
  }

  useResumeIfSending(entry, send)

  /** Starts a new bill. With a saved sale, shows its receipt first. */
  function startAnew(sale?: SavedSale) {
    change(newBill())
    setSaved(sale && { sale, gaveBack: cashGivenBack(bill) })
    setNotice({})
    closeSheet()
    scans.forget()
    search.clear()
    sending.forgetError()
    wizard.finish(sale ? done : whichPhone)
    if (!sale) entry.begin()
  }

  function held() {
    entry.end()
    startAnew()
    setNotice({ isHeld: true })
  }

  function resume({ bill, ...left }: Resumed, isHeld: boolean) {
    change(bill)
    setNotice({ isHeld, ...left })
    closeSheet()
    sending.forgetError()
    wizard.go(howMuch)
  }

  // The confirm sheet must not show old amounts, so close it.
  const closeLook = useEffectEvent(() => sheet === 'confirm' && !sending.isPending && closeSheet())
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever has changed it
  useEffect(() => void closeLook(), [figures.total, figures.paid])

  // On a wide screen, the first two steps are one page.
  const page = isWide && !saved ? whichPhone : step
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top
  useLayoutEffect(() => void window.scrollTo(0, 0), [page])

  // While the last receipt is shown, F2 or the menu starts the next sale.
  useRestartOnNewVisit(Boolean(saved), () => startAnew())

  const firstStep = (
    <div className="flex min-w-0 flex-col gap-3 wide:sticky wide:top-24 wide:max-h-[calc(100dvh-11rem)]">
      {/* While a saved bill is being edited, no held sale can be opened: it would replace that bill. */}
      {!edit && <HeldSalesButton disabled={cart.isWaiting} onClick={() => setSheet('held')} />}
      <PickStep
        search={search}
        cart={cart}
        sellsPastZero={sellsPastZero}
        onPickItem={() => setSheet('item')}
      />
    </div>
  )

  const sideButton = { type: 'button', size: 'md', variant: 'secondary' } as const
  const secondStep = (
    <BillForm
      bill={bill}
      figures={figures}
      change={change}
      unfinished={unfinished}
      isBusy={isBusy && sheet !== 'confirm'}
      error={sending.error}
      onComplete={complete}
      otherWay={
        hasLines(bill) ? (
          !edit && (
            <Button {...sideButton} text="hold.button" disabled={isBusy} onClick={() => setSheet('hold')} />
          )
        ) : (
          <Button {...sideButton} text="counter.whichPhone" onClick={() => wizard.go(whichPhone)} />
        )
      }
    >
      <CartLines
        bill={bill}
        figures={figures}
        change={change}
        sellsPastZero={sellsPastZero}
        onPickUnit={() => setSheet('unit')}
        onPickItem={() => setSheet('item')}
        onTypeLine={cart.addTypedLine}
        onAddItem={cart.addItemLine}
      />
    </BillForm>
  )

  const sideBySide = (
    <div className="grid grid-cols-[minmax(0,1fr)_minmax(0,1.15fr)] items-start gap-6">
      {firstStep}
      {hasLines(bill) ? (
        secondStep
      ) : (
        <div className="rounded-card border-2 border-dashed border-line py-16">
          <EmptyNote text="counter.tapPhone" />
        </div>
      )}
    </div>
  )

  return (
    <div className="space-y-3">
      <PageHeader title="counter.sell" help="sale.page" onBack={wizard.back} />
      {!isWide && (
        <StepsBar
          steps={['counter.whichPhone', 'counter.howMuch', 'counter.doneTitle']}
          current={step}
          onStep={saved ? undefined : wizard.go}
        />
      )}
      {edit && (
        <div data-part="edit">
          <Notice icon={<Pencil size={20} />} title={withValues('sedit.editing', { no: edit.no })}>
            <TextField
              label="common.reason"
              maxLength={300}
              value={bill.reason}
              onChange={(reason) => change({ reason })}
            />
          </Notice>
        </div>
      )}
      {/* Show the blockers before the user starts to edit. */}
      {edit && <DeleteBlockers toEdit kind="sale" id={edit.id} />}
      {notice.changed && <ChangedMeanwhile gone={notice.changed} />}
      {notice.isHeld && <Alert kind="success" text="hold.done" />}
      <AwaitedScans codes={scans.awaited} />
      {scans.missed && <ScanNote missed={scans.missed} />}
      {notice.gone ? (
        <Alert
          kind="info"
          text={withValues(notice.areSold ? 'hold.sold' : 'hold.away', { n: notice.gone })}
        />
      ) : null}

      {saved ? (
        <SaleDone {...saved} onAnother={() => startAnew()} />
      ) : loading ? (
        <LoadState {...loading} />
      ) : isWide ? (
        sideBySide
      ) : step === whichPhone ? (
        firstStep
      ) : (
        secondStep
      )}

      <BottomSheet open={sheet === 'unit'} onClose={closeSheet} title="counter.whichPhone">
        <div className="min-h-[70dvh] space-y-3">
          <StockSearchBox search={search} onPick={(unit) => cart.addUnits([unit])} />
          <StockList
            search={search}
            without={bill.lines.map(({ device }) => device.id)}
            onPick={(unit) => cart.addUnits([unit])}
          />
        </div>
      </BottomSheet>
      <BottomSheet open={sheet === 'item'} onClose={closeSheet} title="items.sellTitle">
        <ItemPicker
          mode="sell"
          pastZero={sellsPastZero}
          onPick={(item) => {
            // Close the sheet before adding: on a slow connection, a second tap would add a second piece.
            closeSheet()
            cart.addItemLine(item)
          }}
        />
      </BottomSheet>
      {sheet === 'hold' && <HoldSheet bill={bill} total={figures.total} onHeld={held} onClose={closeSheet} />}
      {sheet === 'held' && (
        <HeldSalesSheet bill={bill} total={figures.total} onResume={resume} onClose={closeSheet} />
      )}
      {sheet === 'confirm' && (
        <SaleConfirmDialog
          bill={bill}
          figures={figures}
          error={sending.error}
          isBusy={isBusy}
          onConfirm={send}
          onHold={() => setSheet('hold')}
          onClose={closeSheet}
        />
      )}
    </div>
  )
}
