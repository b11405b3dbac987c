import { expect, test } from 'vitest'
import { readUnitNote } from './kept-words.ts'

test.each([
  ['INV-000012 deleted', 'INV-000012 ڈیلیٹ ہوا'],
  ['R-000228 opened again', 'R-000228 دوبارہ کھلی'],
  ['PUR-000001 edited, replaced by PUR-000002', 'PUR-000001 میں ترمیم ہوئی، اس کی جگہ PUR-000002'],
  ['Entry deleted', 'اندراج ڈیلیٹ ہوا'],
  ['His photos were deleted', 'His photos were deleted'],
])('a unit’s history says "%s" in Urdu as "%s"', (note, ur) => {
  expect(readUnitNote(note)).toMatchObject({ en: note, ur })
})
