import { expect, test } from 'vitest'
import { bucketLabel } from './display.ts'

test.each([
  ['2026-12-01', 'day', '01-12'],
  ['2026-12-07', 'week', '07-12'],
  ['2026-12-01', 'month', '12-2026'],
] as const)('a chart labels %s, grouped by %s, as %s', (bucket, granularity, label) => {
  expect(bucketLabel(bucket, granularity)).toBe(label)
})
