import { useMutation } from '@tanstack/react-query'
import { Pencil } from 'lucide-react'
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
import { isQueued } from '../../foundation/connection/outbox.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { DeleteBlockers, isStaleRecordError } from '../../foundation/corrections/index.ts'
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
import { currentTranslator, withValues } from '../../foundation/text/translator.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { MissingFieldsNote } from '../../stock/form/Details.tsx'
import { deviceLineFromCode } from '../../stock/form/line.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { DeviceLines } from './DeviceLines.tsx'
import { DoneStep, useSkipChecks } from './DoneStep.tsx'
import { type DraftProps, usePurchaseDraft } from './draft.ts'
import { ItemLines } from './ItemLines.tsx'
import { PaymentFields } from './PaymentFields.tsx'
import { ReviewSheet } from './ReviewSheet.tsx'
import { billedMiscLines, listInvalidFields, toPurchaseRequest, toReplacementRequest } from './request.ts'
import { SellerStep } from './SellerStep.tsx'
import { loadPurchaseDraft } from './savedPurchase.ts'

const doneStepIndex = 2

/**
 * Adds bought goods to the stock: from whom, which goods, and how they were paid. With `?replace=`, it edits a saved purchase.
 */
export function PurchaseWizard() {
  const formKey = useFormKey()
  const [purchaseCount, setPurchaseCount] = useState(0)
  return (
    <Wizard key={`${formKey} ${purchaseCount}`} onNewPurchase={() => setPurchaseCount(purchaseCount + 1)} />
  )
}

function Wizard({ onNewPurchase }: { onNewPurchase: () => void }) {
  const { imei, code, replace: replacedId } = useUrlParams()
  const { devices: sellsUnits } = useTradeLines()
  const draftProps = usePurchaseDraft(Boolean(imei))
  const { draft, changeDraft } = draftProps
  // Save the finished purchase as a draft, too, so that the user can return here from the ID checks and other pages.
  const [savedPurchase, setSavedPurchase] = useDraftState<Purchase | null>('bought', null)
  const clearSavedPurchase = useClearDrafts('bought')
  const entry = useDraftedEntry('purchase.')
  const step = savedPurchase ? doneStepIndex : draft.step
  const { go, back, finish } = useWizardStep(step, (step) => changeDraft({ step }), doneStepIndex)
  const loadState = useLoadBillToEdit(replacedId, draftProps, () => go(1))
  useRestartOnNewVisit(Boolean(savedPurchase), () => {
    clearSavedPurchase()
    onNewPurchase()
  })
  function openGoodsStep() {
    if (!draft.devices.length && (imei || code) && sellsUnits)
      changeDraft({ editing: deviceLineFromCode(imei || code, draft.kind) })
    go(1)
  }
  function showSavedPurchase(purchase: Purchase) {
    setSavedPurchase(purchase)
    finish(doneStepIndex)
    window.scrollTo(0, 0)
  }

  return (
    <div className="space-y-4">
      <PageHeader title="counter.addStock" help="purchase.page" onBack={back} />
      <StepsBar
        steps={['counter.fromWhom', 'counter.phoneAndCost', 'counter.doneTitle']}
        current={step}
        onStep={savedPurchase ? undefined : go}
      />
      {savedPurchase ? (
        <DoneStep purchase={savedPurchase} {...draftProps} />
      ) : loadState ? (
        <LoadState {...loadState} />
      ) : (
        <>
          {draft.replaces && <EditBanner {...draftProps} bill={draft.replaces} />}
          {draft.step === 0 ? (
            <SellerStep {...draftProps} onNext={openGoodsStep} />
          ) : (
            <GoodsStep {...draftProps} initialCode={code} entry={entry} onSaved={showSavedPurchase} />
          )}
        </>
      )}
    </div>
  )
}

/** Reads the URL's parameters. */
function useUrlParams() {
  const [params] = useSearchParams()
  const mayEdit = useIsOwnerOrManager()
  const [replacedId] = useState(mayEdit ? params.get('replace') : null)
  const code = params.get('code') ?? ''
  return {
    imei: params.get('imei') || (isImei(code) ? code : ''),
    code,
    replace: replacedId,
  }
}

/** Loads the bill that is being edited. Returns `undefined` as soon as it is loaded. */
function useLoadBillToEdit(id: string | null, { draft, changeDraft }: DraftProps, onLoaded: () => void) {
  const navigate = useNavigate()
  const loadMutation = useMutation({ mutationFn: loadPurchaseDraft })
  const [needsLoading] = useState(id !== null && draft.replaces === null)
  const startLoading = () =>
    loadMutation.mutate(id!, {
      onSuccess(loadedDraft) {
        if (!loadedDraft) return navigate(`/purchases/${id}`, { replace: true })
        changeDraft(loadedDraft)
        onLoaded()
      },
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    if (needsLoading) startLoading()
  }, [])
  return needsLoading && !loadMutation.isSuccess
    ? { error: loadMutation.error, retry: startLoading }
    : undefined
}

