import { expect, test } from 'vitest'
import type { Payment } from '../../../contract/money/payments.ts'
import type { StatementEntry } from '../../../contract/parties.ts'
import type { AuditInternational } from '../../../contract/reports/audit-finance.ts'
import type { SavedExchange } from '../../../contract/trade/exchanges.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterPhone,
  expectOk,
  phoneLine,
  sell,
  unchangedEdit,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'
import { travelTo } from '../../testing/worked-example.ts'

/** Starts a shop that holds an advance of 3,000 from Ali and one of 800 from Sana. */
async function startWithAdvances() {
  const shop = await startShop()
  const { owner } = shop
  const [ali, sana] = [await addParty(owner, 'Ali'), await addParty(owner, 'Sana')]
  await receivePayment(owner, ali.id, 3_000)
  await receivePayment(owner, sana.id, 800)
  return {
    shop,
    owner,
    ali,
    sana,
    phone: await enterPhone(owner, { cost_price: 4_000, asking_price: 4_500 }),
  }
}

const typedLines = (unit_price: number) => [{ description: 'Thing', qty: 1, unit_price }]
const receivePayment = (user: TestUser, party_id: string, amount: number, more = {}) =>
  expectOk<{ id: string }>(user.post('/payments', { party_id, direction: 'in', amount, ...more }))
const balanceOf = async (user: TestUser, { id }: { id: string }) =>
  (await user.get(`/parties/${id}`)).body.balance
/** The amount that a reminder would ask a party for. */
const dueFrom = async (user: TestUser, { id }: { id: string }) =>
  (await user.get('/notifications/reminders')).body.find((row: { party_id: string }) => row.party_id === id)
    ?.due ?? 0
const drawerOf = async (user: TestUser) => (await user.get('/ledger/accounts')).body[0].balance

test('a customer’s advance pays his new bill, also after an edit, and is free again if the bill is deleted', async () => {
  const { shop, owner, ali, sana, phone } = await startWithAdvances()
  const salesman = await shop.hire('salesman')
  const sale = await sell(salesman, { party_id: ali.id, devices: [unitLine(phone, 4_500)], paid: 1_500 })
  expect(sale).toMatchObject({ status: 'paid', balance_due: 0, held: 0, party_balance_after: 0 })
  expect(sale).toMatchObject({ paid_for_rest: 1_500, paid: 4_500 })
  expect(await drawerOf(owner)).toBe(3_000 + 800 + 1_500)

  const edit = { ...unchangedEdit(sale), devices: [unitLine(phone, 4_900)], total: 4_900 }
  const edited = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, edit))
  expect(edited).toMatchObject({ balance_due: 400, held: 0, party_balance_after: 400 })
  await checkBooks(shop.id)

  await expectOk(owner.post(`/sales/${edited.id}/void`, { reason: 'Never sold' }))
  expect([await balanceOf(owner, ali), await balanceOf(owner, sana)]).toEqual([-3_000, -800])
  expect(await drawerOf(owner)).toBe(3_000 + 800)
  await checkBooks(shop.id)
})

test('changing a bill’s customer by an edit uses the new customer’s advance and releases the old customer’s', async () => {
  const { shop, owner, ali, sana, phone } = await startWithAdvances()
  const sale = await sell(owner, { party_id: ali.id, devices: [unitLine(phone, 4_500)], paid: 1_500 })
  const edit = { ...unchangedEdit(sale), party_id: sana.id }
  const edited = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, edit))
  expect(edited).toMatchObject({ balance_due: 2_200, held: 0, party_balance_after: 2_200 })
  expect(await balanceOf(owner, ali)).toBe(-3_000)
  await checkBooks(shop.id)
})

