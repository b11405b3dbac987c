import { expect, test } from 'vitest'
import { accountName } from './account-names.ts'

test.each([
  ['Cash (galla)', 'گلہ'],
  ['Meezan Bank', 'Meezan Bank'],
  ['Cash (galla) → Meezan Bank', 'گلہ ← Meezan Bank'],
])('%s is read in Urdu as %s', (text, ur) => {
  expect(accountName(text)).toEqual({ en: text, ur })
})
