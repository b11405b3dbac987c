import type { ButtonHTMLAttributes } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useAriaLabelledBy } from './labelledBy.ts'

interface Props extends ButtonHTMLAttributes<HTMLButtonElement> {
  text: TextValue
  tone?: string
}

/** A small text button for rows and forms, where a framed button would draw too much attention. */
export function InlineButton({ text, tone = 'text-emerald-deep', ...rest }: Props) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      {...useAriaLabelledBy()}
      type="button"
      {...rest}
      className={`min-h-11 text-start font-semibold underline decoration-current/40 underline-offset-4 hover:decoration-current disabled:opacity-40 ${cls('sm')} ${tone}`}
    >
      {pick(text)}
    </button>
  )
}
