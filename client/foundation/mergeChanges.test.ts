import { expect, test } from 'vitest'
import { changedFields } from './mergeChanges.ts'

test('only the fields that were changed are sent', () => {
  const before = { name: 'Cable', price: '100', colours: ['red'] }
  const typed = { ...before, name: 'Cable 2 m', colours: ['red'] }
  expect(changedFields(typed, before)).toEqual({ name: 'Cable 2 m' })
})
