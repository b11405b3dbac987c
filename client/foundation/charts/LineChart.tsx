/*
 * Draws several series over the same labels on one shared axis, and fills the area between the
 * first line and zero. Values become pixel heights and indexes become percentages of the width,
 * and the same two conversions place the curves, ticks, points and guide line, so these stay
 * aligned. `Plot` reports the selected label, and that index feeds the guide line, the points and
 * the caption. The caption reserves space for its longest texts in advance, so a selection doesn't
 * shift the layout.
 */
import { useId, useState } from 'react'
import { formatNumber } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { EmptyChart, Plot, plotClass } from './Plot.tsx'
import { plotMargins, plotTop, smoothCurvePath } from './scale.ts'

interface Series {
  label: string
  /** A CSS colour, such as `var(--receivable)`. */
  color: string
  /** One value for each label. */
  values: number[]
  /**
   * Draws the line dashed, both in the plot and in its sample in the caption.
   */
  dash?: boolean
}

interface Props {
  labels: string[]
  series: Series[]
  height?: number
  testid?: string
  empty?: TextValue
}

/** Draws one line for each series of values. */
export function LineChart({ labels, series, height = 150, testid, empty }: Props) {
  // The fill refers to its gradient by id, and ids are shared by the whole page. A fixed one would
  // let two charts use the same gradient.
  const gradientId = useId()
  const [selectedIndex, setSelectedIndex] = useState<number>()
  // All series go into one list, because they share one axis and must be comparable by height.
  const allValues = series.flatMap(({ values }) => values)
  // Without series the list of values is empty, and `every` is true for it, so this covers missing
  // labels, missing series and plain zeros.
  if (!labels.length || allValues.every((value) => value === 0))
    return <EmptyChart text={empty} testid={testid} />

  // The 1 keeps the logarithm below away from zero and negative numbers when no value is positive.
  // It also keeps the top of the axis above zero.
  const largest = Math.max(...allValues, 1)
  // The power of ten at or below the largest value: 1000 for 1234. Both ends of the axis are
  // multiples of it.
  const magnitude = 10 ** Math.floor(Math.log10(largest))
  // Rounds up to the next whole multiple, so 1234 gives 2000 and 2600 gives 3000.
  const axisMax = Math.ceil(largest / magnitude) * magnitude
  // The added 0 keeps zero on the axis even if all values are positive. The two minus signs round
  // away from zero: with a magnitude of 1000, -350 becomes -1000. As this end is at most 0 and the
  // other at least 1, their difference is never zero.
  const axisMin = -Math.ceil(-Math.min(...allValues, 0) / magnitude) * magnitude
  const plotHeight = height - plotMargins
  // SVG counts downwards, so the share of the axis is subtracted from the bottom: `axisMax` lands
  // on `plotTop` and `axisMin` on `plotTop + plotHeight`. With an axis from -1000 to 2000 and a
  // height of 150, zero lies at 146 - 140 / 3, about 99.3.
  const yOf = (value: number) => plotTop + plotHeight - ((value - axisMin) / (axisMax - axisMin)) * plotHeight
  /** In percent of the width, with 2% free at both ends. */
  const xOf = (index: number) => (labels.length === 1 ? 50 : 2 + (index * 96) / (labels.length - 1))

  // The paths use x from 0 to 100, which matches the view box of the stretched SVG. Elements
  // outside it use the same numbers as percentages.
  const curves = series.map(({ values }) =>
    smoothCurvePath(values.map((value, i) => ({ x: xOf(i), y: yOf(value) }))),
  )
  // Only this series gets the coloured area. Its colour is also the gradient's.
  const [firstSeries] = series
  // Mark a single point, because it has no visible line.
  const markedIndex = selectedIndex ?? (labels.length === 1 ? 0 : undefined)

  return (
    <div data-testid={testid} dir="ltr" className={plotClass}>
      <LineCaption labels={labels} series={series} selectedIndex={selectedIndex} />
      <Plot
        height={height}
        ticks={[axisMax, (axisMax + axisMin) / 2, axisMin].map((value) => ({ value, y: yOf(value) }))}
        labels={labels}
        labelAreas={labels.map((_, i) => ({ centre: xOf(i), width: 100 / labels.length }))}
        valueTexts={labels.map((_, i) =>
          series.map(({ label, values }) => `${label} ${formatNumber(values[i] ?? 0)}`).join(' · '),
        )}
        onSelect={setSelectedIndex}
      >
        {/* Stretch the curves to the width of the chart, but keep the thickness of their lines and points. */}
        <svg
          aria-hidden
          viewBox={`0 0 100 ${height}`}
          width="100%"
          height={height}
          preserveAspectRatio="none"
        >
          <defs>
            <linearGradient id={gradientId} x1="0" y1="0" x2="0" y2="1">
              <stop offset="0" stopColor={firstSeries?.color} stopOpacity="0.22" />
              <stop offset="1" stopColor={firstSeries?.color} stopOpacity="0" />
            </linearGradient>
          </defs>
          <path
            d={`${curves[0]} L${xOf(labels.length - 1)},${yOf(0)} L${xOf(0)},${yOf(0)} Z`}
            fill={`url(#${gradientId})`}
          />
          {series.map(({ color, dash }, i) => (
            <path
              key={i}
              d={curves[i]}
              fill="none"
              stroke={color}
              strokeWidth="1.6"
              strokeLinejoin="round"
              strokeLinecap="round"
              strokeDasharray={dash ? '5 4' : undefined}
              vectorEffect="non-scaling-stroke"
            />
          ))}
        </svg>
        {selectedIndex !== undefined && (
          <line
            x1={`${xOf(selectedIndex)}%`}
            x2={`${xOf(selectedIndex)}%`}
            y1={plotTop}
            y2={plotTop + plotHeight}
            stroke="var(--muted)"
            strokeDasharray="3 3"
          />
        )}
        {markedIndex !== undefined &&
          series.map(({ color, values }, i) => (
            <circle
              key={i}
              cx={`${xOf(markedIndex)}%`}
              cy={yOf(values[markedIndex] ?? 0)}
              r="3.5"
              fill="var(--surface)"
              stroke={color}
              strokeWidth="2"
            />
          ))}
      </Plot>
    </div>
  )
}

