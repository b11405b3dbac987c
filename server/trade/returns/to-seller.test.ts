import { expect, test } from 'vitest'
import type { ChangePreview } from '../../../contract/corrections.ts'
import type { Purchase, PurchaseLine, PurchaseRequest } from '../../../contract/trade/purchases.ts'
import type { PurchaseReturnRequest, SavedReturn } from '../../../contract/trade/returns.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'
import { readTradeState } from '../../testing/trade-state.ts'

/** The shop buys from Hamza for 60,000: a phone of 40,000, a hundred cables of 190 and a typed line of 1,000. */
async function startWithPurchase(more: Partial<PurchaseRequest> = {}) {
  const shop = await startShop()
  const { owner } = shop
  const cable = await enterItem(owner, { opening_qty: 0 })
  const misc = [itemLine(cable, 100, 190), { description: 'Bags', qty: 1, unit_cost: 1000 }]
  const bill = await buy(owner, { devices: [await phoneLine(40_000)], misc, ...more })
  const back = (terms: Partial<PurchaseReturnRequest> = {}, lines = [0]) => ({
    purchase_id: bill.id,
    line_ids: lines.map((at) => bill.lines[at]!.id),
    ...terms,
  })
  const get = async (path: string) => (await owner.get(path)).body
  return { shop, owner, cable, bill, phone: { id: bill.lines[0]!.device_id! }, back, get }
}
const why = { reason: 'A mistake' }

test.each([
  { rule: 'cancels the debt', bill: {}, terms: {}, lines: [0], due: 20_000, khata: -20_000, net: 0 },
  {
    rule: 'leaves the cut owed',
    bill: {},
    terms: { cut_amount: 5000 },
    lines: [0],
    due: 25_000,
    khata: -25_000,
    net: -5000,
  },
  {
    rule: 'leaves an unpaid refund on his khata',
    bill: { paid: 60_000 },
    terms: { refund_amount: 10_000 },
    lines: [0],
    due: 0,
    khata: 30_000,
    net: 0,
  },
  {
    rule: 'subtracts the discount and loses the freight',
    bill: { discount: 6000, extra_costs: 600 },
    terms: {},
    lines: [0, 1],
    due: 1500,
    khata: -1500,
    net: -590,
  },
  {
    rule: 'takes a typed line out of the expenses',
    bill: {},
    terms: {},
    lines: [2],
    due: 59_000,
    khata: -59_000,
    net: 1000,
  },
])(
  'a return to the seller $rule, and deleting the return restores all figures',
  async ({ terms, lines, due, khata, net, ...given }) => {
    const { shop, owner, bill, back, get } = await startWithPurchase(given.bill)
    const before = await readTradeState(shop.id)
    const shown = await expectOk<ChangePreview>(owner.post('/returns/purchase/preview', back(terms, lines)))
    expect(shown).toMatchObject({ khata: [{ after: khata }], profit: net })
    const confirmed = { ...back(terms, lines), reason_code: 'fault', preview_token: shown.token }
    const { id } = await expectOk<SavedReturn>(owner.post('/returns/purchase', confirmed))
    expect((await owner.post('/returns/purchase', confirmed)).code).toBe('preview_stale')
    expect((await get(`/purchases/${bill.id}`)).balance_due).toBe(due)
    expect((await get(`/parties/${bill.party_id}`)).balance).toBe(khata)
    expect((await get('/returns/report')).purchase.totals).toMatchObject({ count: 1, net })
    await checkBooks(shop.id)
    await expectOk(owner.post(`/returns/${id}/void`, why))
    expect(await readTradeState(shop.id)).toEqual(before)
    await expectOk(owner.post(`/purchases/${bill.id}/void`, why))
    expect((await readTradeState(shop.id)).ledger).toEqual({})
  },
)

test.each([
  { code: 'refund_above_paid', terms: { refund_amount: 10_001 } },
  { code: 'refund_above_paid', terms: { refund_amount: 10_000, cut_amount: 1 } },
  { code: 'return_above_value', terms: { cut_amount: 40_001 } },
])('a return of a half-paid purchase with $terms is rejected with $code', async ({ code, terms }) => {
  const { owner, back } = await startWithPurchase({ paid: 30_000 })
  expect((await owner.post('/returns/purchase', back(terms))).code).toBe(code)
})

