import type { ReactNode } from 'react'
import { HelpButton, Text } from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import type { TextKey } from '../../../texts/index.ts'
import { formatReportNumber } from './display.ts'

/** A card without a title, for a chart or a list. Its help button is at the top. */
export const AuditPanel = ({
  help,
  helpSubject,
  children,
  testid,
}: {
  help?: HelpTerm
  /** For screen readers: what the help button explains. Only shown together with `help`. */
  helpSubject?: TextKey
  children: ReactNode
  testid?: string
}) => (
  <div data-testid={testid} className={`card min-w-0 px-4 pb-3 ${help ? 'pt-1' : 'pt-3'}`}>
    {help && (
      <div className="-me-2.5 flex justify-end">
        {helpSubject && (
          <span className="sr-only">
            <Text text={helpSubject} />
          </span>
        )}
        <HelpButton term={help} size="sm" />
      </div>
    )}
    {children}
  </div>
)

/** A line of text and figures in a lighter colour. */
export const MutedLine = ({
  help,
  children,
  testid,
}: {
  help?: HelpTerm
  children: ReactNode
  testid?: string
}) => (
  <div data-testid={testid} className={`flex items-center gap-1 text-muted ${useUiLanguage().cls('sm')}`}>
    <span className="min-w-0">{children}</span>
    {help && <HelpButton term={help} size="sm" />}
  </div>
)

/** Shows the server's notes about its figures. They are only in English, so Urdu screens don't show them. */
export function AuditNotes({ notes }: { notes: string[] }) {
  const { ur, cls } = useUiLanguage()
  if (ur || !notes.length) return null
  return (
    <ul className={`list-disc space-y-1 ps-5 text-muted ${cls('sm')}`}>
      {notes.map((note) => (
        <li key={note}>{note}</li>
      ))}
    </ul>
  )
}

/** Says that a list contains only the newest entries, if the server has shortened it. */
export function NewestOnlyNote({ shownCount, totalCount }: { shownCount: number; totalCount: number }) {
  const { pick } = useUiLanguage()
  if (shownCount >= totalCount) return null
  return (
    <MutedLine>
      {fillIn(pick('audit.newestOnly'), {
        n: formatReportNumber(shownCount),
        all: formatReportNumber(totalCount),
      })}
    </MutedLine>
  )
}
