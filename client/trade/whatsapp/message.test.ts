import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { CatalogueBrand } from '../../../contract/catalogue.ts'
import {
  amountSpellings,
  daySpellings,
  nearDaySpellings,
  phoneSpellings,
} from '../../../contract/typed/spellings.ts'
import { aRecord } from '../../testing/blank.ts'

import { aParty } from '../../testing/records.ts'
import { type MockRequest, mockServer } from '../../testing/server.ts'
import { aUnit } from '../sale/testing.ts'
import { findInCatalogue, matchBrand, matchModel } from './catalogueMatch.ts'
import { purchaseDrafts, saleDrafts } from './formDrafts.ts'
import { buildEntryMessage, type EntryKind, type EntryValues, entryKinds } from './message.ts'
import { parseEntryMessage } from './parse.ts'

const [imei, second] = ['356938035643809', '490154203237518']
const ali = { person: 'Ali', phone: '03001234567', by: 'Bilal' }

beforeEach(() => void vi.setSystemTime('2026-12-28T07:00:00Z'))
afterEach(() => void vi.useRealTimers())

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
  ['bechi iphone 12\r\n_Rate_ = 50k\nbaqi - 10 hazar\nshukriya', { kind: 'sale', price: 50_000, paid: 40_000, unknown: ['bechi iphone 12', 'shukriya'] }],
  ['Price: 500\nUdhaar: 900', { kind: null, paid: 0 }],
  ['Paid: udhaar', { paid: 0, method: undefined }],
  ['Paid: 20 hazar jazzcash', { paid: 20_000, method: 'online' }],
  ['khareeda\nPrice: 30000', { kind: 'purchase', cost: 30_000, price: undefined }],
  ['Mobile: Samsung A54 8/256 used non PTA', { ram: 8, storage: '256GB', condition: 'used', pta: 'non_pta' }],
  ['Mobile: S23 Ultra 16GB/512GB', { storage: '512GB' }],
  ['Mobile: iPhone 13 8/128GB', { storage: '128GB', ram: undefined }],
  ['Mobile: iPhone 13 10/10 like new, no PTA', { storage: undefined, condition: 'used', pta: 'non_pta' }],
  ['PTA: no', { pta: 'non_pta' }],
  ['PTA: nahi hai', { pta: 'non_pta' }],
  ['PTA: npta', { pta: 'non_pta' }],
  ['PTA: ❌', { pta: 'non_pta' }],
  ['PTA status: Non', { pta: 'non_pta' }],
  ['PTA: tax pending', { pta: 'non_pta' }],
  ['PTA: approved', { pta: 'pta_approved', unknown: [] }],
  ['PTA: sim time available', { pta: undefined, unknown: ['PTA: sim time available'] }],
  ['Mobile: iPhone 13 PTA ❌', { pta: 'non_pta' }],
  ['Mobile: iPhone 13 pta nhi', { pta: 'non_pta' }],
  ['Mobile: iPhone 13 bina PTA', { pta: 'non_pta' }],
  ['Mobile: iPhone 13, PTA tax pending', { pta: 'non_pta' }],
  ['PTA: نان PTA', { pta: 'non_pta' }],
  ['Mobile: iPhone 13 PTA approved not repaired', { pta: undefined, unknown: ['Mobile: iPhone 13 PTA approved not repaired'] }],
  ['Mobile: iPhone 13 green PTA', { pta: 'pta_approved', unknown: [] }],
  ['Mobile: iPhone 13 PTA not approved', { pta: 'non_pta' }],
  ['Mobile: iPhone 13 PTA approved nahi hai', { pta: 'non_pta' }],
  ['PTA: approved, not repaired', { pta: 'pta_approved' }],
  // "Nahi khula" (not opened) may be about the phone or about its PTA status.
  ['Mobile: iPhone 13 PTA approved nahi khula', { pta: undefined, unknown: ['Mobile: iPhone 13 PTA approved nahi khula'] }],
  // Approved by a patch, only later, or only for a time.
  ['PTA: patch approved', { pta: undefined, unknown: ['PTA: patch approved'] }],
  ['PTA: approved ho jaye ga', { pta: undefined, unknown: ['PTA: approved ho jaye ga'] }],
  ['Mobile: iPhone 13 PTA approved 4 month', { pta: undefined, unknown: ['Mobile: iPhone 13 PTA approved 4 month'] }],
  ['Mobile: iPhone 13 PTA band', { pta: undefined, unknown: ['Mobile: iPhone 13 PTA band'] }],
  ['Mobile: iPhone 13 PTA approved face ID band', { pta: 'pta_approved', unknown: [] }],
  ['Mobile: iPhone 13 PTA approved, warranty expired', { pta: 'pta_approved', unknown: [] }],
  ['Received\nAmount: 5,000 hafte ki qist', { amount: undefined, unknown: ['Amount: 5,000 hafte ki qist'] }],
  ['Sale\nPrice: 24,500\nPayment mili: 20,000\nBaqi: 4,500\nName: Ali', { person: 'Ali', paid: 20_000, udhaar: 4_500, unknown: [] }],
  ['Sale\nPrice: 24,500\nCash received\nBaqi: 4,500\nName: Ali', { person: 'Ali', paid: 20_000, udhaar: 4_500, unknown: [] }],
  ['Sale\nName: Ali\nPrice: 24,500\nPayment mili: 20,000\nSeller: Bilal', { person: 'Ali', paid: 20_000, by: 'Bilal', unknown: [] }],
  ['Sale\nPrice: 24,500\n\nPayment received\nName: Ali\nAmount: 5,000', { paid: 0, unknown: ['Payment received', 'Amount: 5,000'] }],
  ['Mobile: iPhone 13 PTA k bina', { pta: 'non_pta' }],
  ['Mobile: آئی فون 13 PTA منظور نہیں', { pta: 'non_pta', unknown: [] }],
  ['Mobile: آئی فون 13 نان پی ٹی اے', { pta: 'non_pta' }],
  ['Mobile: iPhone 13 PTA, non JV', { pta: 'pta_approved', unknown: [] }],
  ['Mobile: iPhone 13 JV\nPTA: nahi', { pta: 'jv', unknown: ['PTA: nahi'] }],
  ['Condition: not used', { condition: undefined, unknown: ['Condition: not used'] }],
  ['Condition: unsealed', { condition: undefined }],
  ['Condition: naya panel', { condition: undefined }],
  ['Condition: used, box pack', { condition: 'used' }],
  ['Condition: used, no patch', { condition: 'used' }],
  ['Condition: brand new', { condition: 'box_pack' }],
  ['*PURCHASE*\nMobile: iPhone 13 panel naya', { condition: undefined, mobile: 'iPhone 13 panel naya' }],
  ['PTA: not official', { pta: undefined, unknown: ['PTA: not official'] }],
  ['*SALE*\nPrice: 85,000 jazzcash', { price: 85_000, method: 'online', unknown: [] }],
  ['Mobile: 0300-123 4567\nPhone: none', { phone: '03001234567', mobile: undefined }],
  ['qarz\nAmount: 500\nNote: took from him', { kind: 'lending', lendDir: undefined, amount: 500 }],
  ['وصول\nنام: علی\nرقم: 700 نقد', { kind: 'received', person: 'علی', amount: 700, method: 'cash' }],
  [`IMEI: 356938035643800\nNote: 35 693803 564380 9`, { imeis: [imei] }],
  [`${second}\n+92 300 1234567`, { imeis: [second], phone: '03001234567', unknown: [] }],
  // Phone numbers in Urdu digits, from abroad, or with a typing error.
  ['فون: ۰۳۰۰ ۱۲۳۴۵۶۷', { phone: '03001234567', unknown: [] }],
  ['موبائل: ۰۳۰۰۱۲۳۴۵۶۷', { phone: '03001234567', mobile: undefined }],
  ['Mohammad Ali\n۰۳۰۰۱۲۳۴۵۶۷', { phone: '03001234567' }],
  ['Phone: +971 50 1234567', { phone: '+971501234567', unknown: [] }],
  ['Phone: 0300-1234567 / 0321-7654321', { phone: undefined, unknown: ['Phone: 0300-1234567 / 0321-7654321'] }],
  ['Customer: Ali Butt (0300 1234567)', { person: 'Ali Butt', phone: '03001234567', unknown: [] }],
  ['Phone: 0300-123456', { phone: undefined, unknown: ['Phone: 0300-123456'] }],
  ['Phone: A15 128GB', { phone: undefined, unknown: ['Phone: A15 128GB'] }],
  [': 5\nconstructor: 5\nAmount: ۵۰۰', { unknown: [': 5', 'constructor: 5'], amount: 500 }],
])('typed by hand: %j', (text, expected) => {
  const read: Record<string, unknown> = { ...parseEntryMessage(text) }
  expect(Object.fromEntries(Object.keys(expected).map((field) => [field, read[field]]))).toEqual(expected)
})

