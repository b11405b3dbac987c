import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { amountSpellings, daySpellings, phoneSpellings } from '../../../contract/typed/spellings.ts'
import wa from '../../texts/wa.json'
import { aUnit } from '../sale/testing.ts'
import { matchBrand, matchModel } from './catalogueMatch.ts'
import { findPaymentMethod, toBillPayment } from './formDrafts.ts'
import { buildEntryMessage, type EntryKind, type EntryValues, entryKinds } from './message.ts'
import { parseEntryMessage } from './parse.ts'
import { parseDueDay } from './values.ts'

const [imei, secondImei] = ['356938035643809', '490154203237518']
const ali = { person: 'Ali', phone: '03001234567', by: 'Bilal' }

beforeEach(() => void vi.setSystemTime('2026-12-28T07:00:00Z'))
afterEach(() => void vi.useRealTimers())

test('a sale message has one line for each value, and none for empty values', () => {
  const values = {
    ...ali,
    imeis: [imei, secondImei],
    price: 49_999.5,
    paid: 0,
    method: 'cash',
    note: ' ',
  } satisfies EntryValues
  expect(buildEntryMessage('sale', values)).toBe(
    `*SALE*\nIMEI: ${imei}, ${secondImei}\nCustomer: Ali\nPhone: 03001234567\nPrice: 50,000\nPaid: 0 cash\nBy: Bilal`,
  )
})

// biome-ignore format: a table
test.each<[EntryKind, EntryValues]>([
  ['sale', { ...ali, mobile: 'Nokia 3310', imeis: [imei, secondImei], price: 150_000, paid: 40_000, method: 'online', udhaar: 110_000 }],
  ['purchase', { ...ali, condition: 'open_box', pta: 'non_pta', battery: 88, cnic: '35202-1234567-1', cost: 9_000, asking: 9_500 }],
  ['sale', { ...ali, price: 50_000, paid: 49_500, method: 'cash', udhaar: 500 }],
  ['received', { ...ali, amount: 500, method: 'cheque', note: 'for May - June' }],
  ['paid', { person: 'Mobile Zone 2', by: 'Counter 1', amount: 5_000 }],
  ['lending', { ...ali, amount: 5_000, lendDir: 'in', due: '2027-04-01' }],
  ['lending', { ...ali, amount: 5_000, lendDir: 'out', note: 'took it home' }],
])('a generated %s message is parsed into the same values', (kind, values) => {
  expect(parseEntryMessage(buildEntryMessage(kind, values))).toStrictEqual({ kind, imeis: [], unknown: [], ...values })
})

test.each(entryKinds)('the empty form for %s is parsed as that kind of entry without values', (kind) => {
  expect(parseEntryMessage(buildEntryMessage(kind, {}, true))).toStrictEqual({ kind, imeis: [], unknown: [] })
})

/** Compares only the expected fields. */
function expectEntry(message: string, expected: object, kind?: EntryKind) {
  const entry: Record<string, unknown> = { ...parseEntryMessage(message, kind) }
  expect(Object.fromEntries(Object.keys(expected).map((name) => [name, entry[name]]))).toEqual(expected)
}