test.each([
  { change: 'a bill’s price is lowered', price: 4_000, paid: 1_500, fromKhata: 2_500 },
  { change: 'a bill’s cash payment is raised', price: 4_500, paid: 4_100, fromKhata: 400 },
])(
  'if $change, the part of the customer’s advance that the bill no longer needs is free again',
  async ({ price, paid, fromKhata }) => {
    const { shop, owner, ali, phone } = await startWithAdvances()
    const sale = await sell(owner, { party_id: ali.id, devices: [unitLine(phone, 4_500)], paid: 1_500 })
    const edit = { ...unchangedEdit(sale), devices: [unitLine(phone, price)], total: price, paid }
    const { id } = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, edit))
    const page = (await owner.get(`/sales/${id}/receipt`)).body
    expect(page).toMatch(
      new RegExp(`From your advance</dt><dd><bdi[^>]*>Rs.\\s${fromKhata.toLocaleString('en')}<`),
    )
    expect(page).not.toContain('Kept for you')
    expect(await balanceOf(owner, ali)).toBe(fromKhata - 3_000)
    await checkBooks(shop.id)
  },
)

test('adding a note to an advance leaves its bill paid, and the bill can still be deleted', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali')
  const advance = await receivePayment(owner, party_id, 5_000)
  const paid = await sell(owner, { party_id, misc: typedLines(5_000), paid: 0, due_date: '2099-02-01' })
  const open = await sell(owner, { party_id, misc: typedLines(4_000), paid: 0 })
  const correction = { amount: 5_000, notes: 'By his son', reason: 'A word was missing' }
  await expectOk(owner.put(`/payments/${advance.id}`, correction))
  const due = [paid, open].map(async ({ id }) => (await owner.get(`/sales/${id}`)).body.balance_due)
  expect(await Promise.all(due)).toEqual([0, 4_000])
  expect((await owner.get(`/delete-check/sale/${paid.id}`)).body.ok).toBe(true)
})

test.each([
  { change: 'typed too high', typed: 10_000, amount: 9_000 },
  { change: 'typed too low', typed: 5_000, amount: 9_000 },
])(
  'an advance $change and corrected later is free again if the bill that it paid is deleted',
  async ({ typed, amount }) => {
    const shop = await startShop()
    const { owner } = shop
    const { id: party_id } = await addParty(owner, 'Ali')
    const advance = await receivePayment(owner, party_id, typed)
    const { id } = await sell(owner, { party_id, misc: typedLines(8_000), paid: 0 })
    await expectOk(owner.put(`/payments/${advance.id}`, { amount, reason: 'Typed wrong' }))
    expect((await owner.get(`/sales/${id}`)).body.balance_due).toBe(0)
    await expectOk(owner.post(`/sales/${id}/void`, { reason: 'Never sold' }))
    expect(await balanceOf(owner, { id: party_id })).toBe(-amount)
    await checkBooks(shop.id)
  },
)

test('a payment corrected from 10,000 to 6,000 pays the bill that is due, not the bill promised for later', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali')
  const bill = await sell(owner, { party_id, misc: typedLines(6_000), paid: 0 })
  const payment = await receivePayment(owner, party_id, 10_000)
  const later = await sell(owner, { party_id, misc: typedLines(4_000), paid: 0, due_date: '2099-02-01' })
  await expectOk(owner.put(`/payments/${payment.id}`, { amount: 6_000, reason: 'Typed wrong' }))
  const due = [bill, later].map(async ({ id }) => (await owner.get(`/sales/${id}`)).body.balance_due)
  expect(await Promise.all(due)).toEqual([0, 4_000])
})

test.each([
  { rule: 'older bills have priority', advance: 3_500, left: [2_000, 1_500] },
  {
    rule: 'older bills go first even if due later',
    old: { due_date: '2099-02-01' },
    advance: 3_500,
    left: [2_000, 1_500],
  },
  {
    rule: 'a new bill due later gets what older bills leave',
    advance: 3_500,
    sale: { due_date: '2099-02-01' },
    left: [2_000, 1_500],
  },
  {
    rule: 'len-den doesn’t pay a new bill',
    old: { paid: 2_000 },
    advance: 3_500,
    purpose: 'lending',
    left: [0, 3_000],
  },
])('if the shop holds a customer’s money, $rule', async ({ old, advance, purpose, sale, left }) => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali')
  const bills = [await sell(owner, { party_id, misc: typedLines(2_000), paid: 0, ...old })]
  await receivePayment(owner, party_id, advance, purpose ? { purpose } : { allocations: [] })
  bills.push(await sell(owner, { party_id, misc: typedLines(4_500), paid: 1_500, ...sale }))
  const due = bills.map(async ({ id }) => (await owner.get(`/sales/${id}`)).body.balance_due)
  expect(await Promise.all(due)).toEqual(left)
})