/** How the wizard opens: what is paid, in which way, and whether the rest stays on udhaar. */
function opens(message: string, kind?: EntryKind) {
  const entry = parseEntryMessage(message, kind)
  const { payment, paidNow, partPay } =
    entry.kind === 'purchase' ? purchaseDrafts(entry, aParty(), {}) : saleDrafts(entry, [aUnit()], null)
  return partPay ? `${paidNow} ${partPay.method}, rest udhaar` : `all ${payment!.method}`
}
const nothing = '0 cash, rest udhaar'

// biome-ignore format: a table
test.each([
  // Paid in full, or the message doesn't mention the payment.
  ['', 'all cash'],
  ['Paid: 50,000', 'all cash'],
  ['Paid: 50k jazzcash', 'all online'],
  ['Paid: full', 'all cash'],
  ['Paid: poora online', 'all online'],
  ['Paid: cash', 'all cash'],
  ['Payment: done', 'all cash'],
  ['Payment: online ho gayi', 'all online'],
  ['Paise mil gaye', 'all cash'],
  ['Payment ho gayi', 'all cash'],
  ['Full payment', 'all cash'],
  ['پیسے مل گئے', 'all cash'],
  ['IMEI: 356938035643800\nCash', 'all cash'],
  ['Paid: 50,000 cheque 5 jan', nothing],
  ['Paid: 50,000 cheque HBL', 'all cheque'],
  ['Exchange nahi hoga', 'all cash'],
  ['ادا: پورا نقد', 'all cash'],
  ['Method: easypaisa', 'all online'],
  ['Easypaisa', 'all online'],
  ['Jazzcash kar diya hai', 'all online'],
  ['Easy paisa', 'all online'],
  ['ایزی پیسہ', 'all online'],
  ['Check kar ke diya', 'all cash'],
  ['Data transfer bhi kar diya', 'all cash'],
  ['By: easypaisa', 'all online'],
  ['By: online HBL', 'all online'],
  ['Udhaar: 0', 'all cash'],
  ['Udhaar: nil', 'all cash'],
  ['Udhaar: nhi', 'all cash'],
  ['Udhaar: -', 'all cash'],
  ['ادھار: کوئی نہیں', 'all cash'],
  ['Udhaar:\nPaid:', 'all cash'],
  ['Note: charger baad mein, box nahi', nothing],
  ['shukriya bhai\n26/12/2026', 'all cash'],
  ['Customer: Abdul Baqi', 'all cash'],
  // Paid in part.
  ['Paid: 20 hazar cash, baqi kal', '20000 cash, rest udhaar'],
  ['Baqi: 10k', '40000 cash, rest udhaar'],
  ['Advance: 5000\nMethod: bank', '5000 online, rest udhaar'],
  ['Liye: 20,000', '20000 cash, rest udhaar'],
  ['Paid: ۲۰۰۰۰', '20000 cash, rest udhaar'],
  ['ادھار: 30 ہزار', '20000 cash, rest udhaar'],
  ['Paid: 20000 Meezan', '20000 online, rest udhaar'],
  ['Paid: 20000 Habib', nothing],
  ['Paid: 20,000 cash on 28/12', '20000 cash, rest udhaar'],
  ['Paid: 20,000 easypaisa TID 34567890123', nothing],
  ['Paid 20,000 cash, baqi udhaar', '20000 cash, rest udhaar'],
  ['Due: 30,000', '20000 cash, rest udhaar'],
  ['Due: 30,000 on 5 jan', '20000 cash, rest udhaar'],
  ['Paid: 20,000 cash, baqi 5 jan', '20000 cash, rest udhaar'],
  ['Method: udhaar\nPaid: 15000', '15000 cash, rest udhaar'],
  // Not paid, or not clear.
  ['Paid: nil', nothing],
  ['Paid: -', nothing],
  ['Paid: 0', nothing],
  ['Paid: kuch nahi', nothing],
  ['Paid: kal dega', nothing],
  ['Paid: 30,000 de ga', nothing],
  ['Check de ga', nothing],
  ['Paid: 15 ko dega', nothing],
  ['Paid: 30,000 kal dega', nothing],
  ['Paid: 50,000 agle hafte', nothing],
  ['Method: online parson', nothing],
  ['Cash agle hafte', nothing],
  ['ادا: نقد اگلے ہفتے', nothing],
  ['Paid: 30,000 nhi diye', nothing],
  ['Paid: 30,000 on 5/1/2027', nothing],
  ['Paid: 30,000 on 5 jan', nothing],
  ['Total: 50,000 on 5 jan', nothing],
  ['5 jan ko cash', nothing],
  ['Received: 30,000 baad mein', nothing],
  ['Paid ❌', nothing],
  ['Due: 5 jan', nothing],
  // "20" may mean 20,000.
  ['Udhaar: 20', nothing],
  ['Payment: pending', nothing],
  ['Paid: abhi cash nahi diya', nothing],
  ['Paid: aadha', nothing],
  ['Paid: 20k cash 20k online', nothing],
  ['Paid: 1/2 cash', nothing],
  ['Paid: cash kal', nothing],
  ['Paid: 5000 baqi', nothing],
  ['Paid: 30,000 udhaar', nothing],
  ['Method: cash, baqi kal', nothing],
  ['Balance: full paid', nothing],
  ['Baqi: 5,000 received', nothing],
  ['Baqi: 5,000 mil gaye', nothing],
  ['Baqi: 5,000 de diye', nothing],
  ['Baqi: 5,000 wasool ho gaye', nothing],
  ['Baqi: 5,000 online', nothing],
  ['Baqi: 5,000 diye', nothing],
  ['باقی: 5,000 دیے', nothing],
  ['باقی: 5,000 مل گئے', nothing],
  ['باقی: 5,000 وصول', nothing],
  ['باقی: 5,000 دے دیے', nothing],
  ['Payment nahi hui', nothing],
  ['Payment ho jaye gi', nothing],
  ['Full payment 15 ko', nothing],
  ['Payment done?', nothing],
  ['پیسے مل جائیں گے', nothing],
  ['Method: credit card', nothing],
  ['Method: cash on delivery', nothing],
  ['Wapsi: agle mahine', nothing],
  ['Online transfer pending', nothing],
  ['Khate mein likh do', nothing],
  ['Qiston pe', nothing],
  ['Paid: 45 hzr', nothing],
  ['ادا: کچھ نہیں', nothing],
  ['Udhaar: poora', nothing],
  ['Udhaar: sara', nothing],
  ['Udhaar: haan', nothing],
  ['ادھار: پورا', nothing],
  ['Method: udhaar', nothing],
  ['Customer: Ali udhaar wala', nothing],
  ['Raqam: 20000', nothing],
  ['طریقہ: ادھار', nothing],
  ['Raast se aaye: 20000', '20000 online, rest udhaar'],
  ['baqi paise agle hafte', nothing],
  ['Note: paise baad mein dega', nothing],
  ['Note: payment pending', nothing],
  ['Note: payment nahi hui', nothing],
  ['Note: unpaid', nothing],
  ['Note: half payment', nothing],
  ['Note: no warranty, full payment received', nothing],
  ['Note: PTA tax not paid', 'all cash'],
  ['Note: no udhaar', nothing],
  ['Note: 7 days check warranty, online', nothing],
  ['Note: 20,000 diye', nothing],
  ['Baqi: clear', 'all cash'],
  ['Baqi: kuch nahi', 'all cash'],
  ['Paid: 20,000, baqi 30,000', '20000 cash, rest udhaar'],
  ['Received 20k, balance 30k', '20000 cash, rest udhaar'],
  ['30000 baqi', '20000 cash, rest udhaar'],
  ['Received: full', 'all cash'],
  ['Method: Jazcash', 'all online'],
  ['Paid: 30,000 baqi kal', '30000 cash, rest udhaar'],
  ['50000 mil gaye', 'all cash'],
  ['Check ok', 'all cash'],
  ['3 din checking, no exchange', 'all cash'],
  ['Method: check', 'all cheque'],
  ['No return no exchange', 'all cash'],
  ['Jazz ki sim free', nothing],
  ['PTA: tax baqi', 'all cash'],
  ['Cash: -\nOnline: 50,000', 'all online'],
  ['Paid:-\nUdhaar:-', 'all cash'],
  ['Note: jumma ko de ga', nothing],
  ['Bank: 4567', 'all cash'],
  ['Purana hisab 10,000 baqi 5,000', nothing],
  ['Status: paid online', 'all online'],
  ['slip de di', 'all cash'],
  ['20,000 cash 30,000 baqi', '20000 cash, rest udhaar'],
  ['Paid: cash le liya', 'all cash'],
  ['Paid: 50,000 account me', 'all online'],
  ['Paid: 50,000 on account', nothing],
  ['Mobile: A15 qiston pe', nothing],
  ['No 0300-1234567', 'all cash'],
  ['50000 me diya', 'all cash'],
  ['Note: charger baqi', nothing],
  ['Condition: used, baqi sab ok', 'all cash'],
  ['Mobile: A15 6 month warranty baqi', nothing],
  // A question doesn't say that anything was paid.
  ['Payment received?', nothing],
  ['Online?', nothing],
  ['Online: 50,000', 'all online'],
  ['Method: کیش', 'all cash'],
  ['Received: 0', nothing],
  ['Received: 5,000 baqi', nothing],
  ['Paid: 50,000 khate mein', nothing],
  ['Due: 5,000 mil gaye', nothing],
  ['Cash: nahi', nothing],
  ['abhi nahi diye', nothing],
  // With an unknown word, or with "baqi" next to money that has moved, the line isn't read.
  ['cash eid pe', nothing],
  ['online friday ko', nothing],
  ['Baqi: 50,000 payment ho gayi', nothing],
  ['Baqi: 50,000 de gaya', nothing],
  ['باقی: 20,000 ادا', nothing],
  // One more word can reverse the meaning of a line.
  ['20,000 diye baqi 30,000 15 jan ko', '20000 cash, rest udhaar'],
  ['20,000 diye baqi udhaar', '20000 cash, rest udhaar'],
  ['Paid: 20,000 cash\nbaqi kal dega', '20000 cash, rest udhaar'],
  ['30,000 pending', '20000 cash, rest udhaar'],
  ['full payment nahi diya', nothing],
  // A part of the payment, or one of several.
  ['Qist: 8,000', nothing],
  ['baqi qist 8,000', nothing],
  ['kuch paise diye', nothing],
  ['purana phone diya', nothing],
  ['check ke liye le gaya', 'all cash'],
  ['baqi clear nahi', nothing],
  ['baqi kal clear karega', nothing],
])('of a sale at 50,000 that says %j the wizard takes as paid: %s', (said, money) => {
  expect(opens(`*SALE*\nCustomer: Ali\nPrice: 50,000\n${said}`)).toBe(money)
})

