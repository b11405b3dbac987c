import { afterEach, beforeAll, expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addDocument } from '../testing/documents.ts'
import { newPhoneNumber, startShop, type TestShop, testApp } from '../testing/shop.ts'
import { laterPayments, listPaymentBlockers, splitDueByLine } from './debts.ts'

let shop: TestShop
beforeAll(async () => {
  shop = await startShop()
})
afterEach(() => checkBooks(shop.id))

/** Both types of bills, each with the direction in which its credit is paid out. */
const bothWays = [
  ['invoice', 'out'],
  ['purchase', 'in'],
] as const

const reason = 'a mistake'
const lending = { purpose: 'lending' }
const forNoBill = { allocations: [] }

async function addPerson() {
  const { owner } = shop
  const { id } = (await owner.post('/parties', { name: 'Ali', phone: newPhoneNumber(), kinds: ['customer'] }))
    .body
  const pay = async (direction: string, amount: number, more = {}) =>
    (await owner.post('/payments', { party_id: id, direction, amount, ...more })).body
  return {
    id,
    pay,
    owes: async (amount: number) =>
      (await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true, amount })).body.group_id,
    lending: async () => (await owner.get(`/payments/lending/${id}`)).body,
  }
}
type Person = Awaited<ReturnType<typeof addPerson>>
const editPayment = (id: string, amount: number) => shop.owner.put(`/payments/${id}`, { amount, reason })
const undoOldBalance = (id: string) => shop.owner.post(`/ledger/opening-balances/${id}/undo`, { reason })

test.each<{
  story: string
  open: number
  adjustable?: number
  /** The shop holds more of the party's money than it lent him, so he gets no reminder. */
  isAhead?: boolean
  happens: (ali: Person) => Promise<unknown>
}>([
  {
    story: 'a paid old balance is entered again',
    open: 3_000,
    adjustable: 10_000,
    async happens(ali) {
      const old = await ali.owes(10_000)
      await ali.pay('in', 10_000)
      await ali.pay('out', 3_000, lending)
      await undoOldBalance(old)
      expect((await ali.lending()).lending).toBe(3_000)
      await ali.owes(10_000)
    },
  },
  {
    story: 'a payment of old balances is raised',
    open: 3_000,
    async happens(ali) {
      await ali.owes(4_000)
      await ali.owes(6_000)
      await ali.pay('out', 3_000, lending)
      await editPayment((await ali.pay('in', 700)).id, 7_000)
    },
  },
  {
    story: 'an earlier advance is edited',
    open: 3_000,
    isAhead: true,
    async happens(ali) {
      const advance = await ali.pay('in', 5_000)
      await ali.pay('out', 3_000, lending)
      await editPayment(advance.id, 6_000)
    },
  },
  {
    story: 'a later payment is meant for no bill',
    open: 3_000,
    adjustable: 4_000,
    async happens(ali) {
      await addDocument(shop, 'invoice', ali.id, 4_000)
      await ali.pay('out', 3_000, lending)
      await ali.pay('in', 5_000, forNoBill)
    },
  },
  {
    story: 'the len-den is repaid and then edited',
    open: 0,
    async happens(ali) {
      const lent = await ali.pay('out', 3_000, lending)
      await ali.pay('in', 3_000)
      await editPayment(lent.id, 3_000)
      await addDocument(shop, 'invoice', ali.id, 4_000)
      expect(await (await addDocument(shop, 'repair', ali.id, 500)).open()).toBe(500)
    },
  },
])('the unpaid len-den is $open when $story', async ({ happens, open, adjustable = 0, isAhead }) => {
  const ali = await addPerson()
  await happens(ali)
  expect(await ali.lending()).toMatchObject({ lending: open, settle: { in: { amount: adjustable } } })
  const { status } = await shop.owner.post(`/payments/lending/${ali.id}/remind`, {})
  expect(status).toBe(open && !isAhead ? 200 : 409)
})

test.each([
  { type: 'repair', direction: 'in', amount: 500 },
  { type: 'lab', direction: 'out', amount: 500 },
  // A negative amount means that the document was overpaid, so money has to be paid back.
  { type: 'repair', direction: 'out', amount: -500 },
  { type: 'lab', direction: 'in', amount: -500 },
] as const)(
  'a payment ($direction) pays the oldest $type of $amount first, and len-den does not pay any',
  async (debt) => {
    const ali = await addPerson()
    const { type, direction, amount } = debt
    const documents = [
      await addDocument(shop, type, ali.id, amount),
      await addDocument(shop, type, ali.id, amount),
    ]
    const open = () => Promise.all(documents.map(async (document) => Math.abs(await document.open())))
    await ali.pay(direction, 900, lending)
    const first = await ali.pay(direction, 600, forNoBill)
    expect([first.unallocated, await open()]).toEqual([0, [0, 400]])
    expect([(await ali.pay(direction, 450)).unallocated, await open()]).toEqual([50, [0, 0]])
    await shop.owner.post(`/payments/${first.id}/void`, { reason })
    expect(await open()).toEqual([500, 100])
    // After the documents are moved to another party, Ali's payments no longer pay them.
    const sana = await addPerson()
    for (const document of documents.toReversed()) await document.move(sana.id)
    expect(await open()).toEqual([500, 500])
  },
)