test.each([
  {
    owed: 'the shop’s debt from an old balance',
    bill: 'From your old balance',
    khata: 'Paid: 3,000 from the old balance',
    owe: (owner: TestUser, id: string) =>
      owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount: 3_000 }),
  },
  {
    owed: 'the shop’s debt for a bought phone',
    bill: 'From the phone that we bought from you',
    khata: 'Paid: 3,000 from the phone that the shop bought',
    owe: async (owner: TestUser, party_id: string) =>
      owner.post('/purchases', { kind: 'walk_in', party_id, devices: [await phoneLine(5_000)], paid: 2_000 }),
  },
  {
    owed: 'the shop’s debt from an exchange',
    bill: 'From your exchange',
    khata: 'Paid: 3,000 from the exchange',
    owe: async (owner: TestUser, party_id: string) =>
      owner.post('/exchanges', {
        party_id,
        trade_in: [await phoneLine(7_000, { condition: 'used' })],
        devices: [unitLine(await enterPhone(owner, { cost_price: 3_000 }), 4_000)],
      }),
  },
])(
  '$owed pays the customer’s new bill, and is owed to him again if the bill is deleted',
  async ({ owe, bill, khata }) => {
    const shop = await startShop()
    const { owner } = shop
    const ali = await addParty(owner, 'Ali')
    await expectOk(owe(owner, ali.id))
    const readOpen = async () => (await owner.get('/balances')).body
    const before = await readOpen()
    const sale = await sell(owner, {
      party_id: ali.id,
      misc: [{ description: 'Thing', qty: 1, unit_price: 4_500 }],
      paid: 1_500,
    })
    expect(sale).toMatchObject({ status: 'paid', balance_due: 0, held: 0, party_balance_after: 0 })
    expect((await owner.get(`/sales/${sale.id}/receipt`)).body).toMatch(
      new RegExp(`${bill}<[^R]*Rs.\\s3,000<`),
    )
    const { rows } = (await owner.get(`/ledger/parties/${ali.id}/statement`)).body
    expect(rows.map(({ memo }: StatementEntry) => memo)).toContain(`Bill ${sale.no} · ${khata}`)
    expect(await readOpen()).toEqual({ totals: { get: 0, give: 0 }, groups: [] })
    await checkBooks(shop.id)
    await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'Never sold' }))
    expect(await balanceOf(owner, ali)).toBe(-3_000)
    expect(await readOpen()).toEqual(before)
    await checkBooks(shop.id)
  },
)

test.each([
  {
    owed: 'the credit from a return',
    source: 'From your earlier bill',
    async owe(owner: TestUser, party_id: string) {
      const { id: invoice_id, lines } = await sell(owner, { party_id, misc: typedLines(3_000) })
      const line_ids = [lines[0]!.id]
      return owner.post('/returns/sale', { invoice_id, line_ids, settlement: 'credit' })
    },
  },
  {
    owed: 'the shop’s debt from an old balance',
    source: 'From your old balance',
    owe: (owner: TestUser, id: string) =>
      owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount: 3_000 }),
  },
])(
  '$owed still pays the bill after edits, also after its customer was changed and changed back',
  async ({ owe, source }) => {
    const { owner } = await startShop()
    const [ali, sana] = [await addParty(owner, 'Ali'), await addParty(owner, 'Sana')]
    await expectOk(owe(owner, ali.id))
    let sale = await sell(owner, { party_id: ali.id, misc: typedLines(4_500), paid: 1_500 })
    const edit = async (changes: object) => {
      const request = { ...unchangedEdit(sale), ...changes }
      sale = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, request))
    }
    const checkSource = async (fromKhata: number) => {
      expect(sale).toMatchObject({ status: 'paid', paid_for_rest: 1_500, paid: 1_500 + fromKhata })
      expect((await owner.get(`/sales/${sale.id}/receipt`)).body).toContain(source)
    }
    await edit({ misc: typedLines(4_000), total: 4_000 })
    await checkSource(2_500)
    await edit({ misc: typedLines(4_500), total: 4_500 })
    await checkSource(3_000)
    await edit({ party_id: sana.id })
    expect(sale).toMatchObject({ balance_due: 3_000, paid: 1_500 })
    await edit({ party_id: ali.id })
    await checkSource(3_000)
  },
)

