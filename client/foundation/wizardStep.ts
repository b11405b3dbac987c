import { useEffect, useLayoutEffect, useRef } from 'react'
import { useLocation, useNavigate, useNavigationType, useSearchParams } from 'react-router'

/**
 * Saves the step of a wizard in the URL (`?step=2`), so that the browser's back button leads to the previous step. The first step
 * and the last one (`doneStep`) aren't in the URL.
 */
export function useWizardStep(step: number, setStep: (step: number) => void, doneStep: number) {
  const navigate = useNavigate()
  const stepInUrl = useStepInUrl(doneStep)
  const furthestStep = useRef(step)
  /** Removes the step from the URL once the first or the last step is rendered. */
  const pendingCleanup = useRef<() => void>(undefined)

  function moveTo(newStep: number, clearsParams: boolean) {
    const isFirstOrDone = newStep === 0 || newStep === doneStep
    furthestStep.current = newStep === doneStep ? 0 : Math.max(furthestStep.current, newStep)
    setStep(newStep)
    // If the step is unchanged, keep the history entry, because the form's drafts are stored under its key.
    if (!isFirstOrDone)
      return stepInUrl.step === newStep ? undefined : stepInUrl.write(newStep, newStep <= step)
    const cleanUrl = () => (clearsParams ? stepInUrl.clear() : stepInUrl.write(newStep, true, 0))
    if (!stepInUrl.addedEntryCount) return cleanUrl()
    pendingCleanup.current = cleanUrl
  }

  // On the first and the last step, "back" must leave the wizard. So return to the history entry on which the wizard was opened.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each step
  useLayoutEffect(() => {
    const cleanUrl = pendingCleanup.current
    pendingCleanup.current = undefined
    if (!cleanUrl) return
    navigate(-stepInUrl.addedEntryCount)
    cleanUrl()
    window.scrollTo(0, 0)
  }, [step])

  // The step often changes only after an answer of the server. Use the latest `moveTo` then, or do nothing if the user has left
  // the wizard.
  const latestMoveTo = useRef<typeof moveTo>(moveTo)
  useLayoutEffect(() => {
    latestMoveTo.current = moveTo
    return () => {
      latestMoveTo.current = () => {}
    }
  })
  const go = (newStep: number) => latestMoveTo.current(newStep, false)
  /** Goes to a step and removes all parameters from the URL, so that a reload doesn't open the finished entry again. */
  const finish = (newStep: number) => latestMoveTo.current(newStep, true)

  // The browser's back and forward buttons change only the URL, so change the step here.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the URL changes
  useEffect(() => {
    if (step === doneStep || stepInUrl.step === step) return
    // The user hasn't reached this step yet, so it has no content. Correct the URL instead.
    if (stepInUrl.step > furthestStep.current) return stepInUrl.write(step, true)
    setStep(stepInUrl.step)
  }, [stepInUrl.historyKey])

  const back = () => (stepInUrl.addedEntryCount > 0 ? void navigate(-1) : go(step - 1))
  return { go, finish, back: step > 0 && step !== doneStep ? back : undefined }
}

/** Reads and writes the step in the URL. The history entry stores how many entries the wizard has added before it. */
function useStepInUrl(doneStep: number) {
  const { key: historyKey, state } = useLocation()
  const [params, setParams] = useSearchParams()
  const addedEntryCount: number = state?.behind ?? 0
  return {
    historyKey,
    step: Math.max(0, (Number(params.get('step')) || 1) - 1),
    addedEntryCount,
    write(newStep: number, replace: boolean, entryCount = replace ? addedEntryCount : addedEntryCount + 1) {
      const updateParams = (currentParams: URLSearchParams) => {
        const newParams = new URLSearchParams(currentParams)
        if (newStep === 0 || newStep === doneStep) newParams.delete('step')
        else newParams.set('step', String(newStep + 1))
        return newParams
      }
      setParams(updateParams, { replace, state: { behind: entryCount } })
    },
    clear: () => setParams({}, { replace: true, state: { behind: 0 } }),
  }
}

/** Starts a new entry if the user opens the wizard again while it still shows the result of the last one. */
export function useRestartOnNewVisit(isDone: boolean, startNewEntry: () => void) {
  const { key: historyKey, state } = useLocation()
  const navigationType = useNavigationType()
  // A link to the page that is already open replaces the history entry, as the wizard's own steps do. Only the steps set a
  // `state`.
  const isNewVisit = navigationType === 'PUSH' || (navigationType === 'REPLACE' && !state)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each visit
  useEffect(() => {
    if (isDone && isNewVisit) startNewEntry()
  }, [historyKey])
}