function EditBanner({ draft, changeDraft, bill }: DraftProps & { bill: { id: string; no: string } }) {
  return (
    <>
      {/* Show the blockers before the user starts to edit. */}
      <DeleteBlockers isForEdit kind="purchase" id={bill.id} />
      <Notice icon={<Pencil size={18} />} title={withValues('sedit.editing', { no: bill.no })}>
        <TextField
          label="common.reason"
          minLength={minReasonLength}
          maxLength={300}
          value={draft.reason}
          onChange={(reason) => changeDraft({ reason })}
        />
      </Notice>
    </>
  )
}

interface GoodsProps extends DraftProps {
  initialCode: string
  entry: Entry
  onSaved: (purchase: Purchase) => void
}

function GoodsStep({ initialCode, entry, onSaved, ...draftProps }: GoodsProps) {
  const { draft } = draftProps
  const [isReviewing, setReviewing] = useState(false)
  const saveMutation = useSavePurchase(draftProps, entry, onSaved)
  // After a purchase was saved offline, this form is still visible for a moment. A second tap must not save the purchase twice.
  const isBusy = saveMutation.isPending || saveMutation.isSuccess
  const invalidFields = listInvalidFields(draft)
  const hasGoods = draft.devices.length + billedMiscLines(draft).length > 0
  return (
    <Columns>
      <Column>
        <DeviceLines {...draftProps} />
        <ItemLines
          {...draftProps}
          initialCode={initialCode}
          isReviewing={isReviewing}
          isLocked={() => isBusy || isBeingSent(entry)}
        />
      </Column>
      {hasGoods && (
        <Column>
          <PaymentFields {...draftProps} />
          <BottomBar>
            <div className="w-full space-y-2">
              <MissingFieldsNote fields={invalidFields} />
              <Button
                full
                text="counter.putInStock"
                missingField={invalidFields[0]}
                onClick={() => {
                  saveMutation.reset()
                  setReviewing(true)
                }}
              />
              {!isReviewing && <ErrorNote error={saveMutation.error} />}
            </div>
          </BottomBar>
        </Column>
      )}
      {isReviewing && (
        <ReviewSheet
          {...draftProps}
          saveState={{ error: saveMutation.error, isPending: isBusy || draft.scanned.length > 0 }}
          onSave={() => saveMutation.mutate()}
          onClose={() => isBusy || setReviewing(false)}
        />
      )}
    </Columns>
  )
}

/** Saves the bill, and then skips the ID checks that the user wants to skip. */
function useSavePurchase(
  { draft, changeDraft }: DraftProps,
  entry: Entry,
  onSaved: (purchase: Purchase) => void,
) {
  const navigate = useNavigate()
  const isMounted = useIsMounted()
  const skipChecksMutation = useSkipChecks(changeDraft)
  const createMutation = useShopMutation('POST', () => '/api/v1/purchases', {
    entry,
    hasReceipt: true,
    queue: {
      kind: 'purchase',
      // Name the goods, so that the user can enter the purchase again if the server refuses it.
      label: ({ paid }) =>
        [
          currentTranslator()('counter.addStock'),
          formatMoney(paid),
          draft.party?.name,
          ...draft.devices.map((unit) => `${deviceTitle(unit)} ${unit.imei1 || unit.serial}`),
          ...draft.misc.map(({ qty, description }) => `${qty} × ${description}`),
        ]
          .filter(Boolean)
          .join(' · '),
    },
  })
  const replaceMutation = useShopMutation('POST', () => `/api/v1/purchases/${draft.replaces!.id}/replace`, {
    entry,
    hasReceipt: true,
  })
  const saveMutation = useMutation({
    async mutationFn() {
      const answer = await (draft.replaces
        ? replaceMutation.mutateAsync(toReplacementRequest(draft))
        : createMutation.mutateAsync(toPurchaseRequest(draft)))
      if (isQueued(answer)) return isMounted.current && navigate('/')
      if (draft.skipCheck && draft.kind !== 'supplier')
        // If skipping the ID checks fails, the next page has buttons to try it again.
        await skipChecksMutation
          .mutateAsync(
            answer.lines.filter((line) => line.verification_status === 'pending' && !line.returned_at),
          )
          .catch(() => {})
      if (isMounted.current) onSaved(answer)
    },
    // The bill has changed. What was typed stays on the screen, but a reload opens the bill as it is now.
    onError: (error) => void (isStaleRecordError(error) && draft.replaces && entry.end()),
  })
  useResumeIfSending(entry, saveMutation.mutate)
  return saveMutation
}
