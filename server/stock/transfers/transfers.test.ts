import { expect, test } from 'vitest'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { CatalogueRow } from '../../../contract/catalogue.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  newImei,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'

/**
 * Starts a shop and a branch. The shop has a phone of a brand that it added itself, which cost 41,237, and cables in two batches:
 * 10 at 150 and 10 at 250.
 */
async function stockedShops(valuation = 'avg') {
  const shop = await startShop()
  const branch = await shop.openBranch()
  const { owner } = shop
  await owner.patch('/shops/current', { item_prefs: { valuation } })
  const brand = await expectOk<CatalogueRow>(owner.post('/catalogue/brands', { name: 'Chenab' }))
  const model = await expectOk<CatalogueRow>(
    owner.post('/catalogue/models', { name: 'C1', brand_id: brand.id }),
  )
  const cable = await enterItem(owner)
  const line = await phoneLine(
    41_237,
    { brand_id: brand.id, model_id: model.id },
    { asking_price: 45_000, accessories: [{ kind: 'charger', came_with: true }] },
  )
  const bought = await buy(owner, { devices: [line], misc: [itemLine(cable, 10, 250)] })
  const phone = (await owner.get(`/devices/${bought.lines[0]!.device_id}`)).body
  const send = (more = {}) =>
    owner.post('/transfers', {
      to_shop_id: branch.id,
      devices: [phone.id],
      items: [{ id: cable.id, qty: 12 }],
      ...more,
    })
  return { shop, branch, owner, phone, cable, bought, send }
}

test.each([
  { valuation: 'avg', cables: 2_400 },
  { valuation: 'fifo', cables: 2_000 },
])(
  'with $valuation, a transfer moves goods to a branch at cost, and undoing it restores both shops',
  async ({ valuation, cables }) => {
    const { shop, branch, owner, phone, cable, send } = await stockedShops(valuation)
    const before = {
      ledger: await readLedger(shop.id),
      batches: (await owner.get(`/accessories/${cable.id}`)).body,
    }
    const { id } = await expectOk<{ id: string }>(send())

    const { body: received } = await branch.owner.get(`/transfers/${id}`)
    expect(received).toMatchObject({
      direction: 'in',
      total_cost: 41_237 + cables,
      lines: [{ kind: 'device' }, { qty: 12, cost: cables }],
    })
    expect(await readLedger(branch.id)).toEqual({
      inventory: 41_237 + cables,
      branch_transfer: -41_237 - cables,
    })
    const { imei1, barcode, cost_price, asking_price, brand_name, model_name } = phone
    expect((await branch.owner.get(`/devices/${received.lines[0].device_id}`)).body).toMatchObject({
      imei1,
      barcode,
      cost_price,
      asking_price,
      brand_name,
      model_name,
      status: 'in_stock',
      accessories: [{ kind: 'charger' }],
    })
    expect((await branch.owner.get('/accessories')).body).toMatchObject([
      { sku: cable.sku, qty: 12, price: 300 },
    ])
    expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('transferred')
    const salesman = await shop.hire('salesman')
    expect(JSON.stringify((await salesman.get('/transfers')).body)).not.toMatch(/\b41237\b|cost/)

    expect((await branch.owner.post(`/transfers/${id}/undo`, { reason: 'Not ours' })).status).toBe(404)
    await expectOk(owner.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' }))
    expect((await owner.post(`/transfers/${id}/undo`, { reason: 'Once more' })).code).toBe('transfer_undone')
    expect({
      ledger: await readLedger(shop.id),
      batches: (await owner.get(`/accessories/${cable.id}`)).body,
    }).toEqual(before)
    expect(await readLedger(branch.id)).toEqual({})
    expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
      status: 'in_stock',
      source_party_name: 'Hamza',
    })
    expect((await owner.get('/transfers')).body).toMatchObject([
      { no: 'BT-000002', direction: 'in', undone_by: null },
      { no: 'BT-000001', direction: 'out', undone_by: expect.any(String) },
    ])

    await expectOk(send())
    expect((await branch.owner.get('/devices')).body).toHaveLength(1)
    for (const { id } of [shop, branch]) await checkBooks(id)
  },
)

