import type { ReactNode } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { labelsShown, shortAmount } from './scale.ts'

/** The stretch of the plot that belongs to one label, in percent of the width. */
interface Stretch {
  centre: number
  width: number
}

interface Props {
  /** In pixels, as are all heights in the drawing. Widths are percentages, so nothing in it is ever squashed. */
  height: number
  /** Figures of the axis and how far from the top each stands. */
  ticks: { value: number; y: number }[]
  labels: string[]
  stretches: Stretch[]
  /** The values of each label, in words for a screen reader. */
  values: string[]
  onSelect: (index: number | undefined) => void
  onTap?: (index: number) => void
  children: ReactNode
}

/** Of the chart around a plot: on the dark ground a thin line needs the lifted form of the main colour. */
export const plotLook = 'in-data-[theme=dark]:[--accent:var(--accent-deep)]'

/** What bar and line charts share: axis, grid, labels, and picking a label by pointer, finger or keyboard. */
export function Plot({ height, ticks, labels, stretches, values, onSelect, onTap, children }: Props) {
  const Strip = onTap ? 'button' : 'span'
  return (
    <div className="flex">
      <div aria-hidden className="relative w-8 shrink-0" style={{ height }}>
        {ticks.map(({ value, y }, i) => {
          const text = shortAmount(value)
          // Between 0 and 1 there is no third whole figure: the line goes without one.
          if (i > 0 && text === shortAmount(ticks[i - 1]!.value)) return null
          return (
            <span
              key={value}
              className="number absolute end-1.5 -translate-y-1/2 text-[10px] leading-none text-muted"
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
            <title>{labels.map((label, i) => `${label}: ${values[i]}`).join(', ')}</title>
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
          {stretches.map(({ centre, width }, i) => (
            <Strip
              key={i}
              {...(onTap && { type: 'button', 'aria-label': `${labels[i]}: ${values[i]}` })}
              className="absolute inset-y-0 touch-pan-y"
              style={{ left: `${centre - width / 2}%`, width: `${width}%` }}
              // A finger holds on to what it touched first; let go, and it reads the chart as it slides along.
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
        <PlotLabels labels={labels} stretches={stretches} />
      </div>
    </div>
  )
}

function PlotLabels({ labels, stretches }: Pick<Props, 'labels' | 'stretches'>) {
  const { ur } = useUiLanguage()
  const shown = labelsShown(labels.length)
  return (
    <div aria-hidden className={`relative ${ur ? 'h-6' : 'h-4'}`}>
      {shown.map((index, i) => {
        const { centre } = stretches[index]!
        // A label may reach half-way to its neighbours.
        const room = Math.min(
          ...[shown[i - 1], shown[i + 1]].map((next) =>
            next === undefined ? 100 : Math.abs(stretches[next]!.centre - centre),
          ),
        )
        return (
          <span
            key={index}
            dir="auto"
            className={`absolute w-max -translate-x-1/2 one-line text-[10px] text-muted ${ur ? 'urdu leading-6' : 'leading-4'}`}
            // Left, not start: an Urdu label begins at the right, the plot never does.
            style={{ left: `${centre}%`, maxWidth: `calc(${room}% - 4px)` }}
          >
            {labels[index]}
          </span>
        )
      })}
    </div>
  )
}

/** Stands in the place of a chart that has nothing to draw. */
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
