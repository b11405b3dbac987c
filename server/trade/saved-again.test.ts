import { expect, test } from 'vitest'
import type { ShopSettings } from '../../contract/settings/settings.ts'
import type { Purchase } from '../../contract/trade/purchases.ts'
import type { Sale, SaleRequest } from '../../contract/trade/sales.ts'
import { checkBooks } from '../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  startStockedShop,
  unchangedEdit,
  unitLine,
} from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'
import { readFigures } from '../testing/trade-state.ts'

/*
 * Tests of bills that are edited after the shop's settings, prices, accounts or returns have changed. Most edits change nothing.
 */

const taxIncluded = { tax_enabled: true, tax_inclusive: true }
const hbl = { method: 'online', bank: 'HBL' } as const

/** A phone at 30,000, a cable and a typed line at 500 each, with 18 % tax. */
test.each<
  [settings: string, sold: Partial<ShopSettings>, since: Partial<ShopSettings>, bill: Partial<SaleRequest>]
>([
  ['prices were changed to include tax', {}, taxIncluded, { paid: 36_580, cash_tendered: 40_000 }],
  ['tax was switched off', taxIncluded, { tax_enabled: false }, { paid: 31_000, payment: hbl }],
  ['phones were set as taxed at import', {}, { phones_tax_at_import: true }, { paid: 20_000, payment: hbl }],
  [
    'phones were no longer set as taxed at import',
    { phones_tax_at_import: true },
    { phones_tax_at_import: false },
    { paid: 31_180 },
  ],
])('an unchanged edit keeps a sale’s tax, warranty and payment after %s', async (_, sold, since, bill) => {
  const shop = await startStockedShop()
  const { owner, ali, phone, cable } = shop
  const changeItem = (terms: object) =>
    expectOk(
      owner.patch(`/accessories/${cable.id}`, { name: 'Cable', category: 'cable', price: 300, ...terms }),
    )
  await changeItem({ warranty_days: 90, warranty_terms: 'No water damage', min_price: 400 })
  await expectOk(owner.patch('/shops/current', sold))
  const misc = [itemLine(cable, 1, 500), { description: 'Glass', qty: 1, unit_price: 500 }]
  const devices = [unitLine(phone, 30_000)]
  const goods = { party_id: ali.id, devices, misc, tax_rate: 18, below_cost_ok: true }
  const sale = await sell(owner, { ...goods, ...bill })

  await expectOk(owner.patch('/shops/current', since))
  await changeItem({
    warranty_days: 0,
    warranty_terms: null,
    min_price: 900,
    tax_rate: 5,
    tax_inclusive: true,
  })
  await expectOk(owner.post('/ledger/accounts', { kind: 'bank', name: 'HBL 0042', opening_balance: 50_000 }))
  const look = async (id: string) => {
    const { lines } = await expectOk<Sale>(owner.get(`/sales/${id}`))
    return { ...(await readFigures(shop, 'sale', id)), lines: lines.map((line) => ({ ...line, id: null })) }
  }
  const before = await look(sale.id)
  const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${sale.id}`)))
  const edited = await expectOk<Sale>(
    owner.post(`/sales/${sale.id}/replace`, { ...edit, below_cost_ok: true }),
  )
  expect(await look(edited.id)).toEqual(before)
})

test('an edited sale is rejected if the total on the screen differs from the server’s total', async () => {
  const { owner, phone, cable } = await startStockedShop()
  const sale = await sell(owner, { devices: [unitLine(phone, 50_000)], tax_rate: 18, paid: 59_000 })
  const { total, ...edit } = unchangedEdit(sale)
  const send = (edit: object) => owner.post(`/sales/${sale.id}/replace`, edit)

  // From now on, prices include their tax.
  await expectOk(owner.patch('/shops/current', { tax_enabled: true, tax_inclusive: true }))
  expect((await send({ ...edit, paid: 50_000, total: 50_000 })).code).toBe('preview_stale')
  // The edit adds a cable. Its price includes the tax.
  const more = { misc: [itemLine(cable, 1, 590)], paid: 59_590, total: total + 590 }
  expect(await expectOk(send({ ...edit, ...more }))).toMatchObject({
    total: 59_590,
    tax_amount: 9_090,
  })
})

/** The shop pays for phones of 45,000 and 20,000. The first price is corrected to 40,000 on the khata: the seller owes 5,000. */
test.each([
  { edit: 'saved again', cost: 40_000, paid: 60_000, owed: 5000, left: 65_000 },
  { edit: 'changed back to its original price', cost: 45_000, paid: 65_000, owed: 0, left: 65_000 },
  { edit: 'raised above its original price', cost: 46_000, paid: 66_000, owed: 0, left: 66_000 },
  { edit: 'lowered again', cost: 38_000, paid: 58_000, owed: 5000, left: 63_000 },
  { edit: 'changed to partly paid', cost: 40_000, paid: 50_000, owed: -10_000, left: 50_000 },
])(
  'after a purchase with a corrected price is $edit, khata and cash match the purchase',
  async ({ cost, paid, owed, left }) => {
    for (const isReturned of [false, true]) {
      const { owner } = await startShop()
      const lines = [await phoneLine(45_000), await phoneLine(20_000)]
      const bill = await buy(owner, { devices: lines, paid: 65_000 })
      const { party_id, kind } = bill
      const first = {
        device_id: bill.lines[0]!.device_id,
        cost: 40_000,
        mode: 'khata',
        reason: 'Typed wrong',
      }
      await expectOk(owner.post('/purchases/cost', first))
      // The second phone is returned for a full refund, which doesn't affect the first phone.
      const back = { purchase_id: bill.id, line_ids: [bill.lines[1]!.id], refund_amount: 20_000 }
      if (isReturned) await expectOk(owner.post('/returns/purchase', back))
      const edit = {
        ...{ kind, party_id, reason: 'Reference', reference: 'Lot 7' },
        devices: [{ ...lines[0]!, cost }, ...(isReturned ? [] : lines.slice(1))],
        paid: isReturned ? paid - 20_000 : paid,
      }
      await expectOk(owner.post(`/purchases/${bill.id}/replace`, edit))
      expect((await owner.get(`/parties/${party_id}`)).body.balance).toBe(owed)
      const [drawer] = (await owner.get('/ledger/accounts')).body
      expect(drawer.balance).toBe(isReturned ? 20_000 - left : -left)
    }
  },
)

test('saving a purchase again moves no money between accounts, and keeps the item’s manually set price', async () => {
  const { owner } = await startShop()
  const terms = { name: 'Cable', category: 'cable', pricing_mode: 'markup', markup_pct: 40 } as const
  const cable = await enterItem(owner, { ...terms, price: 0 })
  const payment = { method: 'online', bank: 'HBL' } as const
  const bill = await buy(owner, { misc: [itemLine(cable, 10, 250)], paid: 2500, payment })
  await expectOk(owner.patch(`/accessories/${cable.id}`, { ...terms, price: 500 }))
  await expectOk(owner.post('/ledger/accounts', { kind: 'bank', name: 'HBL 0042', opening_balance: 50_000 }))
  const look = async () => [
    (await owner.get(`/accessories/${cable.id}`)).body.price,
    ...(await owner.get('/ledger/accounts')).body.map((account: { balance: number }) => account.balance),
  ]
  expect(await look()).toEqual([500, 0, -2500, 50_000])

  const replace = (id: string, cost: number) => {
    const goods = { misc: [itemLine(cable, 10, cost)], paid: 10 * cost, payment }
    const { kind, party_id } = bill
    return expectOk<{ id: string }>(
      owner.post(`/purchases/${id}/replace`, { ...goods, kind, party_id, reason: 'Reference' }),
    )
  }
  const again = await replace(bill.id, 250)
  expect(await look()).toEqual([500, 0, -2500, 50_000])
  await replace(again.id, 350)
  expect(await look()).toEqual([350, 0, -3500, 50_000])
})

test('unchanged edits leave a deleted bank account deleted; a correction that gives it a balance shows it again', async () => {
  const { id, owner } = await startShop()
  const payment = { method: 'online', bank: 'Meezan' } as const
  const line = await phoneLine(10_000)
  const bought = await buy(owner, { devices: [line], paid: 10_000, payment })
  const sold = await sell(owner, { misc: [{ description: 'Case', qty: 1, unit_price: 10_000 }], payment })
  const accounts = async () =>
    (await owner.get('/ledger/accounts')).body.map((account: { balance: number }) => account.balance)
  const [, bank] = (await owner.get('/ledger/accounts')).body
  await expectOk(owner.delete(`/ledger/accounts/${bank.id}`))
  await expectOk(owner.post('/ledger/accounts', { kind: 'bank', name: 'HBL', opening_balance: 50_000 }))

  const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${sold.id}`)))
  await expectOk(owner.post(`/sales/${sold.id}/replace`, edit))
  const replace = (bill: string, cost: number) =>
    expectOk<Purchase>(
      owner.post(`/purchases/${bill}/replace`, {
        ...{ kind: bought.kind, party_id: bought.party_id, reason: 'Reference' },
        ...{ devices: [{ ...line, cost }], paid: cost, payment },
      }),
    )
  const again = await replace(bought.id, 10_000)
  expect(await accounts()).toEqual([0, 50_000])
  await replace(again.id, 9000)
  expect(await accounts()).toEqual([0, 1000, 50_000])
  await checkBooks(id)
})

