/*
 * Tests exchanges over HTTP, where a customer trades in an old phone for a new one and the price
 * difference is paid, refunded or left on his khata. `startExchange` prepares a request without
 * money fields, and each test adds its own. Several tests compare `readTradeState` before and
 * after, to show that a rejected or deleted exchange leaves no trace in those figures. The last
 * test covers how debts in opposite directions on one khata offset each other.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { SavedExchange } from '../../contract/trade/exchanges.ts'
import type { PurchaseRow } from '../../contract/trade/purchases.ts'
import type { SaleRow } from '../../contract/trade/sales.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'
import { readTradeState } from '../testing/trade-state.ts'

/** Prepares an exchange, but doesn't send it. The new phone cost the shop 40,000, and its asking price is 45,000. */
async function startExchange(value: number, price = 60_000) {
  const shop = await startShop()
  const { owner } = shop
  const [ali, phone] = [await addParty(owner), await enterPhone(owner)]
  const request = {
    party_id: ali.id,
    trade_in: [await phoneLine(value, { condition: 'used' })],
    devices: [unitLine(phone, price)],
  }
  return { shop, owner, ali, phone, request }
}
const why = { reason: 'A mistake' }

// The balance is 60,000 - `value` - `paid` + `refund`. For the third row that is 60,000 - 70,000 +
// 4,000 = -6,000, and a negative balance is money the shop owes the customer.
test.each([
  { value: 45_000, paid: 0, refund: 0, balance: 15_000, how: 'part' },
  { value: 45_000, paid: 15_000, refund: 0, balance: 0, how: 'cash' },
  { value: 70_000, paid: 0, refund: 4000, balance: -6000, how: 'exchange' },
  { value: 60_000, paid: 0, refund: 0, balance: 0, how: 'exchange' },
])(
  'a trade-in of $value for a phone at 60,000 leaves the balance $balance, and deletion restores all figures',
  async ({ value, balance, how, ...money }) => {
    const { shop, owner, request } = await startExchange(value)
    const before = await readTradeState(shop.id)
    // The key is made once, outside `send`, so the second call is a retry and must return the same
    // exchange instead of booking another.
    const key = { 'idempotency-key': randomUUID() }
    const send = () => expectOk<SavedExchange>(owner.post('/exchanges', { ...request, ...money }, key))
    const made = await send()
    expect(await send()).toEqual(made)
    expect(made).toMatchObject({ no: 'EX-000001', new_balance: balance, original_invoice_no: null })
    // The ledger may have no cash entry when no money moved, hence the default of 0. The new phone
    // has left the stock, so the inventory equals the value of the old one.
    const { cash = 0, inventory } = (await readTradeState(shop.id)).ledger
    expect([cash, inventory]).toEqual([money.paid - money.refund, value])
    const { went_out, items } = (await owner.get('/reports/day')).body
    expect(went_out, 'money refunded in an exchange isn’t counted as a purchase of stock').toMatchObject({
      stock: 0,
      returns: money.refund,
    })
    expect(items).toMatchObject([{ how }])
    // If the trade-in is worth more than the new phone, the sale itself is settled and shows 0,
    // not a negative amount.
    expect((await owner.get(`/sales/${made.invoice_id}`)).body.balance_due).toBe(Math.max(0, balance))
    // The sale can't be voided alone. The exchange has to be deleted as a whole, which a salesman
    // may not do.
    expect((await owner.post(`/sales/${made.invoice_id}/void`, why)).code).toBe('blocked')

    expect((await (await shop.hire('salesman')).post(`/exchanges/${made.id}/void`, why)).status).toBe(403)
    await expectOk(owner.post(`/exchanges/${made.id}/void`, why))
    // Deletion must undo both halves and the money, so the state equals the one read before the
    // exchange.
    expect(await readTradeState(shop.id)).toEqual(before)
    expect((await owner.post(`/exchanges/${made.id}/void`, why)).code).toBe('already_voided')
  },
)

