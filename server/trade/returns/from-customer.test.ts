/*
 * Checks returns from customers through the shop's API: how the value of returned goods is
 * divided, which returns are refused, and how previews, corrections, voids and the report behave.
 * `startWithSale` books one sale and hands out helpers that are bound to it, so a test mostly
 * names the lines and terms of its return. Many tests read the whole trade state or ledger before
 * a step and compare it afterwards, which shows that a refusal or a preview changed nothing, or
 * that a void restored everything. A preview gives a token, and a later booking that sends it is
 * accepted only while the preview still holds.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ChangePreview } from '../../../contract/corrections.ts'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import type { SaleReturnRequest, SavedReturn } from '../../../contract/trade/returns.ts'
import type { Sale, SaleRequest } from '../../../contract/trade/sales.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  startStockedShop,
  unitLine,
} from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'
import { readTradeState } from '../../testing/trade-state.ts'

/** Ali has bought a phone for 48,000 and two cables for 600, and paid for them. */
async function startWithSale(more: Partial<SaleRequest> = {}) {
  const shop = await startStockedShop()
  const { owner, ali, phone, cable } = shop
  const line = {
    ...unitLine(phone, 48_000),
    warranty_days: 7,
    accessories_given: ['box' as const],
    accessories_pending: [{ kind: 'charger' as const }],
  }
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [line],
    misc: [itemLine(cable, 2, 300)],
    ...more,
  })
  const back = (terms: Partial<SaleReturnRequest> = {}, lines = [0]) => linesBack(sale, lines, terms)
  const take = (...given: Parameters<typeof back>) =>
    expectOk<SavedReturn>(owner.post('/returns/sale', back(...given)))
  // Gives the body without checking the status, so a failed request shows up in the comparison
  // that follows.
  const get = async (path: string) => (await owner.get(path)).body
  const pay = (amount: number) =>
    expectOk(owner.post('/payments', { party_id: ali.id, direction: 'in', amount }))
  return { shop, owner, ali, phone, cable, sale, back, take, get, pay }
}

/**
 * Builds the request from positions in the sale. A position that the sale doesn't have becomes a
 * random id, which is how a test asks for an unknown line. The settlement is a refund unless
 * `terms` says otherwise.
 */
const linesBack = (
  sale: Sale,
  lines: number[],
  terms: Partial<SaleReturnRequest> = {},
): SaleReturnRequest => ({
  invoice_id: sale.id,
  line_ids: lines.map((at) => sale.lines[at]?.id ?? randomUUID()),
  settlement: 'refund',
  ...terms,
})
const why = { reason: 'A mistake' }

// The phone's 48,000 first pays what the bill still owes, and the rest is divided. With 30,000
// paid of 48,600, 18,600 is owed, so 48,000 - 18,600 = 29,400 is left to refund, keep or credit.
// With nothing paid, a cut of 2,000 stays owed beside the cables: 600 + 2,000 = 2,600. In the
// split case, 48,000 - 40,000 - 1,000 = 7,000 goes to the khata as a credit, shown as a negative
// balance.
test.each([
  {
    rule: 'of a paid phone is refunded in full',
    paid: 48_600,
    terms: {},
    refund: 48_000,
    kept: 0,
    due: 0,
    khata: 0,
  },
  {
    rule: 'clears the udhaar before any refund',
    paid: 30_000,
    terms: {},
    refund: 29_400,
    kept: 0,
    due: 0,
    khata: 0,
  },
  {
    rule: 'books only paid money as income',
    paid: 30_000,
    terms: { settlement: 'income' },
    refund: 0,
    kept: 29_400,
    due: 0,
    khata: 0,
  },
  {
    rule: 'leaves a credit on the khata',
    paid: 30_000,
    terms: { settlement: 'credit' },
    refund: 0,
    kept: 0,
    due: 0,
    khata: -29_400,
  },
  {
    rule: 'of an unpaid phone leaves its cut owed',
    paid: 0,
    terms: { kept_amount: 2000 },
    refund: 0,
    kept: 2000,
    due: 2600,
    khata: 2600,
  },
  {
    rule: 'is split into refund, cut and credit',
    paid: 48_600,
    terms: { refund_amount: 40_000, kept_amount: 1000 },
    refund: 40_000,
    kept: 1000,
    due: 0,
    khata: -7000,
  },
] as const)(
  'a return $rule, and deleting the return restores all figures',
  async ({ paid, terms, refund, kept, due, khata }) => {
    const { shop, owner, ali, phone, sale, take, get } = await startWithSale({ paid })
    const before = await readTradeState(shop.id)
    const made = await take(terms)
    expect(made).toMatchObject({ refund_amount: refund, kept_amount: kept })
    expect(await get(`/sales/${sale.id}`)).toMatchObject({ returned_total: 48_000, balance_due: due })
    expect((await get(`/parties/${ali.id}`)).balance).toBe(khata)
    // The box items must be cleared: otherwise the shop would owe the next buyer the charger that it promised to Ali.
    expect(await get(`/devices/${phone.id}`)).toMatchObject({ status: 'in_stock', accessories: [] })
    // An account may be absent from the ledger, hence the zero defaults. Income is a credit and
    // therefore negative, so its size is compared.
    const { cash = 0, other_income = 0 } = (await readTradeState(shop.id)).ledger
    expect([cash, Math.abs(other_income)]).toEqual([paid - refund, kept])
    await expectOk(owner.post(`/returns/${made.id}/void`, why))
    expect(await readTradeState(shop.id)).toEqual(before)
  },
)