test('an edit of a sale logs the skipped ID check again only if the reason has changed', async () => {
  const { owner } = await startShop()
  const bought = await buy(owner, {
    kind: 'walk_in',
    devices: [await phoneLine(40_000, { condition: 'used' })],
  })
  const devices = [unitLine({ id: bought.lines[0]!.device_id! }, 45_000)]
  const sale = await sell(owner, { devices, override_reason: 'My brother’s' })
  const skips = async () => (await owner.get('/shop-audit/verification')).body.bypasses
  const edited = await expectOk<Sale>(owner.post(`/sales/${sale.id}/replace`, unchangedEdit(sale)))
  expect([edited.override_reason, await skips()]).toEqual(['My brother’s', 1])
  await expectOk(
    owner.post(`/sales/${edited.id}/replace`, { ...unchangedEdit(edited), override_reason: 'Seen his card' }),
  )
  expect(await skips()).toBe(2)
})

test('a return’s credit still pays the same bill after an unchanged edit, and what an edit frees pays the next bill', async () => {
  const { id, owner } = await startShop()
  const party_id = (await addParty(owner)).id
  const sellFor = (unit_price: number, paid = 0) =>
    sell(owner, { party_id, misc: [{ description: 'Case', qty: 1, unit_price }], paid })
  const paid = await sellFor(1000, 1000)
  const [first, second] = [await sellFor(700), await sellFor(900)]
  await expectOk(
    owner.post('/returns/sale', { invoice_id: paid.id, line_ids: [paid.lines[0]!.id], settlement: 'credit' }),
  )
  const due = async (...bills: { id: string }[]) =>
    Promise.all(
      bills.map(async (bill) => {
        const { balance_due, held } = (await owner.get(`/sales/${bill.id}`)).body
        return balance_due - held
      }),
    )
  expect(await due(first, second)).toEqual([0, 600])

  const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${first.id}`)))
  const edited = await expectOk<Sale>(owner.post(`/sales/${first.id}/replace`, edit))
  expect(await due(edited, second)).toEqual([0, 600])
  // The price of the first bill falls from 700 to 500. The 200 that this bill no longer needs pay the second bill.
  const lower = { misc: [{ description: 'Case', qty: 1, unit_price: 500 }], total: 500 }
  const cheaper = await expectOk<Sale>(
    owner.post(`/sales/${edited.id}/replace`, { ...unchangedEdit(edited), ...lower }),
  )
  expect([cheaper.paid, ...(await due(cheaper, second))]).toEqual([500, 0, 400])
  // The first bill moves to another customer, who owes it in full. The credit now pays the second bill.
  const other = { ...unchangedEdit(cheaper), party_id: (await addParty(owner, 'Sana')).id }
  const moved = await expectOk<Sale>(owner.post(`/sales/${cheaper.id}/replace`, other))
  expect(await due(moved, second)).toEqual([500, 0])
  await checkBooks(id)
})

test('an edited purchase spreads discount and freight by the corrected prices of its phones', async () => {
  const { owner } = await startShop()
  const lines = [await phoneLine(45_000), await phoneLine(20_000)]
  const { id, kind, party_id, ...bill } = await buy(owner, {
    devices: lines,
    discount: 6500,
    extra_costs: 130,
  })
  const correction = {
    device_id: bill.lines[0]!.device_id,
    cost: 25_000,
    mode: 'khata',
    reason: 'Typed wrong',
  }
  await expectOk(owner.post('/purchases/cost', correction))
  const devices = [{ ...lines[0]!, cost: 25_000 }, lines[1]!]
  const edit = { kind, party_id, devices, discount: 6500, extra_costs: 130, paid: 0, reason: 'Reference' }
  const { lines: now } = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, edit))
  expect(now.map((line) => [line.net_cost, line.landed_cost])).toEqual([
    [21_388, 21_460],
    [17_112, 17_170],
  ])
})

test('an unchanged edit of a partly returned sale keeps all amounts to the paisa', async () => {
  const shop = await startStockedShop()
  const { owner, ali, phone } = shop
  const devices = [unitLine(phone, 37_000), unitLine(await enterPhone(owner), 12_000)]
  const goods = {
    devices,
    misc: [{ description: 'Glass', qty: 1, unit_price: 500 }],
    discount: 100,
    tax_rate: 18,
  }
  const sale = await sell(owner, { ...goods, party_id: ali.id, paid: 58_292, below_cost_ok: true })
  await expectOk(
    owner.post('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }),
  )
  const before = await readFigures(shop, 'sale', sale.id)
  const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${sale.id}`)))
  const edited = await expectOk<Sale>(
    owner.post(`/sales/${sale.id}/replace`, { ...edit, below_cost_ok: true }),
  )
  expect(await readFigures(shop, 'sale', edited.id)).toEqual(before)
})

