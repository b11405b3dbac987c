import { expect, test } from 'vitest'
import { ItemRequest } from '../../../contract/accessories/items.ts'
import { builtInItemKinds } from '../../../contract/accessories/values.ts'
import { enterItem } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'
import { libraryEntries } from './things.ts'

test('the item library has 2,480 different entries, and each entry is valid as a new item', () => {
  expect([libraryEntries.length, new Set(libraryEntries.map(({ name }) => name.toLowerCase())).size]).toEqual(
    [2480, 2480],
  )
  for (const { name, kind, brand, details } of libraryEntries) {
    expect(builtInItemKinds).toContain(kind)
    ItemRequest.parse({ name, category: kind, brand, ...details })
  }
})

test.each([
  ['samsung 25w', { name: 'Samsung 25W Charger', kind: 'charger', details: { wattage: '25W' }, have: true }],
  ['mouse', { kind: 'other', have: false }],
  [
    'ronin type c cable',
    { name: 'Ronin Type-C Cable', variant_by: 'size', details: { connector: 'Type-C' } },
  ],
  ['anker powerbank', { kind: 'power_bank', brand: 'Anker' }],
  [
    's23 fe glass',
    { name: 'Samsung Galaxy S23 FE Glass Protector', details: { compatible: 'Samsung Galaxy S23 FE' } },
  ],
  ['iphone 12 pro cover', { name: 'Apple iPhone 12 Pro Cover', kind: 'cover' }],
  ['elitebook battery', { kind: 'battery', name: expect.stringMatching(/^HP EliteBook/) }],
])('searching the item library for "%s" lists the matching entry first', async (q, first) => {
  const { owner } = await startShop()
  await enterItem(owner, { name: 'samsung 25w charger' })
  expect((await owner.get(`/accessories/library?q=${q}`)).body[0]).toMatchObject(first)
})

test('a similar item is found even if the words of its name are in another order', async () => {
  const { owner } = await startShop()
  for (const name of ['Samsung 25W Charger', 'Samsung Cover']) await enterItem(owner, { name })
  expect((await owner.get('/accessories/similar?name=charger samsung fast')).body).toMatchObject([
    { name: 'Samsung 25W Charger', qty: 10 },
  ])
})
