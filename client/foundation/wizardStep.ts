import { useEffect, useLayoutEffect, useRef } from 'react'
import { useLocation, useNavigate, useNavigationType, useSearchParams } from 'react-router'

/**
 * Saves the step of a wizard in the URL (`?step=2`), so that the browser's back button leads to the previous step. The first step
 * and the last one (`done`) aren't in the URL.
 */
export function useWizardStep(step: number, setStep: (step: number) => void, done: number) {
  const navigate = useNavigate()
  const { key: entry, state } = useLocation()
  const [params, setParams] = useSearchParams()
  const inAddress = Math.max(0, (Number(params.get('step')) || 1) - 1)
  const furthest = useRef(step)
  /** The number of history entries that this wizard has added before the present one. */
  const behind: number = state?.behind ?? 0
  /** Removes the step from the URL once the first or the last step is rendered. */
  const tidy = useRef<() => void>(undefined)

  function write(to: number, replace: boolean, own = replace ? behind : behind + 1) {
    const change = (current: URLSearchParams) => {
      const next = new URLSearchParams(current)
      if (to === 0 || to === done) next.delete('step')
      else next.set('step', String(to + 1))
      return next
    }
    setParams(change, { replace, state: { behind: own } })
  }

  function moveTo(to: number, forgets: boolean) {
    const isEnd = to === 0 || to === done
    furthest.current = to === done ? 0 : Math.max(furthest.current, to)
    setStep(to)
    // If the step is unchanged, keep the history entry, because the form's drafts are stored under its key.
    if (!isEnd) return inAddress === to ? undefined : write(to, to <= step)
    const clean = () =>
      forgets ? setParams({}, { replace: true, state: { behind: 0 } }) : write(to, true, 0)
    if (!behind) return clean()
    tidy.current = clean
  }

  // On the first and the last step, "back" must leave the wizard. So return to the history entry on which the wizard was opened.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each step
  useLayoutEffect(() => {
    const clean = tidy.current
    tidy.current = undefined
    if (!clean) return
    navigate(-behind)
    clean()
    window.scrollTo(0, 0)
  }, [step])

  // The step often changes only after an answer of the server. Use the latest `moveTo` then, or do nothing if the user has left
  // the wizard.
  const latest = useRef<typeof moveTo>(moveTo)
  useLayoutEffect(() => {
    latest.current = moveTo
    return () => {
      latest.current = () => {}
    }
  })
  const go = (to: number) => latest.current(to, false)
  /** Goes to a step and removes all parameters from the URL, so that a reload doesn't open the finished entry again. */
  const finish = (to: number) => latest.current(to, true)

  // The browser's back and forward buttons change only the URL, so change the step here.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (step === done || inAddress === step) return
    // The user hasn't reached this step yet, so it has no content. Correct the URL instead.
    if (inAddress > furthest.current) return write(step, true)
    setStep(inAddress)
  }, [entry])

  const back = () => (behind > 0 ? void navigate(-1) : go(step - 1))
  return { go, finish, back: step > 0 && step !== done ? back : undefined }
}

/** Starts a new entry if the user opens the wizard again while it still shows the result of the last one. */
export function useRestartOnNewVisit(isDone: boolean, onNext: () => void) {
  const { key: visit, state } = useLocation()
  const move = useNavigationType()
  // A link to the page that is already open replaces the history entry, as the wizard's own steps do. Only the steps set a
  // `state`.
  const isNewVisit = move === 'PUSH' || (move === 'REPLACE' && !state)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each visit
  useEffect(() => {
    if (isDone && isNewVisit) onNext()
  }, [visit])
}