test('a fully returned bill with an unpaid cut is listed as due, not as returned', async () => {
  const { owner, sale, take } = await startWithSale({ paid: 0 })
  // Both lines come back and nothing was paid, so the cut of 2,000 is all that Ali owes. The bill
  // must stay in the list of debts until he pays it.
  await take({ kept_amount: 2000 }, [0, 1])
  const find = (state: string) => owner.get(`/invoices?kind=sale&state=${state}`)
  expect((await find('due')).body.rows).toMatchObject([{ no: sale.no, due: 2000 }])
  expect((await find('returned')).body.rows).toEqual([])
})

test('returned lines are refunded with their discount and tax, and all refunds add up to the bill’s total', async () => {
  // The total is (48,600 - 1,000) * 1.18 = 56,168, paid in full by a buyer without a khata.
  const { shop, owner, ali, sale, take, get } = await startWithSale({
    party_id: null,
    discount: 1000,
    tax_rate: 18,
    paid: 56_168,
  })
  const sold = await readTradeState(shop.id)
  // The cables carry 600 / 48,600 of the discount, about 12.35, so their refund is (600 - 12.35) *
  // 1.18, or about 693.43. The phone's refund must make up the exact remainder, or rounding would
  // leave money on the bill.
  const cables = await take({}, [1])
  expect(cables.refund_amount).toBe(sale.lines[1]!.net_total)
  expect(cables.refund_amount).toBeCloseTo(693.43, 1)
  const phone = await take({ item_condition: 'damaged', party_id: ali.id })
  expect(cables.refund_amount + phone.refund_amount).toBeCloseTo(56_168, 2)
  expect((await get(`/sales/${sale.id}`)).status).toBe('returned')
  expect(await get(`/returns/${phone.id}`)).toMatchObject({
    party_name: 'Ali',
    items: [{ status_now: 'faulty' }],
  })
  // The returns take back sales at the discounted 47,600 while 48,600 was booked, so 1,000 stays
  // in sales and the same 1,000 in discounts. They cancel out, and no cash or tax is left.
  expect(await readLedger(shop.id)).toEqual({
    inventory: 41_500,
    equity: -41_500,
    sales: -1000,
    discounts: 1000,
  })
  for (const { id } of [cables, phone]) await expectOk(owner.post(`/returns/${id}/void`, why))
  expect(await readTradeState(shop.id)).toEqual(sold)
  // Returning both lines at once must balance as well as returning them one by one.
  await take({}, [0, 1])
  await checkBooks(shop.id)
})

// The amounts lie just past their limits: 10,001 of 10,000 paid, 101 when 500 - 400 = 100 is left,
// and 48,000 + 1 for a phone of 48,000. Position 7 isn't on the bill and stands for an unknown
// line.
test.each([
  { code: 'refund_above_paid', sale: { paid: 10_000 }, terms: { refund_amount: 10_001 }, lines: [0] },
  {
    code: 'refund_above_paid',
    sale: { paid: 500 },
    first: { refund_amount: 400 },
    terms: { refund_amount: 101 },
    lines: [0],
  },
  { code: 'return_above_value', terms: { refund_amount: 48_000, kept_amount: 1 }, lines: [0] },
  { code: 'walk_in_has_no_khata', sale: { party_id: null }, terms: { settlement: 'credit' }, lines: [0] },
  { code: 'already_returned', first: {}, lines: [0, 1] },
  { code: 'line_twice', lines: [1, 1] },
  { code: 'not_found', lines: [0, 7] },
  { code: 'not_found', terms: { cash_account_id: randomUUID() }, lines: [0] },
  { code: 'validation', lines: [] },
] as { code: string; sale?: object; first?: object; terms?: object; lines: number[] }[])(
  'a return is refused as $code and changes nothing (%#)',
  async ({ code, sale, first, terms, lines }) => {
    const { shop, owner, back, take } = await startWithSale(sale)
    // `first` books an earlier return of the cables. An empty object counts too, and means a
    // return on the default terms. The state is read after it, so only the refused return is
    // measured.
    if (first) await take(first, [1])
    const before = await readTradeState(shop.id)
    expect((await owner.post('/returns/sale', back(terms, lines))).code).toBe(code)
    expect(await readTradeState(shop.id)).toEqual(before)
  },
)