test.each([
  ['Paid: 49,500', 'Discount: 500', true],
  ['Paid: 50,000', 'Guarantor: Kashif', true],
  ['Paid: 50,000', 'Note: 5,000 wapas kiye', true],
  // A sentence that isn't about the phone may correct any other line.
  ['Paid: 50,000', 'Ali nahi Kashif', true],
  ['Paid: 50,000', 'das hazar kam diye', true],
  ['Paid: 50,000', 'Liberty market wale', true],
  ['Paid: 50,000', 'Assalam o alaikum', undefined],
  ['Paid: 50,000', 'display change hai', undefined],
  ['Paid: 50,000', 'purana phone liya', true],
  ['Paid: 20,000', 'Exchange: Vivo V21', true],
  ['Paid: 20,000', 'Note: Vivo V21 badle mein', true],
  ['Mobile: iPhone 13', 'Vivo V21', true],
  ['Mobile: iPhone 13', 'box pack, 6 month warranty', undefined],
  ['Paid: 12k cash', '8k bank', true],
  ['Mobile: iPhone 13', 'purana Vivo aya', true],
  ['Customer: Ali', 'check ke liye le gaya', true],
  ['Customer: Ali', '1 week', true],
  ['Customer: Ali', 'Note: cover 300', true],
  ['Customer: Ali', 'Note: Kashif ke naam pe', true],
  ['Customer: Ali', 'Note: charger sath', undefined],
  ['Customer: Ali', 'Warranty: 7 days', undefined],
  ['Customer: Ali', 'bharose pe diya', true],
  ['Customer: Ali', 'baqi kal dega', true],
  ['Customer: Ali', 'paise kal dega', undefined],
  ['Customer: Ali', '20,000 cash baqi kal', undefined],
  ['Customer: Ali', 'udhaar pe diya', undefined],
  ['Customer: Ali', 'box aur charger sath', undefined],
  // The condition of the phone changes neither the person nor the amount.
  ['Customer: Ali', 'Condition: 9/10', undefined],
  ['Customer: Ali', 'Battery: ok', undefined],
  ['Customer: Ali', 'Condition: panel baqi ok', true],
])('in a sale at 50,000 with "%s", "%s" is marked: %s', (line, said, isMarked) => {
  expect(parseEntryMessage(`*SALE*\nPrice: 50,000\n${line}\n${said}`).isUnclear).toBe(isMarked)
})

