import { expect, test } from 'vitest'
import type { Device } from '../../../contract/stock/devices.ts'
import { stockColumnKeys } from '../../../contract/stock/lists.ts'
import { checkBooks } from '../../testing/books.ts'
import { enterItem, enterPhone, expectOk, findModel, newImei, readLedger, sell } from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'

const read = async (user: TestUser, path: string) => String(await expectOk(user.get(path)))
const sellUnit = (user: TestUser, { id }: Device) =>
  sell(user, { devices: [{ device_id: id, price: 45_000 }] })

test('the stock export sorted by price lists phones without a price last, in both directions', async () => {
  const { owner } = await startShop()
  const dear = await enterPhone(owner, { asking_price: 90_000 })
  const unpriced = await enterPhone(owner, { asking_price: null })
  const cheap = await enterPhone(owner, { asking_price: 20_000 })
  const order = async (query: string) =>
    (await read(owner, `/exports/stock?format=csv&sort=asking${query}`)).match(/\d{15}/g)
  const up = [cheap.imei1, dear.imei1]
  expect([await order(''), await order('&desc=true')]).toEqual([
    [...up, unpriced.imei1],
    [...up.toReversed(), unpriced.imei1],
  ])
})

test('stock lists, exports and stickers hide costs from a salesman, also in price codes, sorting and filters', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const cheap = await enterPhone(owner, { cost_price: 31_337 })
  const dear = await enterPhone(owner, { cost_price: 41_777 })
  const item = await enterItem(owner, { opening_qty: 1, opening_cost: 1777, price: 2000 })
  const cost = /31,?337|41,?777|73,?114|1,?777|CLCCR|LRRR/
  const roads = [
    `/exports/stock?cols=${stockColumnKeys}&format=csv`,
    '/exports/stock?format=pdf',
    '/exports/stock-summary?format=csv',
    '/exports/stock-cost?format=csv',
    `/labels/devices?ids=${cheap.id}&fields=name,code`,
    `/labels/items?ids=${item.id}&fields=name,code`,
  ]
  for (const road of roads) {
    expect(await read(owner, road), road).toMatch(cost)
    expect(await read(salesman, road), road).not.toMatch(cost)
  }
  const order = async (user: TestUser, query: string) =>
    (await read(user, `/exports/stock?format=csv&${query}`)).match(/\d{15}/g)
  expect(await order(owner, 'sort=cost')).toEqual([cheap.imei1, dear.imei1])
  expect(await order(salesman, 'sort=cost&cost_max=35000')).toEqual([dear.imei1, cheap.imei1])

  expect((await owner.get('/reports/stock-summary')).body).toMatchObject({
    basis: 'cost',
    count: 2,
    value: 73_114,
  })
  expect((await salesman.get('/reports/stock-summary')).body).toMatchObject({
    basis: 'asking',
    brands: [{ name: 'Samsung', value: 90_000, models: [{ name: 'Galaxy A15', count: 2 }] }],
  })
  for (const sharedExport of [
    'stock?copy=staff&cols=cost',
    'stock?copy=customer&cols=cost',
    'stock-tally?staff=true',
  ])
    expect(await read(owner, `/exports/${sharedExport}&format=csv`), sharedExport).not.toMatch(cost)
})

test('the stock list for customers leaves out faulty and locked phones, groups equal phones and hides IMEIs', async () => {
  const { owner } = await startShop()
  await enterPhone(owner, { asking_price: 51_000 })
  await enterPhone(owner, { asking_price: 49_000 })
  await enterPhone(owner, { asking_price: 51_000 })
  await enterPhone(owner, { asking_price: 52_000, faults: ['lcd'] })
  await enterPhone(owner, { asking_price: 53_000, condition: 'used', lock_type: 'icloud' })
  await sellUnit(owner, await enterPhone(owner, { asking_price: 44_000 }))
  const list = await read(owner, '/exports/stock?status=all&copy=customer&format=csv')
  expect(list.match(/\d+,\d{5,}/g)).toEqual(['2,51000', '1,49000'])
  expect(list).not.toMatch(/\d{6}/)
  // The shop's own list has all five unsold phones, including the faulty and the locked one.
  expect((await read(owner, '/exports/stock?format=csv')).match(/\d{15}/g)).toHaveLength(5)
})