const sendTo = (user: TestUser, to_shop_id: string, id: string) =>
  expectOk<{ id: string }>(user.post('/transfers', { to_shop_id, devices: [id] }))
const readReceivedUnitId = async (user: TestUser, transfer: { id: string }): Promise<string> =>
  (await user.get(`/transfers/${transfer.id}`)).body.lines[0].device_id

/** Every value differs from the phone as it was bought. */
const changedDetails = {
  condition: 'patched',
  patch_details: 'Battery',
  grade: 'B',
  battery_health: 81,
  battery_cycles: 310,
  ram_gb: 6,
  pta_status: 'non_pta',
  region_code: 'LL/A',
  sim_type: 'eSIM',
  sim_lock: 'locked',
  sim_lock_carrier: 'Jazz',
  sim_time_months: 3,
  warranty_months: 2,
  warranty_by: 'shop',
  serial: 'R58M123ABC',
  size_mm: 6,
  specs: { tested: 'yes' },
  asking_price: 39_500,
}
const shopFields = ['id', 'brand_id', 'model_id', 'location', 'accessories', 'source_party_name']

test('a phone that returns from a branch keeps its purchase, and can still be returned to its dealer', async () => {
  const { shop, branch, owner, phone, bought } = await stockedShops()
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  // A sale, a return and edits in the branch don't change from which purchase and seller the phone came.
  const sale = await sell(branch.owner, { devices: [unitLine({ id: there }, 45_000)] })
  await expectOk(
    branch.owner.post('/returns/sale', {
      invoice_id: sale.id,
      line_ids: [sale.lines[0]!.id],
      settlement: 'refund',
    }),
  )
  await expectOk(
    branch.owner.post(`/devices/${there}/correct-imei`, { imei1: newImei(), reason: 'One digit' }),
  )
  await expectOk(branch.owner.put(`/devices/${there}/verification`, { egadget_result: 'flagged' }))
  const [storage] = (await branch.owner.get('/catalogue/storages')).body
  const [colour] = (await branch.owner.get('/catalogue/colours')).body
  const changes = { ...changedDetails, storage_id: storage.id, colour_id: colour.id }
  await expectOk(branch.owner.patch(`/devices/${there}`, changes))
  const { body: phoneInBranch } = await branch.owner.get(`/devices/${there}`)
  expect(phoneInBranch).toMatchObject({ ...changes, verification_status: 'flagged' })

  const back = await sendTo(branch.owner, shop.id, there)
  expect(await readReceivedUnitId(owner, back)).toBe(phone.id)
  const { body: home } = await owner.get(`/devices/${phone.id}`)
  expect(home).toMatchObject({ source_party_name: 'Hamza', accessories: [{ kind: 'charger' }] })
  for (const name of [...shopFields, 'first_seen_at', 'last_event_at']) phoneInBranch[name] = home[name]
  expect(home).toEqual(phoneInBranch)
  expect((await owner.get(`/devices/${phone.id}/money`)).body.purchase).toMatchObject({ no: bought.no })

  // The branch uses its old record of the phone again, and undoing the transfer brings the phone home once more.
  const again = await sendTo(owner, branch.id, phone.id)
  expect(await readReceivedUnitId(branch.owner, again)).toBe(there)
  await expectOk(owner.post(`/transfers/${again.id}/undo`, { reason: 'Not needed' }))
  await expectOk(
    owner.post('/returns/purchase', {
      purchase_id: bought.id,
      line_ids: [bought.lines[0]!.id],
      reason_code: 'fault',
    }),
  )
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a phone that becomes faulty in a branch is faulty at home too, and can be returned to its dealer', async () => {
  const { shop, branch, owner, phone, bought } = await stockedShops()
  const breakThere = async () => {
    const sent = await sendTo(owner, branch.id, phone.id)
    const there = await readReceivedUnitId(branch.owner, sent)
    const fault = { type: 'marked_faulty', data: { faults: ['speaker'] } }
    await expectOk(branch.owner.post(`/devices/${there}/events`, fault))
    return { sent, there }
  }
  const expectFaultyAtHome = async () =>
    expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
      status: 'faulty',
      faults: ['speaker'],
    })
  const { sent } = await breakThere()
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason: 'Faulty' }))
  await expectFaultyAtHome()
  await sendTo(branch.owner, shop.id, (await breakThere()).there)
  await expectFaultyAtHome()
  const back = { purchase_id: bought.id, line_ids: [bought.lines[0]!.id], reason_code: 'fault' }
  await expectOk(owner.post('/returns/purchase', back))
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a phone that a customer returned damaged stays faulty when it is sent to a branch and back', async () => {
  const { branch, owner, phone } = await stockedShops()
  const { id, lines } = await sell(owner, { devices: [unitLine(phone, 45_000)], paid: 45_000 })
  const back = { invoice_id: id, line_ids: [lines[0]!.id], settlement: 'refund', item_condition: 'damaged' }
  await expectOk(owner.post('/returns/sale', back))
  const sent = await sendTo(owner, branch.id, phone.id)
  const there = await branch.owner.get(`/devices/${await readReceivedUnitId(branch.owner, sent)}`)
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason: 'Wrong branch' }))
  const here = await owner.get(`/devices/${phone.id}`)
  for (const { body } of [there, here]) expect(body).toMatchObject({ status: 'faulty', faults: [] })
})

