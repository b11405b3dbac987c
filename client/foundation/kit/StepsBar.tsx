import { useEffect, useRef } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

interface Props {
  steps: TextValue[]
  /** The index of the present step. */
  current: number
  /** Called when the user goes back to a completed step. */
  onStep?: (step: number) => void
}

/** Shows the progress of a wizard. */
export function StepsBar({ steps, current: currentStep, onStep }: Props) {
  const { pick, cls, dir } = useUiLanguage()
  const describeStep = (step: number) => `${step + 1}/${steps.length} · ${pick(steps[step]!)}`
  const captionLine = useRef<HTMLParagraphElement>(null)
  const lastStep = useRef(currentStep)
  useEffect(() => {
    if (lastStep.current === currentStep) return
    lastStep.current = currentStep
    // The button that led to this step is gone, so focus this bar, unless a field of the new step already has the focus.
    if (!document.activeElement?.matches('input, textarea'))
      captionLine.current!.focus({ preventScroll: true })
  }, [currentStep])
  return (
    <div dir={dir} className="flex items-center gap-3 wide:block wide:space-y-1">
      <div className="flex flex-1 gap-1.5">
        {steps.map((_, step) => {
          const bar = (
            <span
              className={`block h-1.5 rounded-full forced-color-adjust-none ${step <= currentStep ? 'bg-gold' : 'bg-line'}`}
            />
          )
          if (!onStep || step >= currentStep) {
            return (
              <span key={step} className="flex-1 py-3">
                {bar}
              </span>
            )
          }
          return (
            <button
              key={step}
              type="button"
              aria-label={describeStep(step)}
              data-testid={`step-${step + 1}`}
              onClick={() => onStep(step)}
              className="flex-1 py-3"
            >
              {bar}
            </button>
          )
        })}
      </div>
      <p ref={captionLine} tabIndex={-1} data-heard className={`font-semibold text-muted ${cls('sm')}`}>
        {describeStep(currentStep)}
      </p>
    </div>
  )
}
