/*
 * Turns labelled numbers into SVG bars around a zero line, with a caption above them. The scale is
 * computed first, then passed to `Plot` as ticks, label areas and spoken texts, while the bars
 * themselves go in as its children. `Plot` reports the label under the pointer or focus through
 * `onSelect`. That index is the only state, and it drives the caption, the highlight band and the
 * fading of the other bars.
 */
import { useState } from 'react'
import { formatNumber } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { EmptyChart, Plot, plotClass } from './Plot.tsx'
import { axisMaximum, plotMargins, plotTop } from './scale.ts'

interface Bar {
  label: string
  value: number
  /** Shown after the value of the selected bar. */
  hint?: string
  key?: string
}

/**
 * `Item` is the caller's own type, so `onTap` hands back the original object with all its fields,
 * not just a `Bar`.
 */
interface Props<Item> {
  data: Item[]
  /** CSS colours, such as `var(--accent)`. */
  tone?: string
  negativeTone?: string
  /**
   * In pixels, including the margins above and below the plot, but not the caption or the row of
   * labels.
   */
  height?: number
  onTap?: (bar: Item, index: number) => void
  testid?: string
  empty?: TextValue
}

/** A bar for each label. Negative values hang down. Widths and gaps are percentages of the chart's width. */
export function BarChart<Item extends Bar>({
  data,
  tone = 'var(--accent)',
  negativeTone = 'var(--payable)',
  height = 150,
  onTap,
  testid,
  empty,
}: Props<Item>) {
  const [selectedIndex, setSelectedIndex] = useState<number>()
  // An empty list also ends here, because `every` is true for it. The lines below therefore have
  // at least one bar and a maximum above zero to divide by.
  if (data.every(({ value }) => value === 0)) return <EmptyChart text={empty} testid={testid} />

  const maximum = axisMaximum(Math.max(...data.map(({ value }) => Math.abs(value))))
  const hasNegative = data.some(({ value }) => value < 0)
  const plotHeight = height - plotMargins
  // With a negative value, zero moves to the middle and both halves share one scale. At height 110
  // the plot is 100 high, so zero lies at 6 + 50 = 56.
  const zeroY = plotTop + (hasNegative ? plotHeight / 2 : plotHeight)
  const pixelsPerUnit = (hasNegative ? plotHeight / 2 : plotHeight) / maximum
  const ticks = [maximum, hasNegative ? 0 : maximum / 2, hasNegative ? -maximum : 0]

  // Above 100 bars the gap shrinks with their number, so that all gaps together take about 25%.
  // For 480 bars, a fixed gap of 0.25 would need 120% and make the widths negative.
  const barGap = data.length > 24 ? Math.min(0.25, 25 / data.length) : data.length > 12 ? 0.6 : 1.2
  // The limit of 14 keeps a few bars from becoming blocks. Three bars would otherwise be about
  // 31.7% wide each.
  const barWidth = Math.min((100 - barGap * (data.length + 1)) / data.length, 14)
  // Centres the group when that limit leaves space: three bars start at (100 - 42 - 2.4) / 2 =
  // 27.8%.
  const firstBarStart = (100 - data.length * barWidth - (data.length - 1) * barGap) / 2
  const barStart = (index: number) => firstBarStart + index * (barWidth + barGap)

  return (
    <div data-testid={testid} dir="ltr" className={plotClass}>
      <BarCaption data={data} selectedBar={selectedIndex === undefined ? undefined : data[selectedIndex]} />
      <Plot
        height={height}
        ticks={ticks.map((value) => ({ value, y: zeroY - value * pixelsPerUnit }))}
        labels={data.map(({ label }) => label)}
        labelAreas={data.map((_, i) => ({ centre: barStart(i) + barWidth / 2, width: barWidth + barGap }))}
        valueTexts={data.map(({ value, hint }) => [formatNumber(value), hint].filter(Boolean).join(' · '))}
        onSelect={setSelectedIndex}
        onTap={onTap && ((index) => onTap(data[index]!, index))}
      >
        {selectedIndex !== undefined && (
          <rect
            x={`${barStart(selectedIndex) - barGap / 2}%`}
            y={plotTop}
            width={`${barWidth + barGap}%`}
            height={plotHeight}
            fill="var(--ink)"
            opacity={0.05}
          />
        )}
        {data.map(({ value }, i) => {
          if (value === 0) return null
          // At least one pixel, so that a tiny value still differs from zero, which has no bar.
          const barHeight = Math.max(Math.abs(value) * pixelsPerUnit, 1)
          return (
            <rect
              key={i}
              x={`${barStart(i)}%`}
              y={value < 0 ? zeroY : zeroY - barHeight}
              width={`${barWidth}%`}
              height={barHeight}
              rx={Math.min(barWidth / 3, 2.5)}
              fill={value < 0 ? negativeTone : tone}
              opacity={selectedIndex === undefined || selectedIndex === i ? 1 : 0.5}
            />
          )
        })}
      </Plot>
    </div>
  )
}

/** Shows the first and last label, or the label and full value of the selected bar. */
function BarCaption({ data, selectedBar }: { data: Bar[]; selectedBar?: Bar }) {
  const { ur } = useUiLanguage()
  // A single bar would otherwise show its label twice, as both start and end.
  const shownBars = data.length > 1 ? [data[0]!, data.at(-1)!] : data
  return (
    <div
      aria-hidden
      className={`flex justify-between gap-3 text-xs text-muted ${ur ? 'urdu h-7 leading-7' : 'h-6 leading-6'}`}
    >
      {/* Isolate each label, because two Urdu labels in a row would change places. */}
      <span className="w-0 flex-1 one-line">
        {selectedBar ? (
          <bdi>{selectedBar.label}</bdi>
        ) : (
          shownBars.map(({ label }, i) => [i > 0 && ' → ', <bdi key={i}>{label}</bdi>])
        )}
      </span>
      {selectedBar && (
        <span className="min-w-0 one-line font-semibold text-ink">
          <span className="number">{formatNumber(selectedBar.value)}</span>
          {selectedBar.hint && (
            <>
              {' '}
              · <bdi>{selectedBar.hint}</bdi>
            </>
          )}
        </span>
      )}
    </div>
  )
}