test('repairs, purchases and sales of a phone can still be undone after it went to a branch and back', async () => {
  const { shop, branch, owner, phone } = await stockedShops()
  const reason = 'A mistake'
  const undo = ({ id }: { id: string }, user = owner) =>
    expectOk<{ id: string }>(user.post(`/transfers/${id}/undo`, { reason }))
  const repair = await expectOk<{ id: string }>(
    owner.post('/repairs', { device_id: phone.id, fault_text: 'Glass' }),
  )
  await expectOk(owner.post(`/repairs/${repair.id}/status`, { status: 'repaired' }))
  await expectOk(owner.post(`/repairs/${repair.id}/deliver`, {}))

  const sent = await sendTo(owner, branch.id, phone.id)
  const there = await readReceivedUnitId(branch.owner, sent)
  await undo(await sendTo(branch.owner, shop.id, there), branch.owner)
  await undo(sent)
  await expectOk(owner.post(`/repairs/${repair.id}/reopen`, { reason }))
  await expectOk(owner.post(`/repairs/${repair.id}/cancel`, { reason }))

  const sale = await sell(owner, { devices: [unitLine(phone, 45_000)] })
  const again = await buy(owner, { devices: [await phoneLine(38_000, { imei1: phone.imei1 })] })
  await undo(await sendTo(owner, branch.id, phone.id))
  await expectOk(owner.post(`/purchases/${again.id}/void`, { reason }))
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason }))
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')
  await checkBooks(shop.id)
})

