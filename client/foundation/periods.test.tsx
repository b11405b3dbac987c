import { act, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  type DateRange,
  PeriodPicker,
  presetOfRange,
  rangeOfPreset,
  rangeQuery,
  useCurrentPeriodState,
} from './periods.tsx'

const setToday = (day: string) => vi.setSystemTime(new Date(`${day}T12:00:00+05:00`))
beforeEach(() => {
  vi.useFakeTimers()
  setToday('2025-05-20')
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  ['today', '2025-05-20', '2025-05-20'],
  ['yesterday', '2025-05-19', '2025-05-19'],
  ['week', '2025-05-14', '2025-05-20'],
  ['month', '2025-05-01', '2025-05-20'],
] as const)('the period %s lasts from %s to %s', (preset, from, to) => {
  expect(rangeOfPreset(preset)).toEqual({ from, to, name: preset })
  expect(presetOfRange({ from, to })).toBe(preset)
})

test('dates that match several named periods get the shortest, and dates that match none are a custom period', () => {
  setToday('2025-05-01')
  expect(presetOfRange(rangeOfPreset('month'))).toBe('today')
  setToday('2025-05-07')
  expect(presetOfRange(rangeOfPreset('month'))).toBe('week')
  expect(presetOfRange({ from: '2025-04-03', to: '2025-05-07' })).toBe('custom')
  expect(rangeQuery({ from: '2025-05-03', to: '2025-05-09' })).toBe('date_from=2025-05-03&date_to=2025-05-09')
})

let range: DateRange
/** A screen that keeps the chosen period in its state. */
function Screen({ start }: { start: DateRange }) {
  const [value, setValue] = useCurrentPeriodState(useState(start))
  range = value
  return <PeriodPicker value={value} onChange={setValue} />
}

function open(start: DateRange) {
  render(<Screen start={start} />)
  return {
    pressed: () => screen.getByRole('button', { pressed: true }).textContent,
    tap: (name: string) => fireEvent.click(screen.getByRole('button', { name })),
    type: (label: string, value: string) =>
      fireEvent.change(screen.getByLabelText(label), { target: { value } }),
    period: () => `${range.from} ${range.to}`,
  }
}

test('the date fields are shown for a custom period, until the user chooses a named period', () => {
  const { pressed, tap, type, period } = open({ from: '2025-04-01', to: '2025-05-20' })
  expect(pressed()).toBe('From – to')
  // The date is also shown as text, because a browser may format it as 04/01 in the field.
  screen.getByText('1 Apr')
  type('from', '2025-05-20')
  expect([pressed(), period()]).toEqual(['From – to', '2025-05-20 2025-05-20'])
  type('to', '')
  expect(period()).toBe('2025-05-20 2025-05-20')

  tap('Week')
  expect([pressed(), period()]).toEqual(['Week', '2025-05-14 2025-05-20'])
  expect(screen.queryByLabelText('from')).toBeNull()
})

test('a typed date outside the limits is corrected only after a pause in typing', () => {
  const { type, period } = open({ from: '2025-05-10', to: '2025-05-19' })
  // While the user types the 15th, the field briefly contains the 1st.
  type('to', '2025-05-01')
  type('to', '2025-05-15')
  expect(period()).toBe('2025-05-10 2025-05-15')

  type('to', '2025-05-02')
  act(() => vi.advanceTimersByTime(1000))
  expect(period()).toBe('2025-05-10 2025-05-10')
})

test('a date with an incomplete year is never applied, and is reset when its field loses the focus', () => {
  const { type, period } = open({ from: '2025-05-10', to: '2025-05-19' })
  type('from', '0002-05-10')
  act(() => vi.advanceTimersByTime(5000))
  expect(period()).toBe('2025-05-10 2025-05-19')
  fireEvent.blur(screen.getByLabelText('from'))
  expect(screen.getByLabelText<HTMLInputElement>('from').value).toBe('2025-05-10')
})

describe('a page that stays open', () => {
  const wake = () => act(() => void document.dispatchEvent(new Event('visibilitychange')))

  test.each([
    { chosen: 'Today', next: '2025-05-21 2025-05-21' },
    { chosen: 'Yesterday', next: '2025-05-20 2025-05-20' },
    { chosen: 'This month', next: '2025-05-01 2025-05-21' },
  ])('updates the period "$chosen" on the next day', ({ chosen, next }) => {
    const { pressed, tap, period } = open(rangeOfPreset('week'))
    tap(chosen)
    setToday('2025-05-21')
    wake()
    expect([pressed(), period()]).toEqual([chosen, next])
  })

  test('keeps a custom period on the next day', () => {
    const { period } = open({ from: '2025-05-19', to: '2025-05-20' })
    setToday('2025-05-21')
    wake()
    expect(period()).toBe('2025-05-19 2025-05-20')
  })

  test('shows the month up to the current day, even if it was opened on the 1st', () => {
    setToday('2025-05-01')
    const { period } = open(rangeOfPreset('month'))
    setToday('2025-05-02')
    wake()
    expect(period()).toBe('2025-05-01 2025-05-02')
  })

  test('updates the period after midnight without any user action', () => {
    const { period } = open(rangeOfPreset('today'))
    act(() => vi.advanceTimersByTime(12 * 60 * 60_000 + 60_000))
    expect(period()).toBe('2025-05-21 2025-05-21')
  })
})