test('a retry with the same idempotency key returns the saved exchange, even if the amount from the khata differs', async () => {
  const { owner, ali, request } = await startExchange(45_000)
  // There is no debt yet, so this payment leaves Ali a credit of 5,000, which the exchange can
  // use.
  await expectOk(owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 5_000 }))
  const send = (money: object) =>
    expectOk<SavedExchange>(owner.post('/exchanges', { ...request, paid: 10_000, ...money }, key))
  const key = { 'idempotency-key': randomUUID() }
  const made = await send({ from_khata: 5_000 })
  // 45,000 trade-in + 10,000 cash + 5,000 from the khata covers the price of 60,000.
  expect(made.new_balance).toBe(0)
  // This body lacks `from_khata`. The key alone decides that it is a retry, so the first result
  // comes back unchanged.
  expect(await send({})).toEqual(made)
})

// The customer pays 60,000 - 45,000 = 15,000 in the first case, and gets 70,000 - 60,000 = 10,000
// back in the second.
test.each([
  { value: 45_000, money: { paid: 15_000 }, bank: 15_000 },
  { value: 70_000, money: { refund: 10_000 }, bank: -10_000 },
])(
  'the price difference of an exchange is booked on the chosen bank account: $bank',
  async ({ value, money, bank }) => {
    const { owner, request } = await startExchange(value)
    await expectOk(
      owner.post('/exchanges', { ...request, ...money, payment: { method: 'online', bank: 'HBL' } }),
    )
    const accounts = (await owner.get('/ledger/accounts')).body as CashAccount[]
    // The filter drops accounts at zero, and the match requires an array of one, so no part of the
    // money may land in the cash drawer.
    expect(accounts.filter(({ balance }) => balance)).toMatchObject([{ name: 'Bank', balance: bank }])
  },
)

test('in an exchange, the box items of the new phone are given to the customer', async () => {
  const { owner, request } = await startExchange(45_000)
  const boxed = await enterPhone(owner, { accessories: [{ kind: 'charger', came_with: true }] })
  const made = await expectOk<SavedExchange>(
    owner.post('/exchanges', { ...request, devices: [unitLine(boxed, 60_000)] }),
  )
  const [line] = (await owner.get(`/sales/${made.invoice_id}`)).body.lines
  expect(line.accessories_given).toEqual(['charger'])
})

// 45,000 + 15,001 is 1 above the price, and a refund of 100 is refused because the customer still
// owes 15,000. A price of 39,000 is below the cost of 40,000. A price of 44,000 is above the cost
// but below the asking price of 45,000, so a salesman needs approval.
test.each([
  { code: 'paid_above_total', price: 60_000, more: { paid: 15_001 } },
  { code: 'paid_above_total', price: 60_000, more: { refund: 100 } },
  { code: 'exchange_below_cost', price: 39_000 },
  { code: 'approval_required', price: 44_000, bySalesman: true },
  { code: 'duplicate_imei', price: 60_000, samePhone: true },
])(
  'an exchange rejected with $code saves neither its purchase nor its sale (%#)',
  async ({ code, price, more, bySalesman, samePhone }) => {
    const { shop, owner, phone, request } = await startExchange(45_000, price)
    // The trade-in gets the number of the phone that is being sold, which is still in stock.
    if (samePhone) request.trade_in[0]!.device.imei1 = phone.imei1
    const user = bySalesman ? await shop.hire('salesman') : owner
    // The state is read after the salesman is hired, so the comparison covers the rejected request
    // alone.
    const before = await readTradeState(shop.id)
    expect((await user.post('/exchanges', { ...request, ...more })).code).toBe(code)
    expect(await readTradeState(shop.id)).toEqual(before)
  },
)

