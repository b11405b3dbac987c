import type { ReactNode } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { shortAmount, visibleLabelIndexes } from './scale.ts'

/** The part of the chart that belongs to one label, in percent of the chart's width. */
interface LabelArea {
  centre: number
  width: number
}

interface Props {
  /** In pixels, like all heights in the chart. Widths are percentages. */
  height: number
  /** The values on the axis, with their distance from the top. */
  ticks: { value: number; y: number }[]
  labels: string[]
  labelAreas: LabelArea[]
  /** The values of each label as text for screen readers. */
  valueTexts: string[]
  onSelect: (index: number | undefined) => void
  onTap?: (index: number) => void
  children: ReactNode
}

/** Keeps the colours in Windows contrast themes: without them the chart would be unreadable. */
export const keepColoursClass =
  'forced-colors:forced-color-adjust-none forced-colors:bg-surface forced-colors:text-ink'

/** The classes of a chart. On a dark background, thin lines need the lighter form of the accent colour. */
export const plotClass = `${keepColoursClass} in-data-[theme=dark]:[--accent:var(--accent-deep)]`

/** The common parts of bar and line charts: axis, grid, labels, and selecting a label by mouse, finger or keyboard. */
export function Plot({ height, ticks, labels, labelAreas, valueTexts, onSelect, onTap, children }: Props) {
  const AreaElement = onTap ? 'button' : 'span'
  return (
    <div className="flex">
      <div aria-hidden className="relative w-8 shrink-0" style={{ height }}>
        {ticks.map(({ value, y }, i) => {
          const text = shortAmount(value)
          // Skip a value that looks like the one before it: on an axis from 0 to 1, both 0.5 and 1 would be shown as 1.
          if (i > 0 && text === shortAmount(ticks[i - 1]!.value)) return null
          return (
            <span
              key={value}
              className="number absolute end-1.5 -translate-y-1/2 text-[0.625rem] leading-none whitespace-nowrap text-muted"
              style={{ top: y }}
            >
              {text}
            </span>
          )
        })}
      </div>
      <div className="min-w-0 flex-1">
        <div className="relative">
          <svg role="img" width="100%" height={height} className="block overflow-visible">
            <title>{labels.map((label, i) => `${label}: ${valueTexts[i]}`).join(', ')}</title>
            {ticks.map(({ value, y }) => (
              <line
                key={value}
                x1="0"
                x2="100%"
                y1={y}
                y2={y}
                stroke="var(--line)"
                strokeWidth={value === 0 ? 0.8 : 0.4}
                strokeDasharray={value === 0 ? undefined : '1.5 1.5'}
              />
            ))}
            {children}
          </svg>
          {labelAreas.map(clipToPlot).map(({ start, width }, i) => (
            <AreaElement
              key={i}
              {...(onTap && { type: 'button', 'aria-label': `${labels[i]}: ${valueTexts[i]}` })}
              className="absolute inset-y-0 touch-pan-y"
              // biome-ignore lint/plugin: the plot runs from left to right in Urdu, too
              style={{ left: `${start}%`, width: `${width}%` }}
              // Release the pointer, so that a finger can slide over the chart and select other labels.
              onPointerDown={(event: React.PointerEvent) =>
                event.currentTarget.releasePointerCapture(event.pointerId)
              }
              onPointerEnter={() => onSelect(i)}
              onMouseLeave={() => onSelect(undefined)}
              onFocus={() => onSelect(i)}
              onBlur={() => onSelect(undefined)}
              onClick={() => {
                onSelect(i)
                onTap?.(i)
              }}
            />
          ))}
        </div>
        <PlotLabels labels={labels} labelAreas={labelAreas} />
      </div>
    </div>
  )
}

/** Cuts off the areas of the first and the last label at the edge of the chart. Otherwise the page would scroll sideways. */
function clipToPlot({ centre, width }: LabelArea) {
  const start = Math.max(0, centre - width / 2)
  return { start, width: Math.min(100, centre + width / 2) - start }
}

/** The number of characters that fit below a chart on a phone. */
const charactersPerRow = 40

/** The labels below the chart. Long ones alternate between two rows. */
function PlotLabels({ labels, labelAreas }: Pick<Props, 'labels' | 'labelAreas'>) {
  const { ur } = useUiLanguage()
  const shownIndexes = visibleLabelIndexes(labels.length)
  const [firstShownIndex = 0, secondShownIndex = 1] = shownIndexes
  const longestLabelLength = Math.max(...shownIndexes.map((index) => labels[index]!.length))
  const rowCount = longestLabelLength * shownIndexes.length > charactersPerRow ? 2 : 1
  const rowHeight = ur ? 1.25 : 1
  return (
    <div aria-hidden className="relative" style={{ height: `${rowCount * rowHeight}rem` }}>
      {shownIndexes.map((index, i) => (
        <span
          key={index}
          dir="auto"
          className={`absolute w-max -translate-x-1/2 one-line text-[0.625rem] text-muted ${ur ? 'urdu leading-6' : 'leading-4'}`}
          style={{
            // biome-ignore lint/plugin: the plot runs from left to right in Urdu, too
            left: `${labelAreas[index]!.centre}%`,
            top: `${(i % rowCount) * rowHeight}rem`,
            maxWidth: `${labelAreas[index]!.width * (secondShownIndex - firstShownIndex) * rowCount}%`,
          }}
        >
          {labels[index]}
        </span>
      ))}
    </div>
  )
}

/** Replaces a chart without data. */
export function EmptyChart({ text, testid }: { text?: TextValue; testid?: string }) {
  const { pick, cls, dir } = useUiLanguage()
  return (
    <div
      data-testid={testid}
      dir={dir}
      className={`flex h-24 items-center justify-center text-muted ${cls('sm')}`}
    >
      {text ? pick(text) : '—'}
    </div>
  )
}