test('a sale paid from the khata is rejected if another sale has used that money, unless the sale was made offline', async () => {
  const { owner, ali, phone } = await startWithAdvances()
  const sale = { party_id: ali.id, misc: [{ description: 'Thing', qty: 1, unit_price: 4_000 }] }
  await sell(owner, { ...sale, paid: 1_000, from_khata: 3_000 })
  const again = { ...sale, paid: 1_000, from_khata: 3_000 }
  expect((await owner.post('/sales', again)).code).toBe('customer_money_used')
  const exchange = {
    party_id: ali.id,
    trade_in: [await phoneLine(1_000, { condition: 'used' })],
    devices: [unitLine(phone, 4_500)],
    paid: 500,
    from_khata: 3_000,
  }
  expect((await owner.post('/exchanges', exchange)).code).toBe('customer_money_used')
  expect(await balanceOf(owner, ali)).toBe(0)
  const late = await owner.post('/sales', again, { 'x-made-at': new Date().toISOString() })
  expect(late.body).toMatchObject({ balance_due: 3_000, party_balance_after: 3_000 })
})

test('a sale may use the khata’s whole credit, even if other documents of the khata hold part of it', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  const pay = (direction: string, amount: number) =>
    expectOk(owner.post('/payments', { party_id: ali.id, direction, amount, allocations: [] }))
  const returnGoods = async (price: number) => {
    const { id: invoice_id, lines } = await sell(owner, { party_id: ali.id, misc: typedLines(price) })
    const request = { invoice_id, line_ids: [lines[0]!.id], settlement: 'credit' }
    await expectOk(owner.post('/returns/sale', request))
  }
  await pay('in', 1_100)
  await expectOk(owner.post(`/ledger/parties/${ali.id}/opening-balance`, { party_owes: false, amount: 100 }))
  await returnGoods(900)
  await pay('out', 1_817)
  const repair = { party_id: ali.id, device_desc: 'Redmi 12', fault_text: 'dead' }
  const { id } = await expectOk<{ id: string }>(owner.post('/repairs', repair))
  await expectOk(owner.patch(`/repairs/${id}`, { labour: 100, status: 'repaired' }))
  await expectOk(owner.post(`/repairs/${id}/deliver`, { paid: 0 }))
  await returnGoods(100)
  await pay('out', 100)
  await buy(owner, { party_id: ali.id, misc: [{ description: 'Old phone', qty: 1, unit_cost: 100 }] })
  expect((await owner.get(`/parties/${ali.id}`)).body.bills_balance).toBe(-283)

  const request = { party_id: ali.id, misc: typedLines(283), paid: 0, from_khata: 283 }
  const sale = await sell(owner, request)
  expect(sale.balance_due).toBe(sale.held)
  expect(await balanceOf(owner, ali)).toBe(0)
  await checkBooks(shop)
  await expectOk(owner.post(`/payments/settle/${ali.id}`, {}))
  expect((await owner.get('/balances')).body.groups).toEqual([])
  expect((await owner.post('/sales', request)).code).toBe('customer_money_used')
})

