import { Check, type LucideIcon } from 'lucide-react'
import { type ReactNode, useEffect, useId, useRef } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import { cancelAnnouncements } from '../text/screenReader.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { LabelledByContext } from './labelledBy.ts'
import { blockTapsBriefly } from './sheetStack.ts'
import { Text } from './Text.tsx'
import { type Tone, tints } from './tones.ts'

interface Props {
  title?: TextValue
  icon?: ReactNode
  tone?: Tone
  /** The term that the "?" button explains. */
  help?: HelpTerm
  children?: ReactNode
  testid?: string
}

interface CardProps extends Props {
  title: TextValue
  hint?: TextValue
  /** Shown at the other end of the card's heading. */
  right?: ReactNode
  /** Set if the page has several such cards. Screen readers then read each button together with the title of its card. */
  addsTitleToButtonNames?: boolean
}

/** A section of a page with a title. `tone` colours its icon. */
export function Card({
  title,
  icon,
  tone = 'ok',
  help,
  hint,
  right,
  addsTitleToButtonNames,
  children,
  testid,
}: CardProps) {
  const titleId = useId()
  const contextLabelId = addsTitleToButtonNames ? titleId : undefined
  return (
    <section data-testid={testid} className="card p-4">
      <div className="flex items-center gap-3">
        {icon && (
          <span className={`grid size-11 shrink-0 place-items-center rounded-control ${tints[tone]}`}>
            {icon}
          </span>
        )}
        {/* If the title has too little space next to `right`, `right` moves below it. */}
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3">
          <div className="min-w-0 flex-1 basis-26">
            <div className="flex items-center gap-1">
              <h2 id={titleId} className="min-w-0">
                <Text text={title} size="lg" bold />
              </h2>
              {help && <HelpButton term={help} size="sm" />}
            </div>
            {hint && <Text text={hint} size="sm" tone="muted" />}
          </div>
          <LabelledByContext value={contextLabelId}>{right}</LabelledByContext>
        </div>
      </div>
      <div className="mt-4 space-y-4 empty:hidden">
        <LabelledByContext value={contextLabelId}>{children}</LabelledByContext>
      </div>
    </section>
  )
}

/** A coloured box for a warning, a state or a total. For the result of an action, use `Alert`. */
export function Notice({ title, icon, tone = 'gold', help, children, testid }: Props) {
  const { cls } = useUiLanguage()
  return (
    <div data-testid={testid} className={`flex items-start gap-3 rounded-control px-4 py-3 ${tints[tone]}`}>
      {icon && <span className="flex min-h-6 shrink-0 items-center">{icon}</span>}
      <div className={`min-w-0 flex-1 space-y-2 self-center ${cls('md')}`}>
        {title && <Text text={title} tone="inherit" bold />}
        {children}
      </div>
      {help && <HelpButton term={help} size="sm" />}
    </div>
  )
}

interface DoneProps {
  title: TextValue
  /** The amount, formatted. */
  figure?: string
  /** The number of the document, or the person. */
  note?: ReactNode
  /** `gold`: the entry is waiting for a connection, or needs attention. */
  tone?: Tone
  /** Replaces the check mark if something needs attention although the entry was saved. */
  icon?: LucideIcon
  /** Further information, and the next actions. */
  children?: ReactNode
}

/** Shown after something was completed: a sale, a payment, a closed day. */
export function DonePanel({ title, figure, note, tone = 'ok', icon: Icon = Check, children }: DoneProps) {
  const { cls } = useUiLanguage()
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    cancelAnnouncements()
    blockTapsBriefly()
    // If the focus was in the form, which is gone now, move it to the surrounding sheet.
    if (document.activeElement === document.body)
      panel.current!.closest<HTMLElement>('[role=dialog]')?.focus({ preventScroll: true })
  }, [])
  return (
    <div ref={panel} className="mx-auto w-full max-w-md space-y-3">
      <div
        role="alert"
        className={`flex flex-col items-center gap-1.5 rounded-card p-3 text-center ${tints[tone]}`}
      >
        <span className="mb-1 grid size-12 place-items-center rounded-full bg-current transition-transform duration-300 starting:scale-50">
          <Icon size={28} strokeWidth={3} className="text-surface" />
        </span>
        <Text text={title} size="lg" align="center" tone="inherit" bold />
        {figure && <span className="number text-3xl font-extrabold text-ink">{figure}</span>}
        {note && <span className={`leading-normal text-muted ${cls('md')}`}>{note}</span>}
      </div>
      {children}
    </div>
  )
}