test.each([
  // The note only says when the rest will be paid, and another line says how much that is.
  ['*SALE*\nPrice: 50,000\nPaid: 20,000', 'Note: baqi juma ko', undefined],
  ['*SALE*\nPrice: 50,000\nUdhaar: 30,000', 'Note: 30,000 agle hafte dega', undefined],
  ['*SALE*\nPrice: 50,000\nPaid: 20,000', 'Note: 10,000 agle hafte dega', true],
  ['*SALE*\nPrice: 50,000\nPaid: 50,000', 'Note: baqi juma ko', true],
  ['*SALE*\nPrice: 50,000\nUdhaar: 0', 'Note: purana khata 4,500 baqi', undefined],
  ['*SALE*\nPrice: 50,000\nUdhaar: 0', 'Note: 4,500 baqi', true],
  ['*SALE*\nPrice: 50,000\nPaid: 49,500', 'Note: baqi maaf', true],
  ['*SALE*\nPrice: 50,000', 'Paid: 500,000', true],
  ['*SALE*\nPrice: 50,000\nPaid: 20,000', 'Note: baqi kal Kashif se lena', true],
  ['*LEN DEN*\nDiya: 5,000', 'Wapsi: 3 din', undefined],
  ['*LEN DEN*\nDiya: 5,000', 'Note: 2,000 wapas diye', true],
  // In a purchase the shop owes the rest: "dena hai" (we have to give) fits, "dega" (he will give) doesn't.
  ['*PURCHASE*\nCost: 50,000\nPaid: 20,000', 'Note: baqi kal dena hai', undefined],
  ['*PURCHASE*\nCost: 50,000\nPaid: 20,000', 'Note: baqi kal dega', true],
  ['*PURCHASE*\nCost: 50,000\nPaid: 20,000', 'baqi 30,000 shaam ko dene hain', undefined],
  ['*LEN DEN*\nDiya: 5,000', 'Note: kal wapis karega', undefined],
  ['*PURCHASE*\nCost: 50,000', 'badle me Tecno diya', true],
  // What is left on the khata doesn't change a payment. That the money went the other way does, or that it was a loan.
  ['*PAYMENT RECEIVED*\nAmount: 5,000', 'Note: purana khata, 10,000 baqi', undefined],
  ['*PAYMENT RECEIVED*\nAmount: 5,000', 'Note: panel ke paise usko de diye', true],
  ['*PAYMENT RECEIVED*\nAmount: 5,000', 'Kashif ke khate me', true],
  ['*PAYMENT RECEIVED*\nAmount: 5,000', 'Note: A15 ki qist', undefined],
  ['*PAYMENT RECEIVED*\nAmount: 5,000', 'Note: A15 diya', true],
  ['*PAYMENT PAID*\nAmount: 5,000', 'Wapsi: agle hafte', true],
  ['[27/12/26, 10:15] Bilal: *SALE*\nPrice: 50,000', 'Paid: 50,000', undefined],
])('in the message %j, %j is marked: %s', (message, line, isMarked) => {
  expect(parseEntryMessage(`${message}\n${line}`).isUnclear).toBe(isMarked)
})

// biome-ignore format: a table
test.each<[string, string, EntryKind?]>([
  ['Sold to Ali, udhaar', nothing],
  ['Sold to Ali 50k', nothing],
  ['Sold iphone 13 50k cash Ali 0300 1234567', nothing],
  ['Sold iphone 13 128 to Ali 0300 1234567', 'all cash'],
  ['*SALE*\nPrice: ۵۰۰۰۰', 'all cash'],
  ['*SALE* (bank transfer)\nPrice: 50000', 'all online'],
  ['*SALE*\nUdhaar: 10000', nothing],
  ['*SALE*\nPrice: 50,000 abhi nahi diye', nothing],
  ['*SALE*\nPrice: 50,000 cash, no udhaar', 'all cash'],
  ['*SALE*\nPrice: کل 50,000', 'all cash'],
  ['*SALE*\nSale price: 50,000 agle hafte', nothing],
  ['*SALE*\nAmount: 50,000\nPaid: 20,000', '20000 cash, rest udhaar'],
  ['*SALE*\nPaid: 20000', '20000 cash, rest udhaar'],
  ['*PURCHASE*\nPaid: udhaar', nothing],
  ['*PURCHASE*\nCost: 40000 x 3\nPaid: 60000', '60000 cash, rest udhaar'],
  ['*PURCHASE*\nCost: 50000\nLiya: 20000', nothing],
  ['Rate: 50000\nPaid: 40000', '40000 cash, rest udhaar', 'purchase'],
])('without a known price, %j opens with this payment: %s', (message, money, kind) => {
  expect(opens(message, kind)).toBe(money)
})