test('the preview of a return saves nothing, matches the later booking, and becomes stale after a payment', async () => {
  const { shop, owner, ali, phone, back, get, pay } = await startWithSale({ paid: 30_000 })
  const body = back({ refund_amount: 20_000, kept_amount: 2000 })
  const look = () => expectOk<ChangePreview>(owner.post('/returns/sale/preview', body))
  // The payment of 8,000 lowers Ali's debt from 18,600 to 10,600, so the khata figures in this
  // first preview no longer hold.
  const stale = await look()
  await pay(8000)
  expect((await owner.post('/returns/sale', { ...body, preview_token: stale.token })).code).toBe(
    'preview_stale',
  )

  const before = await readTradeState(shop.id)
  const shown = await look()
  expect(await readTradeState(shop.id)).toEqual(before)
  // Of the 48,000, 20,000 is refunded and 2,000 kept, so 26,000 goes to the khata: 10,600 - 26,000
  // = -15,400. The profit falls by the phone's margin of 8,000, less the 2,000 kept.
  expect(shown).toMatchObject({
    devices: [{ device_id: phone.id, before: 'sold', after: 'in_stock' }],
    cash: [{ account: 'Cash (galla)', change: -20_000 }],
    khata: [{ name: 'Ali', before: 10_600, after: -15_400 }],
    stock_count: 1,
    kept: 2000,
    profit: -6000,
    stock_value: 40_000,
    balanced: true,
  })
  // The reason wasn't in the previewed request, and the token is still accepted with it. A
  // different refund is refused, because the user would confirm figures that he hasn't seen.
  const confirmed = { ...body, ...why, preview_token: shown.token }
  expect((await owner.post('/returns/sale', { ...confirmed, refund_amount: 21_000 })).code).toBe(
    'preview_stale',
  )
  // A sale to somebody else must not make the preview stale.
  await sell(owner, { misc: [{ description: 'Glass', qty: 1, unit_price: 100 }] })
  // Read after the sale of the glass, so that the return is the only difference between this
  // ledger and the next one.
  const ledger = await readLedger(shop.id)
  // Sending the same request twice with one key must give the same return, not a second one. The
  // number also shows that the previews and refused attempts before it used up no number.
  const key = { 'idempotency-key': randomUUID() }
  const made = await expectOk<SavedReturn>(owner.post('/returns/sale', confirmed, key))
  expect(made.no).toBe('SR-000001')
  expect((await owner.post('/returns/sale', confirmed, key)).body).toEqual(made)
  const after = await readLedger(shop.id)
  // The preview names accounts as the user sees them, and the ledger groups them differently.
  // After this mapping, adding each debit and subtracting each credit of the preview must give the
  // ledger that was really booked.
  const accounts: Record<string, string> = { 'Cash (galla)': 'cash', [`receivable:${ali.id}`]: 'people' }
  for (const { account, debit, credit } of shown.journal!) {
    const name = accounts[account] ?? account
    ledger[name] = (ledger[name] ?? 0) + debit - credit
  }
  expect(after).toEqual(ledger)
  expect(await look()).toMatchObject({ ok: false, blockers: [{ code: 'has_return', ref: made.no }] })

  const undo: ChangePreview = await get(`/returns/${made.id}/void-preview`)
  expect(undo).toMatchObject({
    undo: true,
    original: { no: made.no },
    stock_count: -1,
    profit: 6000,
    cash: [{ change: 20_000 }],
    khata: [{ before: -15_400, after: 10_600 }],
  })
  // Even a payment of 100 changes the khata in the preview of the void, so its token is refused
  // and a new preview is needed.
  await pay(100)
  expect((await owner.post(`/returns/${made.id}/void?preview_token=${undo.token}`, why)).code).toBe(
    'preview_stale',
  )
  const { token } = await get(`/returns/${made.id}/void-preview`)
  await expectOk(owner.post(`/returns/${made.id}/void?preview_token=${token}`, why))
  await checkBooks(shop.id)
})