test("stickers and the staff's price list mark a locked phone, and another shop can't print its sticker", async () => {
  const [{ owner }, other] = await Promise.all([startShop(), startShop()])
  const { id } = await enterPhone(owner, { condition: 'used', lock_type: 'icloud' })
  expect(await read(owner, `/labels/devices?ids=${id}&fields=price&w=40&h=20`)).toContain('iCloud locked')
  expect(await read(owner, '/exports/stock?copy=staff&format=csv')).toContain('Used · iCloud locked')
  expect((await other.owner.get(`/labels/devices?ids=${id}`)).status).toBe(404)
})

test('printed stickers are logged, and a preview is not', async () => {
  const { owner } = await startShop()
  const ids = [(await enterPhone(owner)).id, (await enterPhone(owner)).id]
  const item = await enterItem(owner)
  for (const labels of [`devices?ids=${ids}&preview=1`, `devices?ids=${ids}`, `items?ids=${item.id}`])
    await read(owner, `/labels/${labels}`)
  const log = (await owner.get(`/staff-activity/${owner.id}/log`)).body
  expect(log.filter(({ action }: { action: string }) => action === 'print')).toMatchObject([
    { entity: 'sticker', ref: 'Cable' },
    { entity: 'sticker', ref: expect.stringMatching(/\(\d{15}\) \+ 1$/) },
  ])
})

test("a laptop's processor is printed on its sticker and its bill", async () => {
  const { owner } = await startShop()
  const laptop = await enterPhone(owner, { category: 'laptop', specs: { cpu: 'Core i5' } })
  expect(await read(owner, `/labels/devices?ids=${laptop.id}`)).toContain('Core i5')
  const { id } = await sellUnit(owner, laptop)
  expect(await read(owner, `/sales/${id}/receipt`)).toContain('Core i5')
})

test('a salesman gets the tally sheet, without amounts, only while the owner allows it', async () => {
  const { owner, hire } = await startShop()
  const [salesman, manager] = [await hire('salesman'), await hire('manager')]
  const phone = await enterPhone(owner)
  const [full, copy] = ['/exports/stock-tally?format=csv', '/exports/stock-tally?format=csv&staff=true']
  const access = async (user: TestUser) => (await user.get('/staff-access/stock_tally')).body
  const ask = () => expectOk(salesman.post('/staff-access/stock_tally/request', {}))
  expect((await salesman.get(copy)).code).toBe('tally_not_allowed')

  await ask()
  await ask()
  const { requests } = await access(owner)
  expect(requests).toMatchObject([{ status: 'pending' }])
  const decide = (how: string, user = owner) =>
    user.post(`/staff-access/requests/${requests[0].id}/${how}`, {})
  expect((await decide('approve', manager)).status).toBe(403)
  await decide('reject')
  expect((await decide('approve')).code).toBe('request_answered')
  await ask()
  await decide('approve')
  await ask()
  expect(await access(salesman)).toMatchObject({ allowed: true, status: 'approved' })
  expect(await read(salesman, copy)).toContain(phone.imei1)
  expect(await read(salesman, copy)).not.toMatch(/Rs\.|45000/)
  expect((await salesman.get(full)).status).toBe(403)

  await decide('revoke')
  expect((await salesman.get(copy)).status).toBe(403)
  expect((await access(owner)).requests).toEqual([])
  expect(await read(owner, full)).toContain('Cash + bank')
  expect(await read(manager, full)).not.toContain('Cash + bank')
})