test('sold goods can’t be returned to the seller, and a return can’t be deleted after the phone was bought again', async () => {
  const { shop, owner, phone, cable, bill, back, get } = await startWithPurchase()
  const sale = await sell(owner, { devices: [unitLine(phone, 45_000)], misc: [itemLine(cable, 1, 300)] })
  expect((await owner.post('/returns/purchase/preview', back({}, [0, 1]))).body).toMatchObject({
    ok: false,
    blockers: [
      { code: 'sold', ref: sale.no },
      { code: 'not_in_shop', phone: '1 × Cable' },
    ],
  })
  expect((await owner.post('/returns/purchase', back())).code).toBe('not_returnable')
  await expectOk(
    owner.post('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }),
  )
  const { id } = await expectOk<SavedReturn>(owner.post('/returns/purchase', back()))
  expect((await owner.post('/returns/purchase', back())).code).toBe('already_returned')

  await buy(owner, { devices: [await phoneLine(35_000, { imei1: bill.lines[0]!.imei1 })] })
  expect((await get(`/delete-check/purchaseReturn/${id}`)).blockers).toMatchObject([
    { code: 'moved_after_return' },
  ])
  expect((await owner.post(`/returns/${id}/void`, why)).code).toBe('blocked')
  await checkBooks(shop.id)
})

test('a purchase shows for each line whether the line can be returned, and the return’s preview agrees', async () => {
  const { owner, cable, bill, phone, back, get } = await startWithPurchase()
  const listBlockers = async () => {
    const { lines } = await get(`/purchases/${bill.id}`)
    const previews = await Promise.all(
      [0, 1, 2].map((line) => owner.post('/returns/purchase/preview', back({}, [line]))),
    )
    const blockers = lines.map((line: PurchaseLine) => line.return_blocker)
    expect(previews.map(({ body }) => body.ok)).toEqual(blockers.map((blocker: string | null) => !blocker))
    return blockers
  }
  expect(await listBlockers()).toEqual([null, null, null])

  const customer = { party_id: (await addParty(owner)).id }
  await expectOk(owner.post(`/devices/${phone.id}/reserve`, customer))
  await expectOk(owner.post(`/accessories/${cable.id}/reserve`, { ...customer, qty: 1 }))
  expect(await listBlockers()).toEqual(['reserved', 'reserved', null])

  await expectOk(owner.post(`/devices/${phone.id}/release`, {}))
  const loan = await expectOk<{ id: string }>(owner.post('/loans', { ...customer, device_id: phone.id }))
  expect(await listBlockers()).toEqual(['not_in_shop', 'reserved', null])

  await expectOk(owner.post(`/loans/${loan.id}/return`, {}))
  await sell(owner, { ...customer, devices: [unitLine(phone, 45_000)], misc: [itemLine(cable, 1, 300)] })
  expect(await listBlockers()).toEqual(['sold', 'partly_sold', null])

  await buy(owner, { devices: [await phoneLine(35_000, { imei1: bill.lines[0]!.imei1 })] })
  expect(await listBlockers()).toEqual(['sold', 'partly_sold', null])
})

test('a phone that was sold and bought again can be returned on its second purchase, but not on its first', async () => {
  const { owner, phone, bill, back } = await startWithPurchase()
  await sell(owner, { devices: [unitLine(phone, 45_000)] })
  const again = await buy(owner, { devices: [await phoneLine(35_000, { imei1: bill.lines[0]!.imei1 })] })
  expect((await owner.post('/returns/purchase/preview', back())).body).toMatchObject({
    ok: false,
    blockers: [{ code: 'went_out_and_back' }],
  })
  const backOnSecond = { purchase_id: again.id, line_ids: [again.lines[0]!.id] }
  expect((await owner.post('/returns/purchase/preview', backOnSecond)).body.ok).toBe(true)
})

test('a salesman can return another user’s purchase without seeing its price, but can’t enter a refund for it', async () => {
  const { shop, owner, bill, back } = await startWithPurchase()
  const salesman = await shop.hire('salesman')
  const { party_id } = bill
  await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 5_000, allocations: [] }))
  const shown = await expectOk<ChangePreview>(salesman.post('/returns/purchase/preview', back()))
  // The preview token must not depend on the purchase's debt: a salesman could find out the price by trying values.
  await expectOk(owner.post(`/payments/settle/${party_id}`, {}))
  expect((await salesman.post('/returns/purchase/preview', back())).body.token).toBe(shown.token)
  expect((await salesman.post('/returns/purchase/preview', back({ refund_amount: 50_000 }))).code).toBe(
    'return_money_needs_manager',
  )
  const made = await expectOk<SavedReturn>(salesman.post('/returns/purchase', back()))
  const his = [
    shown,
    made,
    await expectOk(salesman.get(`/returns/${made.id}`)),
    await expectOk(salesman.get('/returns/report')),
    // The preview tells that the goods were returned already.
    await expectOk(salesman.post('/returns/purchase/preview', back())),
  ]
  expect(JSON.stringify(his)).not.toMatch(/:-?[246]0000\b/)

  const sendBack = async (buyer: TestUser, kind: PurchaseRequest['kind'], paid = 9000) => {
    const { id, lines } = await buy(buyer, { kind, devices: [await phoneLine(9000)], paid })
    return { purchase_id: id, line_ids: [lines[0]!.id] }
  }
  const terms = { ...(await sendBack(salesman, 'supplier')), refund_amount: 8000 }
  expect((await salesman.post('/returns/purchase/preview', terms)).body).toMatchObject({
    original: { items: [{ sold_for: 9000, cost: null }] },
    cash: [{ change: 8000 }],
    kept: 0,
  })
  expect((await salesman.post('/returns/purchase', { ...terms, cut_amount: 1000 })).code).toBe(
    'cut_needs_manager',
  )
  // A walk-in seller has no khata that could take the part of the price that he doesn't pay back.
  for (const unpaid of [
    await sendBack(shop.owner, 'walk_in', 0),
    { ...(await sendBack(salesman, 'walk_in')), refund_amount: 8000 },
  ])
    expect((await salesman.post('/returns/purchase', unpaid)).code).toBe('unpaid_return_needs_manager')
})

