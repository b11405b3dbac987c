import type { ReactNode } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { Text } from './Text.tsx'

interface SectionProps {
  title: TextValue
  /** A help term. */
  help?: HelpTerm
  right?: ReactNode
  children?: ReactNode
}

export function Section({ title, help, right, children }: SectionProps) {
  return (
    <section className="space-y-2">
      <div
        data-label={typeof title === 'string' ? title : undefined}
        className="flex min-h-8 items-center gap-0.5"
      >
        <h2>
          <Text text={title} size="sm" tone="muted" bold />
        </h2>
        {help && <HelpButton term={help} size="sm" />}
        {right && <div className="ms-auto">{right}</div>}
      </div>
      {children}
    </section>
  )
}

/** A label and its value on one line. */
export function KeyValueRow({ k, v, help }: { k: TextValue; v: ReactNode; help?: HelpTerm }) {
  const { pick, cls, dir } = useUiLanguage()
  return (
    <div dir={dir} className={`flex min-h-9 flex-wrap items-center gap-x-3 py-1 ${cls('sm')}`}>
      <span className="flex flex-1 basis-24 items-center gap-1 text-muted">
        {pick(k)}
        {help && <HelpButton term={help} size="sm" />}
      </span>
      {/* A figure with its sign has no direction of its own, and "84%" would read "%84" in Urdu. */}
      <span
        dir={typeof v === 'string' && !/\p{L}/u.test(v) ? 'ltr' : 'auto'}
        className="ms-auto min-w-0 text-end font-semibold break-words text-ink"
      >
        {v}
      </span>
    </div>
  )
}