test('an unchanged edit keeps all amounts of a sale whose return was deleted after an earlier edit', async () => {
  const shop = await startStockedShop()
  const { owner, phone, cable } = shop
  await expectOk(owner.patch('/shops/current', { phones_tax_at_import: true }))
  const devices = [unitLine(phone, 45_000), unitLine(await enterPhone(owner), 41_000)]
  const sale = await sell(owner, { devices, misc: [itemLine(cable, 1, 20_000)], tax_rate: 18, paid: 109_600 })
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[1]!.id], settlement: 'refund' }),
  )
  const replace = async (id: string, change: object = {}) => {
    const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${id}`)))
    return expectOk<Sale>(owner.post(`/sales/${id}/replace`, { ...edit, below_cost_ok: true, ...change }))
  }
  // The discount is shared by the phone of 45,000 and the cable of 20,000. The cable has 18 % tax on its 18,461.54.
  const edited = await replace(sale.id, { discount: 5000, total: 63_323.08, paid: 63_323.08 })
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Not his' }))
  const before = await readFigures(shop, 'sale', edited.id)
  expect(before.figures.total).toBe(104_323.08)
  expect(await readFigures(shop, 'sale', (await replace(edited.id)).id)).toEqual(before)
})

test('a phone whose return was deleted gets its share of the discount at the next edit of its purchase', async () => {
  const { owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 0 })
  const devices = [await phoneLine(45_000), await phoneLine(20_000)]
  const misc = [itemLine(cable, 10, 500)]
  const { id, kind, party_id, lines } = await buy(owner, { devices, misc })
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/purchase', { purchase_id: id, line_ids: [lines[1]!.id] }),
  )
  const replace = (bill: string, phones: typeof devices) => {
    const edit = { kind, party_id, devices: phones, misc, discount: 1000, paid: 0, reason: 'His discount' }
    return expectOk<Purchase>(owner.post(`/purchases/${bill}/replace`, edit))
  }
  const edited = await replace(id, devices.slice(0, 1))
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'He did not take it' }))
  const again = await replace(edited.id, devices)
  const costs = again.lines.map((line) => [line.device_id !== null, line.landed_cost])
  expect(costs).toEqual([
    [true, 44_357],
    [true, 19_714],
    [false, 4929],
  ])
})

test('changing a sale’s payment from Easypaisa to HBL moves the money to the bank account', async () => {
  const { owner, phone } = await startStockedShop()
  const easypaisa = { method: 'online', bank: 'Easypaisa' } as const
  const sale = await sell(owner, { devices: [unitLine(phone, 50_000)], paid: 50_000, payment: easypaisa })
  const edit = unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${sale.id}`)))
  await expectOk(owner.post(`/sales/${sale.id}/replace`, { ...edit, payment: hbl }))
  const accounts: { kind: string; balance: number }[] = (await owner.get('/ledger/accounts')).body
  expect(accounts.filter(({ balance }) => balance)).toMatchObject([{ kind: 'bank', balance: 50_000 }])
})