test('deleting a return keeps the seller’s earlier repayment for a corrected price', async () => {
  const { shop, owner, phone, bill, back, get } = await startWithPurchase({ misc: [], paid: 40_000 })
  const { party_id } = bill
  const price = { device_id: phone.id, cost: 33_000, mode: 'khata', reason: 'Agreed later' }
  await expectOk(owner.post('/purchases/cost', price))
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 7000 }))
  const other = await buy(owner, { party_id, devices: [await phoneLine(20_000)] })
  const { id } = await expectOk<SavedReturn>(owner.post('/returns/purchase', back({ refund_amount: 20_000 })))
  expect((await get(`/purchases/${other.id}`)).balance_due).toBe(7000)
  await expectOk(owner.post(`/returns/${id}/void`, why))
  expect((await get(`/purchases/${other.id}`)).balance_due).toBe(20_000)
  await checkBooks(shop.id)
})

test('returning expensive pieces to the seller restores the cost and price that the item had before their purchase', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, {
    ...{ opening_qty: 20, opening_cost: 100 },
    ...{ pricing_mode: 'markup', markup_pct: 40 },
  })
  const purchase = await buy(owner, { misc: [itemLine(cable, 10, 160)] })
  // At the average of 120, the 14 remaining cables are worth 1,680. The ten that go back cost 1,600.
  await sell(owner, { misc: [itemLine(cable, 16, 300)] })
  await expectOk(
    owner.post('/returns/purchase', { purchase_id: purchase.id, line_ids: [purchase.lines[0]!.id] }),
  )
  expect((await owner.get(`/accessories/${cable.id}`)).body).toMatchObject({
    ...{ qty: 4, avg_cost: 100, price: 300 },
  })
  await checkBooks(id)
})

test('with FIFO, returning a line added by an edit removes that line’s pieces, not the purchase’s cheaper pieces', async () => {
  const { id: shop, owner } = await startShop()
  await expectOk(owner.patch('/shops/current', { item_prefs: { valuation: 'fifo' } }))
  const cable = await enterItem(owner, { opening_qty: 0 })
  const misc = [itemLine(cable, 5, 100), itemLine(cable, 5, 200)]
  const { id, party_id } = await buy(owner, { misc: misc.slice(0, 1) })
  const edit = { kind: 'supplier', party_id, misc, paid: 0, reason: 'A line was missing' }
  const bill = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, edit))
  await buy(owner, { misc: [itemLine(cable, 5, 300)] })
  await expectOk(owner.post('/returns/purchase', { purchase_id: bill.id, line_ids: [bill.lines[1]!.id] }))
  await sell(owner, { misc: [itemLine(cable, 5, 900)] })
  expect(await readLedger(shop)).toMatchObject({ cogs: 500, inventory: 1500 })
  await checkBooks(shop)
})