/** The names of the lines, and the values of the selected label. */
function LineCaption({
  labels,
  series,
  selectedIndex,
}: Pick<Props, 'labels' | 'series'> & { selectedIndex?: number }) {
  const { ur } = useUiLanguage()
  return (
    <div aria-hidden className={`flex gap-x-3 text-xs text-muted ${ur ? 'urdu leading-7' : 'leading-6'}`}>
      <div className="flex min-w-0 flex-1 flex-wrap gap-x-3">
        {series.map(({ label, color, dash, values }, i) => (
          <span key={i} className="flex items-center gap-1.5">
            <svg aria-hidden width="16" height="2" className="shrink-0">
              <line
                x2="16"
                y1="1"
                y2="1"
                stroke={color}
                strokeWidth="2"
                strokeDasharray={dash ? '5 4' : undefined}
              />
            </svg>
            <bdi>{label}</bdi>
            <FixedWidthText
              texts={values.map(formatNumber)}
              index={selectedIndex}
              className="number font-semibold text-ink"
            />
          </span>
        ))}
      </div>
      <FixedWidthText texts={labels} index={selectedIndex} className="text-ink" />
    </div>
  )
}

/** Reserves the width of the longest text, so that nothing moves when the user selects another label. */
function FixedWidthText({ texts, index, className }: { texts: string[]; index?: number; className: string }) {
  // Starting from an empty text makes an empty list harmless. The invisible copy and the visible
  // text share one grid cell, so the cell is as wide as the wider of them, even while nothing is
  // selected.
  const longestText = texts.reduce((a, b) => (b.length > a.length ? b : a), '')
  return (
    <span className={`grid whitespace-nowrap *:col-start-1 *:row-start-1 ${className}`}>
      <span className="invisible">{longestText}</span>
      {index !== undefined && <bdi>{texts[index]}</bdi>}
    </span>
  )
}