test('a phone sold by a branch can be returned there only after its mistaken purchase at home is deleted', async () => {
  const { shop, branch, owner, phone } = await stockedShops()
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  const sale = await sell(branch.owner, { devices: [unitLine({ id: there }, 45_000)] })
  const bought = await buy(owner, { devices: [await phoneLine(38_000, { imei1: phone.imei1 })] })
  const sent = await sendTo(owner, branch.id, phone.id)
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason: 'Wrong phone' }))
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }
  expect((await branch.owner.post('/returns/sale', back)).code).toBe('stands_in_branch')

  await expectOk(owner.post(`/purchases/${bought.id}/void`, { reason: 'Wrong phone' }))
  await expectOk(branch.owner.post('/returns/sale', back))
  expect((await branch.owner.get(`/devices/${there}`)).body.status).toBe('in_stock')
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a phone returned to its dealer is still marked as returned after a mistaken transfer from a branch is undone', async () => {
  const { shop, branch, owner, phone, bought } = await stockedShops()
  const back = { purchase_id: bought.id, line_ids: [bought.lines[0]!.id] }
  const { id: givenBack } = await expectOk<{ id: string }>(owner.post('/returns/purchase', back))
  const wrong = await buy(branch.owner, { devices: [await phoneLine(38_000, { imei1: phone.imei1 })] })
  const sent = await sendTo(branch.owner, shop.id, wrong.lines[0]!.device_id!)
  await expectOk(branch.owner.post(`/transfers/${sent.id}/undo`, { reason: 'Wrong phone' }))
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('returned_to_supplier')

  await expectOk(branch.owner.post(`/purchases/${wrong.id}/void`, { reason: 'Wrong phone' }))
  await expectOk(owner.post(`/returns/${givenBack}/void`, { reason: 'It stays' }))
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a purchase cannot be deleted while its phone is in a branch, but can be after the phone returns unchanged', async () => {
  const { shop, branch, owner, phone, bought } = await stockedShops()
  const line = (cost: number) =>
    phoneLine(cost, { brand_id: phone.brand_id, model_id: phone.model_id, imei1: phone.imei1 })
  const blockers = async (id = bought.id) => (await owner.get(`/delete-check/purchase/${id}`)).body.blockers
  const sent = await sendTo(owner, branch.id, phone.id)
  expect(await blockers()).toMatchObject([
    { code: 'in_branch', who: 'Bilal Mobiles Township', ref: 'BT-000001', to: `/transfers/${sent.id}` },
  ])
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason: 'Wrong branch' }))
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  const mistake = await sendTo(branch.owner, shop.id, there)
  await expectOk(branch.owner.post(`/transfers/${mistake.id}/undo`, { reason: 'Stays here' }))
  expect(await blockers()).toMatchObject([{ code: 'in_branch' }])
  const back = await sendTo(branch.owner, shop.id, there)
  expect(await blockers()).toEqual([])

  // The purchase can be edited, and then deleted.
  const corrected = await expectOk<Purchase>(
    owner.post(`/purchases/${bought.id}/replace`, {
      kind: 'supplier',
      party_id: bought.party_id,
      devices: [await line(40_000)],
      paid: 0,
      reason: 'Wrong price',
    }),
  )
  expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
    status: 'in_stock',
    cost_price: 40_000,
  })
  await expectOk(owner.post(`/purchases/${corrected.id}/void`, { reason: 'Never came' }))
  expect((await branch.owner.post(`/transfers/${back.id}/undo`, { reason: 'Ours' })).code).toBe(
    'moved_on_in_branch',
  )
  for (const { id } of [shop, branch]) await checkBooks(id)

  // A repair in the branch has raised the cost of the phone. If the purchase were deleted, the cost of the repair would stay in
  // the books.
  const again = await buy(owner, { devices: [await line(39_000)] })
  const repaired = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  const job = await expectOk<{ id: string }>(
    branch.owner.post('/repairs', { device_id: repaired, fault_text: 'Speaker' }),
  )
  await expectOk(branch.owner.post(`/repairs/${job.id}/status`, { status: 'repaired' }))
  await expectOk(branch.owner.post(`/repairs/${job.id}/deliver`, { outside_cost: 500 }))
  await sendTo(branch.owner, shop.id, repaired)
  expect(await blockers(again.id)).toMatchObject([{ code: 'went_out_and_back' }])
  await checkBooks(shop.id)
})

test('looking up an IMEI shows whether the phone is in the stock of another branch', async () => {
  const { branch, owner, phone } = await stockedShops()
  const lookUp = async () => (await branch.owner.get(`/devices/imei/${phone.imei1}`)).body
  expect(await lookUp()).toMatchObject({ found: false, in_branch: 'Bilal Mobiles' })
  await sell(owner, { devices: [unitLine(phone, 45_000)] })
  expect((await lookUp()).in_branch).toBeUndefined()
})

