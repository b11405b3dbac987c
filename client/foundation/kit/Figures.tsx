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
  /** Formatted by `formatMoney` or `formatNumber`. `undefined` while it is loading. */
  value: string | undefined
  /** A small line under the figure. */
  note?: ReactNode
  /** The help term that the "?" button explains. */
  help?: HelpTerm
  tone?: Tone
  /** The most important figure: larger, and as wide as the whole grid. */
  isMain?: boolean
  /** Shows the label, figure and note in one line. */
  isInOneLine?: boolean
  onClick?: () => void
  /** For a figure that filters a list: whether its filter is active. */
  isFilterActive?: boolean
  testid?: string
}

/**
 * Shows a number in one line, as wide as its container. A very large amount gets a smaller font, so that it fits on a narrow phone.
 * `cqw` is a hundredth of the container's width. A digit is about 0.6 times as wide as the font size, so the whole text fits.
 */
export const ShrinkToFitNumber = ({
  className = '',
  suffix,
  children,
}: {
  className?: string
  suffix?: string | undefined
  children: string
}) => (
  <span className={`@container block w-full font-extrabold ${className}`}>
    <span className="number whitespace-nowrap" style={{ fontSize: `min(1em, ${160 / children.length}cqw)` }}>
      {children}
    </span>
    {suffix && <span className="text-base font-semibold"> {suffix}</span>}
  </span>
)

export function Figure({
  label,
  icon,
  value = '…',
  note,
  help,
  tone,
  isMain,
  isInOneLine,
  onClick,
  isFilterActive,
  testid,
}: Props) {
  const { cls } = useUiLanguage()
  const Tile = onClick ? 'button' : 'div'
  const colours = tone ? tints[tone] : onClick ? '' : 'bg-surface'
  return (
    <div className={`relative min-w-0 ${isMain ? 'col-span-full' : ''}`}>
      <Tile
        {...(onClick && { type: 'button', onClick, 'aria-pressed': isFilterActive })}
        data-testid={testid}
        className={`flex size-full rounded-card border border-transparent px-3 text-start ${colours} ${onClick ? 'choice' : ''} ${isInOneLine ? 'min-h-11 items-center gap-2 py-1 whitespace-nowrap' : 'flex-col gap-1 py-2 wide:py-3'}`}
      >
        <span
          className={`${isInOneLine ? '' : 'mb-auto'} flex items-center gap-1.5 *:[svg]:shrink-0 ${help ? 'pe-5' : ''}`}
        >
          {icon}
          <Text
            text={label}
            size={isMain ? 'md' : 'sm'}
            tone={tone ? 'inherit' : 'muted'}
            bold
            className="min-w-0"
          />
        </span>
        <ShrinkToFitNumber
          className={`${isMain ? 'text-4xl' : 'text-2xl'} ${isInOneLine ? 'w-auto! [container-type:normal]' : ''}`}
        >
          {value}
        </ShrinkToFitNumber>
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

const gridClasses = {
  2: 'two-across',
  3: 'two-across @lg:grid-cols-3',
  4: 'two-across @2xl:grid-cols-4',
  5: 'two-across @lg:grid-cols-3 @3xl:grid-cols-5',
}

/** A grid of `Figure`s: two columns on a phone, up to `columns` on wider screens. */
export const Figures = ({
  columns = 4,
  children,
}: {
  columns?: keyof typeof gridClasses
  children: ReactNode
}) => (
  <div className="@container w-full">
    <div className={`grid gap-2.5 ${gridClasses[columns]}`}>{children}</div>
  </div>
)

/** A progress bar, from 0 to 1. Hidden from screen readers, because a figure next to it says the same. */
export const ProportionBar = ({ proportion, tone = 'ok' }: { proportion: number; tone?: Tone }) => (
  <span aria-hidden className={`block h-2 overflow-hidden rounded-full ${tints[tone]}`}>
    <span
      className="block h-full rounded-full bg-current"
      style={{ width: `${Math.min(1, Math.max(0, proportion || 0)) * 100}%` }}
    />
  </span>
)