test('the price of a bill paid by a return’s credit can be lowered after the shop overpaid the remaining credit', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  const bill = await sell(owner, { party_id: ali.id, misc: typedLines(300), paid: 0 })
  const returned = await sell(owner, { party_id: ali.id, misc: typedLines(700) })
  const request = { invoice_id: returned.id, line_ids: [returned.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', request))
  const payment = { party_id: ali.id, direction: 'out', amount: 1_000, allocations: [] }
  await expectOk(owner.post('/payments', payment))
  const { body: paidBill } = await owner.get(`/sales/${bill.id}`)
  expect([paidBill.balance_due, await balanceOf(owner, ali)]).toEqual([0, 600])

  const edit = { ...unchangedEdit(paidBill), misc: typedLines(200), total: 200 }
  await expectOk(owner.post(`/sales/${bill.id}/replace`, edit))
  expect(await balanceOf(owner, ali)).toBe(500)
  await checkBooks(shop)
})

test('the credit of returned goods pays for a higher price on the same bill', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  let sale = await sell(owner, {
    party_id: ali.id,
    misc: [...typedLines(800), ...typedLines(400)],
    paid: 1_200,
  })
  const request = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', request))
  const raisePrice = async (unit_price: number) => {
    const { body } = await owner.get(`/sales/${sale.id}`)
    const edit = { ...unchangedEdit(body), misc: typedLines(unit_price), total: unit_price }
    sale = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, edit))
    return [sale.balance_due, await balanceOf(owner, ali)]
  }
  expect(await raisePrice(600)).toEqual([0, -600])
  expect(await raisePrice(1_500)).toEqual([300, 300])
  await checkBooks(shop)
})

test('a bill paid with the customer’s phone is due again if the phone goes back to him, until that return is deleted', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  const bought = await buy(owner, { party_id: ali.id, devices: [await phoneLine(4_000)], paid: 0 })
  const misc = [{ description: 'Thing', qty: 1, unit_price: 4_500 }]
  const sale = await sell(owner, { party_id: ali.id, misc, paid: 500, from_khata: 4_000 })
  const reason = 'Typed wrong'
  const unpaid: number[] = []
  const check = async () => {
    unpaid.push(await dueFrom(owner, ali))
    await checkBooks(shop)
  }
  await check()
  const { device_id, id: line } = bought.lines[0]!
  await expectOk(owner.post('/purchases/cost', { device_id, cost: 3_000, mode: 'khata', reason }))
  await check()
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/purchase', { purchase_id: bought.id, line_ids: [line] }),
  )
  await check()
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason }))
  await check()
  expect(unpaid).toEqual([0, 1_000, 4_000, 1_000])
  // The phone pays the bill again, as it did before the return.
  expect((await owner.get(`/sales/${sale.id}`)).body.balance_due).toBe(1_000)
})

test('credit for goods paid with the customer’s phone pays his other bill, unless the phone goes back to him', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  const bought = await buy(owner, { party_id: ali.id, devices: [await phoneLine(5_000)], paid: 0 })
  const sellFor = (unit_price: number) =>
    sell(owner, { party_id: ali.id, misc: [{ description: 'Thing', qty: 1, unit_price }], paid: 0 })
  const paidByPhone = await sellFor(5_000)
  await sellFor(7_000)
  const unpaid: number[] = []
  const check = async () => {
    unpaid.push(await dueFrom(owner, ali))
    await checkBooks(shop)
  }
  const giveBack = async (kind: 'sale' | 'purchase', request: object) => {
    const { id } = await expectOk<{ id: string }>(owner.post(`/returns/${kind}`, request))
    await check()
    return async () => {
      await expectOk(owner.post(`/returns/${id}/void`, { reason: 'Typed wrong' }))
      await check()
    }
  }
  const line_ids = [paidByPhone.lines[0]!.id]
  const undoSaleReturn = await giveBack('sale', {
    invoice_id: paidByPhone.id,
    line_ids,
    settlement: 'credit',
  })
  const undoPhoneReturn = await giveBack('purchase', {
    purchase_id: bought.id,
    line_ids: [bought.lines[0]!.id],
  })
  await undoPhoneReturn()
  await undoSaleReturn()
  expect(unpaid).toEqual([2_000, 7_000, 2_000, 7_000])
})

test('a bill paid twice, with a phone and in cash, leaves credit for the next bill, and reopens no repaid len-den', async () => {
  const { id: shop, owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali')
  await receivePayment(owner, party_id, 3_000, { purpose: 'lending' })
  await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 3_000 }))
  const bought = await buy(owner, { party_id, devices: [await phoneLine(5_000)], paid: 0 })
  await sell(owner, { party_id, misc: typedLines(5_000), paid: 0 })
  const line_ids = [bought.lines[0]!.id]
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/purchase', { purchase_id: bought.id, line_ids }),
  )
  // The returned phone no longer pays Ali's bill, so he pays in cash. Then the return is deleted: the bill is paid twice.
  await receivePayment(owner, party_id, 5_000)
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Typed wrong' }))
  expect((await owner.get(`/parties/${party_id}`)).body).toMatchObject({
    balance: -5_000,
    bills_balance: -5_000,
  })
  await checkBooks(shop)
  const next = await sell(owner, { party_id, misc: typedLines(5_000), paid: 0, from_khata: 5_000 })
  expect(next).toMatchObject({ balance_due: 0, paid: 5_000 })
  await checkBooks(shop)
})

