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
  type ReturnDraft,
  returnDraftFromSaved,
  withBill,
} from './draft.ts'
import { FindBill } from './FindBill.tsx'
import { type DoneReturn, ReturnDone } from './ReturnDone.tsx'
import { ReturnForm } from './ReturnForm.tsx'

const done = 2

/**
 * Takes back sold goods: finds the bill, chooses the goods and settles the money. With `?replace=`, it corrects a saved return.
 */
export function ReturnWizard() {
  const [returns, setReturns] = useState(0)
  return <Wizard key={returns} onNext={() => setReturns(returns + 1)} />
}

function Wizard({ onNext }: { onNext: () => void }) {
  const [params] = useSearchParams()
  const [address] = useState(params)
  const mayCorrect = useIsOwnerOrManager()
  const [step, setStep] = useState(0)
  const [draft, setDraft] = useState(emptyReturnDraft)
  const [saved, setSaved] = useState<DoneReturn>()
  const set: DraftProps['set'] = (changes) =>
    setDraft((last) => ({ ...last, ...(typeof changes === 'function' ? changes(last) : changes) }))
  const { go, back, finish } = useWizardStep(step, setStep, done)

  // If the user searches again before the answer has arrived, only the latest search calls `onSuccess`.
  const lookUp = useMutation({ mutationFn: findBill })
  const open = (wanted: Wanted) =>
    lookUp.mutate(wanted, {
      onSuccess(found) {
        if (!found) return
        set(found)
        go(1)
        window.scrollTo(0, 0)
      },
    })
  // Opens the new version of a bill that was edited. If the user came from a phone or a return, repeating that search finds the
  // new version.
  const goOnWith = (bill: string) => {
    const { by, id } = lookUp.variables!
    open({ by, id: by === 'invoice' ? bill : id })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    const by = (['replace', 'device', 'invoice'] as const).find(
      (name) => address.get(name) && (name !== 'replace' || mayCorrect),
    )
    if (by) open({ by, id: address.get(by)! })
  }, [])

  useRestartOnNewVisit(Boolean(saved), onNext)

  function showSaved(made: DoneReturn) {
    setSaved(made)
    finish(done)
    window.scrollTo(0, 0)
  }
  return (
    <div className="space-y-4">
      <PageHeader title="counter.returnJob" help="sale.returnPage" onBack={back} />
      <StepsBar
        steps={['counter.whatBack', 'counter.backHow', 'counter.doneTitle']}
        current={step}
        onStep={saved ? undefined : go}
      />
      {saved ? (
        <ReturnDone {...saved} onAnother={onNext} />
      ) : step === 1 ? (
        <ReturnForm
          draft={draft}
          set={set}
          standsFor={address.get('corrects')}
          onReplaced={goOnWith}
          onSaved={showSaved}
        />
      ) : (
        <>
          {lookUp.error && <LoadState error={lookUp.error} retry={() => open(lookUp.variables!)} />}
          <FindBill
            onUnit={(id) => open({ by: 'device', id })}
            onBill={(id) => open({ by: 'invoice', id })}
          />
        </>
      )}
    </div>
  )
}

interface Wanted {
  by: 'replace' | 'device' | 'invoice'
  id: string
}

async function findBill({ by, id }: Wanted): Promise<Partial<ReturnDraft> | undefined> {
  if (by === 'invoice') return withBill(id)
  if (by === 'replace') {
    const saved = await apiGet(`/api/v1/returns/${id}`)
    return saved.kind === 'sale' && saved.status !== 'voided' ? returnDraftFromSaved(saved) : undefined
  }
  const sold = findSaleEvent(await apiGet(`/api/v1/devices/${id}/history`))
  return sold && withBill(sold.document_id!, id)
}
