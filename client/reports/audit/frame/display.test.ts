/*
 * Checks that `bucketLabel` drops the year for days and weeks, and the day for months.
 */
import { expect, test } from 'vitest'
import { bucketLabel } from './display.ts'

test.each([
  ['2026-12-01', 'day', '12-01'],
  ['2026-12-07', 'week', '12-07'],
  ['2026-12-01', 'month', '2026-12'],
] as const)('a chart labels %s, grouped by %s, as %s', (bucket, granularity, label) => {
  expect(bucketLabel(bucket, granularity)).toBe(label)
})