// biome-ignore format: a table
test.each<[string, object, EntryKind?]>([
  ['*LEN DEN*\nDiya: 5,000\nLiya: 0', { lendDir: 'out', amount: 5_000 }],
  ['*LEN DEN*\nDiya: -\nLiya: 5,000', { lendDir: 'in', amount: 5_000 }],
  ['*LEN DEN*\nDiya: 5,000\nLiya: nil', { lendDir: 'out', amount: 5_000 }],
  // The message doesn't say who gave the money, so the screen asks.
  ['*LEN DEN*\nDiya:\nLiya:\nAmount: 5,000', { lendDir: undefined }],
  ['*LEN DEN*\nRaqam: 5,000\nAli ne 5,000 liye', { lendDir: undefined }],
  ['*LEN DEN*\nAli\nne 5,000 diye', { lendDir: undefined, amount: 5_000 }],
  // "Le gaya" (he took it away) and "de gaya" (he left it here) are said of the other person, not of the shop.
  ['*LEN DEN*\nName: Ali\n5,000 le gaya', { lendDir: 'out', amount: 5_000 }],
  ['*LEN DEN*\nName: Ali\n7,000 de gaya', { lendDir: 'in', amount: 7_000 }],
  ['Diye: 5,000\nLiye: 0', { lendDir: 'out', amount: 5_000 }, 'lending'],
  ['Name: Diya\nLiye: 5,000', { lendDir: 'in', amount: 5_000 }, 'lending'],
  ['*LEN DEN*\nDiya: 5,000\nLiya: 2,000', { lendDir: 'out', amount: 5_000, unknown: ['Liya: 2,000'] }],
  ['Ali se 5000 liye\nRaqam: 5000', { lendDir: undefined, unknown: ['Ali se 5000 liye'] }, 'lending'],
  ['Ali ke liye 5000 diye\nRaqam: 5000', { lendDir: undefined, unknown: ['Ali ke liye 5000 diye'] }, 'lending'],
  ['Ali se liya\nRaqam: 5000', { lendDir: undefined, unknown: ['Ali se liya'] }, 'lending'],
  ['*PAYMENT RECEIVED*\nAmount: 5000\nMethod: udhaar', { amount: 5_000, unknown: ['Method: udhaar'] }],
  [`Price: 50,000\nPaid: 20,000\nIMEI: ${imei}`, { kind: null }],
  ['PAID ✅\nCustomer: Ali\nAmount: 20,000', { kind: null }],
  ['Full paid\nCustomer: Ali\nAmount: 20,000', { kind: null }],
  ['*SALE*\nPrice: 50,000\nPaid: 50,000\nUdhaar: 10,000', { paid: 50_000, unknown: ['Udhaar: 10,000'] }],
  ['*SALE*\nPaid: aadha\nMethod: xyz\nIMEI: 35693803\nPTA: shayad', { unknown: ['Paid: aadha', 'Method: xyz', 'IMEI: 35693803', 'PTA: shayad'] }],
  ['*SALE*\nPrice: 42500*2', { price: undefined, unknown: ['Price: 42500 x 2'] }],
  ['*SALE*\nPrice: 4 * 500', { price: undefined, unknown: ['Price: 4 x 500'] }],
  ['*SALE*\nPrice: 50,000\nPaid: 5000 + baqi online', { unknown: ['Paid: 5000 + baqi online'] }],
  ['*PAYMENT RECEIVED*\nAmount: 5000 baqi hain\nMethod: cheque bounce', { method: undefined, unknown: ['Amount: 5000 baqi hain', 'Method: cheque bounce'] }],
  ['*PURCHASE*\nMobile: A15 x 5\nPrice: 38,000', { cost: 38_000, paid: 0, unknown: ['Mobile: A15 x 5'] }],
  ['*SALE*\nPrice: 50000 paid 20000', { price: undefined, unknown: ['Price: 50000 paid 20000'] }],
  ['*SALE*\nPrice: 85,000\n50 cash', { paid: 0, unknown: ['50 cash'] }],
  // If two lines contradict each other, the first one counts and the second isn't read.
  ['*SALE*\nPrice: 85,000\nPaid: 50,000 cash\nPaid: 35,000 online', { paid: 50_000, method: 'cash', unknown: ['Paid: 35,000 online'] }],
  ['*PAYMENT PAID*\nFrom: Ali\nTo: Kashif', { person: 'Kashif', by: 'Ali', unknown: [] }],
  ['*PAYMENT PAID*\nReceived: 5,000', { kind: null }],
  ['*SALE*\nPhone: 0300-1234567 (bhai ka)', { phone: undefined, unknown: ['Phone: 0300-1234567 (bhai ka)'] }],
  ['*PAYMENT RECEIVED*\nPaid to: Kashif', { person: undefined, by: 'Kashif' }],
  ['*SALE* cash\nPrice: 50,000\nPaid: 50,000 online', { method: 'cash', unknown: ['Paid: 50,000 online'] }],
  ['*SALE* cash + online\nPrice: 50,000', { method: undefined, unknown: ['SALE cash + online'] }],
  ['*SALE*\nCustomer: Ali\nEasypaisa 0321-7654321', { phone: undefined, unknown: ['Easypaisa 0321-7654321'] }],
  ['*SALE*\nCustomer: Ali\nEasypaisa\n0321-7654321', { phone: undefined, unknown: ['0321-7654321'] }],
  ['*SALE*\nCustomer: Ali\nMethod: cash\nPhone: 0321-7654321', { phone: '03217654321', unknown: [] }],
  ['*PURCHASE*\niPhone 11, non PTA\nCost: 47,500', { pta: 'non_pta' }],
  ['*SALE*\nCustomer: walk in', { person: undefined, unknown: [] }],
  ['*SALE*\nکسٹمر: علی\nSold by: Danish', { person: 'علی', by: 'Danish', unknown: [] }],
  ['*SALE*\nSeller: Danish\nCustomer: Ali', { person: 'Ali', by: 'Danish', unknown: [] }],
  ['*PURCHASE*\nBuyer: Danish\nSeller: Ali', { person: 'Ali', by: 'Danish', unknown: [] }],
  ['*PURCHASE*\nBought by: Danish\nSeller: Ali', { person: 'Ali', by: 'Danish', unknown: [] }],
  ['*SALE*\nPurchased by: Ali', { person: 'Ali', unknown: [] }],
  ['Received from Ali 0300-1234567\nAmount: 5,000', { amount: 5_000, unknown: ['Received from Ali 0300-1234567'] }],
  ['*SALE*\nAli 0300-1234567', { phone: undefined, unknown: ['Ali 0300-1234567'] }],
  // Labels that don't exist in this kind of entry.
  ['*SALE*\nCost: 80,000\nPrice: 85,000', { price: 85_000, unknown: ['Cost: 80,000'] }],
  ['*PAYMENT RECEIVED*\nTotal: 85,000\nBaqi: 65,000', { amount: undefined, unknown: ['Total: 85,000', 'Baqi: 65,000'] }],
  [`*SALE*\nIMEI: ${imei}, ${second.replace(/8$/, '9')}`, { imeis: [imei], unknown: [`IMEI: ${imei}, ${second.replace(/8$/, '9')}`] }],
  ['*SALE*\nPrice: 85\nPaid: 850,00', { price: undefined, unknown: ['Price: 85', 'Paid: 850,00'] }],
  ['*SALE*\nCustomer: Ali\nGuarantor: Kashif 0321-7654321', { phone: undefined, unknown: ['Guarantor: Kashif 0321-7654321'] }],
  ['*SALE*\nCustomer Ali\nGuarantor Kashif 0321-7654321', { phone: undefined, unknown: ['Customer Ali', 'Guarantor Kashif 0321-7654321'] }],
  ['*SALE*\nCustomer: Ali\nGuarantor: Kashif\nPhone: 0321-7654321', { unknown: ['Guarantor: Kashif', 'Phone: 0321-7654321'] }],
  ['*SALE*\nCustomer: Ali (dost Kashif 0321-7654321)', { unknown: ['Customer: Ali (dost Kashif 0321-7654321)'] }],
  ['*SALE*\nCustomer Ali\nPhone 0300-1234567', { phone: '03001234567', unknown: ['Customer Ali'] }],
  ['*SALE*\nCustomer: Ali 0300-1234567, Kashif 0321-7654321', { person: undefined, phone: undefined, unknown: ['Customer: Ali 0300-1234567, Kashif 0321-7654321'] }],
  ['*SALE*\nCustomer: Ali 0321-7654321\nPhone: 0300-1234567', { phone: '03217654321', unknown: ['Phone: 0300-1234567'] }],
  ['*SALE*\nPrice: 42,000\nPaid: 41,500\nUdhaar: 0', { paid: 41_500, unknown: ['Udhaar: 0'] }],
  ['*SALE*\nPrice: 42,000\nPaid: 40,000 full and final', { paid: 40_000, unknown: ['Paid: 40,000 full and final'] }],
  ['*SALE*\nPrice: sare 42 hazar', { price: undefined }],
  ['*SALE*\nCustomer: Ali\nBy: Hamza\nPhone: 0321-7654321', { unknown: ['Phone: 0321-7654321'] }],
  ['*SALE*\nPrice: 42,000 baqi kal', { paid: 0, unknown: ['Price: 42,000 baqi kal'] }],
  ['*SALE*\nMobile: A15 (A12 exchange)\nPrice: 42,000', { paid: 0, unknown: ['Mobile: A15 (A12 exchange)'] }],
  ['*SALE*\nCustomer: Ali (baqi kal)\nPrice: 42,000', { paid: 0, unknown: ['Customer: Ali (baqi kal)'] }],
  ['*PURCHASE*\nMobile: A15 aur A06\nCost: 59,000', { paid: 0, unknown: ['Mobile: A15 aur A06'] }],
  ['*PURCHASE*\nMobile: Poco X3\nCost: 59,000', { unknown: [] }],
  ['*PURCHASE*\nMobile: Oppo A17k\nCost: 59,000', { unknown: [] }],
  ['*PURCHASE*\nMobile: 13 iphone\nCost: 59,000', { paid: 0, unknown: ['Mobile: 13 iphone'] }],
  ['*PURCHASE*\nMobile: iPhone XR x2\nCost: 160,000', { paid: 0, unknown: ['Mobile: iPhone XR x2'] }],
  ['*PURCHASE*\nMobile: 10 iPhone 13\nCost: 900,000', { paid: 0, unknown: ['Mobile: 10 iPhone 13'] }],
  ['*SALE*\nMobile: Vivo Y20 Rs42k\nPrice: 45,000', { price: 42_000, paid: 0, unknown: ['Price: 45,000'] }],
  // The price behind a model's name, whose own numbers aren't prices.
  ['*SALE*\niPhone 12 93000\nCash', { mobile: 'iPhone 12', price: 93_000, method: 'cash', unknown: [] }],
  ['*SALE*\nMobile: Infinix Hot 30 29k\nFull payment', { mobile: 'Infinix Hot 30', price: 29_000, unknown: [] }],
  ['*PURCHASE*\nRedmi 13C 4/128 used, 27,500 cash', { mobile: 'Redmi 13C 4/128 used', cost: 27_500, method: 'cash' }],
  ['Sold Vivo 25 hazar', { kind: 'sale', price: 25_000 }],
  ['*SALE*\nMobile: Oppo A5 2020\nPrice: 18,000', { mobile: 'Oppo A5 2020', price: 18_000, unknown: [] }],
  ['*SALE*\nMobile: Nokia 3310\nPrice: 4,000', { mobile: 'Nokia 3310', price: 4_000, unknown: [] }],
  ['*SALE*\nMobile: iPhone 11 48\nCash', { price: undefined, paid: 0, unknown: ['Mobile: iPhone 11 48', 'Cash'] }],
  ['*SALE*\nMobile: Dcode Bold 3\nCash', { mobile: 'Dcode Bold 3', unknown: [] }],
  ['*SALE*\niPhone 12\n93,000 mein di', { price: 93_000 }],
  ['*PURCHASE*\nCost: 38,000\nPTA check ke baad payment', { pta: undefined, paid: 0 }],
  ['*PURCHASE*\nCost: 38,000\nPTA tax: 2,000', { cost: 38_000, paid: 0, unknown: ['PTA tax: 2,000'] }],
  ['*PURCHASE*\nMobile: Redmi 13C x5\nCost: 59,000', { paid: 0, unknown: ['Mobile: Redmi 13C x5'] }],
  ['*PURCHASE*\nMobile: A15 2 عدد\nCost: 59,000', { paid: 0, unknown: ['Mobile: A15 2 عدد'] }],
  ['*PURCHASE*\nMobile: iPhone 13 پرانا، پی ٹی اے پینڈنگ', { condition: 'used', pta: 'non_pta' }],
  ['*PURCHASE*\nMobile: Samsung A15 aur Redmi 13C\nCost: 59,000', { paid: 0, unknown: ['Mobile: Samsung A15 aur Redmi 13C'] }],
  ['*PURCHASE*\nMobile: Samsung A15, used, battery 84\nCost: 59,000', { paid: undefined, unknown: [] }],
  ['*PURCHASE*\nMobile: iPhone 13, warranty 6 months\nCost: 59,000', { unknown: [] }],
  ['*PURCHASE*\nMobile: iPhone 12 non\nCondition: used', { pta: 'non_pta' }],
  ['*PURCHASE*\nMobile: iPhone 12 non repair, new charger', { pta: undefined, condition: undefined }],
  ['*PURCHASE*\nMobile: iPhone 12\nPTA: ✅', { pta: 'pta_approved', unknown: [] }],
  ['Al Madina Mobiles\nPh: 0321-7654321\n*SALE*\nCustomer: Ali\nPhone: 0300-1234567', { phone: '03001234567', unknown: ['Al Madina Mobiles', 'Ph: 0321-7654321'] }],
  ['*PURCHASE*\nMobile: iPhone 12\nCondition: used, non pta', { pta: 'non_pta' }],
  ['Al Madina Mobile\nShop 12, Hall Road\n0300 9998887\n*SALE*\nCustomer: Usman', { phone: undefined, unknown: ['Al Madina Mobile', 'Shop 12', 'Hall Road', '0300 9998887'] }],
  ['*SALE*\nTotal: 28000, Paid: 20000, Baqi: 8000', { price: 28_000, paid: 20_000, unknown: [] }],
  ['*LEN DEN*\nName: Ali\nMobile: A15\nDiya: 45,000', { unknown: ['Mobile: A15'] }],
  ['*LEN DEN*\nName: Ali\nMobile: 0300-1234567\nDiya: 45,000', { phone: '03001234567', unknown: [] }],
  ['*SALE*\nCustomer: Mobile Exchange\nPrice: 42,000', { paid: undefined, unknown: [] }],
  ['*SALE*\nDemand: 42,000\nPaid: 41,000', { price: undefined, unknown: ['Demand: 42,000', 'Paid: 41,000'] }],
  // A label may consist of several words, and the name of somebody else isn't the customer's.
  ['*SALE*\nCustomer Name : Ali\nCustomer Mobile: 0300-1234567\nMobile Name : Realme C67\nSale Price : 39500\nPayment Method : Cash', { person: 'Ali', phone: '03001234567', mobile: 'Realme C67', price: 39_500, method: 'cash', unknown: [] }],
  ['*SALE*\nگاہک کا نام: علی\nموبائل کا نام: ریڈمی 13\nقیمت: 39500', { person: 'علی', price: 39_500, unknown: [] }],
  ['*SALE*\nFather Name: Kashif\nBuyer Name: Ali\nFinal Price: 39500', { person: 'Ali', price: 39_500, unknown: ['Father Name: Kashif'] }],
  // An amount alone on its line is the price, unless another one was already named.
  ['*SALE*\nHot 40\n34,000\n20,000 cash', { price: 34_000, paid: 20_000, unknown: [] }],
  ['*PURCHASE*\nHot 40\n34,000', { cost: 34_000, price: undefined, unknown: [] }],
  ['*SALE*\nPrice: 34,000\n20,000', { price: 34_000, paid: 0, unknown: ['20,000'] }],
  ['iPhone 11 128 sold 83000', { kind: 'sale', price: 83_000, unknown: ['iPhone 11 128 sold'] }],
  ['*SALE*\nCustomer: Ali\n42,000 cash', { price: undefined, unknown: ['42,000 cash'] }],
  ['*SALE*\nCustomer: Ali (not paid)\nPrice: 42,000', { paid: 0, unknown: ['Customer: Ali (not paid)'] }],
  ['*SALE*\nMobile: 0300-1234567, 0321-7654321', { phone: undefined, unknown: ['Mobile: 0300-1234567, 0321-7654321'] }],
  [`*SALE*\nIMEI: ${imei} 23000 cash`, { unknown: [`IMEI: ${imei} 23000 cash`] }],
  ['*SALE*\nPrice: 42,000\nPaid: udhaar\nPaise mil gaye', { paid: 0, unknown: ['Paise mil gaye'] }],
  ['*LEN DEN*\nDiya: 5,000\nWapsi: 5/1/26', { due: undefined, unknown: ['Wapsi: 5/1/26'] }],
  ['*PAYMENT RECEIVED*\nAmount: 150,00', { amount: undefined, unknown: ['Amount: 150,00'] }],
  ['*PAYMENT PAID*\nAmount: 50,000 online\nMethod: cash', { method: 'online', unknown: ['Method: cash'] }],
  ['*SALE*\nMethod: cash eid pe', { unknown: ['Method: cash eid pe'] }],
  ['*SALE*\nPaid: 20000 Habib\nBattery: 87.5%', { paid: 0, battery: undefined, unknown: ['Paid: 20000 Habib', 'Battery: 87.5%'] }],
])('a line is read with its true meaning, or listed as not read: %j', (message, expected, kind) => {
  const read: Record<string, unknown> = { ...parseEntryMessage(message, kind) }
  expect(Object.fromEntries(Object.keys(expected).map((field) => [field, read[field]]))).toEqual(expected)
})