test('"Adjust" pays a bill promised for later from an old balance, and reports the amount once', async () => {
  const { id, owner } = await startShop()
  const ali = await addParty(owner, 'Ali')
  const misc = [{ description: 'Thing', qty: 1, unit_price: 4_500 }]
  const sale = await sell(owner, { party_id: ali.id, misc, paid: 0, due_date: '2099-02-01' })
  await expectOk(
    owner.post(`/ledger/parties/${ali.id}/opening-balance`, { party_owes: false, amount: 3_000 }),
  )
  expect((await owner.post(`/payments/settle/${ali.id}`)).body).toEqual({ total: 3_000 })
  expect((await owner.get(`/sales/${sale.id}`)).body.balance_due).toBe(1_500)
  await checkBooks(id)
})

test('a bill moved to another customer is paid with that customer’s advance', async () => {
  const { owner, ali, sana } = await startWithAdvances()
  const wrong = await sell(owner, {
    party_id: ali.id,
    misc: typedLines(800),
    paid: 0,
    due_date: '2099-02-01',
  })
  expect(wrong).toMatchObject({ status: 'paid', party_balance_after: -2_200 })
  await expectOk(owner.post(`/sales/${wrong.id}/customer`, { party_id: sana.id, reason: 'Typed wrong' }))
  expect((await owner.get(`/sales/${wrong.id}`)).body).toMatchObject({ status: 'paid', balance_due: 0 })
  expect([await balanceOf(owner, ali), await balanceOf(owner, sana)]).toEqual([-3_000, 0])
})

test('a customer’s advance pays the rest of an exchange’s price difference, and is free again after deletion', async () => {
  const { shop, owner, ali, phone } = await startWithAdvances()
  const made = await expectOk<SavedExchange>(
    owner.post('/exchanges', {
      party_id: ali.id,
      trade_in: [await phoneLine(1_000, { condition: 'used' })],
      devices: [unitLine(phone, 4_500)],
      paid: 500,
    }),
  )
  expect(made.new_balance).toBe(0)
  expect((await owner.get(`/sales/${made.invoice_id}`)).body).toMatchObject({ status: 'paid', held: 0 })
  await expectOk(owner.post(`/exchanges/${made.id}/void`, { reason: 'Never made' }))
  expect(await balanceOf(owner, ali)).toBe(-3_000)
  await checkBooks(shop.id)
})

test('moving a bill to another khata is a security event, even if an advance had paid the bill', async () => {
  const { shop, owner, ali, sana } = await startWithAdvances()
  const manager = await shop.hire('manager')
  const [dealer, friend] = [await addParty(owner, 'Hall Road'), await addParty(owner, 'A friend')]
  const sale = await sell(owner, {
    party_id: ali.id,
    misc: [{ description: 'Cover', qty: 1, unit_price: 2_700 }],
    paid: 0,
  })
  await expectOk(owner.post('/payments', { party_id: dealer.id, direction: 'out', amount: 9_000 }))
  const bought = await buy(owner, { party_id: dealer.id, devices: [await phoneLine(9_000)] })
  await expectOk(owner.post(`/payments/settle/${dealer.id}`))

  const reason = 'Typed wrong'
  await expectOk(manager.post(`/sales/${sale.id}/customer`, { party_id: sana.id, reason }))
  await expectOk(manager.post(`/purchases/${bought.id}/party`, { party_id: friend.id, reason }))
  expect((await owner.get('/shop-audit/security?kind=reversal')).body.rows).toMatchObject([
    { label: bought.no, before: 'Hall Road', after: 'A friend', amount: 9_000 },
    { label: sale.no, before: 'Ali', after: 'Sana', amount: 2_700 },
  ])
})