test('after a return is edited, its credit still pays the same bill, even if that bill is due later', async () => {
  const { id, owner } = await startShop()
  const { id: party_id } = await addParty(owner)
  const misc = [{ description: 'Case', qty: 1, unit_price: 1000 }]
  const returned = await sell(owner, { party_id, misc })
  const back = { invoice_id: returned.id, line_ids: [returned.lines[0]!.id], settlement: 'credit' }
  const first = await expectOk<{ id: string }>(owner.post('/returns/sale', back))
  const promised = await sell(owner, { party_id, misc, paid: 0, due_date: '2099-02-01' })
  const edit = async (oldReturn: { id: string }, changes: object) => {
    const request = { sale: { ...back, ...changes }, reason: 'Typed wrong' }
    const saved = await expectOk<{ id: string }>(owner.post(`/returns/${oldReturn.id}/replace`, request))
    await checkBooks(id)
    return { ...saved, due: (await owner.get(`/sales/${promised.id}`)).body.balance_due }
  }
  const again = await edit(first, {})
  expect(again.due).toBe(0)
  // The customer gets 300 of the returned 1,000 in cash, so only 700 pay the bill.
  const partlyRefunded = await edit(again, { refund_amount: 300 })
  expect(partlyRefunded.due).toBe(300)
  // The correction says that the goods of another bill came back.
  const other = await sell(owner, { party_id, misc: [{ ...misc[0]!, unit_price: 200 }] })
  const ofOther = { invoice_id: other.id, line_ids: [other.lines[0]!.id] }
  await edit(partlyRefunded, ofOther)
  expect((await owner.get(`/parties/${party_id}`)).body.balance).toBe(800)
})