test.each([
  { type: 'invoice', direction: 'in', back: 'out' },
  { type: 'purchase', direction: 'out', back: 'in' },
] as const)(
  'a return above the unpaid amount of a $type creates a credit until it is paid out or the return is undone',
  async ({ type, direction, back }) => {
    const ali = await addPerson()
    const bill = await addDocument(shop, type, ali.id, 10_000)
    const paid = await ali.pay(direction, 7_000)
    await bill.change(-8_000)
    expect(await bill.open()).toBe(-5_000)
    expect((await ali.pay(back, 2_000, forNoBill)).unallocated).toBe(0)
    expect(await bill.open()).toBe(-3_000)
    await bill.change(8_000)
    expect(await bill.open()).toBe(3_000)
    await bill.change(-8_000)
    await shop.owner.post(`/payments/${paid.id}/void`, { reason })
    expect(await bill.open()).toBe(2_000)
  },
)

test('a bill lists its later payments, and releases their money when it is moved to another party', async () => {
  const [ali, sana] = [await addPerson(), await addPerson()]
  const { database } = await testApp()
  const bill = await addDocument(shop, 'invoice', ali.id, 10_000)
  const other = await addDocument(shop, 'invoice', ali.id, 500)
  const device_id = crypto.randomUUID()
  const paid = await ali.pay('in', 3_000, {
    allocations: [
      { document_type: 'invoice', document_id: bill.id, device_id, amount: 2_500 },
      { document_type: 'invoice', document_id: other.id, amount: 500 },
    ],
  })
  const borrowed = await ali.pay('in', 4_000, lending)
  await shop.owner.post(`/payments/settle/${ali.id}`, {})
  const blockers = () => database.snapshot((tx) => listPaymentBlockers(tx, shop.id, bill.id))
  expect(await blockers()).toEqual([
    { code: 'later_payment', ref: paid.no, amount: 3_000, to: `/payments?id=${paid.id}` },
    { code: 'khata_adjusted', ref: borrowed.no, amount: 4_000, to: `/payments?id=${borrowed.id}` },
  ])
  const { body } = await shop.owner.get(`/payments?id=${paid.id}`)
  expect(body).toMatchObject([{ no: paid.no }])
  const phones = sql`select device_id from ${laterPayments} later where document_id = ${bill.id} order by no`
  expect(await database.snapshot((tx) => tx.list(phones))).toEqual([{ device_id }, { device_id: null }])

  await bill.move(sana.id)
  expect([await blockers(), await bill.open(), (await ali.lending()).lending]).toEqual([[], 10_000, -4_000])
  expect((await sana.pay('in', 10_000)).unallocated).toBe(0)
})

const readReminderAmount = async ({ id }: Person): Promise<number> => {
  const reminders: { party_id: string; due: number }[] = (await shop.owner.get('/notifications/reminders'))
    .body
  return reminders.find(({ party_id }) => party_id === id)?.due ?? 0
}

test('a partial payment lowers the amount in the reminder, even if a purchase covers another bill', async () => {
  const ali = await addPerson()
  await addDocument(shop, 'invoice', ali.id, 3_000, addDays(shopDay(new Date()), 9))
  await addDocument(shop, 'purchase', ali.id, 3_000)
  await addDocument(shop, 'invoice', ali.id, 2_000)
  expect(await readReminderAmount(ali)).toBe(2_000)
  await ali.pay('in', 600)
  expect(await readReminderAmount(ali)).toBe(1_400)
})

test('lent money stays open until the borrower pays, even if the shop owes him more for a purchase', async () => {
  const ali = await addPerson()
  await addDocument(shop, 'purchase', ali.id, 100_000)
  await ali.pay('out', 20_000, lending)
  await addDocument(shop, 'invoice', ali.id, 500)
  expect((await ali.lending()).lending).toBe(20_000)
  await ali.pay('in', 5_000)
  expect((await ali.lending()).lending).toBe(15_000)
})

