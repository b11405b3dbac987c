import { type ReactNode, useId } from 'react'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm } from '../../help/terms.ts'

interface Props {
  title: TextValue
  help: HelpTerm
  hint?: TextValue | undefined
  /** The CSS class for the colour of the border. */
  borderClass?: string
  children: ReactNode
}

/** Groups the fields of a long form that belong to one question. */
export function FormBlock({ title, help, hint, borderClass = 'border-line', children }: Props) {
  const titleId = useId()
  return (
    <div
      role="group"
      aria-labelledby={titleId}
      className={`space-y-3 rounded-control border p-3 ${borderClass}`}
    >
      <div>
        <div className="flex items-center gap-0.5">
          <span id={titleId}>
            <Text text={title} bold />
          </span>
          <HelpButton term={help} size="sm" />
        </div>
        {hint && <Text text={hint} size="sm" tone="muted" />}
      </div>
      {children}
    </div>
  )
}
