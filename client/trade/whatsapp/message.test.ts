import { expect, test } from 'vitest'
import { matchBrand, matchModel } from './catalogueMatch.ts'
import { buildEntryMessage, type EntryKind, type EntryValues, entryKinds } from './message.ts'
import { parseEntryMessage } from './parse.ts'
import { findMobileNumber, parseAmount } from './readers.ts'

const [imei, second] = ['356938035643809', '490154203237518']
const ali = { person: 'Ali', phone: '03001234567', by: 'Bilal' }

test('a sale is written line by line, without what is empty', () => {
  const values = {
    ...ali,
    imeis: [imei, second],
    price: 49_999.5,
    paid: 0,
    method: 'cash',
    note: ' ',
  } satisfies EntryValues
  expect(buildEntryMessage('sale', values)).toBe(
    `*SALE*\nIMEI: ${imei}, ${second}\nCustomer: Ali\nPhone: 03001234567\nPrice: 50,000\nPaid: 0 cash\nBy: Bilal`,
  )
})

// biome-ignore format: a table
test.each<[EntryKind, EntryValues]>([
  ['sale', { ...ali, mobile: 'iPhone 13', imeis: [imei, second], price: 150_000, paid: 40_000, method: 'online', udhaar: 110_000 }],
  ['purchase', { ...ali, condition: 'open_box', pta: 'non_pta', battery: 88, cnic: '35202-1234567-1', cost: 900, asking: 950 }],
  ['received', { ...ali, amount: 5_000, method: 'cheque', note: 'for May - June' }],
  ['paid', { ...ali, amount: 5_000 }],
  ['lending', { ...ali, amount: 5_000, lendDir: 'in', due: '2026-04-01' }],
  ['lending', { ...ali, amount: 5_000, lendDir: 'out', note: 'took it home' }],
])('a written %s reads back the same', (kind, values) => {
  expect(parseEntryMessage(buildEntryMessage(kind, values))).toStrictEqual({ kind, imeis: [], unknown: [], ...values })
})

test.each(entryKinds)('the blank form of %s reads as that kind and nothing else', (kind) => {
  const { lendDir, ...read } = parseEntryMessage(buildEntryMessage(kind, {}, true))
  expect(read).toStrictEqual({ kind, imeis: [], unknown: [] })
})

// biome-ignore format: a table
test.each<[string, object]>([
  ['bechi iphone 12\r\n_Rate_ = 50k\nbaqi - 10 hazar\nshukriya', { kind: 'sale', price: 50_000, paid: 40_000, unknown: ['shukriya'] }],
  ['Price: 500\nUdhaar: 900', { kind: null, paid: 0 }],
  ['Paid: udhaar', { paid: 0, method: undefined }],
  ['Paid: 20 hazar jazzcash', { paid: 20_000, method: 'online' }],
  ['khareeda\nPrice: 30000', { kind: 'purchase', cost: 30_000, price: undefined }],
  ['Mobile: Samsung A54 8/256 used non PTA', { ram: 8, storage: '256GB', condition: 'used', pta: 'non_pta' }],
  ['Mobile: iPhone 13 8/128GB', { storage: '128GB', ram: undefined }],
  ['Mobile: 0300-123 4567\nPhone: none', { phone: '03001234567', mobile: undefined }],
  ['qarz\nAmount: 500\nNote: took from him', { kind: 'lending', lendDir: 'in', amount: 500 }],
  ['وصول\nنام: علی\nرقم: 700 نقد', { kind: 'received', person: 'علی', amount: 700, method: 'cash' }],
  [`IMEI: 356938035643800\nNote: 35 693803 564380 9`, { imeis: [imei] }],
  [`${second}\n+92 300 1234567`, { imeis: [second], phone: '03001234567', unknown: [] }],
  [': 5\nconstructor: 5\nAmount: ۵۰۰', { unknown: [': 5', 'constructor: 5'], amount: undefined }],
])('typed by hand: %j', (text, expected) => {
  const read: Record<string, unknown> = { ...parseEntryMessage(text) }
  expect(Object.fromEntries(Object.keys(expected).map((field) => [field, read[field]]))).toEqual(expected)
})

test.each([
  ['Rs. 45,000/-', 45_000],
  ['1.5 lakh', 150_000],
  ['1,50,000', 150_000],
  ['-25K', 25_000],
  ['5 kal', 5],
  ['none', undefined],
])('the amount %s', (text, amount) => expect(parseAmount(text)).toBe(amount))

test.each([
  ['0092 300-1234567', '03001234567'],
  ['3001234567', '03001234567'],
  ['356933035643800', undefined],
  [`${imei} 03001234567`, '03001234567'],
])('the mobile number in %s is never the end of an IMEI', (text, phone) =>
  expect(findMobileNumber(text)).toBe(phone),
)

test.each([
  ['Galaxy A54', 'Samsung', 'Galaxy A54'],
  ['samsung a54 8/128', 'Samsung', 'Galaxy A54'],
  ['iphone 13 pro 256', 'Apple', 'iPhone 13 Pro'],
  ['Samsung flip', 'Samsung', undefined],
  ['mint A54', undefined, undefined],
])('the catalogue knows %s', (text, brandName, modelName) => {
  const named = (...names: string[]) => names.map((name) => ({ id: name, name }))
  const brand = matchBrand(text, named('Apple', 'Samsung', 'Xiaomi'))
  const model = brand && matchModel(text, brand, named('iPhone 13', 'iPhone 13 Pro', 'Galaxy A54'))
  expect([brand?.name, model?.name]).toEqual([brandName, modelName])
})
