import { useMutation } from '@tanstack/react-query'
import { Pencil, ScanLine } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { minReasonLength } from '../../../contract/reasons.ts'
import { isImei } from '../../../contract/stock/values.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import {
  type Entry,
  isBeingSent,
  useIsMounted,
  useResumeIfSending,
} from '../../foundation/connection/entries.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../foundation/connection/session.ts'
import { isQueued, useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { DeleteBlockers, isChangedSince } from '../../foundation/corrections/index.ts'
import { useClearDrafts, useDraftedEntry, useDraftState, useFormKey } from '../../foundation/drafts.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  Column,
  Columns,
  ErrorNote,
  LoadState,
  Notice,
  PageHeader,
  StepsBar,
  TextField,
} from '../../foundation/kit/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { currentTranslator, withValues } from '../../foundation/text/translator.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { MissingFieldsNote } from '../../stock/form/Details.tsx'
import { lineOfCode } from '../../stock/form/line.ts'
import { ChangedMeanwhile } from '../ChangedMeanwhile.tsx'
import { useEditedAddress } from '../editedAddress.ts'
import { DeviceLines } from './DeviceLines.tsx'
import { DoneStep, useSkipChecks } from './DoneStep.tsx'
import { type DraftProps, usePurchaseDraft } from './draft.ts'
import { ItemLines } from './ItemLines.tsx'
import { PaymentFields } from './PaymentFields.tsx'
import { ReviewSheet } from './ReviewSheet.tsx'
import { billedLines, listInvalidFields, purchaseRequest, replacementRequest } from './request.ts'
import { SellerStep } from './SellerStep.tsx'
import { loadPurchase, reloadEdited } from './savedPurchase.ts'

const done = 2

/**
 * Adds bought goods to the stock: from whom, which goods, and how they were paid. With `?replace=`, it edits a saved purchase.
 */
export function PurchaseWizard() {
  const visit = useFormKey()
  const [purchases, setPurchases] = useState(0)
  return <Wizard key={`${visit} ${purchases}`} onNext={() => setPurchases(purchases + 1)} />
}

function Wizard({ onNext }: { onNext: () => void }) {
  const { imei, code, replace } = useAddress()
  const { devices } = useTradeLines()
  const form = usePurchaseDraft(Boolean(imei))
  const { draft, set } = form
  // Save the finished purchase as a draft, too, so that the user can return here from the ID checks and other pages.
  const [saved, setSaved] = useDraftState<Purchase | null>('bought', null)
  const forgetSaved = useClearDrafts('bought')
  const entry = useDraftedEntry('purchase.')
  const step = saved ? done : draft.step
  const { go, back, finish } = useWizardStep(step, (step) => set({ step }), done)
  const loading = useSavedBill(replace, form, () => go(1))
  useRestartOnNewVisit(Boolean(saved), () => {
    forgetSaved()
    onNext()
  })
  // Accepts scans in the first step too: somebody who has the box in his hand scans it first.
  const takeEarly = (code: string) => {
    // The same IMEI is the same phone, but the same barcode can be another piece of an item.
    if (isImei(code) && draft.scanned.includes(code)) return beep('error')
    beep('ok')
    set(({ scanned }) => ({ scanned: [...scanned, code] }))
  }
  useBarcodeScan(saved || draft.step !== 0 ? undefined : takeEarly, { untyped: true })

  function leaveSeller() {
    if (!draft.devices.length && (imei || code) && devices)
      set({ editing: lineOfCode(imei || code, draft.kind) })
    go(1)
  }
  function showSaved(purchase: Purchase) {
    setSaved(purchase)
    finish(done)
    window.scrollTo(0, 0)
  }

  return (
    <div className="space-y-4">
      <PageHeader title="counter.addStock" help="purchase.page" onBack={back} />
      <StepsBar
        steps={['counter.fromWhom', 'counter.phoneAndCost', 'counter.doneTitle']}
        current={step}
        onStep={saved ? undefined : go}
      />
      {saved ? (
        <DoneStep purchase={saved} {...form} />
      ) : loading ? (
        <LoadState {...loading} />
      ) : (
        <>
          {draft.replaces && <EditBanner {...form} bill={draft.replaces} />}
          {draft.step === 0 ? (
            <>
              {draft.scanned.length > 0 && (
                <Notice icon={<ScanLine size={18} />} title="purchase.joinsLater">
                  {draft.scanned.map((code, at) => (
                    <span key={at} className="number block">
                      {code}
                    </span>
                  ))}
                </Notice>
              )}
              <SellerStep {...form} onNext={leaveSeller} />
            </>
          ) : (
            <GoodsStep {...form} opensWith={code} entry={entry} onSaved={showSaved} />
          )}
        </>
      )}
    </div>
  )
}

/** Reads the URL's parameters. */
function useAddress() {
  const [params] = useSearchParams()
  const mayEdit = useIsOwnerOrManager()
  const [replace] = useState(mayEdit ? params.get('replace') : null)
  const code = params.get('code') ?? ''
  return {
    imei: params.get('imei') || (isImei(code) ? code : ''),
    code,
    replace,
  }
}