test('a missing or sold phone cannot return to stock while another branch that bought it has it in stock', async () => {
  const { shop, branch, owner, phone } = await stockedShops()
  const sold = await enterPhone(owner)
  let sale = await sell(owner, { devices: [unitLine(sold, 45_000)] })
  await expectOk(
    owner.post(`/devices/${phone.id}/use-for-parts`, { parts: [], note: 'Not on the shelf', missing: true }),
  )
  const lines = [
    await phoneLine(38_000, { imei1: phone.imei1 }),
    await phoneLine(39_000, { imei1: sold.imei1 }),
  ]
  const bought = await buy(branch.owner, { devices: lines })

  const comeBack = async () => [
    await owner.post(`/devices/${phone.id}/turned-up`),
    await owner.post(`/sales/${sale.id}/void`, { reason: 'Typed twice' }),
  ]
  const refused = await comeBack()
  expect(refused.map(({ code }) => code)).toEqual(['stands_in_branch', 'stands_in_branch'])
  expect(refused[0]!.body.error.message_en).toContain('in the stock of Bilal Mobiles Township')
  const corrected = { devices: [unitLine(sold, 44_000)], paid: 44_000, reason: 'Wrong price' }
  sale = await expectOk(owner.post(`/sales/${sale.id}/replace`, corrected))

  await expectOk(branch.owner.post(`/purchases/${bought.id}/void`, { reason: 'Not ours' }))
  expect((await comeBack()).map(({ status }) => status)).toEqual([200, 204])
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('the sale of a phone can be deleted if another branch already had the same phone in stock before the sale', async () => {
  const { branch, owner, phone } = await stockedShops()
  await enterPhone(branch.owner, { imei1: phone.imei1 })
  const sale = await sell(owner, { devices: [unitLine(phone, 45_000)] })
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'Typed twice' }))
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')
})

test('a phone that was sent to a branch can be bought again only after the branch has sold it', async () => {
  const { shop, branch, owner, phone } = await stockedShops()
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  const purchase = {
    ...{ kind: 'supplier', party_id: (await addParty(owner)).id, paid: 39_000 },
    devices: [await phoneLine(39_000, { imei1: phone.imei1 })],
  }
  const { code, body } = await owner.post('/purchases', purchase)
  expect(code).toBe('sent_to_branch')
  expect(body.error.message_en).toContain('in stock there. Send it back')
  await sell(branch.owner, { devices: [unitLine({ id: there }, 45_000)] })
  await expectOk(owner.post('/purchases', purchase))
  expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
    status: 'in_stock',
    cost_price: 39_000,
  })
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a purchase can be edited even if a branch has one of its phones in stock, too', async () => {
  const { shop, branch, owner, phone } = await stockedShops()
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  await sell(branch.owner, { devices: [unitLine({ id: there }, 45_000)] })
  const line = await phoneLine(39_000, { imei1: phone.imei1 })
  const otherLine = await phoneLine(20_000)
  const { id, party_id } = await buy(owner, { devices: [line, otherLine] })
  await buy(branch.owner, { devices: [line] })
  const edit = { kind: 'supplier', party_id, paid: 0, devices: [line, { ...otherLine, cost: 21_000 }] }
  const edited = await expectOk<Purchase>(
    owner.post(`/purchases/${id}/replace`, { ...edit, reason: 'Typed wrong' }),
  )
  expect(edited.total).toBe(60_000)
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a phone that a branch sold and bought again cannot be returned to its first dealer', async () => {
  const { shop, branch, owner, phone, bought } = await stockedShops()
  const there = await readReceivedUnitId(branch.owner, await sendTo(owner, branch.id, phone.id))
  await sell(branch.owner, { devices: [unitLine({ id: there }, 45_000)] })
  await buy(branch.owner, { devices: [await phoneLine(38_000, { imei1: phone.imei1 })] })
  await sendTo(branch.owner, shop.id, there)
  expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
    ...{ status: 'in_stock', source_party_name: null, cost_price: 38_000 },
  })
  const back = { purchase_id: bought.id, line_ids: [bought.lines[0]!.id] }
  expect((await owner.post('/returns/purchase', back)).code).toBe('not_returnable')
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('a box item that the dealer still owes is listed in the branch that has the phone', async () => {
  const { owner, openBranch } = await startShop()
  const branch = await openBranch()
  const line = await phoneLine(
    40_000,
    {},
    { accessories: [{ kind: 'charger', came_with: false, pending_from: 'vendor' }] },
  )
  const { lines } = await buy(owner, { devices: [line] })
  const pending = async (user: typeof owner) => (await user.get('/accessories/pending')).body
  const send = () =>
    expectOk<{ id: string }>(
      owner.post('/transfers', { to_shop_id: branch.id, devices: [lines[0]!.device_id] }),
    )
  const undo = ({ id }: { id: string }) =>
    expectOk(owner.post(`/transfers/${id}/undo`, { reason: 'Not needed' }))
  const owed = [{ kind: 'charger', pending_from: 'vendor', party_name: 'Hamza' }]

  const first = await send()
  expect([await pending(owner), await pending(branch.owner)]).toMatchObject([[], owed])
  await undo(first)
  expect([await pending(owner), await pending(branch.owner)]).toMatchObject([owed, []])
  const second = await send()
  const [charger] = await pending(branch.owner)
  await expectOk(branch.owner.post(`/accessories/pending/${charger.item_id}/deliver`))
  await undo(second)
  expect(await pending(owner)).toEqual([])
  expect((await owner.get(`/devices/${lines[0]!.device_id}`)).body.accessories).toMatchObject([
    { kind: 'charger', came_with: true },
  ])
})