test('correcting a return replaces the old return, or changes nothing if the new return is rejected', async () => {
  const { shop, owner, back, get } = await startWithSale({ paid: 30_000 })
  const salesman = await shop.hire('salesman')
  // The mistake: both lines came back. The bill's 48,600 clears the 18,600 owed and refunds the
  // 30,000 that was paid.
  const old = await expectOk<SavedReturn>(salesman.post('/returns/sale', back({}, [0, 1])))
  expect((await get(`/returns/${old.id}`)).due_without).toBe(18_600)
  const before = await readTradeState(shop.id)
  const replace = (sale: SaleReturnRequest, step = '', preview_token?: string) =>
    owner.post(`/returns/${old.id}/replace${step}`, { ...why, sale, preview_token })
  // A replacement has to undo the old return and book the new one together. If the new one is
  // refused, the old one must still be in force.
  expect((await replace(back({ refund_amount: 31_000 }))).code).toBe('refund_above_paid')
  expect(await readTradeState(shop.id)).toEqual(before)

  // The right return has just the phone: 48,000 - 18,600 = 29,400, divided into 27,400 and 2,000.
  const right = back({ refund_amount: 27_400, kept_amount: 2000 })
  const shown = await expectOk<ChangePreview>(replace(right, '/preview'))
  // Compared with the old return, 30,000 - 27,400 = 2,600 is back in cash. The profit rises by the
  // 2,000 kept and the 300 earned on the cables, which count as sold again. The phone is in stock
  // both before and after, so the count doesn't change.
  expect(shown).toMatchObject({ replaces: true, stock_count: 0, cash: [{ change: 2600 }], profit: 2300 })
  const made = await expectOk<SavedReturn>(replace(right, '', shown.token))
  // The owner makes the correction, but the return still names the salesman who took the goods
  // back.
  expect(await get(`/returns/${made.id}`)).toMatchObject({
    replaces_no: old.no,
    amount: 48_000,
    by: 'salesman',
  })
  expect((await get(`/returns/${old.id}`)).status).toBe('voided')
  // A return can be replaced once; a second try is told which return took its place.
  expect((await replace(right)).body.error.message_en).toContain(made.no)
  expect((await readTradeState(shop.id)).ledger).toMatchObject({
    cash: 2600,
    other_income: -2000,
    sales: -600,
  })
  // An ordinary new return can't claim to replace one that is still in force.
  expect((await owner.post('/returns/sale', back({ replaces_id: made.id }, [1]))).code).toBe(
    'return_not_undone',
  )
})

test('a return shows what its bill would owe without the return, even if the credit has paid another bill', async () => {
  const { shop, owner, ali, take, get } = await startWithSale()
  const { id } = await take({ settlement: 'credit' })
  // This unpaid bill uses up the 48,000 credit. The first bill was paid in full, so without the
  // return it would owe nothing, wherever its credit went.
  await sell(owner, { party_id: ali.id, devices: [unitLine(await enterPhone(owner), 60_000)], paid: 0 })
  expect(await get(`/returns/${id}`)).toMatchObject({ to_khata: 48_000, due_without: 0 })
  await checkBooks(shop.id)
})

test('a return can’t be deleted after its goods were sold again, and a phone that was bought back can’t be returned', async () => {
  const { shop, owner, phone, cable, take, back, get } = await startWithSale()
  const made = await take({}, [0, 1])
  // Selling nine cables leaves too few to take the two returned ones out of stock again, so the
  // cables block the void as well as the phone.
  const again = await sell(owner, { devices: [unitLine(phone, 46_000)], misc: [itemLine(cable, 9, 300)] })
  const blockers = [
    { code: 'sold', ref: again.no },
    { code: 'moved_after_return', phone: 'Cable' },
  ]
  expect(await get(`/delete-check/saleReturn/${made.id}`)).toMatchObject({ ok: false, blockers })
  const shown: ChangePreview = await get(`/returns/${made.id}/void-preview`)
  expect(shown).toMatchObject({ ok: false, blockers })
  expect((await owner.post(`/returns/${made.id}/void`, why)).code).toBe('blocked')
  await expectOk(owner.post(`/sales/${again.id}/void`, why))
  // The obstacles are gone, but this token belongs to a preview that showed them. A void without a
  // token isn't tied to a preview and goes through.
  expect(
    (await owner.post(`/returns/${made.id}/void?preview_token=${shown.token ?? ''}`, why)).code,
    'the user’s preview still says that the return can’t be deleted',
  ).toBe('preview_stale')
  await expectOk(owner.post(`/returns/${made.id}/void`, why))

  // The shop buys back the phone that Ali holds again, recognised by its IMEI. It now belongs to
  // the new purchase, so the old bill can't return it.
  await buy(owner, { devices: [await phoneLine(30_000, { imei1: phone.imei1 })] })
  expect((await owner.post('/returns/sale', back())).code).toBe('not_returnable')
  await checkBooks(shop.id)
})

