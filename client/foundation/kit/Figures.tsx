import type { ReactNode } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { Text } from './Text.tsx'
import { type Tone, tints } from './tones.ts'

interface Props {
  label: TextValue
  icon?: ReactNode
  /** Written out already, by `formatMoney` or `formatNumber`. Undefined while it is on its way. */
  value: string | undefined
  /** A small line under it. */
  note?: ReactNode
  /** A help term. */
  help?: HelpTerm
  tone?: Tone
  /** The figure that people came for: larger, and across the whole grid. */
  main?: boolean
  /** Its name, figure and note stand in one line. */
  flat?: boolean
  onClick?: () => void
  /** It narrows a list, and does so now. */
  pressed?: boolean
  testid?: string
}

/** It shrinks before it breaks: crores with paisa find room on a narrow phone. It takes the width that it is given. */
export const FittingNumber = ({
  className = '',
  unit,
  children,
}: {
  className?: string
  /** What is counted, after the figure. */
  unit?: string | undefined
  children: string
}) => (
  <span className={`@container block w-full font-extrabold ${className}`}>
    <span className="number whitespace-nowrap" style={{ fontSize: `min(1em, ${160 / children.length}cqw)` }}>
      {children}
    </span>
    {unit && <span className="text-base font-semibold"> {unit}</span>}
  </span>
)

/** A figure with its name. */
export function Figure({
  label,
  icon,
  value = '…',
  note,
  help,
  tone,
  main,
  flat,
  onClick,
  pressed,
  testid,
}: Props) {
  const { cls } = useUiLanguage()
  const Tile = onClick ? 'button' : 'div'
  const colours = tone ? tints[tone] : onClick ? '' : 'bg-surface'
  return (
    <div className={`relative min-w-0 ${main ? 'col-span-full' : ''}`}>
      <Tile
        {...(onClick && { type: 'button', onClick, 'aria-pressed': pressed })}
        data-testid={testid}
        className={`flex size-full rounded-card border border-transparent px-3.5 text-start ${colours} ${onClick ? 'choice' : ''} ${flat ? 'min-h-11 items-center gap-2 py-1 whitespace-nowrap' : 'flex-col py-2 wide:gap-1 wide:py-3'}`}
      >
        <span
          className={`${flat ? '' : 'mb-auto'} flex items-center gap-1.5 *:[svg]:shrink-0 ${help ? 'pe-5' : ''}`}
        >
          {icon}
          <Text
            text={label}
            size={main ? 'md' : 'sm'}
            tone={tone ? 'inherit' : 'muted'}
            bold
            className="min-w-0"
          />
        </span>
        <FittingNumber
          className={`${main ? 'text-4xl' : 'text-2xl'} ${flat ? 'w-auto! [container-type:normal]' : ''}`}
        >
          {value}
        </FittingNumber>
        {note && <span className={`block ${tone ? '' : 'text-muted'} ${cls('sm')}`}>{note}</span>}
      </Tile>
      {help && (
        <span className="absolute end-1.5 top-1.5 flex">
          <HelpButton term={help} size="sm" />
        </span>
      )}
    </div>
  )
}

const grids = {
  2: 'two-across',
  3: 'two-across @lg:grid-cols-3',
  4: 'two-across @2xl:grid-cols-4',
  5: 'two-across @lg:grid-cols-3 @3xl:grid-cols-5',
}

/** `Figure`s, two across on a phone and up to `columns` where there is room. */
export const Figures = ({ columns = 4, children }: { columns?: keyof typeof grids; children: ReactNode }) => (
  <div className="@container w-full">
    <div className={`grid gap-2.5 ${grids[columns]}`}>{children}</div>
  </div>
)

/** How much of a whole is reached, from 0 to 1. It only shows what a figure beside it says. */
export const ShareBar = ({ share, tone = 'ok' }: { share: number; tone?: Tone }) => (
  <span aria-hidden className={`block h-2 overflow-hidden rounded-full ${tints[tone]}`}>
    <span
      className="block h-full rounded-full bg-current"
      style={{ width: `${Math.min(1, Math.max(0, share || 0)) * 100}%` }}
    />
  </span>
)
