import { useMutation } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import { apiGet } from '../../../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { LoadState, PageHeader, StepsBar } from '../../../foundation/kit/index.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../../foundation/wizardStep.ts'
import { findSaleEvent } from '../../../stock/units/history.ts'
import {
  type DraftProps,
  emptyReturnDraft,
  fieldsForBill,
  type ReturnDraft,
  returnDraftFromSaved,
} from './draft.ts'
import { FindBill } from './FindBill.tsx'
import { type DoneReturn, ReturnDone } from './ReturnDone.tsx'
import { ReturnForm } from './ReturnForm.tsx'

const doneStepIndex = 2

/**
 * Takes back sold goods: finds the bill, chooses the goods and settles the money. With `?replace=`, it corrects a saved return.
 */
export function ReturnWizard() {
  const [returnCount, setReturnCount] = useState(0)
  return <Wizard key={returnCount} onNewReturn={() => setReturnCount(returnCount + 1)} />
}

function Wizard({ onNewReturn }: { onNewReturn: () => void }) {
  const [params] = useSearchParams()
  const [initialParams] = useState(params)
  const mayCorrect = useIsOwnerOrManager()
  const [step, setStep] = useState(0)
  const [draft, setDraft] = useState(emptyReturnDraft)
  const [doneReturn, setDoneReturn] = useState<DoneReturn>()
  const changeDraft: DraftProps['changeDraft'] = (changes) =>
    setDraft((previousDraft) => ({
      ...previousDraft,
      ...(typeof changes === 'function' ? changes(previousDraft) : changes),
    }))
  const { go, back, finish } = useWizardStep(step, setStep, doneStepIndex)

  // If the user searches again before the answer has arrived, only the latest search calls `onSuccess`.
  const searchMutation = useMutation({ mutationFn: loadDraftFields })
  const openBill = (search: BillSearch) =>
    searchMutation.mutate(search, {
      onSuccess(draftFields) {
        if (!draftFields) return
        changeDraft(draftFields)
        go(1)
        window.scrollTo(0, 0)
      },
    })
  // The bill that was found has been edited: opens its new version, `billId`. If the user had searched for a phone or a return,
  // the same search now finds the new version.
  const openReplacement = (billId: string) => {
    const { idKind, id } = searchMutation.variables!
    openBill({ idKind, id: idKind === 'invoice' ? billId : id })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    const idKind = (['replace', 'device', 'invoice'] as const).find(
      (name) => initialParams.get(name) && (name !== 'replace' || mayCorrect),
    )
    if (idKind) openBill({ idKind, id: initialParams.get(idKind)! })
  }, [])

  useRestartOnNewVisit(Boolean(doneReturn), onNewReturn)

  function showSavedReturn(newReturn: DoneReturn) {
    setDoneReturn(newReturn)
    finish(doneStepIndex)
    window.scrollTo(0, 0)
  }
  return (
    <div className="space-y-4">
      <PageHeader title="counter.returnJob" help="sale.returnPage" onBack={back} />
      <StepsBar
        steps={['counter.whatBack', 'counter.backHow', 'counter.doneTitle']}
        current={step}
        onStep={doneReturn ? undefined : go}
      />
      {doneReturn ? (
        <ReturnDone {...doneReturn} onNewReturn={onNewReturn} />
      ) : step === 1 ? (
        <ReturnForm
          draft={draft}
          changeDraft={changeDraft}
          replacedId={initialParams.get('corrects')}
          onReplaced={openReplacement}
          onSaved={showSavedReturn}
        />
      ) : (
        <>
          {searchMutation.error && (
            <LoadState error={searchMutation.error} retry={() => openBill(searchMutation.variables!)} />
          )}
          <FindBill
            onPickUnit={(id) => openBill({ idKind: 'device', id })}
            onPickBill={(id) => openBill({ idKind: 'invoice', id })}
          />
        </>
      )}
    </div>
  )
}

interface BillSearch {
  /** What `id` identifies: a saved return that is being corrected, a sold unit, or the bill itself. */
  idKind: 'replace' | 'device' | 'invoice'
  id: string
}

/**
 * Finds the bill of a return, and returns the fields with which the form opens. `undefined`: no bill was found, or the saved return
 * can't be corrected.
 */
async function loadDraftFields({ idKind, id }: BillSearch): Promise<Partial<ReturnDraft> | undefined> {
  if (idKind === 'invoice') return fieldsForBill(id)
  if (idKind === 'replace') {
    const savedReturn = await apiGet(`/api/v1/returns/${id}`)
    return savedReturn.kind === 'sale' && savedReturn.status !== 'voided'
      ? returnDraftFromSaved(savedReturn)
      : undefined
  }
  const saleEvent = findSaleEvent(await apiGet(`/api/v1/devices/${id}/history`))
  return saleEvent && fieldsForBill(saleEvent.document_id!, id)
}
