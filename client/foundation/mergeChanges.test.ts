import { expect, test } from 'vitest'
import { changedFields, mergeFields, mergeRows } from './mergeChanges.ts'

test('only what was typed is laid over a record that others have changed', () => {
  const before = { name: 'Cable', price: '100', colours: ['red'] }
  const typed = { ...before, name: 'Cable 2 m' }
  const now = { ...before, price: '110', colours: ['red', 'blue'] }
  expect(changedFields(typed, before)).toEqual({ name: 'Cable 2 m' })
  expect(mergeFields(typed, before, now)).toEqual({
    name: 'Cable 2 m',
    price: '110',
    colours: ['red', 'blue'],
  })
})

const row = (id: string, price = 1, pieces = 1) => ({ id, price, pieces })
test.each([
  { row: 'that has come back', typed: [row('a'), row('b')], now: [row('b')], left: [row('b')] },
  {
    row: 'whose price another has changed',
    typed: [row('a', 1, 5), row('b')],
    now: [row('a', 9), row('b')],
    left: [row('a', 9, 5), row('b')],
  },
  { row: 'that was taken off here', typed: [row('b')], now: [row('a'), row('b')], left: [row('b')] },
  {
    row: 'that was put on here, and one there',
    typed: [row('a'), row('b'), row('mine')],
    now: [row('a'), row('b'), row('his')],
    left: [row('a'), row('b'), row('mine'), row('his')],
  },
])('a row $row', ({ typed, now, left }) => {
  expect(mergeRows(typed, [row('a'), row('b')], now, ({ id }) => id)).toEqual(left)
})
