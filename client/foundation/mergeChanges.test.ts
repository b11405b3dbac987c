import { expect, test } from 'vitest'
import { changedFields, mergeFields } from './mergeChanges.ts'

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