// biome-ignore format: a table
test.each<[string, EntryKind | null]>([
  ['Customer: Kashif\nPaid: 20,000', null],
  ['Received from: Kashif\nAmount: 20,000', 'received'],
  ['Kashif paid 20,000', null],
  ['Kashif se 20,000 wusool kiye', 'received'],
  ['Kashif ko 20,000 mile', null],
  ['Adaigi mili\nName: Kashif', null],
  ['ادائیگی ملی\nنام: علی', null],
  ['Kashif ko 20,000 ada kiye', 'paid'],
  ['Kashif ne 20,000 ada kiye', null],
  ['علی نے 5000 ادا کیے', null],
  ['iPhone 13 sold to Ali', 'sale'],
  ['Ali sold his iPhone 13 to us', null],
  ['Khareedar: Ali', null],
  ['Bought by: Ali\nMobile: iPhone 13\nPrice: 85,000', null],
  ['Khareedari\nSeller: Ali', 'purchase'],
  ['Khareedna hai', null],
  ['New sale\nCustomer: Ali\nTotal: 50,000\nReceived: 20,000', 'sale'],
  ['Payment received by Ali 5,000', null],
  ['*SALE / PURCHASE*', null],
  ['*PAYMENT RECEIVED / PAID*', null],
  ['*SALE RETURN*', null],
  ['آج کی سیل', 'sale'],
  ['سیل پیک', null],
  ['Purchase: 80,000\nSale: 85,000', null],
  ['Customer: Ali\nPurchase price: 80,000\nSale price: 85,000', null],
  ['Purchase: iPhone 13\nCost 80,000\nSale price 85,000', 'purchase'],
  ['گاہک: علی\nادائیگی: 5,000', null],
  ['Payment jama\nName: Kashif\nAmount: 5,000', 'received'],
  ['Customer: Kashif\nAmount paid: 5,000\nRemaining: 10,000', null],
  ['Payment paid\nCustomer: Kashif\nAmount: 5,000', null],
  ['Payment ada\nName: Kashif\nAmount: 5,000', null],
  ['Bank jama\nDealer: Kashif\nAmount: 5,000', null],
  ['Mobile: iPhone 13\nCustomer: Ali\nPrice: 85,000\nPaise mil gaye', null],
  ['Mobile: iPhone 13\nSeller: Ali\nPaid\nCost: 85,000', null],
  ['Paise mil gaye\nMobile: iPhone 13\nCustomer: Ali\nPrice: 85,000', null],
  ['Mobile: iPhone 13\nCustomer: Ali\nAmount: 85,000\nPaise mil gaye', null],
  ['Paise mil gaye\nCustomer: Ali\nPrice: 85,000', null],
  ['*SALE*\nCustomer:\nPrice:\n*PAYMENT RECEIVED*\nName: Ali\nAmount: 5,000', null],
  ['[28/12, 1:10 pm] Bilal: 50,000 bhej diye\n[28/12, 1:12 pm] Al Noor: mil gaye', null],
  ['[28/12, 1:10 pm] Bilal: Name: Ali\nAmount: 5,000\n[28/12, 1:12 pm] Bilal: mil gaye', 'received'],
  ['[28/12, 1:10 pm] Bilal: 50,000 bhej diye\n[28/12, 1:12 pm] Al Noor: Received 50,000', null],
  ['Purchase payment\nDealer: Hafiz\nAmount: 50,000', null],
  ['Customer: Ali\nPrice: 23,000\nNote: bahar se kharida hua', null],
  // The line above names the price of a phone, so this is a sale of which a part was paid.
  ['A25 bik gya 47000 ka, paise easypaisa mein aye', null],
  ['شاہد کو ویوو وائی 28 دیا 53000 کا\n33000 ملے\n20000 ادھار', null],
  ['Kashif\n12,000 cash\nmil gaye', 'received'],
  ['Payment received\nMobile: 0321 7654321\nTotal: 5,000', 'received'],
  ['Payment received\nName: Ali\nTotal: 5,000', 'received'],
  ['Name: Ali\nAmount: 5,000\nPaise mil gaye', 'received'],
])('the kind of entry is only taken from clear words: %j is %s', (message, kind) => {
  expect(parseEntryMessage(message).kind).toBe(kind)
})

