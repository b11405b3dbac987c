/*
 * Follows units through the stock routes, from entry and purchase to loan, sale and return, and
 * checks what the lists, histories, counts and scans say about them. The tests start fresh shops,
 * build up stock through the testing helpers and read it back as the owner or a salesman. Stock
 * adds up within a test, so expected barcodes, totals and list orders depend on the order of the
 * entries. Where money is booked, some tests also compare the ledger, and the one about age moves
 * the clock.
 */
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import type { Device, DeviceHistoryEntry } from '../../contract/stock/devices.ts'
import type { PendingBoxItem } from '../../contract/stock/from-items.ts'
import { daysInStock } from '../../contract/stock/lists.ts'
import type { Loan } from '../../contract/stock/loans.ts'
import type { BoxItemKind } from '../../contract/stock/values.ts'
import { checkBooks } from '../testing/books.ts'
import {
  addParty,
  aPhone,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  findModel,
  newImei,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { startShop, type TestUser } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

/**
 * Turns the helper's default phone into a laptop, which may be entered with neither an IMEI nor a
 * serial.
 */
const laptop = { category: 'laptop', imei1: null } as const

test('old stock is booked as equity, and barcodes continue one sequence across units, items and branches', async () => {
  const { id, owner, openBranch } = await startShop()
  const phone = await enterPhone(owner, {
    accessories: [{ kind: 'charger', came_with: false, pending_from: 'vendor' }],
  })
  // Takes the third number by hand and in lower case. The automatic sequence must later skip it,
  // so the laptop gets 4 and not 3.
  await enterPhone(owner, { barcode: 'vq000003' })
  const item = await enterItem(owner)
  const unnumbered = await enterPhone((await openBranch()).owner, laptop)

  // A unit without an IMEI or serial carries its barcode in imei1, which is why the laptop is
  // compared by that field.
  expect([phone.barcode, item.sku, unnumbered.imei1]).toEqual(['VQ000001', 'VQ000002', 'VQ000004'])
  expect(phone).toMatchObject({
    status: 'in_stock',
    accessories: [{ kind: 'charger', pending_from: 'vendor' }],
  })
  expect((await owner.get(`/devices/${phone.id}/history`)).body).toMatchObject([
    { type: 'barcode_assigned' },
    { type: 'purchased', document_type: 'opening_stock', amount: 40_000 },
  ])
  // Two phones at 40,000 and an item worth 1,500 make 81,500. The laptop is missing from the sum
  // because it belongs to the branch.
  expect(await readLedger(id)).toEqual({ inventory: 81_500, equity: -81_500 })
  await checkBooks(id)
})

test('an invalid or duplicate unit is rejected, and nothing is booked', async () => {
  const { id, owner } = await startShop()
  const held = await enterPhone(owner, { imei2: newImei() })
  await enterPhone(owner, { ...laptop, serial: 'C02-AB-1234' })
  // An IMEI must be unique across both IMEI fields, and a barcode may not repeat an IMEI either.
  // The two laptop serials differ only in case and dashes: both become C02AB1234. The last case
  // replaces the model but not the brand, so the pair does not exist in the catalogue.
  const cases = [
    ['duplicate_imei', { imei1: held.imei1 }],
    ['duplicate_imei', { imei1: held.imei2 }],
    ['duplicate_imei', { imei2: held.imei1 }],
    ['duplicate_imei', { ...laptop, serial: 'c02ab12-34' }],
    ['bad_imei', { imei1: '12345' }],
    ['bad_imei', { imei1: null }],
    ['bad_serial', { category: 'tablet' }],
    ['barcode_taken', { barcode: held.barcode }],
    ['barcode_taken', { barcode: held.imei1 }],
    [
      'lock_still_on',
      { category: 'watch', serial: 'W1234', condition: 'used', lock_checks: { paired: 'not_cleared' } },
    ],
    ['not_found', { model_id: (await findModel('iPhone 13')).model_id }],
  ] as const
  for (const [code, details] of cases) {
    // The helper fills in the other details, so that the listed ones cause the refusal. The cost
    // of 1 would show up in the final ledger sum if a refused unit were booked.
    const answer = await owner.post('/devices/opening-stock', { ...(await aPhone(details)), cost_price: 1 })
    expect(answer.code, JSON.stringify(details)).toBe(code)
  }
  expect(await readLedger(id)).toEqual({ inventory: 80_000, equity: -80_000 })
})

test('stock filters and search return the matching units, and the stock summary counts them', async () => {
  const { owner } = await startShop()
  // The percent sign in the location is there for the search further down.
  const plain = await enterPhone(owner, { location: 'Rack 50%' })
  const faulty = await enterPhone(owner, {
    ...(await findModel('iPhone 13')),
    condition: 'used',
    faults: ['no torch'],
    asking_price: 90_000,
  })
  // The lock_type allows the missing IMEI, and lock_checked keeps this unit out of the
  // lock_unchecked filter.
  const locked = await enterPhone(owner, {
    imei1: null,
    condition: 'used',
    lock_type: 'icloud',
    lock_checked: true,
    cost_price: 5000,
  })
  // Lists with several units are newest first. The price limit of 45,000 leaves out the faulty
  // phone at 90,000, and age_min=1 finds nothing because the units arrived today. The search for
  // %25 is a decoded percent sign: as a wildcard it would match all three units, but it must find
  // only the one with that sign in its location.
  const expected = {
    'sellable=true': [plain],
    'inspection=true': [locked],
    'locked=true': [locked],
    'status=faulty': [faulty],
    'status=in_stock&with_faulty=true': [locked, faulty, plain],
    'statuses=sold,faulty': [faulty],
    'lock_unchecked=true': [faulty],
    'conditions=used&price_max=45000': [locked],
    'cost_max=5000': [locked],
    'age_min=1': [],
    [`q=${plain.imei1.slice(-6)}`]: [plain],
    'q=apple+13': [faulty],
    'q=%25': [plain],
  }
  for (const [query, units] of Object.entries(expected))
    expect((await owner.get(`/devices?${query}`)).body, query).toEqual(units)
  // The value is 40,000 + 40,000 + 5,000. Locked and faulty units count as on hand, but only the
  // plain phone is available.
  expect((await owner.get('/devices/stock-status')).body).toMatchObject({
    units: { on_hand: 3, available: 1, inspection: 1, locked: 1, faulty: 1 },
    by_kind: { phone: 3, laptop: 0 },
    value_cost: 85_000,
  })
  // Built-in faults come first and the shop's own words after them, so the typed fault follows the
  // last built-in one.
  expect((await owner.get('/devices/options')).body.faults.slice(-2)).toEqual(['dead', 'no torch'])
})

test('the units of a bill are listed even after they were sold, but not for another shop', async () => {
  const { owner } = await startShop()
  const purchase = await buy(owner, { devices: [await phoneLine(), await phoneLine()] })
  // This phone is on neither bill and must not appear in the lists below.
  await enterPhone(owner)
  const units = purchase.lines.map((line) => line.device_id!)
  const sale = await sell(owner, { devices: [{ device_id: units[0]!, price: 50_000 }] })
  // The ids are sorted because this test is about which units are listed, not about their order.
  const listOf = async (user: TestUser, bill: { id: string }) =>
    (await expectOk<Device[]>(user.get(`/devices?bill_id=${bill.id}`))).map(({ id }) => id).sort()
  expect(await listOf(owner, purchase)).toEqual([...units].sort())
  expect(await listOf(owner, sale)).toEqual([units[0]])
  expect(await listOf((await startShop()).owner, sale)).toEqual([])
})

test('sellers, buyers, box items and histories of several phones are not mixed up', async () => {
  const { id, owner, hire } = await startShop()
  const usman = await hire('salesman')
  const [hamza, madina, ali, sana] = [
    await addParty(owner, 'Hamza'),
    await addParty(owner, 'Madina'),
    await addParty(owner, 'Ali'),
    await addParty(owner, 'Sana'),
  ]
  const inDays = (days: number) => addDays(shopDay(new Date()), days)
  // Buys one phone with one box item that the seller still owes, and returns the id of the new
  // unit.
  const take = async (party: { id: string }, cost: number, asking_price: number, owed: BoxItemKind) => {
    const accessories = [
      { kind: owed, came_with: false, pending_from: 'vendor', expected_at: inDays(2) },
    ] as const
    const line = await phoneLine(cost, {}, { asking_price, accessories: [...accessories] })
    return (await buy(owner, { party_id: party.id, devices: [line] })).lines[0]!.device_id!
  }
  // The sellers alternate and the amounts all differ, so that a value taken from another phone's
  // row is noticed.
  const [kept, lent, one, other] = [
    await take(hamza, 40_000, 45_000, 'box'),
    await take(madina, 31_000, 36_500, 'cable'),
    await take(hamza, 20_000, 26_000, 'charger'),
    await take(madina, 10_000, 17_000, 'charger'),
  ]
  await expectOk(owner.post(`/devices/${kept}/reserve`, { party_id: ali.id }))
  const loans = [lent, other].map((device_id) =>
    expectOk<Loan>(usman.post('/loans', { device_id, party_id: ali.id })),
  )
  // This phone is lent to one party, returned, and then sold to another, so its history has to
  // name both.
  await expectOk(owner.post(`/loans/${(await loans[1]!).id}/return`))
  const sale = await sell(usman, {
    party_id: sana.id,
    devices: [
      { ...unitLine({ id: one }, 26_000), accessories_given: ['box'] },
      {
        ...unitLine({ id: other }, 17_000),
        accessories_pending: [{ kind: 'cable', promised_at: inDays(5) }],
      },
    ],
  })

  // Puts the fields that joins could mix up into one row: amounts, the three party names, and the
  // history as short texts.
  const read = async (unit: string) => {
    const { body: device } = await owner.get(`/devices/${unit}`)
    const { body: history } = await owner.get(`/devices/${unit}/history`)
    return [
      ...[device.status, device.cost_price, device.asking_price],
      ...[device.source_party_name, device.reserved_party_name, device.current_party_name],
      history.map((line: DeviceHistoryEntry) => [line.type, line.user_name, line.party_name].join(' ')),
    ]
  }
  // The space at the end of the first text stays, because join writes a missing party name as an
  // empty string.
  const cameFrom = (seller: string) => ['barcode_assigned Bilal ', `purchased Bilal ${seller}`]
  expect(await Promise.all([kept, lent, one, other].map(read))).toEqual([
    ['in_stock', 40_000, 45_000, 'Hamza', 'Ali', null, [...cameFrom('Hamza'), 'reserved Bilal Ali']],
    ['on_loan', 31_000, 36_500, 'Madina', null, 'Ali', [...cameFrom('Madina'), 'loaned_out salesman Ali']],
    ['sold', 20_000, 26_000, 'Hamza', null, 'Sana', [...cameFrom('Hamza'), 'sold salesman Sana']],
    [
      ...['sold', 10_000, 17_000, 'Madina', null, 'Sana'],
      [...cameFrom('Madina'), 'loaned_out salesman Ali', 'loan_returned Bilal Ali', 'sold salesman Sana'],
    ],
  ])
  const found = async (query: string) =>
    (await owner.get(`/devices?${query}`)).body.map((unit: Device) => unit.id).sort()
  expect(await found(`supplier_id=${hamza.id}`)).toEqual([kept, one].sort())
  // The range applies to the asking price. The first phone cost 40,000, which lies inside it, but
  // its asking price of 45,000 does not.
  expect(await found('price_min=36000&price_max=40500')).toEqual([lent])
  expect((await owner.get('/loans?status=out')).body).toMatchObject([{ device_id: lent, party_name: 'Ali' }])

  const pending = async () =>
    (await owner.get('/accessories/pending')).body.map((thing: PendingBoxItem) => [
      ...[thing.kind, thing.party_name, thing.expected_at, thing.promised_to_customer_at],
    ])
  // What a seller owes has a date in expected_at, and what the shop owes a buyer has one in
  // promised_to_customer_at; the other date is null.
  const owedBySellers = [
    ['box', 'Hamza', inDays(2), null],
    ['cable', 'Madina', inDays(2), null],
    ['charger', 'Hamza', inDays(2), null],
    ['charger', 'Madina', inDays(2), null],
  ]
  expect(await pending()).toEqual([...owedBySellers, ['cable', 'Sana', null, inDays(5)]])
  expect((await owner.get(`/sales/${sale.id}`)).body.lines).toMatchObject([
    { accessories_given: ['box'], accessories_pending: [] },
    { accessories_given: [], accessories_pending: [{ kind: 'cable' }] },
  ])
  // Only the first phone of the sale comes back. The cable was promised with the second one, so
  // the 5 entries must remain.
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  expect(await pending(), 'the cable for her other phone is no longer pending').toHaveLength(5)
  await checkBooks(id)
})

test('days in stock count from the arrival of a unit to its sale, whatever is edited in between', async () => {
  const { owner } = await startShop()
  await travelTo('2026-01-01')
  const old = await enterPhone(owner)
  await travelTo('2026-01-02')
  const sold = await enterPhone(owner)
  await travelTo('2026-01-11')
  await sell(owner, { devices: [unitLine(sold, 45_000)] })
  const young = await enterPhone(owner)
  await travelTo('2026-01-31')
  // Editing a unit late must not restart its days in stock.
  await expectOk(owner.patch(`/devices/${old.id}`, { location: 'On the top shelf' }))

  const list = async (query: string) =>
    (await expectOk<Device[]>(owner.get(`/devices?${query}`))).map(({ id }) => id)
  expect(await list('status=in_stock')).toEqual([young.id, old.id])
  // On 31 January the old phone has been in stock for 30 days and the young one for 20, so a
  // minimum of 11 finds both and 21 only the old one.
  expect(await list('age_min=11')).toEqual([young.id, old.id])
  expect(await list('age_min=21')).toEqual([old.id])
  const units = await expectOk<Device[]>(owner.get('/devices'))
  const days = Object.fromEntries(units.map((unit) => [unit.id, daysInStock(unit)]))
  // The days of the sold phone stop at its sale: from 2 to 11 January is 9, although the clock now
  // stands at 31 January.
  expect(days).toEqual({ [old.id]: 30, [sold.id]: 9, [young.id]: 20 })
  const sheet = String((await owner.get('/exports/stock?status=all&cols=days&sort=oldest&format=csv')).body)
  // The days are the last column, so the pattern finds them between a comma and the carriage
  // return. Oldest first means by arrival, which puts the sold phone in the middle.
  expect(sheet.match(/,(9|20|30)\r/g)).toEqual([',30\r', ',9\r', ',20\r'])
})

test('a salesman sees no costs of units and items', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  // Both costs end in 777.77, so one search text finds either of them in any answer.
  const phone = await enterPhone(owner, { cost_price: 41_777.77 })
  const item = await enterItem(owner, { opening_qty: 1, opening_cost: 777.77, price: 900 })
  const paths = [
    '/devices',
    `/devices/${phone.id}`,
    `/devices/${phone.id}/history`,
    `/devices/imei/${phone.imei1}`,
    '/devices/stock-status',
    '/accessories',
    `/accessories/${item.id}`,
  ]
  for (const path of paths) {
    expect(JSON.stringify((await owner.get(path)).body), path).toContain('777.77')
    // A cost could also leak through a calculated amount: 122.23 is the item's price of 900 less
    // its cost, and 555.54 ends the total stock value of 42,555.54.
    expect(JSON.stringify((await salesman.get(path)).body), path).not.toMatch(/777\.77|122\.23|555\.54/)
  }
  // The phone cost far more than 1 and is still listed. If the cost filter worked for a salesman,
  // he could find out a cost by trying limits.
  expect((await salesman.get('/devices?cost_max=1')).body).toHaveLength(1)
})

