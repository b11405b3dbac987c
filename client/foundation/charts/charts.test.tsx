/*
 * Checks the scale functions with tables of numbers, then renders the charts and reads the result
 * from SVG attributes, button names and visible text. The expected positions and percentages
 * follow from the scale arithmetic, so a change to margins, rounding or colour order shows up
 * here. Clicks stand in for selecting a label.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { switchLanguage } from '../text/translator.ts'
import { BarChart, DonutChart, LineChart } from './index.ts'
import { axisMaximum, shortAmount, visibleLabelIndexes } from './scale.ts'

// 1499 and 1500 lie on either side of the rounding to whole thousands. 99,999 is still below one
// lakh, so it rounds to 100k and not to 1L. Lakhs and crores get a decimal only if they don't
// divide evenly.
test.each([
  [950, '950'],
  [1499, '1k'],
  [1500, '2k'],
  [99_999, '100k'],
  [100_000, '1L'],
  [150_000, '1.5L'],
  [10_000_000, '1Cr'],
  [25_000_000, '2.5Cr'],
  [-2400, '-2k'],
])('an axis writes %d as %s', (value, text) => expect(shortAmount(value)).toBe(text))

// The largest value is divided by its power of ten and raised to 1, 2, 2.5, 5 or 10. For 2400 that
// is 2.4, then 2.5, so 2500. Zero has no logarithm and gets 1.
test.each([
  [0, 1],
  [7, 10],
  [120, 200],
  [2400, 2500],
  [2600, 5000],
  [5000, 5000],
  [5001, 10_000],
])('an axis that must reach %d ends at %d', (largest, maximum) => expect(axisMaximum(largest)).toBe(maximum))

// The step is 30 / 6 = 5, which gives the indexes 0 to 25. The last index, 29, is added although
// it isn't a multiple of 5.
test('of 30 labels, a chart shows every fifth and the last', () => {
  expect(visibleLabelIndexes(30).map((i) => i + 1)).toEqual([1, 6, 11, 16, 21, 26, 30])
})

/**
 * Call this before selecting a bar, because the highlight behind a selected bar is a `rect` too.
 */
const bars = (container: HTMLElement) =>
  [...container.querySelectorAll('rect')].map((bar) => [bar.getAttribute('fill'), bar.getAttribute('y')])

test('a bar chart draws a loss below the zero line, and no bar for a value of zero', () => {
  const days = [
    { label: 'Mon', value: 300 },
    { label: 'Tue', value: -120, hint: 'rent day' },
    { label: 'Wed', value: 0 },
  ]
  const onTap = vi.fn()
  const { container } = render(<BarChart data={days} height={110} onTap={onTap} />)
  // The plot is 100 pixels high with zero at 56, and the axis reaches 500, so a unit is 0.1
  // pixels. The bar for 300 starts at 56 - 30 = 26, and the loss hangs from 56.
  expect(bars(container)).toEqual([
    ['var(--accent)', '26'],
    ['var(--payable)', '56'],
  ])
  expect(['500', '0', '-500'].every((tick) => screen.getByText(tick))).toBe(true)
  expect(screen.getByRole('img', { name: 'Mon: 300, Tue: -120 · rent day, Wed: 0' })).toBeTruthy()

  // The label areas are buttons only because `onTap` is given.
  fireEvent.click(screen.getByRole('button', { name: 'Tue: -120 · rent day' }))
  expect(onTap).toHaveBeenCalledWith(days[1], 1)
  expect(container.textContent).toContain('-120 · rent day')
})

test('a chart of 40 years has a bar for every month', () => {
  const months = Array.from({ length: 480 }, (_, i) => ({ label: `Month ${i + 1}`, value: 1000 }))
  const { container } = render(<BarChart data={months} />)
  // `parseFloat` ignores the percent sign after the number.
  const widths = [...container.querySelectorAll('rect')].map((bar) => parseFloat(bar.getAttribute('width')!))
  expect(widths).toHaveLength(480)
  expect(Math.min(...widths)).toBeGreaterThan(0)
})

test('a ring chart shows only eight slices, but its total and percentages include all of them', () => {
  const slices = Array.from({ length: 10 }, (_, i) => ({ label: `Brand ${i + 1}`, value: 1000 }))
  render(<DonutChart data={[...slices, { label: 'Loss', value: -5 }]} unit="phones" />)
  expect(screen.getAllByRole('button').map((row) => row.textContent)).toEqual(
    slices.slice(0, 8).map(({ label }) => `${label}1,000 · 10%`),
  )
  // Before a selection, the centre shows the total of all ten brands. The loss is left out, as it
  // isn't positive.
  expect(screen.getByText('10,000')).toBeTruthy()

  fireEvent.click(screen.getByRole('button', { name: /^Brand 3/ }))
  // Matches only the centre, because the texts in the legend also contain the amount.
  expect(screen.getByText('10%')).toBeTruthy()
})

test('a value outside the total is listed beside the ring chart without a percentage', () => {
  const slices = [
    { label: 'Cash', value: 0 },
    { label: 'To get', value: 300 },
    { label: 'To give', value: 900, isOutsideTotal: true },
    { label: 'Stock', value: 100 },
  ]
  const { container } = render(<DonutChart data={slices} />)
  expect(screen.getAllByRole('button').map((row) => row.textContent)).toEqual([
    'To get300 · 75%',
    'To give900',
    'Stock100 · 25%',
  ])
  // `getByText` throws if nothing matches, so this line is a check in itself: 300 + 100, without
  // the 900.
  screen.getByText('400')
  // One grey background circle and two slices. "To get" keeps its blue, although the slice before it is empty.
  const colours = [...container.querySelectorAll('circle')].map((circle) => circle.getAttribute('stroke'))
  expect(colours).toEqual(['var(--line)', 'var(--receivable)', 'var(--ink)'])
})

test('the axis of a line chart ends at round numbers above the highest and below the lowest value', () => {
  const { container } = render(
    <LineChart labels={['Mon', 'Tue']} series={[{ label: 'Cash', color: 'red', values: [1234, -350] }]} />,
  )
  // The middle tick is halfway between the ends: (2000 - 1000) / 2 = 500.
  expect(['2k', '500', '-1k'].every((tick) => screen.getByText(tick))).toBe(true)
  // Without `onTap` the areas are plain spans with no role, so they are found by their class.
  fireEvent.click(container.querySelectorAll('.touch-pan-y')[1]!)
  expect(container.textContent).toContain('-350')
})

test('a chart without data shows a message in the user’s language', () => {
  switchLanguage('ur')
  const nothing = [{ label: 'Mon', value: 0 }]
  const { container } = render(
    <>
      <BarChart data={nothing} empty="audit.noData" />
      <DonutChart data={[{ label: 'Mon', value: -3 }]} empty="audit.noData" />
      <LineChart labels={['Mon']} series={[{ label: 'Cash', color: 'red', values: [0] }]} />
    </>,
  )
  // The line chart gets no `empty` text and falls back to the dash.
  expect(container.textContent).toBe('اس عرصے میں کچھ نہیںاس عرصے میں کچھ نہیں—')
  // The language is set outside the rendered components, so it has to be put back by hand.
  switchLanguage('en')
})
