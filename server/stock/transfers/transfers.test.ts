import { expect, test } from 'vitest'
import type { CatalogueRow } from '../../../contract/catalogue.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  phoneLine,
  piecesOf,
  readLedger,
  saved,
  sell,
  unitAt,
} from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

/** A phone of the shop's own brand that cost 41,237, and cables in two batches: 10 at 150 and 10 at 250. */
async function stockedShops(valuation = 'avg') {
  const shop = await startShop()
  const branch = await shop.openBranch()
  const { owner } = shop
  await owner.patch('/shops/current', { item_prefs: { valuation } })
  const brand = await saved<CatalogueRow>(owner.post('/catalogue/brands', { name: 'Chenab' }))
  const model = await saved<CatalogueRow>(owner.post('/catalogue/models', { name: 'C1', brand_id: brand.id }))
  const cable = await enterItem(owner)
  const line = await phoneLine(
    41_237,
    { brand_id: brand.id, model_id: model.id },
    { asking_price: 45_000, accessories: [{ kind: 'charger', came_with: true }] },
  )
  const bought = await buy(owner, { devices: [line], misc: [piecesOf(cable, 10, 250)] })
  const phone = (await owner.get(`/devices/${bought.lines[0]!.device_id}`)).body
  const send = (more = {}) =>
    owner.post('/transfers', {
      to_shop_id: branch.id,
      devices: [phone.id],
      items: [{ id: cable.id, qty: 12 }],
      ...more,
    })
  return { shop, branch, owner, phone, cable, send }
}

test.each([
  { valuation: 'avg', cables: 2_400 },
  { valuation: 'fifo', cables: 2_000 },
])(
  'with $valuation goods arrive in the branch as they were, at cost, and come back as they left',
  async ({ valuation, cables }) => {
    const { shop, branch, owner, phone, cable, send } = await stockedShops(valuation)
    const before = {
      ledger: await readLedger(shop.id),
      batches: (await owner.get(`/accessories/${cable.id}`)).body,
    }
    const { id } = await saved<{ id: string }>(send())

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
    expect(JSON.stringify((await salesman.get('/transfers')).body)).not.toMatch(/41237|cost/)

    expect((await branch.owner.post(`/transfers/${id}/undo`, { reason: 'Not ours' })).status).toBe(404)
    await saved(owner.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' }))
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

    await saved(send())
    expect((await branch.owner.get('/devices')).body).toHaveLength(1)
    for (const { id } of [shop, branch]) await checkBooks(id)
  },
)

test('what the dealer still owes of a box is asked of him where the phone is, and comes back with it', async () => {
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
    saved<{ id: string }>(owner.post('/transfers', { to_shop_id: branch.id, devices: [lines[0]!.device_id] }))
  const undo = ({ id }: { id: string }) =>
    saved(owner.post(`/transfers/${id}/undo`, { reason: 'Not needed' }))
  const owed = [{ kind: 'charger', pending_from: 'vendor', party_name: 'Hamza' }]

  const first = await send()
  expect([await pending(owner), await pending(branch.owner)]).toMatchObject([[], owed])
  await undo(first)
  expect([await pending(owner), await pending(branch.owner)]).toMatchObject([owed, []])
  const second = await send()
  const [charger] = await pending(branch.owner)
  await saved(branch.owner.post(`/accessories/pending/${charger.item_id}/deliver`))
  await undo(second)
  expect(await pending(owner)).toEqual([])
  expect((await owner.get(`/devices/${lines[0]!.device_id}`)).body.accessories).toMatchObject([
    { kind: 'charger', came_with: true },
  ])
})

test('what cannot go is refused with a sentence, and nothing moves', async () => {
  const { shop, branch, owner, phone, cable, send } = await stockedShops()
  const lent = await enterPhone(owner)
  await saved(owner.post('/loans', { device_id: lent.id, party_id: (await addParty(owner)).id }))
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
  expect((await send()).code).toBe('duplicate_imei')
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')
  expect((await owner.get('/transfers')).body).toEqual([])
})

test.each(['phone', 'cable'])('once the branch has sold a %s of it, a transfer stays', async (sold) => {
  const { shop, branch, owner, send } = await stockedShops()
  const answers = await Promise.all([send(), send()])
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409])
  const [{ id, lines }] = (await branch.owner.get('/transfers')).body
  await sell(
    branch.owner,
    sold === 'phone'
      ? { devices: [unitAt({ id: lines[0].device_id }, 45_000)] }
      : { misc: [piecesOf({ id: lines[1].item_id, name: 'Cable' }, 1, 300)] },
  )
  expect((await owner.post(`/transfers/${id}/undo`, { reason: 'Wrong branch' })).code).toBe(
    'moved_on_in_branch',
  )
  for (const { id } of [shop, branch]) await checkBooks(id)
})
