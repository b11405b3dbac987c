import { expect, test } from 'vitest'
import { authorityReasons, translateAuthorityReason } from '../trade/authority-reasons.ts'
import { translateUnitNote } from './stored-texts.ts'

test.each([
  ['INV-000012 deleted', 'INV-000012 ڈیلیٹ ہوا'],
  ['R-000228 opened again', 'R-000228 دوبارہ کھلی'],
  ['PUR-000001 edited, replaced by PUR-000002', 'PUR-000001 میں ترمیم ہوئی، اس کی جگہ PUR-000002'],
  ['Entry deleted', 'اندراج ڈیلیٹ ہوا'],
  ['His photos were deleted', 'His photos were deleted'],
])('a unit’s history shows "%s" in Urdu as "%s"', (note, ur) => {
  expect(translateUnitNote(note)).toMatchObject({ en: note, ur })
})

test('the reason why a bill isn’t at FBR is translated, but a message from FBR stays unchanged', () => {
  const { unclear } = authorityReasons
  expect(
    [unclear.en, unclear.ur, '0052 Bad HS code'].map((kept) => translateAuthorityReason(kept).roman),
  ).toEqual([unclear.roman, unclear.roman, '0052 Bad HS code'])
})
