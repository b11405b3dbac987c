import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import type { CatalogueBrand, CatalogueModel } from '../../contract/catalogue.ts'
import { sql } from '../core/database/database.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { loadBuiltInCatalogue } from './built-in-catalogue.ts'

const findByName = <Row extends { name: string }>(rows: Row[], name: string) =>
  rows.find((row) => row.name === name)!

test('a new shop finds built-in models by category, brand and a part of their name', async () => {
  const { owner } = await startShop()
  const brands: CatalogueBrand[] = (await owner.get('/catalogue/brands?category=phone')).body
  expect(brands.slice(0, 3).map(({ name }) => name)).toEqual(['Samsung', 'Apple', 'Infinix'])
  expect(findByName(brands, 'Samsung')).toMatchObject({ name_ur: 'سام سنگ', is_global: true })
  expect(brands.map(({ name }) => name)).not.toContain('HP')

  const find = async (question: string) =>
    ((await owner.get(`/catalogue/models?${question}`)).body as CatalogueModel[]).map(({ name }) => name)
  const apple = findByName(brands, 'Apple').id
  expect(await find(`brand_id=${apple}&category=watch`)).toContain('Watch Ultra 2')
  expect(await find(`brand_id=${apple}&category=phone`)).not.toContain('Watch Ultra 2')
  expect(await find('q=a52 samsung')).toEqual(['Galaxy A52s', 'Galaxy A52', 'Galaxy A52 5G'])
  expect(await find('q=NOTE12 pro%2B')).toEqual(['Redmi Note 12 Pro+'])
  expect(await find('q=%25')).toEqual([])
  expect((await owner.get('/catalogue/storages')).body[0]).toMatchObject({ name: '4GB', is_global: true })
  expect((await owner.get('/catalogue/colours')).body[0]).toMatchObject({ name: 'Black', name_ur: 'کالا' })
})

test('a shop can add brands and models, and a duplicate in other case or spacing returns the existing entry', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const other = (await startShop()).owner

  const { body: brand } = await salesman.post('/catalogue/brands', { name: 'Faywa' })
  expect(brand).toMatchObject({ name: 'Faywa', is_global: false })
  expect((await salesman.post('/catalogue/brands', { name: ' fay WA' })).body).toEqual(brand)
  // The brand is offered in every category until it has models.
  const isOffered = async (category: string) =>
    ((await owner.get(`/catalogue/brands?category=${category}`)).body as CatalogueBrand[]).some(
      ({ id }) => id === brand.id,
    )
  expect([await isOffered('phone'), await isOffered('laptop')]).toEqual([true, true])

  const { body: model } = await salesman.post('/catalogue/models', {
    brand_id: brand.id,
    name: 'X1',
    category: 'phone',
  })
  expect(model).toMatchObject({ name: 'X1', brand_id: brand.id })
  expect([await isOffered('phone'), await isOffered('laptop')]).toEqual([true, false])

  // Another shop can't see or change the brand and its models.
  expect((await other.get(`/catalogue/models?brand_id=${brand.id}`)).body).toEqual([])
  expect((await other.post('/catalogue/models', { brand_id: brand.id, name: 'X2' })).status).toBe(404)
  expect((await other.delete(`/catalogue/brands/${brand.id}`)).status).toBe(404)

  const builtIn = findByName((await owner.get('/catalogue/colours')).body as CatalogueBrand[], 'Black')
  expect((await salesman.post('/catalogue/colours', { name: 'BLACK' })).body.id).toBe(builtIn.id)
})

