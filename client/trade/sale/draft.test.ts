import { expect, test } from 'vitest'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Role } from '../../../contract/users/users.ts'
import { newPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { aParty } from '../../testing/records.ts'
import { type CartItemLine, newSaleDraft, type SaleDraft, type SaleEdit, saleLineOf } from './draft.ts'
import { calculateSaleFigures } from './figures.ts'
import { toSaleRequest } from './request.ts'
import { findUnfinishedPart } from './rules.ts'
import { aUnit } from './testing.ts'

const phone = (price = '45000', unit: Partial<Device> = {}) => ({ ...saleLineOf(aUnit(unit)), price })
const cable = (line: Partial<CartItemLine> = {}) => ({
  key: 'k',
  description: 'Cable',
  qty: '1',
  unit_price: '1000',
  ...line,
})
/** One phone at 45,000, in cash, to a walk-in customer. */
const aBill = (bill: Partial<SaleDraft>): SaleDraft => ({
  ...newSaleDraft(),
  lines: [phone()],
  walkIn: true,
  ...bill,
})
const udhaar = newPaymentDraft('udhaar')
const remittancePayment = (foreign: string) => ({
  ...newPaymentDraft('remittance'),
  foreign,
  rate: '100',
  sender: 'Asif',
})
const plan = (form: Partial<SaleDraft['inst']> = {}) => ({ ...newSaleDraft().inst, on: true, ...form })
const party = aParty({ balance: 500 })
/** A customer with 3,000 of free money on his khata. */
const partyWithAdvance = aParty({ balance: -3_000 })
const editOf = (party: Party, paidOnKhata: number): SaleEdit => ({
  ...{ id: 'old', no: 'INV-7', bill_token: 't', seller: 'Salman', sold: { tax_rate: 0, lines: [] } },
  ...{ party_id: party.id, paidForReturned: 0, paidOnKhata },
})

test.each<[string, Partial<SaleDraft>, object, object?]>([
  [
    'is taxed at 18 % if the shop has set no tax rate',
    { taxOn: true },
    { rate: 18, total: 53_100, isTaxOnTop: true },
    { tax_rate: 0 },
  ],
  ['is taxed at the shop’s rate if no rate is typed', { taxOn: true }, { tax: 4_500 }, { tax_rate: 10 }],
  [
    'has no tax if the typed rate is 0, even on items with their own rate',
    { taxOn: true, taxRate: '0', misc: [cable({ tax_rate: 18 })] },
    { total: 46_000 },
  ],
  [
    'has no tax on phones that were taxed at import',
    { taxOn: true, lines: [phone('50000')], misc: [cable()], discount: '500' },
    { tax: 178.24, total: 50_678.24 },
    { phones_tax_at_import: true },
  ],
  [
    'adds no tax to a price that includes tax',
    { taxOn: true, lines: [], misc: [cable({ unit_price: '11800', tax_rate: 18, tax_inclusive: true })] },
    { tax: 1_800, total: 11_800, isTaxOnTop: false },
  ],
  [
    'shows which price is too low because of the discount',
    {
      lines: [phone('45000', { asking_price: 45_000 }), phone('44000', { asking_price: 40_000 })],
      misc: [cable({ min_price: 900 })],
      discount: '900',
    },
    { amountsBelowLimit: [450, 0, 0] },
  ],
  [
    'books no more than its total as paid',
    { payment: udhaar, paidNow: '50000' },
    { paid: 45_000, unpaid: 0 },
  ],
  [
    'leaves the rest as udhaar if a remittance is less than the total',
    { payment: remittancePayment('430') },
    { paid: 43_000, unpaid: 2_000, advance: 0 },
  ],
  [
    'books the part of a remittance above the total as an advance',
    { payment: remittancePayment('460') },
    { paid: 45_000, advance: 1_000 },
  ],
  [
    'on installments uses the remittance as the amount paid now, and ignores a typed amount',
    { lines: [phone('60000')], inst: plan(), paidNow: '5000', payment: remittancePayment('150') },
    { paid: 15_000, unpaid: 45_000, monthly: 7_500 },
  ],
  [
    'of Rs. 1,060.82 can be paid with Rs. 1,060 in cash',
    { lines: [], misc: [cable({ unit_price: '899' })], taxOn: true, cashGiven: '1060' },
    { total: 1060.82, isCashShort: false, changeToGive: 0 },
  ],
  [
    'of Rs. 1,060.82 gives change in whole rupees',
    { lines: [], misc: [cable({ unit_price: '899' })], taxOn: true, cashGiven: '1100' },
    { total: 1060.82, changeToGive: 39 },
  ],
  [
    'gives no change if the cash is less than the total',
    { cashGiven: '44000' },
    { tenderedCash: undefined, changeToGive: 0 },
  ],
  [
    'uses the change to pay no more than the customer’s old udhaar',
    { party, cashGiven: '45800', toKhata: true },
    { changeToGive: 300, changeToKhata: 500 },
  ],
  [
    'is partly paid by the customer’s free money, and gives change for cash above the remaining amount',
    { party: partyWithAdvance, fromKhata: true, discount: '400', cashGiven: '42000' },
    { paid: 41_600, fromKhata: 3_000, unpaid: 0, changeToGive: 400 },
  ],
  [
    'doesn’t use the customer’s free money if the user collects the whole total',
    { party: partyWithAdvance, fromKhata: false },
    { paid: 45_000 },
  ],
  [
    'needs no payment if the customer’s free money covers the total',
    { party: aParty({ balance: -70_000 }), fromKhata: true },
    { paid: 0, fromKhata: 45_000 },
  ],
  [
    'leaves as udhaar what the payment and the customer’s free money don’t cover',
    { party: partyWithAdvance, payment: udhaar, paidNow: '5000' },
    { paid: 5_000, fromKhata: 3_000, unpaid: 37_000 },
  ],
  [
    'that is edited keeps the free money that has already paid a part of the bill',
    { party: aParty(), payment: udhaar, paidNow: '42000', replaces: editOf(aParty(), 3_000) },
    { freeMoney: 3_000, unpaid: 0 },
  ],
  [
    'that is edited doesn’t use the old customer’s free money for a new customer',
    { party: aParty({ id: 'sana' }), payment: udhaar, paidNow: '42000', replaces: editOf(aParty(), 3_000) },
    { freeMoney: 0, unpaid: 3_000 },
  ],
  [
    'rounds the monthly installment up to whole rupees',
    { lines: [phone('60000')], inst: plan(), paidNow: '10000' },
    { monthly: 8_334 },
  ],
])('a bill %s', (_, bill, figures, shop = {}) => {
  expect(calculateSaleFigures(aBill(bill), shop)).toMatchObject(figures)
})

const flagged = [phone('45000', { verification_status: 'flagged' })]
const pending = [phone('45000', { verification_status: 'pending' })]
const onPlan = (monthly: string) => ({
  party,
  lines: [phone('60000')],
  paidNow: '10000',
  inst: plan({ monthly }),
})

test.each<[string, Partial<SaleDraft>, string | undefined, Role?]>([
  ['in cash to a walk-in', {}, undefined],
  ['for which neither a customer nor "walk-in" is selected', { walkIn: false }, 'customer'],
  ['on udhaar to a walk-in', { payment: udhaar }, 'customer'],
  ['on udhaar to a customer', { payment: udhaar, party }, undefined],
  ['in cash without a choice about the customer’s free money', { party: partyWithAdvance }, 'held'],
  [
    'in cash that leaves the customer’s free money unused',
    { party: partyWithAdvance, fromKhata: false },
    undefined,
  ],
  ['on udhaar to a customer with free money', { party: partyWithAdvance, payment: udhaar }, undefined],
  [
    'to a walk-in whose remittance is higher than the total',
    { payment: remittancePayment('460') },
    'customer',
  ],
  ['with a negative amount paid', { payment: udhaar, party, paidNow: '-5' }, 'payment'],
  ['on udhaar with more paid than its total', { payment: udhaar, party, paidNow: '200000' }, 'payment'],
  ['by online transfer without a bank', { payment: newPaymentDraft('online') }, 'payment'],
  ['with a negative discount', { discount: '-5' }, 'discount'],
  ['whose discount leaves nothing to pay', { discount: '45000' }, 'discount'],
  ['with a tax of 180 %', { taxOn: true, taxRate: '180' }, 'tax'],
  ['with a phone without a price', { lines: [phone('')], misc: [cable()] }, 'lines'],
  ['with an empty quantity', { misc: [cable({ qty: '' })] }, 'lines'],
  ['with a line without a description', { misc: [cable({ description: ' ' })] }, 'lines'],
  ['with more pieces than are in stock', { misc: [cable({ qty: '3', stock: 2 })] }, 'lines'],
  ['at a loss that nobody accepted', { lines: [phone('39000')] }, 'loss'],
  ['at a loss caused by the discount', { lines: [phone('45000')], discount: '5001' }, 'loss', 'manager'],
  ['at a loss that a manager accepted', { lines: [phone('39000')], lossOk: true }, undefined, 'manager'],
  ['at a loss that a salesman accepted', { lines: [phone('39000')], lossOk: true }, 'loss', 'salesman'],
  [
    'of a phone that is reserved for another customer',
    { party, lines: [phone('45000', { reserved_party_id: 'sana' })] },
    'kept',
  ],
  [
    'of a phone that is reserved for the buyer',
    { party, lines: [phone('45000', { reserved_party_id: 'ali' })] },
    undefined,
  ],
  [
    'of a phone whose activation lock is still on',
    { lines: [phone('45000', { lock_checks: { activation: 'not_cleared' } })] },
    'kept',
  ],
  ['of a phone with a pending ID check', { lines: pending }, 'check'],
  [
    'of a phone with a pending ID check and a reason for the sale',
    { lines: pending, overrideReason: 'Known' },
    undefined,
    'salesman',
  ],
  [
    'of a flagged phone by a manager with a reason',
    { lines: flagged, overrideReason: 'Cleared' },
    'check',
    'manager',
  ],
  [
    'of a flagged phone by the owner with a reason of two letters',
    { lines: flagged, overrideReason: ' ok ' },
    'check',
  ],
  ['of a flagged phone by the owner with a reason', { lines: flagged, overrideReason: 'Cleared' }, undefined],
  ['whose installments leave nothing for the last month', onPlan('10000'), 'plan'],
  ['whose installments leave an amount for the last month', onPlan('9000'), undefined],
])('validation finds the part to correct, if any, in a sale %s', (_, fields, part, role = 'owner') => {
  const bill = aBill(fields)
  expect(findUnfinishedPart(bill, calculateSaleFigures(bill), { role, allowsNegativeStock: false })).toBe(
    part,
  )
})

// Fields that were filled in for another payment method, and are still in the draft.
const leftoverFields = {
  party,
  cashGiven: '50000',
  toKhata: true,
  paidNow: '5000',
  dueDate: '2027-01-10',
  taxRate: '5',
}
const online = { ...newPaymentDraft('online'), bank: 'HBL' }

test.each<[string, Partial<SaleDraft>, object]>([
  ['cash', {}, { paid: 45_000, cash_tendered: 50_000, khata_adjust: 500 }],
  ['online transfer', { payment: online }, { paid: 45_000, payment: { method: 'online', bank: 'HBL' } }],
  [
    'udhaar',
    { payment: udhaar, partPay: online },
    { paid: 5_000, due_date: '2027-01-10', payment: { method: 'online', bank: 'HBL' } },
  ],
  [
    'installments',
    { inst: plan({ dueDay: '' }) },
    {
      paid: 5_000,
      installments: expect.objectContaining({ months: 6, monthly: null, due_day: null, first_due: null }),
    },
  ],
])(
  'a sale with the payment method %s sends only the fields that belong to this method',
  (_, fields, money) => {
    const bill = aBill({ ...leftoverFields, lossOk: true, ...fields })
    const { devices, misc, ...sent } = toSaleRequest(bill, calculateSaleFigures(bill))
    expect(sent).toEqual({
      ...{ party_id: 'ali', discount: 0, tax_rate: 0, total: 45_000, below_cost_ok: false },
      ...money,
    })
  },
)

test('a sale sends the new asking price of a phone, and which of its box items are given now or promised', () => {
  const acc = {
    box: { state: 'now', date: '' },
    charger: { state: 'later', date: '' },
    cable: { state: 'no', date: '' },
  } as const
  const bill = aBill({ lines: [{ ...phone(), acc, warranty_days: '7', revise: true, new_asking: '44000' }] })
  expect(toSaleRequest(bill, calculateSaleFigures(bill)).devices).toEqual([
    {
      device_id: 'a15',
      seen_asking_price: 45_000,
      seen_tax: { rate: 0, inclusive: false },
      price: 45_000,
      warranty_days: 7,
      new_asking_price: 44_000,
      accessories_given: ['box'],
      accessories_pending: [{ kind: 'charger', promised_at: null }],
    },
  ])
})