/** A remittance of 7,500 pays a bill of 6,000. `edit` returns the balances of Ali, of Sana and of the remittance account. */
async function sellForMoneyFromAbroad() {
  const { id: shop, owner } = await startShop()
  const [ali, sana] = [await addParty(owner, 'Ali'), await addParty(owner, 'Sana')]
  const payment = {
    method: 'remittance',
    currency: 'SAR',
    country: 'KSA',
    foreign_amount: 100,
    rate: 75,
    sender_name: 'Umar',
  } as const
  let { id } = await sell(owner, { party_id: ali.id, misc: typedLines(6_000), payment })
  const edit = async (changes: object) => {
    const { body } = await owner.get(`/sales/${id}`)
    id = (
      await expectOk<SavedSale>(owner.post(`/sales/${id}/replace`, { ...unchangedEdit(body), ...changes }))
    ).id
    const accounts: { kind: string; balance: number }[] = (await owner.get('/ledger/accounts')).body
    const received = accounts.find(({ kind }) => kind === 'remittance')!.balance
    await checkBooks(shop)
    return [await balanceOf(owner, ali), await balanceOf(owner, sana), received]
  }
  const checkBlockers = async (query = '') => (await owner.get(`/delete-check/sale/${id}${query}`)).body
  const advance: Payment = (await owner.get('/payments')).body[0]
  return { owner, sana, payment, advance, edit, checkBlockers }
}

test('a bill overpaid by a remittance can be edited, and the surplus stays as the customer’s advance', async () => {
  const { owner, sana, edit, checkBlockers } = await sellForMoneyFromAbroad()
  expect((await checkBlockers('?to_edit=true')).ok).toBe(true)
  expect(await edit({})).toEqual([-1_500, 0, 7_500])
  expect((await owner.get('/payments')).body).toHaveLength(1)
  expect(await edit({ misc: typedLines(6_500), total: 6_500, paid: 6_500 })).toEqual([-1_000, 0, 7_500])
  expect(await edit({ party_id: sana.id })).toEqual([0, -1_000, 7_500])
  expect(await edit({ payment: null })).toEqual([0, 0, 0])
  expect((await checkBlockers()).ok).toBe(true)
})

test('a remittance surplus that was corrected or deleted doesn’t come back when its bill is edited', async () => {
  const corrected = await sellForMoneyFromAbroad()
  const correction = { amount: 1_000, notes: null, reason: 'Only 7,000 came' }
  await expectOk(corrected.owner.put(`/payments/${corrected.advance.id}`, correction))
  expect(await corrected.edit({ party_id: corrected.sana.id })).toEqual([0, -1_000, 7_000])
  expect(await corrected.edit({ misc: typedLines(6_400), total: 6_400, paid: 6_400 })).toEqual([
    0, -600, 7_000,
  ])
  expect(await corrected.edit({ payment: { ...corrected.payment, rate: 70 } })).toEqual([0, -600, 7_000])

  const deleted = await sellForMoneyFromAbroad()
  await expectOk(deleted.owner.post(`/payments/${deleted.advance.id}/void`, { reason: 'Only 6,000 came' }))
  expect(await deleted.edit({ party_id: deleted.sana.id })).toEqual([0, 0, 6_000])
  expect(await deleted.edit({ misc: typedLines(5_500), total: 5_500, paid: 5_500 })).toEqual([0, -500, 6_000])
})

test('a remittance is reported in the month of its bill, even if a later edit changes the bill’s customer', async () => {
  await travelTo('2027-02-10')
  const { owner, sana, edit } = await sellForMoneyFromAbroad()
  await travelTo('2027-03-05')
  await edit({ party_id: sana.id })
  const listAmounts = async (month: string) => {
    const path = `/shop-audit/international?date_from=${month}-01&date_to=${month}-28`
    const { rows }: AuditInternational = (await owner.get(path)).body
    return rows.map(({ pkr_amount }) => pkr_amount)
  }
  expect([await listAmounts('2027-02'), await listAmounts('2027-03')]).toEqual([[7_500], []])
})