test('a stock count counts a unit once, whichever of its codes are scanned, and an item at every scan', async () => {
  const { owner } = await startShop()
  const twice = await enterPhone(owner, { imei2: newImei(), manufacturer_code: '8801' })
  const missing = await enterPhone(owner, { manufacturer_code: '8801' })
  const byBox = await enterPhone(owner, { manufacturer_code: '8802' })
  const faulty = await enterPhone(owner, { serial: 'AB-1234', faults: ['lcd'] })
  const sold = await enterPhone(owner)
  await sellUnit(owner, sold)
  const item = await enterItem(owner)
  const codes = [
    twice.imei1,
    twice.imei2!,
    twice.barcode.toLowerCase(),
    '8801',
    '8802',
    'ab12-34',
    sold.barcode,
    sold.barcode,
    item.sku,
    item.barcode,
  ]
  expect((await owner.post('/barcodes/count', { codes })).body).toMatchObject({
    in_stock: 4,
    found_devices: [twice, byBox, faulty].map(({ id }) => ({ id })),
    missing: [{ id: missing.id }],
    unexpected: [
      { code: '8801', reason: 'not_found' },
      { reason: 'sold', device_id: sold.id },
    ],
    found_items: [{ id: item.id, scanned: 2, qty: 10 }],
  })
  // Two colours of an item share one supplier's code, so their pieces are counted together, even a piece that was scanned by its
  // own code.
  const [white, black] = [
    await enterItem(owner, { opening_qty: 2, supplier_skus: [{ sku: 'HX-9' }] }),
    await enterItem(owner, { opening_qty: 1, supplier_skus: [{ sku: 'HX-9' }] }),
  ]
  expect(
    (await owner.post('/barcodes/count', { codes: [black.sku, 'HX-9', 'HX-9'] })).body.found_items,
  ).toMatchObject([{ id: white.id, scanned: 3, qty: 3 }])
  const unscanned = (await owner.post('/barcodes/count', { codes: [] })).body
  expect([unscanned.missing.length, unscanned.found_items]).toEqual([4, []])
})

test.each([null, 'icloud'] as const)(
  'a missing phone (lock: %s) is written off as a loss with a reason, and returns to stock when it is found',
  async (lock_type) => {
    const { id, owner } = await startShop()
    const phone = await enterPhone(owner, { lock_type })
    await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 44_000 }))
    const writeOff = (body: object) => owner.post(`/devices/${phone.id}/use-for-parts`, body)
    expect((await writeOff({ parts: [], missing: true })).code).toBe('empty_note')
    await expectOk(writeOff({ parts: [], note: 'Stolen from the case', missing: true }))
    expect((await readLedger(id))['expense:stock_loss']).toBe(40_000)
    const { rows } = (await owner.get('/shop-audit/security?kind=stock_adjust')).body
    expect(rows[0]).toMatchObject({ ref: phone.imei1, reason: 'Stolen from the case' })
    const { status_counts } = (await owner.get('/shop-audit/inventory')).body
    expect(status_counts).toMatchObject({ written_off: 1, used_for_parts: 0 })
    const { unexpected } = (await owner.post('/barcodes/count', { codes: [phone.barcode] })).body
    expect(unexpected).toMatchObject([{ reason: 'written_off', device_id: phone.id }])
    const scanned = (await owner.get(`/barcodes/lookup?code=${phone.imei1}`)).body
    expect(scanned).toMatchObject({ sellable: false, status: 'written_off' })
    await checkBooks(id)
    const found = () => owner.post(`/devices/${phone.id}/turned-up`)
    expect(await expectOk<Device>(found())).toMatchObject({ status: 'in_stock', lock_type })
    expect([(await readLedger(id)).inventory, (await found()).code]).toEqual([40_000, 'not_missing'])
    await checkBooks(id)
  },
)

test('a change of category applies to all selected units or none, and also changes a model that only they use', async () => {
  const { owner } = await startShop()
  const { brand_id } = await findModel()
  const model = await expectOk<{ id: string }>(
    owner.post('/catalogue/models', { brand_id, name: 'Tab Own', category: 'phone' }),
  )
  const [one, two] = [
    await enterPhone(owner, { model_id: model.id }),
    await enterPhone(owner, { model_id: model.id }),
  ]
  const patched = await enterPhone(owner, { condition: 'patched', patch_details: 'IMEI' })
  const ask = (step: string, units: Device[]) =>
    owner.post(`/devices/reclassify/${step}`, {
      device_ids: units.map(({ id }) => id),
      to_category: 'tablet',
    })

  expect((await ask('preview', [one, patched])).body).toMatchObject([
    { problems: ['model_is_phone'] },
    { problems: ['model_is_phone', 'patched_is_phone_only'] },
  ])
  expect((await ask('apply', [one, two, patched])).code).toBe('type_does_not_fit')
  expect((await owner.get('/devices?category=tablet')).body).toEqual([])

  await expectOk(ask('apply', [one, two]))
  expect((await owner.get(`/devices/${one.id}`)).body).toMatchObject({
    category: 'tablet',
    cellular: true,
    imei1: one.imei1,
  })
  expect((await owner.get(`/catalogue/models?q=Own&category=tablet`)).body).toMatchObject([{ id: model.id }])
})