test('transferred pieces are added to the item with the same code, even if its name differs', async () => {
  const { shop, branch, owner, cable, send } = await stockedShops()
  // A dealer of the branch happens to use the same code for this item.
  const dealerCode = { party_id: (await addParty(branch.owner)).id, sku: cable.sku }
  const theirs = await enterItem(branch.owner, {
    name: 'cable',
    price: 350,
    opening_qty: 2,
    brand: 'Baseus',
    supplier_skus: [dealerCode, { sku: cable.sku }],
  })
  await enterItem(branch.owner, { color: 'Black', name: 'Cover' })
  const cover = await enterItem(owner, { color: 'White', name: 'Cover' })
  await expectOk(
    send({
      items: [
        { id: cable.id, qty: 4 },
        { id: cover.id, qty: 1 },
      ],
    }),
  )
  const stock = async (user: TestUser) =>
    (await user.get('/accessories')).body.map((item: AccessoryItem) => [
      item.name,
      item.color,
      item.qty,
      item.price,
    ])
  expect(await stock(branch.owner)).toEqual([
    ['cable', null, 6, 350],
    ['Cover', 'Black', 10, 300],
    ['Cover', 'White', 1, 300],
  ])
  expect((await branch.owner.get(`/barcodes/lookup?code=${cable.sku}`)).body.item).toMatchObject({
    id: theirs.id,
  })
  const listed = (await branch.owner.get('/accessories')).body
  expect(listed.find(({ id }: AccessoryItem) => id === theirs.id).codes).toContain(cable.sku)

  // The shared code still identifies the item after the branch has renamed it.
  const { supplier_skus } = (await branch.owner.get(`/accessories/${theirs.id}`)).body
  await expectOk(branch.owner.patch(`/accessories/${theirs.id}`, { name: 'Type C', supplier_skus }))
  await expectOk(branch.owner.post('/transfers', { to_shop_id: shop.id, items: [{ id: theirs.id, qty: 6 }] }))
  expect(await stock(owner)).toEqual([
    ['Cable', null, 22, 300],
    ['Cover', 'White', 9, 300],
  ])
  // A third branch also gets a single item, whichever shop sends first.
  const third = await shop.openBranch('Bilal Mobiles Johar Town')
  const sendThere = (user: TestUser, id: string) =>
    expectOk(user.post('/transfers', { to_shop_id: third.id, items: [{ id, qty: 1 }] }))
  await expectOk(send({ devices: [], items: [{ id: cable.id, qty: 2 }] }))
  await sendThere(branch.owner, theirs.id)
  await sendThere(owner, cable.id)
  expect(await stock(third.owner)).toEqual([['Type C', null, 2, 350]])
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('transferred items with the same barcode are merged only if their other details match, too', async () => {
  const { branch, owner, send } = await stockedShops()
  const cover = { name: 'Silicone cover', color: 'Black', supplier_skus: [{ sku: '6971234567890' }] }
  const [black, blue] = [await enterItem(owner, cover), await enterItem(owner, { ...cover, color: 'Blue' })]
  await enterItem(branch.owner, { ...cover, name: 'silicone cover' })
  const items = [
    { id: black.id, qty: 1 },
    { id: blue.id, qty: 2 },
  ]
  await expectOk(send({ devices: [], items }))
  const stock: AccessoryItem[] = (await branch.owner.get('/accessories')).body
  expect(stock.map(({ color, qty }) => [color, qty])).toEqual([
    ['Blue', 2],
    ['Black', 11],
  ])
})

test('undoing a transfer removes the item it created, and later pieces go to an item that got its code since', async () => {
  const { branch, owner, cable, send } = await stockedShops()
  const items = [{ id: cable.id, qty: 3 }]
  const countOf = async () =>
    (await branch.owner.get('/accessories')).body.map(({ name, qty }: AccessoryItem) => [name, qty])
  const { id } = await expectOk<{ id: string }>(send({ devices: [], items }))
  expect(await countOf()).toEqual([['Cable', 3]])
  await expectOk(owner.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' }))
  expect(await countOf()).toEqual([])
  await enterItem(branch.owner, { name: 'Long cable', supplier_skus: [{ sku: cable.sku }] })
  await expectOk(send({ devices: [], items }))
  expect(await countOf()).toEqual([['Long cable', 13]])
})

test('the bill of an open repair can still be saved after the transfer that brought its spare part is undone', async () => {
  const { shop, branch, owner, cable, send } = await stockedShops()
  const sent = await expectOk<{ id: string }>(send({ devices: [] }))
  const [there] = (await branch.owner.get('/accessories')).body
  const repairRequest = {
    party_id: (await addParty(branch.owner)).id,
    device_desc: 'A15',
    fault_text: 'Charging',
  }
  const job = await expectOk<{ id: string }>(branch.owner.post('/repairs', repairRequest))
  const part = { description: cable.name, accessory_id: there.id, qty: 1, unit_price: 300 }
  const saveBill = () => expectOk(branch.owner.put(`/repairs/${job.id}/parts`, [part]))
  await saveBill()
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason: 'Wrong branch' }))
  await saveBill()
  for (const { id } of [shop, branch]) await checkBooks(id)
})

