import { useState } from 'react'
import { formatNumber } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { EmptyChart, Plot, plotClass } from './Plot.tsx'
import { axisMaximum } from './scale.ts'

export interface Bar {
  label: string
  value: number
  /** Shown after the value of the selected bar. */
  hint?: string
  key?: string
}

interface Props<Item> {
  data: Item[]
  /** CSS colours, such as `var(--accent)`. */
  tone?: string
  negativeTone?: string
  height?: number
  onTap?: (bar: Item, index: number) => void
  testid?: string
  empty?: TextValue
}

/** A bar for each label. Negative values hang down. */
export function BarChart<Item extends Bar>({
  data,
  tone = 'var(--accent)',
  negativeTone = 'var(--payable)',
  height = 150,
  onTap,
  testid,
  empty,
}: Props<Item>) {
  const [selected, select] = useState<number>()
  if (data.every(({ value }) => value === 0)) return <EmptyChart text={empty} testid={testid} />

  const maximum = axisMaximum(Math.max(...data.map(({ value }) => Math.abs(value))))
  const goesBelow = data.some(({ value }) => value < 0)
  const room = height - 10
  const zero = 6 + (goesBelow ? room / 2 : room)
  const unit = (goesBelow ? room / 2 : room) / maximum
  const ticks = [maximum, goesBelow ? 0 : maximum / 2, goesBelow ? -maximum : 0]

  const gap = data.length > 24 ? 0.25 : data.length > 12 ? 0.6 : 1.2
  const width = Math.min((100 - gap * (data.length + 1)) / data.length, 14)
  const first = (100 - data.length * width - (data.length - 1) * gap) / 2
  const startOf = (index: number) => first + index * (width + gap)

  return (
    <div data-testid={testid} dir="ltr" className={plotClass}>
      <BarCaption data={data} selected={selected === undefined ? undefined : data[selected]} />
      <Plot
        height={height}
        ticks={ticks.map((value) => ({ value, y: zero - value * unit }))}
        labels={data.map(({ label }) => label)}
        stretches={data.map((_, i) => ({ centre: startOf(i) + width / 2, width: width + gap }))}
        values={data.map(({ value, hint }) => [formatNumber(value), hint].filter(Boolean).join(' · '))}
        onSelect={select}
        onTap={onTap && ((index) => onTap(data[index]!, index))}
      >
        {selected !== undefined && (
          <rect
            x={`${startOf(selected) - gap / 2}%`}
            y={6}
            width={`${width + gap}%`}
            height={room}
            fill="var(--ink)"
            opacity={0.05}
          />
        )}
        {data.map(({ value }, i) => {
          if (value === 0) return null
          const size = Math.max(Math.abs(value) * unit, 1)
          return (
            <rect
              key={i}
              x={`${startOf(i)}%`}
              y={value < 0 ? zero : zero - size}
              width={`${width}%`}
              height={size}
              rx={Math.min(width / 3, 2.5)}
              fill={value < 0 ? negativeTone : tone}
              opacity={selected === undefined || selected === i ? 1 : 0.5}
            />
          )
        })}
      </Plot>
    </div>
  )
}

/** Shows the first and last label, or the label and full value of the selected bar. */
function BarCaption({ data, selected }: { data: Bar[]; selected?: Bar }) {
  const { ur } = useUiLanguage()
  const ends = data.length > 1 ? [data[0]!, data.at(-1)!] : data
  return (
    <div
      aria-hidden
      className={`flex justify-between gap-3 text-xs text-muted ${ur ? 'urdu h-7 leading-7' : 'h-6 leading-6'}`}
    >
      {/* Isolate each label, because two Urdu labels in a row would change places. */}
      <span className="w-0 flex-1 one-line">
        {selected ? (
          <bdi>{selected.label}</bdi>
        ) : (
          ends.map(({ label }, i) => [i > 0 && ' → ', <bdi key={i}>{label}</bdi>])
        )}
      </span>
      {selected && (
        <span className="min-w-0 one-line font-semibold text-ink">
          <span className="number">{formatNumber(selected.value)}</span>
          {selected.hint && (
            <>
              {' '}
              · <bdi>{selected.hint}</bdi>
            </>
          )}
        </span>
      )}
    </div>
  )
}
