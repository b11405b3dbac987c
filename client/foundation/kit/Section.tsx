import { type ReactNode, useId } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { LabelledByContext } from './labelledBy.ts'
import { Text } from './Text.tsx'

interface SectionProps {
  title: TextValue
  /** The help term that the "?" button explains. */
  help?: HelpTerm
  right?: ReactNode
  /** Set if the page has several such sections. Screen readers then read each button together with the title of its section. */
  addsTitleToButtonNames?: boolean
  children?: ReactNode
}

export function Section({ title, help, right, addsTitleToButtonNames, children }: SectionProps) {
  const titleId = useId()
  const contextLabelId = addsTitleToButtonNames ? titleId : undefined
  return (
    <section className="space-y-2">
      <div
        data-label={typeof title === 'string' ? title : undefined}
        className="flex min-h-8 items-center gap-0.5"
      >
        <h2 id={titleId}>
          <Text text={title} size="sm" tone="muted" bold />
        </h2>
        {help && <HelpButton term={help} size="sm" />}
        {right && (
          <div className="ms-auto">
            <LabelledByContext value={contextLabelId}>{right}</LabelledByContext>
          </div>
        )}
      </div>
      <LabelledByContext value={contextLabelId}>{children}</LabelledByContext>
    </section>
  )
}

export function KeyValueRow({ k, v, help }: { k: TextValue; v: ReactNode; help?: HelpTerm }) {
  const { pick, cls, dir } = useUiLanguage()
  const keyId = useId()
  return (
    <div dir={dir} className={`flex min-h-9 flex-wrap items-center gap-x-3 py-1 ${cls('sm')}`}>
      <span className="flex flex-1 basis-24 items-center gap-1 text-muted">
        <span id={keyId}>{pick(k)}</span>
        {help && <HelpButton term={help} size="sm" />}
      </span>
      {/* Numbers with a sign need a fixed direction: in Urdu, "84%" would be shown as "%84". */}
      <span
        dir={typeof v === 'string' && !/\p{L}/u.test(v) ? 'ltr' : 'auto'}
        className="ms-auto min-w-0 text-end font-semibold break-words text-ink"
      >
        <LabelledByContext value={keyId}>{v}</LabelledByContext>
      </span>
    </div>
  )
}
