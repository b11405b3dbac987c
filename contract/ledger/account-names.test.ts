import { expect, test } from 'vitest'
import { translateAccountName, translateLoggedName } from './account-names.ts'

test.each([
  ['Cash (galla)', 'گلہ'],
  ['Meezan Bank', 'Meezan Bank'],
  // The marks keep the arrow's way among Latin names too: from HBL to the galla, read from the right.
  ['HBL → Cash (galla)', '\u2067\u2068HBL\u2069 ← \u2068گلہ\u2069\u2069'],
])('%s is read in Urdu as %s', (text, ur) => {
  expect(translateAccountName(text)).toEqual({ en: text, ur })
})

test.each([
  ['cash_account', 'Easypaisa', 'ایزی پیسہ'],
  ['party', 'Easypaisa', 'Easypaisa'],
  ['device', 'Galaxy A54 → Galaxy A55', 'Galaxy A54 → Galaxy A55'],
])('the log of a %s says %s in Urdu as %s', (entity, ref, ur) => {
  expect(translateLoggedName({ action: 'update', entity }, ref).ur).toBe(ur)
})