// biome-ignore format: a table
test.each<[string, object]>([
  [wa.pastePh[0]!, { kind: 'sale', mobile: 'iPhone 13 128GB', method: 'cash', imeis: [], unknown: [] }],
  // The kind of entry
  ['*PAYMENT RECEIVED*', { kind: 'received' }],
  ['*PAYMENT PAID*', { kind: 'paid' }],
  ['bechi iphone 12\nRate: 50k', { kind: 'sale', price: 50_000 }],
  ['Customer: Ali\nPrice: 50,000', { kind: null }],
  ['[31/12, 5:42 pm] Bilal: *SALE*\nPrice: 50,000\n[31/12, 5:50 pm] +92 300 7654321: *PAYMENT RECEIVED*\nName: Ali', { kind: 'sale', person: undefined, unknown: ['[31/12, 5:50 pm] +92 300 7654321: PAYMENT RECEIVED', 'Name: Ali'] }],
  ['[31/12, 5:42 pm] Bilal: bechi iphone 12\nRate: 50k\n[31/12, 5:50 pm] Bilal: Sold iPhone 13\nCustomer: Ali\nPaid: 20,000', { price: 50_000, person: undefined, paid: undefined }],
  ['[31/12, 5:42 pm] Bilal: *SALE*\n[31/12, 5:43 pm] Bilal: Price: 50,000', { kind: 'sale', price: 50_000, unknown: [] }],
  ['31/12/2026, 5:42 pm - Bilal: *SALE*\nPrice: 50,000\n31/12/2026, 5:50 pm - +92 300 7654321: *PAYMENT RECEIVED*\nName: Ali', { kind: 'sale', person: undefined, phone: undefined, unknown: ['31/12/2026, 5:50 pm - +92 300 7654321: PAYMENT RECEIVED', 'Name: Ali'] }],
  // The phone
  ['Mobile: 0300-123 4567', { phone: '03001234567', mobile: undefined }],
  ['Mobile: Samsung A54 8/256 used PTA', { mobile: 'Samsung A54 8/256 used PTA', ram: 8, storage: '256GB', condition: 'used', pta: 'pta_approved' }],
  ['Mobile: iPhone 13 8/128GB', { storage: '128GB', ram: undefined }],
  ['Mobile: iPhone 13 8/128 GB', { storage: '128GB', ram: 8 }],
  ['Mobile: Nokia 3300', { mobile: 'Nokia 3300' }],
  ['PTA: Non PTA', { pta: 'non_pta' }],
  ['Mobile: Tecno PTA', { pta: 'pta_approved' }],
  ['Mobile: iPhone 11 64GB npta', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 unapproved', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA block', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA no', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA no 64GB', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 bina PTA', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA ❌', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA approved nahi', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA nahin hai', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA نہیں', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA not done', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA tax pending', { pta: 'non_pta' }],
  ['PTA: No', { pta: 'non_pta' }],
  ['Mobile: iPhone 11 PTA no open no repair', { pta: 'pta_approved' }],
  ['Mobile: iPhone 15 PTA Non-Active', { pta: 'pta_approved' }],
  ['Condition: Open box', { condition: 'open_box' }],
  ['Mobile: New Samsung A15 new black', { condition: 'box_pack' }],
  ['Condition: 10/10 like new', { condition: 'used' }],
  ['Condition: not sealed, used', { condition: 'used' }],
  ['Condition: box pack nahi', { condition: 'used' }],
  ['Mobile: iPhone 11 new battery', { condition: 'used' }],
  ['Condition: 10/10 new condition', { condition: 'used' }],
  // Other words beside the value
  ['Price: 54,000 only\nPaid: 40,000 by cash\nUdhaar: 14,000 baqi', { price: 54_000, paid: 40_000, method: 'cash', udhaar: 14_000, unknown: [] }],
  ['Customer: Ali Raza, Lahore', { person: 'Ali Raza, Lahore' }],
  ['Customer: Ali 0300-1234567', { person: 'Ali', phone: '03001234567' }],
  ['Phone: 0300-1234567, 0321-7654321', { phone: '03001234567' }],
  ['Ali ka number 0300-1234567', { phone: '03001234567' }],
  ['Battery: 88% health', { battery: 88 }],
  // Money
  ['Amount: Rs. 45,000/-', { amount: 45_000 }],
  ['Amount: 1.5 lakh', { amount: 150_000 }],
  ['Amount: 25k', { amount: 25_000 }],
  ['*PAYMENT RECEIVED*\nAmount: 25k\nEasypaisa 0300 1234567\nTrx id 38293829 bank', { amount: 25_000 }],
  ['Amount: 1,50,000', { amount: 150_000 }],
  ['Paid: udhaar', { paid: 0, method: undefined }],
  ['Paid: 20 hazar online', { paid: 20_000, method: 'online' }],
  ['*PURCHASE*\nPrice: 30,000', { cost: 30_000, price: undefined }],
  ['Price: 50,000\nUdhaar: 10,000', { paid: 40_000 }],
  ['*Price:* 50,000\nUdhaar: *10,000*', { paid: 40_000 }],
  ['Price: 50,000\nUdhaar: 90,000', { paid: 0 }],
  ['*LEN DEN*\nLiya: 5,000', { lendDir: 'in', amount: 5_000 }],
  ['*LEN DEN*\nDiya: 0\nLiya: 2,500', { lendDir: 'in', amount: 2_500, unknown: [] }],
  ['*LEN DEN*\nDiye: 0\nLiye: 2,500', { lendDir: 'in', amount: 2_500 }],
  ['*LEN DEN*\nDiye: 2,500\nLiye: 0', { lendDir: 'out', amount: 2_500, unknown: [] }],
  ['*LEN DEN*\nAmount: 2,500\nLiya: 0', { lendDir: 'out', amount: 2_500, unknown: [] }],
  ['*LEN DEN*\nAmount: 5,000\nNote: took it for rent', { lendDir: 'in', amount: 5_000 }],
  ['*LEN DEN*\nWapsi: kal', { due: 'kal', unknown: [] }],
  ['*LEN DEN*\nJama: 5,000', { lendDir: undefined, amount: 5_000 }],
  ['*LEN DEN*\nFrom: Ali\nAmount: 5,000', { lendDir: undefined, person: 'Ali' }],
  ['*LEN DEN*\nName: Ali ne diye\nAmount: 5,000', { lendDir: undefined, amount: 5_000 }],
  ['*LEN DEN*\nDiya:\nLiya:\nAmount: 5,000', { lendDir: 'out', amount: 5_000 }],
  ['*SALE*\nDate: 27/12/2026', { due: undefined, unknown: [] }],
  ['*LEN DEN*\nDate: 28 Dec', { due: undefined, unknown: [] }],
  // IMEIs, labels and numbers
  ['IMEI: 35693803 5643809', { imeis: [imei], unknown: [] }],
  ['IMEI: 356938035643800', { imeis: [] }],
  [`Note: ${imei}`, { imeis: [imei] }],
  [`IMEI 1: ${imei}, ${secondImei}`, { imeis: [imei, secondImei] }],
  [`IMEI: ${imei} ${secondImei}`, { imeis: [imei, secondImei], unknown: [] }],
  ['Price of the phone that Ali has bought: 5,000\n: 5,000', { price: undefined, unknown: ['Price of the phone that Ali has bought: 5,000', ': 5,000'] }],
  ['Phone No.: 0300-1234567', { phone: '03001234567' }],
  ['Mobile: 0300-1234567\nPhone: none', { phone: '03001234567' }],
  ['CNIC: 35202-1234567-1', { cnic: '35202-1234567-1' }],
  ['CNIC: none', { cnic: undefined }],
])('the fields of the message %j are recognised', (message, expected) => expectEntry(message, expected))

/** Each line after the first is expected to be listed as not read. */
// biome-ignore format: a table
test.each<[string, EntryKind?]>([
  // Sentences without a label
  ['*SALE*\nAli ne 5000 diye'],
  ['*SALE*\nabhi nahi diye'],
  ['*SALE*\nPrice 85,000'],
  // Words beside the value that could change its meaning
  ['*SALE*\nPaid: 54,000 baqi'],
  ['*SALE*\nPaid: 14,000 udhaar'],
  ['*SALE*\nPaid: 40,000 online, baqi kal'],
  ['*SALE*\nPaid: 40,000 HBL'],
  ['*SALE*\nBaqi: 14,000 cash'],
  ['*PAYMENT RECEIVED*\nAmount: 20,000 pending'],
  ['*PAYMENT RECEIVED*\nAmount: $500'],
  ['*SALE*\nPrice: $1,200'],
  ['*PURCHASE*\nCost: 1,200 AED'],
  ['*SALE*\nPrice: 42500*2'],
  ['*SALE*\nPrice: 2 x 54,000'],
  ['*SALE*\nPrice: 50-60k'],
  ['*SALE*\nPaid: 40,000 cash + 5,000 online'],
  ['*SALE*\nPaid: 45,000 cash + online'],
  ['*SALE*\nPaid: full'],
  ['*SALE*\nPaid: -'],
  ['*SALE*\nType: sale udhaar'],
  ['*SALE*\nMobile: iPhone 12 93,000'],
  ['*SALE*\nMobile: Itel A16 6500'],
  ['*SALE*\nMobile: A15 x 5'],
  ['*SALE*\nCustomer: Ali 54,000'],
  ['*SALE*\nBy: easypaisa'],
  [`*SALE*\nIMEI: ${imei} 23000`],
  // Dealers write 150 for 150,000.
  ['*SALE*\nPrice: 150'],
  ['*PURCHASE*\nCost: 93'],
  ['*PAYMENT RECEIVED*\nAmount: 50'],
  // Lines that contradict each other
  ['*SALE*\nPrice: 85,000\nPrice: 83,000'],
  ['*SALE*\nPaid: 50,000 cash\nPaid: 35,000 online'],
  ['*SALE*\nAdvance: 25,000\nCash: 25,000'],
  ['*SALE*\nPrice: 50,000\nPaid: 500,000'],
  ['*SALE*\nPrice: 85,000\nPaid: 50,000\nUdhaar: 30,000'],
  ['*PAYMENT PAID*\nAmount: 50,000 online\nMethod: cash'],
  ['*PAYMENT RECEIVED*\nAmount: 50,000\nPaid: 20,000'],
  ['*PAYMENT RECEIVED*\nCash: 5,000\nOnline: 3,000'],
  ['*PAYMENT RECEIVED*\n20,000 cash\nTotal: 85,000'],
  ['*LEN DEN*\nDiya: 5,000\nLiya: 2,000'],
  ['*SALE*\nCustomer: Ali\nName: Kashif\nPhone: 0300-1234567'],
  // Labels that this kind of entry doesn't have
  ['*SALE*\nCost: 80,000'],
  ['*PAYMENT RECEIVED*\nTotal: 85,000\nBaqi: 65,000'],
  // A second message in the same text
  ['*SALE*\n*PAYMENT RECEIVED*\nName: Ali\nAmount: 5,000'],
])('lines with unclear or contradictory values are reported as not read: %j', (message) => {
  const [, ...lines] = message.replace(/^\*|\*$/gm, '').split('\n')
  const { kind, imeis, ...entry } = parseEntryMessage(message)
  expect(entry).toEqual({ unknown: lines })
})

test.each([
  ['Received\nDealer: Al Noor\nMobile: Redmi 13C', null],
  ['Kashif paid 20,000', null],
  ['Paid by Kashif\nAmount: 20,000', null],
  ['Price: 50,000\nPaid: 20,000', null],
  ['Kharidar: Ali\nPrice: 50,000', null],
  ['Kharidar ka naam: Ali\nPrice: 50,000', null],
  ['Cost: 50,000\nSale price: 60,000', null],
  ['Paid to Kashif', 'paid'],
  ['Received from Ali', 'received'],
  ['Ali se 5000 mile', 'received'],
  ['qarz diya', 'lending'],
  ['SALE:\nCustomer: Kashif', 'sale'],
  ['Wusool\nNaam: Kashif', 'received'],
  ['فروخت\nگاہک: علی', 'sale'],
])('the kind of entry is only taken from clear words: %j is %s', (message, kind) =>
  expect(parseEntryMessage(message).kind).toBe(kind),
)

// biome-ignore format: a table
test.each<[string, string | undefined]>([
  ['Price: 50,000', 'all cash'],
  ['Price: 50,000\nPaid: 50,000 online', 'all online'],
  ['Price: 50,000\nMethod: cheque', 'all cheque'],
  ['Price: 50,000\nNote: blue, box ke baghair', 'all cash'],
  ['Price: 50,000\nUdhaar: 0', 'all cash'],
  ['Price: 50,000\nPaid: 20,000 online', '20000 online'],
  ['Price: 50,000\nPaid: 20,000\nUdhaar: 30,000\nNote: box kal', '20000 cash'],
  ['Price: 50,000\nPaid: 50,000 jazz cash', 'all online'],
  ['Price: 50,000\nPaid: udhaar', '0 cash'],
  ['Price: 50,000\nPaid: 40,000\nNote: charger bhi diya', '40000 cash'],
  ['Price: 50,000\nPaid: online\nUdhaar: 10,000', '40000 online'],
  ['Price: 50,000\nPaid: 50,000\nColour: blue\nNote: 7 din checking, box kal', 'all cash'],
  ['Price: 50,000\nMobile: iPhone 12 2 mahine used, PTA pending', 'all cash'],
  ['Price: 50,000\nCustomer: Ali Raza, Lahore', 'all cash'],
  ['Price: 50,000\nPaid: 50,000\nCustomer: Abdul Baqi', 'all cash'],
  // The payment is unclear, so the user must choose.
  ['Price: 50,000\nPaid: 50,000\nEasypaisa', undefined],
  ['Price: 50,000\nPaid: 50,000\nNote: paise kal', undefined],
  ['Price: 50,000\nNote: kal de jaye ga', undefined],
  ['Price: 50,000\nNote: payment pending', undefined],
  ['Price: 50,000\nNote: بعد میں', undefined],
  ['Price: 50,000\nUdhaar: 50,000\nAli ne 5000 diye', undefined],
  ['Price: 50,000\nUdhaar: 10,000\nPaid: 40,000 HBL', undefined],
  ['Price: 50,000\nCustomer: Ali kal dega', undefined],
  ['Price: 50,000\nMobile: A16 128 qist pe', undefined],
  ['Price: 50,000\nabhi nahi diye', undefined],
  ['Price: 50,000 agle hafte', undefined],
  ['Price: 50,000\nPaid: 50,000 baqi', undefined],
  ['Price: 50,000\nPaid: 40', undefined],
  ['Price: 50,000\nUdhaar: 14', undefined],
  ['Price: 50,000\nMethod: cash kal', undefined],
  ['Price: 50,000\nDue: 5 Jan', undefined],
  ['Price: 50,000\nCustomer: Ali, agle hafte dega', undefined],
  ['Price: 50,000\nMobile: iPhone 12 (paise kal)', undefined],
  ['Price: 50,000\nPaid: 49,000\nDiscount: 1,000', undefined],
  ['Price: 50,000\nPaid: 49,000\nNote: 1,000 chor diye', undefined],
  ['Price: 50,000\nCash: 10,000\nOnline: 40,000', undefined],
  ['Price: 50,000\nUdhaar: 30,000\nOnline: 20,000', undefined],
  ['Price: 50,000\nPaid: 50,000\nMethod: cash / online', undefined],
  ['Price: 50,000\nPaid: ❌', undefined],
  ['Price: 50,000\nWapsi: 15 Jan 2026', undefined],
  ['Paid: 20,000', undefined],
  ['Udhaar: 20,000', undefined],
  [`*PURCHASE*\nIMEI: ${imei}, ${secondImei}\nCost: 50,000\nPaid: 50,000`, 'all cash'],
])('the message %j presets how the bill was paid: %s', (text, expected) => {
  const entry = parseEntryMessage(text.startsWith('*') ? text : `*SALE*\n${text}`)
  const method = findPaymentMethod(entry, [aUnit()])
  const { paidNow, partPay } = toBillPayment(entry, [aUnit()], method ?? 'cash')
  expect(partPay ? `${paidNow} ${partPay.method}` : method && `all ${method}`).toBe(expected)
})

test.each([
  ['Price: 50,000\nCash: 10,000\nOnline: 40,000', { paidNow: '10000', dueDate: '' }],
  ['Paid: 20,000\nWapsi: 15 Jan 2027', { paidNow: '20000', dueDate: '2027-01-15' }],
  ['Price: 50,000\nPaid: 50,000\nNote: paise kal', { paidNow: '' }],
])('if the user chooses udhaar for %j, the form opens with %j', (text, expected) =>
  expect(toBillPayment(parseEntryMessage(`*SALE*\n${text}`), [aUnit()], 'udhaar')).toMatchObject(expected),
)

test.each(amountSpellings)('an amount in a message: %s is %s', (text, rupees) => {
  const { amount, unknown } = parseEntryMessage(`*PAYMENT RECEIVED*\nAmount: ${text}`)
  expect([amount, unknown]).toEqual(rupees ? [Math.round(rupees), []] : [undefined, [`Amount: ${text}`]])
})

test.each(phoneSpellings.filter(([, number]) => !/^0[124-9]/.test(number)))(
  'a phone number in a message: %s is %s',
  (text, number) => expect(parseEntryMessage(`*SALE*\nPhone: ${text}`).phone).toBe(number),
)

test.each([
  ...daySpellings,
  ['15 Feb', '2027-02-15'],
  ['30/12', '2026-12-30'],
  ['15 Jan 2026', undefined],
  ['kal', undefined],
])('the return date %s in a message fills the date field with %s', (text, day) =>
  expect(parseDueDay(parseEntryMessage(`*LEN DEN*\nWapsi: ${text}`).due)).toBe(day),
)

test.each([
  ['Galaxy A54', 'Samsung', 'Galaxy A54'],
  ['samsung a54 8/128', 'Samsung', 'Galaxy A54'],
  ['iphone 13 pro 256', 'Apple', 'iPhone 13 Pro'],
  ['Samsung flip', 'Samsung', undefined],
  ['mint A54', undefined, undefined],
  ['Galaxy A5 4/64', 'Samsung', 'Galaxy A5'],
  ['samsung s23 128gb', 'Samsung', 'Galaxy S23'],
  ['S23+ samsung', 'Samsung', 'Galaxy S23+'],
  ['Samsung Galaxy S23 plus', 'Samsung', 'Galaxy S23+'],
  ['Redmi Note 13 black 8 256', 'Xiaomi', 'Redmi Note 13'],
  ['Redmi Note 13 Pro plus 8/256', 'Xiaomi', 'Redmi Note 13 Pro+'],
  ['Note 13 Pro+ 5G Redmi', 'Xiaomi', 'Redmi Note 13 Pro+'],
  ['Redmi Note 14 Pro plus', 'Xiaomi', undefined],
  ['Samsung fold 5', 'Samsung', 'Galaxy Z Fold 5'],
  ['iphone 13 pm 256', 'Apple', undefined],
  ['One plus 8 8/128', 'OnePlus', '8'],
])(
  '%s is matched with the catalogue only as far as brand and model are clear',
  (text, brandName, modelName) => {
    const named = (...names: string[]) => names.map((name) => ({ id: name, name }))
    const brand = matchBrand(text, named('Apple', 'Samsung', 'Xiaomi', 'OnePlus'))
    const model =
      brand &&
      matchModel(
        text,
        brand,
        named(
          ...['iPhone 13', 'iPhone 13 Pro', 'iPhone 13 Pro Max', 'One', '8'],
          ...['Galaxy A54', 'Galaxy A5', 'Galaxy S23', 'Galaxy S23+', 'Galaxy Fold', 'Galaxy Z Fold 5'],
          ...['Redmi Note 13', 'Redmi Note 13 Pro 5G', 'Redmi Note 13 Pro+', 'Redmi Note 14'],
        ),
      )
    expect([brand?.name, model?.name]).toEqual([brandName, modelName])
  },
)
