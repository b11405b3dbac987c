import { expect, test } from 'vitest'
import { translateAccountName, translateLoggedName } from './account-names.ts'

test.each([
  ['Cash (galla)', 'گلہ'],
  ['Meezan Bank', 'Meezan Bank'],
  ['Cheques not yet cleared', 'چیک جو ابھی کلیئر نہیں ہوئے'],
  // The invisible characters keep names in Latin letters in the right order: read from right to left, the money goes from HBL to
  // the galla.
  ['HBL → Cash (galla)', '\u2067\u2068HBL\u2069 ← \u2068گلہ\u2069\u2069'],
])('the account name "%s" is shown in Urdu as "%s"', (text, ur) => {
  expect(translateAccountName(text)).toEqual({ en: text, ur })
})

test.each([
  ['cash_account', 'Easypaisa', 'ایزی پیسہ'],
  ['party', 'Easypaisa', 'Easypaisa'],
  ['device', 'Galaxy A54 → Galaxy A55', 'Galaxy A54 → Galaxy A55'],
])('the activity log of a %s shows "%s" in Urdu as "%s"', (entity, ref, ur) => {
  expect(translateLoggedName({ action: 'update', entity }, ref).ur).toBe(ur)
})