/** Loads the bill that is being edited. Returns `undefined` as soon as it is loaded. */
function useSavedBill(id: string | null, { draft, set }: DraftProps, onLoaded: () => void) {
  const navigate = useNavigate()
  const load = useMutation({ mutationFn: loadPurchase })
  const [isMissing] = useState(id !== null && draft.replaces?.id !== id)
  const start = () =>
    load.mutate(id!, {
      onSuccess(loaded) {
        if (!loaded) return navigate(`/purchases/${id}`, { replace: true })
        set(loaded)
        onLoaded()
      },
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    if (isMissing) start()
  }, [])
  return isMissing && !load.isSuccess ? { error: load.error, retry: start } : undefined
}

function EditBanner({ draft, set, bill }: DraftProps & { bill: { id: string; no: string } }) {
  return (
    <>
      {/* Show the blockers before the user starts to edit. */}
      <DeleteBlockers toEdit kind="purchase" id={bill.id} />
      <Notice icon={<Pencil size={18} />} title={withValues('sedit.editing', { no: bill.no })}>
        <TextField
          label="common.reason"
          minLength={minReasonLength}
          maxLength={300}
          value={draft.reason}
          onChange={(reason) => set({ reason })}
        />
      </Notice>
    </>
  )
}

interface GoodsProps extends DraftProps {
  opensWith: string
  entry: Entry
  onSaved: (purchase: Purchase) => void
}

function GoodsStep({ opensWith, entry, onSaved, ...form }: GoodsProps) {
  const { draft } = form
  const [isReviewing, setReviewing] = useState(false)
  const [gone, setGone] = useState<string[]>()
  const save = useSave(form, entry, onSaved)
  const setEditedAddress = useEditedAddress()
  async function confirm() {
    try {
      await save.mutateAsync()
    } catch (error) {
      const now = isChangedSince(error) && (await reloadEdited(draft))
      if (!now) return
      form.set(now.draft)
      setEditedAddress(now.draft.replaces!.id)
      setGone(now.gone)
      save.reset()
      setReviewing(false)
      window.scrollTo(0, 0)
    }
  }
  // After a purchase was saved offline, this form is still visible for a moment. A second tap must not save the purchase twice.
  const isBusy = save.isPending || save.isSuccess
  const obstacles = listInvalidFields(draft)
  const hasGoods = draft.devices.length + billedLines(draft).length > 0
  return (
    <Columns>
      <Column>
        {gone && <ChangedMeanwhile gone={gone} />}
        <DeviceLines {...form} />
        <ItemLines
          {...form}
          opensWith={opensWith}
          isReviewing={isReviewing}
          isLocked={() => isBusy || isBeingSent(entry)}
        />
      </Column>
      {hasGoods && (
        <Column>
          <PaymentFields {...form} />
          <BottomBar>
            <div className="w-full space-y-2">
              <MissingFieldsNote fields={obstacles} />
              <Button
                full
                text="counter.putInStock"
                missing={obstacles[0]}
                onClick={() => {
                  save.reset()
                  setReviewing(true)
                }}
              />
              {!isReviewing && <ErrorNote error={save.error} />}
            </div>
          </BottomBar>
        </Column>
      )}
      {isReviewing && (
        <ReviewSheet
          {...form}
          write={{ error: save.error, isPending: isBusy || draft.scanned.length > 0 }}
          onSave={() => void confirm()}
          onClose={() => isBusy || setReviewing(false)}
        />
      )}
    </Columns>
  )
}

/** Saves the bill, and then skips the ID checks that the user wants to skip. */
function useSave({ draft, set }: DraftProps, entry: Entry, onSaved: (purchase: Purchase) => void) {
  const navigate = useNavigate()
  const isMounted = useIsMounted()
  const skip = useSkipChecks(set)
  const create = useShopMutation('POST', () => '/api/v1/purchases', {
    entry,
    hasReceipt: true,
    queue: {
      kind: 'purchase',
      label: ({ paid }) => `${currentTranslator()('counter.addStock')} · ${formatMoney(paid)}`,
    },
  })
  const replace = useShopMutation('POST', () => `/api/v1/purchases/${draft.replaces!.id}/replace`, {
    entry,
    hasReceipt: true,
  })
  const save = useMutation({
    async mutationFn() {
      const answer = await (draft.replaces
        ? replace.mutateAsync(replacementRequest(draft))
        : create.mutateAsync(purchaseRequest(draft)))
      if (isQueued(answer)) return isMounted.current && navigate('/')
      if (draft.skipCheck && draft.kind !== 'supplier')
        // If skipping the ID checks fails, the next page has buttons to try it again.
        await skip
          .mutateAsync(
            answer.lines.filter((line) => line.verification_status === 'pending' && !line.returned_at),
          )
          .catch(() => {})
      if (isMounted.current) onSaved(answer)
    },
  })
  useResumeIfSending(entry, save.mutate)
  return save
}