test('an invalid transfer is rejected, and nothing is moved', async () => {
  const { shop, branch, owner, phone, cable, send } = await stockedShops()
  const lent = await enterPhone(owner)
  await expectOk(owner.post('/loans', { device_id: lent.id, party_id: (await addParty(owner)).id }))
  const manager = await shop.hire('manager')
  const refused = [
    [await send({ devices: [], items: [] }), 'nothing_to_send'],
    [await send({ to_shop_id: shop.id }), 'no_such_branch'],
    [await send({ to_shop_id: (await startShop()).id }), 'no_such_branch'],
    [await manager.post('/transfers', { to_shop_id: branch.id, devices: [phone.id] }), 'no_such_branch'],
    [await send({ devices: [phone.id, lent.id] }), 'unit_not_free'],
    [await send({ items: [{ id: cable.id, qty: 21 }] }), 'no_stock'],
  ] as const
  expect(refused.map(([answer]) => answer.code)).toEqual(refused.map(([, code]) => code))
  await enterPhone(branch.owner, { imei1: phone.imei1 })
  expect((await send()).code).toBe('already_in_branch')
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')
  expect((await owner.get('/transfers')).body).toEqual([])
})

test('the transfers of both shops are listed newest first, and paginated', async () => {
  const { branch, owner, phone } = await stockedShops()
  const sent = []
  for (let times = 2; times--; ) {
    sent.unshift(await sendTo(owner, branch.id, phone.id))
    if (times)
      sent.unshift(
        await expectOk<{ id: string }>(owner.post(`/transfers/${sent[0]!.id}/undo`, { reason: 'Later' })),
      )
  }
  for (const user of [owner, branch.owner]) {
    const ids = async (query = '') =>
      (await user.get(`/transfers${query}`)).body.map(({ id }: { id: string }) => id)
    expect(await ids()).toEqual(sent.map(({ id }) => id))
    expect(await ids(`?before=${sent[0]!.id}`)).toEqual(sent.slice(1).map(({ id }) => id))
  }
  const stranger = await startShop()
  expect((await stranger.owner.get(`/transfers?before=${sent[0]!.id}`)).code).toBe('not_found')
})