const [first, next] = ['Customer: Ali\nPrice: 85,000', 'Customer: Kashif\nPrice: 35,000\nPhone: 0300-1234567']
test.each([
  ['each with its heading', `*SALE*\n${first}\n*SALE*\n${next}`],
  [
    'with what WhatsApp puts before them',
    `[28/12, 3:45 pm] Bilal: SALE\n${first}\n[28/12, 3:52 pm] +92 321 7654321: SALE\n${next}`,
  ],
  ['without a heading', `${first}\n${next}`],
  ['of two kinds', `*SALE*\n${first}\n*LEN DEN*\n${next}`],
])('of two messages copied together, %s, the first is read', (_, text) => {
  const { person, price, phone, unknown } = parseEntryMessage(text)
  expect({ person, price, phone }).toEqual({ person: 'Ali', price: 85_000, phone: undefined })
  expect(unknown.slice(-3)).toEqual(next.split('\n'))
})

test('several things may stand on one line', () => {
  expect(
    parseEntryMessage(`*SALE*\nMobile: iPhone 13 @ 85k, IMEI: ${imei}\nCustomer name: Ali Paid: 50,000 cash`),
  ).toEqual({
    kind: 'sale',
    mobile: 'iPhone 13',
    price: 85_000,
    imeis: [imei],
    person: 'Ali',
    paid: 50_000,
    method: 'cash',
    unknown: [],
  })
})

test.each(amountSpellings)('an amount in a message: %s is %s', (text, rupees) => {
  const { amount, unknown } = parseEntryMessage(`*PAYMENT RECEIVED*\nAmount: ${text}`)
  expect(amount).toBe(rupees && Math.round(rupees))
  expect(unknown).toEqual(rupees === undefined ? [`Amount: ${text}`] : [])
})

