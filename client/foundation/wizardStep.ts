import { useEffect, useLayoutEffect, useRef } from 'react'
import { useLocation, useNavigate, useNavigationType, useSearchParams } from 'react-router'

/**
 * Keeps a wizard's step in the address, counted from 1 (`?step=2`) and left out on the first step and the done step: the
 * browser's back button steps back before it leaves the wizard. `back` is there only between the first and the done step.
 */
export function useWizardStep(step: number, setStep: (step: number) => void, done: number) {
  const navigate = useNavigate()
  const { key: entry, state } = useLocation()
  const [params, setParams] = useSearchParams()
  const inAddress = Math.max(0, (Number(params.get('step')) || 1) - 1)
  const furthest = useRef(step)
  /** History entries of this wizard that lie behind the current one. */
  const behind: number = state?.behind ?? 0
  /** Writes the address of the first or the done step. */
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
    // An address that says it already stays: a new entry for each scan would part a reload from what was entered.
    if (!isEnd) return inAddress === to ? undefined : write(to, to <= step)
    const clean = () =>
      forgets ? setParams({}, { replace: true, state: { behind: 0 } }) : write(to, true, 0)
    if (!behind) return clean()
    tidy.current = clean
  }

  // From the first and the done step "back" leaves the wizard: none of its own entries may lie in between. Once the step is
  // drawn, since it begins at its top.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each step
  useLayoutEffect(() => {
    const clean = tidy.current
    tidy.current = undefined
    if (!clean) return
    navigate(-behind)
    clean()
    window.scrollTo(0, 0)
  }, [step])

  // A move often follows an answer. It starts from where the wizard is by then, and fetches nobody back who has left it.
  const latest = useRef<typeof moveTo>(moveTo)
  useLayoutEffect(() => {
    latest.current = moveTo
    return () => {
      latest.current = () => {}
    }
  })
  const go = (to: number) => latest.current(to, false)
  /** To the first or the done step, without what the address said of the last job: a reload must not bring that back. */
  const finish = (to: number) => latest.current(to, true)

  // Only a changed address moves the wizard: the browser's back and forward, or an address that it was opened with. The
  // wizard's own moves change the step first and the address after it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (step === done || inAddress === step) return
    // A step that was never reached has no content yet.
    if (inAddress > furthest.current) return write(step, true)
    setStep(inAddress)
  }, [entry])

  const back = () => (behind > 0 ? void navigate(-1) : go(step - 1))
  return { go, finish, back: step > 0 && step !== done ? back : undefined }
}

/** The menu and the scanner lead to a wizard's own screen: once its job is done, they mean the next one. */
export function useRestartOnNewVisit(isDone: boolean, onNext: () => void) {
  const { key: visit, state } = useLocation()
  const move = useNavigationType()
  // A link to the address on view replaces its entry. So do the wizard's own moves, which leave their mark.
  const isNewVisit = move === 'PUSH' || (move === 'REPLACE' && !state)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each visit
  useEffect(() => {
    if (isDone && isNewVisit) onNext()
  }, [visit])
}