test('the payment of an old balance pays the corrected balance again, not a bill that is due later', async () => {
  const ali = await addPerson()
  const old = await ali.owes(5_500)
  await addDocument(shop, 'invoice', ali.id, 3_000, addDays(shopDay(new Date()), 9))
  await ali.pay('in', 2_000)
  await undoOldBalance(old)
  await ali.owes(5_000)
  expect(await readReminderAmount(ali)).toBe(3_000)
})

test.each([
  {
    rule: 'to the paisa if a price has paisa',
    due: 100,
    values: [150, 150, 150],
    meant: [],
    shares: [33, 33, 34],
  },
  {
    rule: 'in whole rupees if no price has paisa',
    due: 1000,
    values: [500, 500, 500],
    meant: [],
    shares: [300, 300, 400],
  },
  { rule: 'that were not returned', due: 90, values: [100, 200, 0], meant: [], shares: [30, 60, 0] },
  { rule: 'minus a payment made for one line', due: 50, values: [100, 100], meant: [50], shares: [0, 50] },
  { rule: 'even if one line was overpaid', due: 20, values: [100, 100], meant: [80], shares: [0, 20] },
  {
    rule: 'without a phone that was paid as asked',
    due: 30,
    values: [40, 40, 40],
    meant: [40, 30],
    shares: [0, 0, 30],
  },
  { rule: 'even if nothing is unpaid', due: 0, values: [0], meant: [50], shares: [0] },
])('the unpaid amount of a bill is split between its lines $rule', ({ due, values, meant, shares }) => {
  const lines = values.map((value_paisa, at) => ({ value_paisa, paid_for_unit_paisa: meant[at] ?? 0 }))
  expect(splitDueByLine(due, lines)).toEqual(shares)
})

test.each([
  { type: 'invoice', ofRepair: 'repair' },
  { type: 'purchase', ofRepair: 'lab' },
] as const)(
  'the credit of a returned $type pays other open bills, which are unpaid again when the credit is gone',
  async ({ type, ofRepair }) => {
    const ali = await addPerson()
    const returned = await addDocument(shop, type, ali.id, 0)
    const documents = [
      returned,
      await addDocument(shop, type, ali.id, 3_000),
      await addDocument(shop, type, ali.id, 4_000),
    ]
    const open = () => Promise.all(documents.map((document) => document.open()))

    await returned.change(-5_000)
    expect(await open()).toEqual([0, 0, 2_000])
    await returned.change(1_500)
    expect(await open()).toEqual([0, 0, 3_500])
    await documents[1]!.close()
    documents.splice(1, 1)
    expect(await open()).toEqual([-3_000, 3_500])
    await returned.change(-1_500)
    documents.push(await addDocument(shop, ofRepair, ali.id, 400))
    expect(await open()).toEqual([-600, 0, 0])
    await returned.change(5_000)
    expect(await open()).toEqual([0, 4_000, 400])
  },
)

test.each([
  { story: 'before the other bill', cashFirst: true, open: [0, 5_000], withReturn: [0, 3_000] },
  // The credit has already paid the other bill, so the cash pays nothing, and the customer has to bring it back.
  {
    story: 'after the first return had paid the other bill',
    cashFirst: false,
    open: [0, 4_400],
    withReturn: [0, 2_400],
  },
])(
  'undoing a return restores the unpaid amounts if the credit of an earlier return was paid out $story',
  async (example) => {
    const { cashFirst, open, withReturn } = example
    for (const [type, back] of bothWays) {
      const ali = await addPerson()
      const returned = await addDocument(shop, type, ali.id, 0)
      const addOther = () => addDocument(shop, type, ali.id, 5_000)
      const before = cashFirst ? undefined : await addOther()
      await returned.change(-600)
      await ali.pay(back, 600)
      const other = before ?? (await addOther())
      const both = () => Promise.all([returned.open(), other.open()])
      expect(await both()).toEqual(open)
      await returned.change(-2_000)
      expect(await both()).toEqual(withReturn)
      await returned.change(2_000)
      expect(await both()).toEqual(open)
    }
  },
)

test.each([{ typed: 35_000 }, { typed: 350 }])(
  'a payment corrected from $typed to 3,500 pays what is due now, then a bill that is due later',
  async ({ typed }) => {
    const ali = await addPerson()
    await ali.pay('out', 1_000, lending)
    const repair = await addDocument(shop, 'repair', ali.id, 500)
    const phone = await addDocument(shop, 'invoice', ali.id, 40_000, addDays(shopDay(new Date()), 9))
    await editPayment((await ali.pay('in', typed)).id, 3_500)
    expect([(await ali.lending()).lending, await repair.open(), await phone.open()]).toEqual([0, 0, 38_000])
  },
)