test('the returns report shows returned goods and their resale, and hides cost and profit from a salesman', async () => {
  const { shop, owner, ali, phone, back, take, get } = await startWithSale()
  const salesman = await shop.hire('salesman')
  // A return that is made and voided at once should appear in the report's `voided` count and in
  // none of its amounts.
  await expectOk(owner.post(`/returns/${(await take({}, [1])).id}/void`, why))
  const bank = (await get('/ledger/accounts')).find(({ name }: CashAccount) => name === 'Bank')
  const terms = back({
    refund_amount: 46_000,
    kept_amount: 2000,
    cash_account_id: bank.id,
    reason_code: 'fault',
    reason: 'No sound',
  })
  const shown = await expectOk(salesman.post('/returns/sale/preview', terms))
  const { id } = await expectOk<SavedReturn>(salesman.post('/returns/sale', terms))
  const sana = await addParty(owner, 'Sana')
  await sell(owner, { party_id: sana.id, devices: [unitLine(await enterPhone(owner), 49_000)] })
  // The order matters for the report: Ali's next phone counts as taking another one, the sale to
  // Sana doesn't, and the returned phone is resold last.
  const another = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 50_000)],
  })
  await sell(owner, { devices: [unitLine(phone, 47_000)] })
  // Changes the reason code after booking. The report must group by the new code and still show
  // the text that was entered first.
  await expectOk(owner.patch(`/returns/${id}`, { reason_code: 'price' }))

  const report = await get('/returns/report')
  expect(await get('/shop-audit/returns?preset=today')).toEqual(report)
  // Four phones were sold, counting the resale, and one came back, which gives 25%. The return
  // undid a profit of 48,000 - 40,000 = 8,000, and with 2,000 kept the net is -6,000. The resale
  // at 47,000 earned 7,000.
  expect(report.sale).toMatchObject({
    totals: {
      count: 1,
      phones: 1,
      amount: 48_000,
      refund: 46_000,
      kept: 2000,
      to_khata: 0,
      profit_undone: 8000,
      net: -6000,
      took_another: 1,
      sold_again: 1,
      in_warranty: 1,
      voided: 1,
      phones_sold: 4,
      rate_pct: 25,
    },
    by_reason: [{ key: 'price', count: 1, amount: 48_000 }],
    by_user: [{ key: salesman.id, count: 1 }],
    rows: [
      {
        days_after: 0,
        reason: 'No sound',
        refund_account: 'Bank',
        another_bill: { no: another.no },
        items: [{ cost: 40_000, sold_again: { price: 47_000, profit: 7000 } }],
      },
    ],
  })
  const his = [
    shown,
    await expectOk(salesman.get(`/returns/${id}`)),
    await expectOk(salesman.get('/returns/report')),
  ]
  // These are the cost, the two profits and the net from the report above. The colon ties the
  // match to the start of a value, so the sale price of 48000, which a salesman may see, doesn't
  // count as 8000.
  expect(JSON.stringify(his)).not.toMatch(/:-?(40000|8000|7000|6000)\b|journal/)
  // The salesman can read a return but not undo, replace or change it. For the owner of another
  // shop the return doesn't exist, hence 404 instead of 403.
  const tries = [
    salesman.get(`/returns/${id}/void-preview`),
    salesman.post(`/returns/${id}/void`, why),
    salesman.post(`/returns/${id}/replace`, { ...why, sale: terms }),
    salesman.patch(`/returns/${id}`, why),
    (await startShop()).owner.get(`/returns/${id}`),
  ]
  expect((await Promise.all(tries)).map(({ status }) => status)).toEqual([403, 403, 403, 403, 404])
})
