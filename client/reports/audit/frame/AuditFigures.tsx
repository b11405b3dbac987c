import type { ReactNode } from 'react'
import { Link } from 'react-router'
import { changePct } from '../../../../contract/reports/change.ts'
import { HelpButton, ShrinkToFitNumber, Text, type Tone, tints } from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import { InlineNumber } from '../../books/figures.tsx'

/* Components for the sections of the audit, in addition to those of the kit. */

type MaybeNumber = number | null | undefined

interface LabelAndNumber {
  label: TextValue
  value: MaybeNumber | string
}

/** A label and its figure for a line of `DotSeparated`, such as "Before 1,200". */
export const LabelledNumber = ({ label, value }: LabelAndNumber) => (
  <>
    {useUiLanguage().pick(label)}&nbsp;<InlineNumber>{value}</InlineNumber>
  </>
)

/** A count with its noun, such as "12 bills". Only amounts are grouped in thousands. */
export const NumberWithNoun = ({ label, value }: { label: TextValue; value: number | string }) => (
  <>
    <InlineNumber>{String(value)}</InlineNumber>&nbsp;{useUiLanguage().pick(label, value)}
  </>
)

interface ChangeProps {
  current: MaybeNumber
  previous: MaybeNumber
}

/** Shows the change from the previous period in percent. Without an earlier figure, nothing is shown. */
export const PercentChange = ({ current, previous }: ChangeProps) => (
  <PercentBadge pct={current == null ? null : changePct(current, previous ?? 0)} />
)

/** Shows a change that the server has calculated. */
export function PercentBadge({ pct }: { pct: MaybeNumber }) {
  if (pct == null) return null
  return (
    <span
      className={`number shrink-0 rounded-full px-2 py-0.5 text-xs font-bold ${tints[pct < 0 ? 'payable' : 'ok']}`}
    >
      {`${pct < 0 ? '' : '+'}${pct}%`}
    </span>
  )
}

type AuditTone = Tone | 'dark'
const toneClass = (tone: AuditTone) => (tone === 'dark' ? 'bg-night text-white' : tints[tone])

interface FigureProps {
  label: TextValue
  /** The formatted figure, from `formatReportNumber` or `formatReportMoney`. */
  value: string
  help?: HelpTerm
  tone?: AuditTone
  icon?: ReactNode
  /** The path of the list from which the figure was calculated. */
  to?: string
  /** Shown at the other end of the line with the label. */
  right?: ReactNode
  /** Small lines below the figure. */
  children?: ReactNode
  testid?: string
}

/** The most important figure of a section. */
export function AuditMainFigure({ value, tone = 'sell', children, testid, ...headProps }: FigureProps) {
  const { cls } = useUiLanguage()
  return (
    <div
      data-testid={testid}
      className={`relative min-w-0 space-y-1.5 rounded-card p-4 ${toneClass(tone)} ${headProps.to ? 'hover:shade' : ''}`}
    >
      <FigureHead {...headProps} size="md" tone="inherit" />
      <ShrinkToFitNumber className="text-4xl">{value}</ShrinkToFitNumber>
      {children && <div className={cls('sm')}>{children}</div>}
    </div>
  )
}

interface TileProps extends FigureProps {
  /** What is counted. Shown after the figure. */
  unit?: string | undefined
  /** The CSS class for the colour of the figure. */
  valueClass?: string
}

/** A smaller figure with an icon, for a grid of `Figures`. `unit` says what is counted, such as "phones". */
export function AuditFigureTile({
  value,
  unit,
  valueClass = '',
  tone = 'plain',
  icon,
  children,
  testid,
  ...headProps
}: TileProps) {
  const { cls } = useUiLanguage()
  return (
    <div
      data-testid={testid}
      className={`card relative min-w-0 space-y-1 px-3.5 py-3 max-wide:in-[.three-across]:ps-2 max-wide:in-[.three-across]:pe-0.5 ${headProps.to ? 'hover:shade' : ''}`}
    >
      <FigureHead
        {...headProps}
        size="sm"
        tone="muted"
        icon={
          icon && (
            <span
              className={`me-1 grid size-8 shrink-0 place-items-center rounded-control *:size-4.5 ${toneClass(tone)}`}
            >
              {icon}
            </span>
          )
        }
      />
      <ShrinkToFitNumber suffix={unit} className={`text-2xl ${valueClass}`}>
        {value}
      </ShrinkToFitNumber>
      {children && <div className={`text-muted ${cls('sm')}`}>{children}</div>}
    </div>
  )
}

type HeadProps = Pick<FigureProps, 'label' | 'help' | 'icon' | 'to' | 'right'> & {
  size: 'sm' | 'md'
  tone: 'inherit' | 'muted'
}

/** The label of a figure. Its link covers the whole card, because a link around the card would contain the help button. */
function FigureHead({ label, help, icon, to, right, size, tone }: HeadProps) {
  const labelText = <Text text={label} size={size} tone={tone} bold className="min-w-0" />
  return (
    <div className="flex min-h-8 items-center gap-1 max-wide:in-[.three-across]:gap-0">
      {icon}
      {to ? (
        <Link to={to} className="min-w-0 after:absolute after:inset-0 after:z-1">
          {labelText}
        </Link>
      ) : (
        labelText
      )}
      {help && (
        <span className="relative z-2 flex [&>button]:text-inherit">
          <HelpButton term={help} size="sm" />
        </span>
      )}
      {right && <span className="ms-auto flex">{right}</span>}
    </div>
  )
}
