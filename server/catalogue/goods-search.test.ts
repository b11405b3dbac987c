import { beforeAll, expect, test } from 'vitest'
import type { ItemRow } from '../../contract/accessories/items.ts'
import type { RepairRow } from '../../contract/repairs/repairs.ts'
import { normalizeGoodsText, searchGoods } from '../../contract/search.ts'
import type { Device, DeviceDetails } from '../../contract/stock/devices.ts'
import { sql } from '../core/database/database.ts'
import { addParty, enterItem, enterPhone, expectOk, findModel } from '../testing/goods.ts'
import { startShop, testApp } from '../testing/shop.ts'

let shop: Awaited<ReturnType<typeof startShop>>

beforeAll(async () => {
  shop = await startShop()
  const { owner } = shop
  const idOf = async (kind: 'storages' | 'colours', name: string) =>
    (await owner.get(`/catalogue/${kind}`)).body.find((row: { name: string }) => row.name === name).id
  const phone = async (model: string, storage: string, colour: string, more: Partial<DeviceDetails> = {}) =>
    enterPhone(owner, {
      ...(await findModel(model)),
      storage_id: await idOf('storages', storage),
      colour_id: await idOf('colours', colour),
      ...more,
    })
  await phone('iPhone 13', '128GB', 'Blue', { imei1: '353212974359907' })
  await phone('iPhone 13 Pro Max', '256GB', 'Gold')
  await phone('Galaxy A26', '128GB', 'Black', { location: 'Rack 4' })
  await phone('Redmi Note 12', '64GB', 'Green', {
    condition: 'used',
    pta_status: 'non_pta',
    battery_health: 94,
    faults: ['speaker'],
  })
  await phone('EliteBook 840 G5', '256GB', 'Silver', {
    category: 'laptop',
    imei1: null,
    serial: 'C02-XG13',
    specs: { cpu: 'Core i5' },
  })
  await enterItem(owner, { name: 'Wall plug', category: 'charger', wattage: '45', connector: 'Type-C' })
  await enterItem(owner, { name: 'Power bank 20,000mAh', category: 'power_bank', brand: 'Samsung' })
  await enterItem(owner, { name: 'A32 5G', category: 'battery' })
  await enterItem(owner, { name: 'Magsafe', category: 'cover', compatible: 'iPhone 13', color: 'Red' })
  const party_id = (await addParty(owner, 'Nadia Pervez', { phone: '03134401011' })).id
  await expectOk(owner.post('/repairs', { device_desc: 'Oppo A-57', party_id, fault_codes: ['water'] }))
})

// biome-ignore format: a table
test.each<[string, string[]]>([
  // Words that the row shows, in any order.
  ['13 128', ['iPhone 13']],
  ['gold iphone 13', ['iPhone 13 Pro Max']],
  ['hp laptops i5', ['EliteBook 840 G5']],
  ['note 12 non pta', ['Redmi Note 12']],
  ['rack 4', ['Galaxy A26']],
  // A storage must match completely, and other numbers from their first digit: 12 is not found in 128GB or inside an IMEI.
  ['12', ['Redmi Note 12']],
  ['13', ['iPhone 13 Pro Max', 'iPhone 13']],
  ['907', ['iPhone 13']],
  ['4359907', ['iPhone 13']],
  ['c02xg13', ['EliteBook 840 G5']],
  ['94%', ['Redmi Note 12']],
  ['note 12 battery 94 %', ['Redmi Note 12']],
  ['94', []],
  ['faulty redmi', ['Redmi Note 12']],
  ['kharab note 12', ['Redmi Note 12']],
  ['speaker', []],
  // Names that are typed with other spaces or hyphens.
  ['13 promax', ['iPhone 13 Pro Max']],
  ['a 26', ['Galaxy A26']],
  ['A-26', ['Galaxy A26']],
  ['elite book', ['EliteBook 840 G5']],
  ['promax256', ['iPhone 13 Pro Max']],
  // Urdu names and digits.
  ['سام سنگ ۲۶', ['Galaxy A26']],
  ['آئی فون کالا', []],
  ['لیپ ٹاپ', ['EliteBook 840 G5']],
  ['اے 26', ['Galaxy A26']],
  ['آئی فون ۱۳ پرو میکس', ['iPhone 13 Pro Max']],
  ['kala a26', ['Galaxy A26']],
  // The condition, also in Roman Urdu: "purana" (used), "naya" (new).
  ['new note 12', []],
  ['purana note 12', ['Redmi Note 12']],
  ['naya a26', ['Galaxy A26']],
  // Misspelled names. They match only if no name is written like the search text.
  ['samsng', ['Galaxy A26']],
  ['redmy 12', ['Redmi Note 12']],
  ['گیلکسی', ['Galaxy A26']],
])('a search of the stock for "%s" finds %j, also without internet', async (typed, found) => {
  const { owner } = shop
  const listed = (units: Device[]) => units.map(({ model_name }) => model_name)
  expect(listed((await owner.get(`/devices?q=${encodeURIComponent(typed)}`)).body)).toEqual(found)
  const shown = ({ words, imei1, serial }: Device) => ({
    words,
    codes: `${imei1} ${(serial ?? '').replace('-', '')} `.toLowerCase(),
  })
  const nameOf = (unit: Device) => ({ name: `${unit.brand_name} ${unit.model_name} ${unit.colour_name}` })
  expect(listed(searchGoods((await owner.get('/devices')).body as Device[], typed, shown, nameOf))).toEqual(found)
})