test('an exchange names the bill that sold the old phone, and can’t be deleted while a later payment exists', async () => {
  const { shop, owner, ali, request } = await startExchange(30_000)
  const old = await enterPhone(owner)
  const first = await sell(owner, { party_id: ali.id, devices: [unitLine(old, 45_000)] })
  // Ali brings back the phone that he bought on the first bill. It is no longer in stock, so its
  // number is accepted, unlike in the `duplicate_imei` case.
  request.trade_in[0]!.device.imei1 = old.imei1
  const before = await readTradeState(shop.id)
  const made = await expectOk<SavedExchange>(owner.post('/exchanges', request))
  expect(made.original_invoice_no).toBe(first.no)
  const payment = await expectOk<{ id: string }>(
    owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 500 }),
  )
  expect((await owner.get(`/delete-check/exchange/${made.id}`)).body.blockers).toMatchObject([
    { code: 'later_payment' },
  ])
  expect((await owner.post(`/exchanges/${made.id}/void`, why)).code).toBe('blocked')
  // The order matters: the later payment blocks the deletion, so it has to be voided first.
  await expectOk(owner.post(`/payments/${payment.id}/void`, why))
  await expectOk(owner.post(`/exchanges/${made.id}/void`, why))
  expect(await readTradeState(shop.id)).toEqual(before)
})

test('the lists of sales and purchases say how much of a bill other debts on the same khata cover', async () => {
  const { owner, ali, request } = await startExchange(70_000)
  const devices = [unitLine(await enterPhone(owner), 50_000)]
  const sale = await sell(owner, { party_id: ali.id, devices, paid: 0 })
  // The trade-in is worth 10,000 more than the new phone and nothing is refunded, so the shop owes
  // Ali 10,000 while he owes 50,000 on the other sale.
  await expectOk(owner.post('/exchanges', { ...request, paid: 0, refund: 0 }))
  // Ali's larger debt covers the whole 10,000 that the shop owes him. In the other direction, it
  // covers just 10,000 of his 50,000.
  const listed = { balance_due: 10_000, held: 10_000 }
  const [purchase] = (await owner.get('/purchases')).body
  expect(purchase).toMatchObject(listed)
  expect((await owner.get(`/purchases/${purchase.id}`)).body).toMatchObject(listed)
  const sales: SaleRow[] = (await owner.get('/sales')).body
  // The exchange made a sale too, so the row is looked up by its id.
  expect(sales.find(({ id }) => id === sale.id)).toMatchObject({ balance_due: 50_000, held: 10_000 })

  // A phone that went back to its seller after it was paid also covers what the shop owes him.
  const dealer = await addParty(owner, 'Hamza')
  const returned = await buy(owner, { party_id: dealer.id, devices: [await phoneLine(30_000)], paid: 30_000 })
  await buy(owner, { party_id: dealer.id, devices: [await phoneLine(40_000)], paid: 0 })
  const line_ids = returned.lines.map(({ id }) => id)
  // With no refund and no cut, the full 30,000 stays on the dealer's khata as money he owes the
  // shop.
  const back = { purchase_id: returned.id, line_ids, refund_amount: 0, cut_amount: 0 }
  await expectOk(owner.post('/returns/purchase', { ...back, reason: 'Faulty', reason_code: 'fault' }))
  const dealerBills: PurchaseRow[] = (await owner.get('/purchases')).body
  // The newer bill comes first: 40,000 less the 30,000 held leaves 10,000. Nothing is left to pay
  // on the returned one.
  expect(
    dealerBills
      .filter(({ party_id }) => party_id === dealer.id)
      .map((bill) => bill.balance_due! - bill.held!),
  ).toEqual([10_000, 0])

  // Amounts with paisa are exact: as floating-point numbers, 300.30 less 200.20 would be 100.10000000000002.
  const party_id = (await addParty(owner, 'Rana')).id
  const bag = await sell(owner, {
    party_id,
    misc: [{ description: 'Bag', qty: 1, unit_price: 300.3 }],
    paid: 0,
  })
  // The empty `allocations` tie the payment to no bill, so the sale still shows 300.30 due, and
  // the 100.10 appears as `held`.
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 100.1, allocations: [] }))
  expect((await owner.get(`/sales/${bag.id}`)).body).toMatchObject({ balance_due: 300.3, held: 100.1 })
})