test.each([20_000, 200])(
  'a payment for a chosen bill still pays that bill after its amount is corrected from %i',
  async (typed) => {
    const ali = await addPerson()
    await ali.pay('out', 8_000, lending)
    const bill = await addDocument(shop, 'invoice', ali.id, 2_000, addDays(shopDay(new Date()), 9))
    const chosen = [{ document_type: 'invoice', document_id: bill.id, amount: typed }]
    const paid = await ali.pay('in', typed, { allocations: chosen })
    expect((await editPayment(paid.id, 2_000)).status).toBe(200)
    expect([await bill.open(), (await ali.lending()).lending]).toEqual([0, 8_000])
  },
)

test.each([
  { amount: 1_500, open: 39_000 },
  { amount: 1_600, open: 38_900 },
])(
  'a payment of 1,500 that is saved again as $amount does not spend its free part on a bill that is due later',
  async ({ amount, open }) => {
    const ali = await addPerson()
    await addDocument(shop, 'invoice', ali.id, 2_000)
    const phone = await addDocument(shop, 'invoice', ali.id, 40_000, addDays(shopDay(new Date()), 9))
    const chosen = [{ document_type: 'invoice', document_id: phone.id, amount: 1_000 }]
    const paid = await ali.pay('in', 1_500, { allocations: chosen })
    expect(await readReminderAmount(ali)).toBe(1_500)
    await editPayment(paid.id, amount)
    expect([await readReminderAmount(ali), await phone.open()]).toEqual([1_500, open])
  },
)

test('a payment for a chosen repair pays that repair, not an older one', async () => {
  const ali = await addPerson()
  const repairs = [
    await addDocument(shop, 'repair', ali.id, 500),
    await addDocument(shop, 'repair', ali.id, 700),
  ]
  const chosen = [{ document_type: 'repair', document_id: repairs[1]!.id, amount: 700 }]
  expect((await ali.pay('in', 700, { allocations: chosen })).unallocated).toBe(0)
  expect(await Promise.all(repairs.map((repair) => repair.open()))).toEqual([500, 0])
})

test('a payment meant for no bill pays the open repair, not the phone, after its amount is raised', async () => {
  const ali = await addPerson()
  const phone = await addDocument(shop, 'invoice', ali.id, 40_000)
  const repair = await addDocument(shop, 'repair', ali.id, 5_000)
  await editPayment((await ali.pay('in', 500, forNoBill)).id, 5_000)
  expect([await phone.open(), await repair.open()]).toEqual([40_000, 0])
})

test('a credit or a payment goes to the bill that is due now, while "Adjust" pays the oldest bill first', async () => {
  const ali = await addPerson()
  const soon = addDays(shopDay(new Date()), 9)
  const returned = await addDocument(shop, 'invoice', ali.id, 0)
  const bills = [
    await addDocument(shop, 'invoice', ali.id, 4_000, soon),
    await addDocument(shop, 'invoice', ali.id, 3_000),
  ]
  const open = () => Promise.all(bills.map((bill) => bill.open()))
  await returned.change(-1_000)
  expect(await open()).toEqual([4_000, 2_000])
  await ali.pay('in', 1_500, forNoBill)
  await shop.owner.post(`/payments/settle/${ali.id}`, {})
  expect(await open()).toEqual([2_500, 2_000])
  await ali.pay('in', 3_500)
  expect(await open()).toEqual([1_000, 0])
})

test('"Adjust" does not cause a reminder for a phone that is due later', async () => {
  const ali = await addPerson()
  const phone = await addDocument(shop, 'invoice', ali.id, 30_000, addDays(shopDay(new Date()), 9))
  const returned = await addDocument(shop, 'purchase', ali.id, 0)
  const purchase = await addDocument(shop, 'purchase', ali.id, 10_000)
  await returned.change(-8_000)
  expect(await readReminderAmount(ali)).toBe(0)
  await shop.owner.post(`/payments/settle/${ali.id}`, {})
  expect(await readReminderAmount(ali)).toBe(0)
  expect([await returned.open(), await purchase.open(), await phone.open()]).toEqual([0, 0, 28_000])
})

test('if a payment meant for no bill is raised above the repair it pays, the rest does not pay a phone that is due later', async () => {
  const ali = await addPerson()
  const phone = await addDocument(shop, 'invoice', ali.id, 40_000, addDays(shopDay(new Date()), 9))
  const repair = await addDocument(shop, 'repair', ali.id, 5_000)
  await editPayment((await ali.pay('in', 500, forNoBill)).id, 7_000)
  expect([await phone.open(), await repair.open()]).toEqual([40_000, 0])
})