test("a salesman can't rename a brand, and the owner can't change built-in names or delete a brand in use", async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const { body: brand } = await owner.post('/catalogue/brands', { name: 'Fawya' })
  await owner.post('/catalogue/models', { brand_id: brand.id, name: 'X1' })
  const path = `/catalogue/brands/${brand.id}`

  expect((await salesman.patch(path, { name: 'Faywa' })).status).toBe(403)
  expect((await owner.patch(path, { name: 'Faywa' })).body).toMatchObject({ id: brand.id, name: 'Faywa' })
  expect(await owner.patch(path, { name: 'sam sung' })).toMatchObject({ status: 409, code: 'name_taken' })
  expect(await owner.delete(path)).toMatchObject({ status: 409, code: 'name_in_use' })

  const [builtIn] = (await owner.get('/catalogue/storages')).body
  expect(await owner.patch(`/catalogue/storages/${builtIn.id}`, { name: '5GB', gigabytes: 5 })).toMatchObject(
    {
      code: 'built_in_name',
    },
  )
  const { body: size } = await owner.post('/catalogue/storages', { name: '1.5TB', gigabytes: 1536 })
  expect((await owner.delete(`/catalogue/storages/${size.id}`)).status).toBe(204)
})

test("an update of the built-in catalogue keeps the shop's own models, and no longer offers removed models", async () => {
  const { database } = await testApp()
  const { id: shop, owner } = await startShop()
  const change = (query: ReturnType<typeof sql>) => database.transaction((tx) => tx.run(query))
  // Changes the data to that of an older release, which lacked this brand and this model, and had a model that was removed since.
  await change(sql`delete from model where name = 'Cygnal 3 Pro'`)
  await change(
    sql`update model set brand_id = (select id from brand where name = 'Sparx') where brand_id = (select id from brand where name = 'Dcode')`,
  )
  await change(sql`delete from brand where name = 'Dcode'`)
  await change(
    sql`insert into model (brand_id, name, position) select id, 'Neo 0', 1 from brand where name = 'Sparx'`,
  )
  const { body: brand } = await owner.post('/catalogue/brands', { name: 'DCode' })
  const { body: model } = await owner.post('/catalogue/models', { brand_id: brand.id, name: 'cygnal 3 pro' })

  await change(sql`delete from catalogue_list`)
  await loadBuiltInCatalogue(database)

  const brands: CatalogueBrand[] = (await owner.get('/catalogue/brands')).body
  expect(brands.filter(({ name }) => name.toLowerCase() === 'dcode')).toMatchObject([{ is_global: true }])
  const models: CatalogueModel[] = (
    await owner.get(`/catalogue/models?brand_id=${findByName(brands, 'Dcode').id}`)
  ).body
  expect(models.filter(({ name }) => /^cygnal 3 pro$/i.test(name))).toMatchObject([
    { id: model.id, is_global: false },
  ])
  const sparx: CatalogueModel[] = (
    await owner.get(`/catalogue/models?brand_id=${findByName(brands, 'Sparx').id}`)
  ).body
  expect(sparx.map(({ name }) => name)).not.toContain('Neo 0')
  const removedModels = await database.transaction((tx) =>
    tx.list(sql`select name from model where name = 'Neo 0' and ${shop} <> ''`),
  )
  expect(removedModels).toHaveLength(1)
})

test('the website states the real number of built-in laptop models', async () => {
  const { database } = await testApp()
  const { models, brands } = await database.snapshot((tx) =>
    tx.one<{ models: number; brands: number }>(sql`
      select count(*)::int as models, count(distinct brand_id)::int as brands
      from model where shop_id is null and category = 'laptop'`),
  )
  const pages = ['../site/words.ts', '../../client/texts/landing.json']
  const words = await Promise.all(pages.map((page) => readFile(new URL(page, import.meta.url), 'utf8')))
  // Ignore the description for search engines, which has an older, smaller number.
  const shown = words.join().replace(/"metaDesc": .*/g, '')
  const statedCounts = shown.match(/[\d,]+ (built-in )?models( of \d+ brands)?/g)
  const count = models.toLocaleString('en')
  expect(new Set(statedCounts)).toEqual(
    new Set([
      `${count} built-in models`,
      `${count} built-in models of ${brands} brands`,
      `${count} models of ${brands} brands`,
    ]),
  )
})
