import { expect, test } from 'vitest'
import type { OutboxItem } from '../../../foundation/connection/outbox.ts'
import { unitsOnTheirWay } from './known.ts'

test.each([
  { sale: 'that waits', error: null, refusal: undefined, isGone: true },
  { sale: 'that waits for the owner’s PIN', error: 'PIN', refusal: 'pin_required', isGone: true },
  { sale: 'that was refused', error: 'Sold already', refusal: 'not_sellable', isGone: false },
])('the phone of a sale $sale has left the shelf: $isGone', ({ error, refusal, isGone }) => {
  const waiting = { kind: 'sale', body: { devices: [{ device_id: 'a15' }] }, error, refusal } as OutboxItem
  expect(unitsOnTheirWay([waiting]).has('a15')).toBe(isGone)
})