test('a scanned code finds its unit or item, unless several have the same manufacturer or dealer code', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, { imei2: newImei(), serial: 'R5-8N12', manufacturer_code: '8806095' })
  const item = await enterItem(owner, { supplier_skus: [{ sku: 'hx-9' }] })
  // Returns the id of what was found, or the kind of the answer if the code does not lead to a
  // single thing to sell.
  const scan = async (code: string | null) => {
    const { body } = await owner.get(`/barcodes/lookup?code=${code}`)
    return body.sellable ? (body.device ?? body.item).id : body.kind
  }
  // The serial was entered as R5-8N12 and is scanned without the dash and in lower case.
  for (const code of [phone.imei1, phone.imei2, 'r58n12', phone.barcode, '8806095'])
    expect(await scan(code), `${code}`).toBe(phone.id)
  for (const code of [item.sku, 'HX-9']) expect(await scan(code)).toBe(item.id)
  expect((await owner.get('/accessories?q=hx-9')).body).toMatchObject([{ id: item.id }])
  await enterPhone(owner, { manufacturer_code: '8806095' })
  // The first phone can no longer be told from the second by this code, so neither is returned.
  expect(await scan('8806095')).toBe('none')
  // The dealer code differs from that of the first item only in case and counts as the same. Two
  // items give the kind items, whereas two units gave none.
  await enterItem(owner, { opening_qty: 5, supplier_skus: [{ sku: 'HX-9' }] })
  expect(await scan('hx-9')).toBe('items')
})