test('a manager without access to the branch cannot undo a transfer, and the error names the branch', async () => {
  const { shop, owner, send } = await stockedShops()
  await expectOk(send())
  const [{ id, other_shop }] = (await owner.get('/transfers')).body
  const manager = await shop.hire('manager')
  const { code, body } = await manager.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' })
  expect(code).toBe('not_in_its_branch')
  expect(JSON.stringify(body)).toContain(other_shop)
})

test.each(['phone', 'cable'])(
  'a transfer cannot be undone after the branch has sold a %s from it',
  async (sold) => {
    const { shop, branch, owner, send } = await stockedShops()
    const answers = await Promise.all([send(), send()])
    expect(answers.map(({ status }) => status).sort()).toEqual([200, 409])
    const [{ id, lines }] = (await branch.owner.get('/transfers')).body
    await sell(
      branch.owner,
      sold === 'phone'
        ? { devices: [unitLine({ id: lines[0].device_id }, 45_000)] }
        : { misc: [itemLine({ id: lines[1].item_id, name: 'Cable' }, 1, 300)] },
    )
    expect((await owner.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' })).code).toBe(
      'moved_on_in_branch',
    )
    for (const { id } of [shop, branch]) await checkBooks(id)
  },
)

test.each(['in stock', 'in a third branch'])(
  'a phone can be sent to a shop in which its IMEI is the barcode of another phone that is %s',
  async (place) => {
    const home = await startShop()
    const [branch, thirdBranch] = [await home.openBranch(), await home.openBranch()]
    const choices = { type: 'code128', prefix: 'VQ', value_mode: 'imei', start_number: 1 }
    for (const { owner } of [home, branch]) await expectOk(owner.patch('/barcodes/settings', choices))
    // The two phones were in each other's boxes, so the first one was entered with the wrong IMEI.
    const [imei1, rightImei] = [newImei(), newImei()]
    const first = await enterPhone(home.owner, { imei1 })
    await expectOk(
      home.owner.post(`/devices/${first.id}/correct-imei`, { imei1: rightImei, reason: 'Wrong box' }),
    )
    const second = await enterPhone(branch.owner, { imei1, cost_price: 30_000 })
    if (place !== 'in stock') await sendTo(home.owner, thirdBranch.id, first.id)

    const secondAtHome = await readReceivedUnitId(home.owner, await sendTo(branch.owner, home.id, second.id))
    expect((await home.owner.get(`/devices/${first.id}`)).body).toMatchObject({
      imei1: rightImei,
      barcode: imei1,
    })
    expect((await home.owner.get(`/devices/${secondAtHome}`)).body).toMatchObject({
      imei1,
      cost_price: 30_000,
    })
    if (place === 'in stock') await sendTo(home.owner, branch.id, first.id)
    for (const { id } of [home, branch, thirdBranch]) await checkBooks(id)
  },
)