test.each(phoneSpellings)('his number in a message: %s is %s', (text, number) =>
  expect(parseEntryMessage(`*SALE*\nPhone: ${text}`).phone).toBe(number),
)

test.each([...daySpellings, ...nearDaySpellings])('a return date in a message: %s is %s', (text, day) => {
  const { due, unknown } = parseEntryMessage(`*LEN DEN*\nWapsi: ${text}`)
  expect([due, unknown]).toEqual([day, day ? [] : [`Wapsi: ${text}`]])
})

test('a date is that of the message, and no promise unless it is still to come', () => {
  const read = ['25/12/2026', '28/12', '15/1/2027'].map((day) => parseEntryMessage(`*SALE*\nDate: ${day}`))
  expect(read.map(({ due, unknown }) => [due, unknown])).toEqual([
    [undefined, ['Date: 25/12/2026']],
    [undefined, []],
    ['2027-01-15', []],
  ])
})

// biome-ignore format: a table
test.each<[string, string[], string?]>([
  ['[28/12/26, 10:15] Ali: SALE\nPrice: 50,000', []],
  ['[27/12/26, 10:15] Ali: SALE\n[27/12/26, 10:16] Ali: Price: 50,000', ['[27/12/26, 10:15] Ali:', '[27/12/26, 10:16] Ali:']],
  ['[10:15 am, 27/12/2026] Ali: SALE\nPrice: 50,000', ['[10:15 am, 27/12/2026] Ali:']],
  ['05/01/27, 10:15 am - Ali: SALE\nPrice: 50,000', ['05/01/27, 10:15 am - Ali:']],
  ['*SALE 27/12*\nPrice: 50,000', ['SALE 27/12']],
  ['*SALE*\nPrice: 50,000\nPaid: 20,000 on 28/12', []],
  ['*SALE*\nPrice: 50,000\nPaid: 20,000 on 27/12', ['Paid: 20,000 on 27/12']],
  ['*SALE*\nPrice: 50,000\nDue: 30,000 on 5 jan', [], '2027-01-05'],
  ['*SALE*\nPrice: 50,000\nPaid: 20,000 cash, baqi 5 jan', [], '2027-01-05'],
  ['*SALE*\nPrice: 50,000\nPaid: 50,000\nDate: 5/1/2027', ['Date: 5/1/2027'], '2027-01-05'],
  ['*LEN DEN*\nDiya: 5,000 wapsi 5 jan', [], '2027-01-05'],
  // "Kal" (tomorrow) isn't turned into a date, because the message may be some days old. The user must see that line.
  ['*SALE*\nPrice: 50,000\nPaid: 30,000\nBaqi: 20,000 Monday ko', ['Baqi: 20,000 Monday ko']],
  ['*SALE*\nPrice: 50,000\nPaid: 30,000\nباقی: 20,000 جمعہ کو', ['باقی: 20,000 جمعہ کو']],
  ['*SALE*\nPrice: 50,000\nPayment kal milegi', ['Payment kal milegi']],
  ['*SALE*\nPrice: 50,000\nDue: 20,000 next week', ['Due: 20,000 next week']],
  ['*SALE*\nPrice: 50,000\nPayment kal milegi\nDue: 29 dec', [], '2026-12-29'],
])('money of another day is not taken for that of today without a word: %j', (message, unread, day) => {
  const { due, unknown } = parseEntryMessage(message)
  expect([unknown, due]).toEqual([unread, day])
})

test('"10/10" is how good a phone looks, and no day on which it will be paid', () => {
  vi.setSystemTime('2026-08-01T07:00:00Z')
  expect(opens('*SALE*\nCustomer: Ali\nPrice: 50,000\niPhone 13 10/10')).toBe('all cash')
  expect(opens('*SALE*\nCustomer: Ali\nPrice: 50,000\ncash 10 oct ko')).toBe(nothing)
})

test('the numbers in the name of a phone are no prices, and the price behind it is never lost without a mark', () => {
  const catalogue = readFileSync(
    join(import.meta.dirname, '../../../server/catalogue/lists/phones.txt'),
    'utf8',
  )
  const models = catalogue
    .split('\n')
    .flatMap((line) => (line.startsWith('  ') ? line.trim().split(/, */) : []))
  expect(models).toContain('Redmi 13')
  const lostModels = models.filter((model) => {
    const labelled = parseEntryMessage(`*SALE*\nMobile: ${model}\nPrice: 45,000`)
    const inOneLine = parseEntryMessage(`*SALE*\n${model} 45,000\nCash`)
    return labelled.price !== 45_000 || (inOneLine.price !== 45_000 && !inOneLine.isUnclear)
  })
  // Nobody can tell these names from a price without their brand: "3L 45,000" also means 345,000.
  expect(lostModels).toEqual(['4G 6700', '20L', '10L', '3L'])
})

test.each([
  ['0092 300-1234567', '03001234567'],
  ['3001234567', '03001234567'],
  ['+92 0300-1234567', '03001234567'],
  // The end of an IMEI, also of a mistyped one, looks like a number.
  ['356933035643800', undefined],
  [imei, undefined],
  // With two numbers, it isn't clear which one is the customer's.
  ['0300 1234567 0321 7654321', undefined],
  ['03001234567/03217654321', undefined],
  [`${imei} 03001234567`, undefined],
])('"Phone: %s" names the number %s', (text, phone) =>
  expect(parseEntryMessage(`*SALE*\nPhone: ${text}`).phone).toBe(phone),
)

test('a model without its brand is found by its name alone', async () => {
  const a26 = { id: 'a26', name: 'Galaxy A26', brand_id: 'samsung', is_global: true }
  const a15 = (brand_id: string) => ({ id: brand_id, name: 'A15', brand_id, is_global: true })
  mockServer({
    'GET /catalogue/brands': [aRecord(CatalogueBrand, { id: 'samsung', name: 'Samsung' })],
    'GET /catalogue/models': ({ query }: MockRequest) =>
      ({ a26: [a26], a15: [a15('samsung'), a15('oppo')] })[query.q as string] ?? [],
  })
  expect(
    await findInCatalogue({ kind: 'purchase', imeis: [], unknown: [], mobile: 'a26 8/256 used' }),
  ).toEqual({
    brand_id: 'samsung',
    brand_name: 'Samsung',
    model_id: 'a26',
    model_name: 'Galaxy A26',
  })
  // Several brands have it.
  expect(await findInCatalogue({ kind: 'purchase', imeis: [], unknown: [], mobile: 'a15 6/128' })).toEqual({})
})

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
  ['iphone 13 pm 256', 'Apple', 'iPhone 13 Pro Max'],
  ['One plus 8 8/128', 'OnePlus', '8'],
])('the catalogue knows %s', (text, brandName, modelName) => {
  const named = (...names: string[]) => names.map((name) => ({ id: name, name }))
  const brand = matchBrand(text, named('Apple', 'Samsung', 'Xiaomi', 'OnePlus'))
  const model =
    brand &&
    matchModel(
      text,
      brand,
      named(
        ...['iPhone 13', 'iPhone 13 Pro', 'iPhone 13 Pro Max', 'One', '8'],
        ...['Galaxy A54', 'Galaxy A5', 'Galaxy S23', 'Galaxy S23+'],
      ),
    )
  expect([brand?.name, model?.name]).toEqual([brandName, modelName])
})
