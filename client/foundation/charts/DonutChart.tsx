import { useState } from 'react'
import { formatWhole } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { EmptyChart, keepColoursClass } from './Plot.tsx'

const chartColours = [
  'var(--accent)',
  'var(--receivable)',
  'var(--payable)',
  'var(--ink)',
  'var(--accent-deep)',
  '#7C6FF2',
  '#F59E0B',
  '#64748B',
]

interface Slice {
  label: string
  value: number
  key?: string
  /**
   * True for a value that isn't part of the total, such as a debt. The legend shows it without a percentage, and the ring leaves
   * it out.
   */
  isOutsideTotal?: boolean
}

interface Props<Item> {
  data: Item[]
  /** The diameter in rem, so that the ring grows with the user's text size. */
  size?: number
  onTap?: (slice: Item, index: number) => void
  testid?: string
  empty?: TextValue
  /** What is counted, for example "phones". Shown below the total. */
  unit?: string
}

const radius = 40
const circumference = 2 * Math.PI * radius

/** Shows the parts of a whole as a ring. Only the first eight parts have a colour and a name. The rest of the ring stays grey. */
export function DonutChart<Item extends Slice>({
  data,
  size = 7.5,
  onTap,
  testid,
  empty,
  unit = '',
}: Props<Item>) {
  const { ur } = useUiLanguage()
  const [selectedIndex, setSelectedIndex] = useState<number>()
  // Each position in `data` has its own colour, so that a slice keeps its colour when another one is 0.
  const positiveSlices = data
    .map((slice, i) => ({ ...slice, colour: chartColours[i % chartColours.length] }))
    .filter(({ value }) => value > 0)
  if (!positiveSlices.length) return <EmptyChart text={empty} testid={testid} />

  const total = positiveSlices.reduce(
    (sum, { value, isOutsideTotal }) => sum + (isOutsideTotal ? 0 : value),
    0,
  )
  const slices = positiveSlices.slice(0, chartColours.length)
  const formatPercent = ({ value }: Slice) => `${Math.round((value / total) * 100)}%`
  const describeSlice = (slice: Slice) =>
    slice.isOutsideTotal ? formatWhole(slice.value) : `${formatWhole(slice.value)} · ${formatPercent(slice)}`
  const selectedSlice = slices.find(({ isOutsideTotal }, i) => i === selectedIndex && !isOutsideTotal)
  const centreFigure = selectedSlice ? formatPercent(selectedSlice) : formatWhole(total)
  const centreCaption = selectedSlice ? selectedSlice.label.slice(0, 16) : unit
  const handleTap = (index: number) => {
    setSelectedIndex(index)
    onTap?.(slices[index]!, index)
  }

  let drawnLength = 0
  return (
    <div data-testid={testid} dir="ltr" className={`flex items-center gap-4 ${keepColoursClass}`}>
      <div className="relative shrink-0" style={{ width: `${size}rem`, height: `${size}rem` }}>
        <svg role="img" viewBox="0 0 100 100" className="size-full -rotate-90">
          <title>{slices.map((slice) => `${slice.label}: ${describeSlice(slice)}`).join(', ')}</title>
          <circle cx="50" cy="50" r={radius} fill="none" stroke="var(--line)" strokeWidth="16" />
          {slices.map((slice, i) => {
            if (slice.isOutsideTotal) return null
            const length = (slice.value / total) * circumference
            const start = drawnLength
            drawnLength += length
            return (
              // biome-ignore lint/a11y: with the keyboard, the user can use the legend's buttons
              <circle
                key={i}
                cx="50"
                cy="50"
                r={radius}
                fill="none"
                stroke={slice.colour}
                strokeWidth={selectedIndex === i ? 19 : 16}
                strokeDasharray={`${length} ${circumference - length}`}
                strokeDashoffset={-start}
                opacity={!selectedSlice || selectedIndex === i ? 1 : 0.4}
                className="transition-[stroke-width] duration-150"
                onPointerEnter={() => setSelectedIndex(i)}
                onMouseLeave={() => setSelectedIndex(undefined)}
                onClick={() => handleTap(i)}
              />
            )
          })}
        </svg>
        <div
          aria-hidden
          className="pointer-events-none absolute inset-0 m-auto flex w-3/5 flex-col items-center justify-center text-center"
        >
          {/* Make a long total smaller, so that it fits into the ring. */}
          <span
            className="number font-bold text-ink"
            style={{ fontSize: `${size / Math.max(7, centreFigure.length + 1)}rem` }}
          >
            {centreFigure}
          </span>
          {centreCaption && (
            <span
              dir="auto"
              className={`text-[0.625rem] text-muted ${ur ? 'urdu leading-[1.8]' : 'leading-tight'}`}
            >
              {centreCaption}
            </span>
          )}
        </div>
      </div>
      <ul className="min-w-0 flex-1">
        {slices.map((slice, i) => (
          <li key={i}>
            <button
              type="button"
              onPointerEnter={() => setSelectedIndex(i)}
              onMouseLeave={() => setSelectedIndex(undefined)}
              onFocus={() => setSelectedIndex(i)}
              onBlur={() => setSelectedIndex(undefined)}
              onClick={() => handleTap(i)}
              className={`flex min-h-9 w-full items-center gap-2 text-xs ${selectedIndex === i ? 'text-ink' : 'text-muted'}`}
            >
              {/* Browsers print no background colours, unless they must. */}
              <span
                className="size-2.5 shrink-0 rounded-full [print-color-adjust:exact]"
                style={{ background: slice.colour }}
              />
              <span
                dir="auto"
                // biome-ignore lint/plugin: the text stands next to its dot in every language
                className={`one-line min-w-0 flex-1 text-left ${ur ? 'urdu leading-[1.9]' : ''}`}
              >
                {slice.label}
              </span>
              <span className="number shrink-0 font-semibold text-ink">{describeSlice(slice)}</span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  )
}
