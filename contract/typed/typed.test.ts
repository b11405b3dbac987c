import { expect, test } from 'vitest'
import { findAmount, parseAmount } from './amounts.ts'
import { parseDay } from './days.ts'
import { findImeis } from './imeis.ts'
import { phoneForApi } from './phones.ts'
import { amountSpellings, countSpellings, daySpellings, phoneSpellings } from './spellings.ts'

test.each(amountSpellings)('the typed amount %s is read as %s', (text, rupees) =>
  expect(parseAmount(text)).toBe(rupees),
)
test.each(countSpellings)('the typed count %s is read as %s', (text, count) =>
  expect(parseAmount(text, 0)).toBe(count),
)
test.each(phoneSpellings)('the typed phone number %s is stored as %s', (text, stored) =>
  expect(phoneForApi(text)).toBe(stored),
)

test.each(daySpellings)('the typed date %s is read as %s', (text, day) => expect(parseDay(text)).toBe(day))
test.each([
  ['20 hazar jazzcash', 20_000, 'jazzcash'],
  ['Ali ne 5000 diye', 5_000, 'ali ne diye'],
  ['Ali ne 3 din mein 5000 diye', undefined, undefined],
  ['0300 1234567, 0321 7654777', undefined, undefined],
])('the text "%s" is read as the amount %s and the remaining words "%s"', (text, amount, rest) => {
  const found = findAmount(text)
  expect([found?.amount, found?.remainingText.replace(/ +/g, ' ')]).toEqual([amount, rest])
})

test('a text with two phone numbers, or with a name and a number, isn’t read as a phone number', () => {
  const texts = ['0300 1234567 / 0321 7654777', 'Ali 0300 1234567']
  expect(texts.map(phoneForApi)).toEqual(texts)
})

const [firstImei, secondImei] = ['356938035643809', '490154203237518']
test.each([
  ['Redmi 12 356938031000905', ['356938031000905']],
  [`${firstImei} ${secondImei}`, [firstImei, secondImei]],
  [`IMEI1:${firstImei}/01 IMEI2:${secondImei}/01`, [firstImei, secondImei]],
  ['12 35 693803 564380 9 0300 1234567', [firstImei]],
  ['3569 3803 5643 809', [firstImei]],
  ['IMEI 2 - 35693 80356 43809', [firstImei]],
  // The CNIC and the first two digits of the phone number would together be a valid IMEI.
  ['35202-1234568-1 0300 1234567', []],
  ['0300 1234567 5002', []],
  // Two IMEIs without a blank between them are ignored.
  [`${firstImei}${secondImei}`, []],
])('the IMEIs in "%s" are %j', (text, imeis) => expect(findImeis(text)).toEqual(imeis))