// biome-ignore format: a table
test.each<[string, string[]]>([
  ['powerbank 20000', ['Power bank 20,000mAh']],
  ['typec 45 watt', ['Wall plug']],
  ['چارجر', ['Wall plug']],
  ['iphone13 cover red', ['Magsafe']],
  ['سام سنگ پاور بینک', ['Power bank 20,000mAh']],
  ['charjer', ['Wall plug']],
  ['speaker', []],
  // "5G battery" must not be read as 5 GB.
  ['a32 5g battery', ['A32 5G']],
  ['battery 5g', ['A32 5G']],
  ['5gb', []],
  // A search text without letters or digits finds everything.
  ['-', ['A32 5G', 'Magsafe', 'Power bank 20,000mAh', 'Wall plug']],
])('searching the items for "%s" finds %j', async (typed, found) => {
  const { body } = await shop.owner.get(`/accessories?q=${encodeURIComponent(typed)}`)
  expect(body.map(({ name }: ItemRow) => name)).toEqual(found)
})

test('a repair is found by its phone, its fault and its owner, in any order', async () => {
  for (const typed of ['a57', 'water oppo', 'nadia a 57', 'پانی', 'opo'])
    expect(
      (await shop.owner.get(`/repairs?q=${encodeURIComponent(typed)}`)).body.map(
        (job: RepairRow) => job.device_desc,
      ),
      typed,
    ).toEqual(['Oppo A-57'])
  expect((await shop.owner.get('/repairs?q=a57 screen')).body).toEqual([])
})

test('a phone whose own name matches the search comes before a phone whose supplier has that name', async () => {
  const { owner } = await startShop()
  const line = { device: { ...(await findModel('Galaxy A15')), condition: 'used' as const }, cost: 900 }
  const addSupplier = async (name: string) => (await addParty(owner, name)).id
  await enterPhone(owner, await findModel('iPhone 13'))
  await expectOk(
    owner.post('/purchases', {
      kind: 'supplier',
      party_id: await addSupplier('Apple House'),
      devices: [{ ...line, device: { ...line.device, imei1: '356938035643809' } }],
      paid: 0,
    }),
  )
  const { body } = await owner.get('/devices?q=apple')
  expect(body.map((unit: Device) => unit.model_name)).toEqual(['iPhone 13', 'Galaxy A15'])
  // If a person has this name, the search must not correct it to the name of a phone.
  await addSupplier('Samsang')
  expect((await owner.get('/devices?q=samsang')).body).toEqual([])
})

test('a reserved unit is found by the name and phone number of its customer', async () => {
  const { owner } = await startShop()
  const { id } = await enterPhone(owner)
  const areeba = await addParty(owner, 'Areeba', { phone: '03214455667' })
  const found = async () =>
    Promise.all(['areeba', '0321 4455667'].map(async (q) => (await owner.get(`/devices?q=${q}`)).body.length))
  expect(await found()).toEqual([0, 0])
  await expectOk(owner.post(`/devices/${id}/reserve`, { party_id: areeba.id }))
  expect(await found()).toEqual([1, 1])
})

test('after a model was renamed, its units are found only by the new name', async () => {
  const { owner } = await startShop()
  const { brand_id } = await findModel()
  const model = await expectOk<{ id: string }>(owner.post('/catalogue/models', { name: 'Zed 9', brand_id }))
  await enterPhone(owner, { brand_id, model_id: model.id })
  await expectOk(owner.patch(`/catalogue/models/${model.id}`, { name: 'Quark 7' }))
  const count = async (q: string) => (await owner.get(`/devices?q=${q}`)).body.length
  expect([await count('quark7'), await count('zed')]).toEqual([1, 0])
})

test('the database and the client normalize search text in the same way', async () => {
  const names = [
    'iPhone 13 Pro Max 256GB',
    'Redmi Note 12 4G',
    'Galaxy S23+',
    '20,000mAh',
    'USB-C  3-in-1',
    ' 105',
    'آئی فون ۱۳',
    '8/256 GB 1TB',
    'A32 5G battery',
    'Nokia 8210 4G - black',
    '',
  ]
  const { database } = await testApp()
  const normalizedTexts = await database.transaction((tx) =>
    tx.list<{ text: string }>(sql`select goods_text(name) as text from unnest(${names}::text[]) name`),
  )
  expect(normalizedTexts.map(({ text }) => text)).toEqual(names.map(normalizeGoodsText))
})
