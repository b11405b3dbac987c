import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { type DeviceCategory, deviceCategories } from '../../contract/stock/values.ts'
import { type Database, deleteIfUnused, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { waitForOtherServerStarts } from '../core/database/migrations.ts'

const folder = new URL('./lists/', import.meta.url)
const files = {
  phone: 'phones.txt',
  tablet: 'tablets.txt',
  watch: 'watches.txt',
  laptop: 'laptops.txt',
  storages: 'storages.txt',
  colours: 'colours.txt',
}
type Lists = Record<keyof typeof files, string>

/** Updates the built-in brands, models, storage sizes and colours to the lists of this release. */
export async function loadBuiltInCatalogue(database: Database) {
  const texts = await Promise.all(
    Object.entries(files).map(async ([list, file]) => [list, await readFile(new URL(file, folder), 'utf8')]),
  )
  const lists: Lists = Object.fromEntries(texts)
  const listsHash = createHash('sha256').update(JSON.stringify(lists)).digest('hex')
  await database.transaction(async (tx) => {
    await waitForOtherServerStarts(tx)
    if (await tx.find(sql`select 1 as loaded from catalogue_list where lists_hash = ${listsHash}`)) return
    await saveAllLists(tx, lists)
    await tx.run(sql`delete from catalogue_list`)
    await tx.run(sql`insert into catalogue_list (lists_hash) values (${listsHash})`)
  })
}

async function saveAllLists(tx: Transaction, lists: Lists) {
  const models = deviceCategories.flatMap((category) => parseModels(lists[category], category))
  // Merge the brands of all lists: a brand can be in several lists, but have its Urdu name in only one of them.
  const brands = new Map<string, Name>()
  for (const { brand } of models) {
    const { name, name_ur } = brands.get(nameKey(brand.name)) ?? brand
    brands.set(nameKey(brand.name), { name, name_ur: name_ur ?? brand.name_ur })
  }
  await replaceBuiltInRows(tx, 'brand', [...brands.values()])
  await mergeShopBrands(tx)
  const savedBrands = await tx.list<{ id: string; key: string }>(
    sql`select id, key from brand where shop_id is null`,
  )
  const brandIds = new Map(savedBrands.map(({ id, key }) => [key, id]))
  await replaceBuiltInRows(
    tx,
    'model',
    models.map(({ brand, category, name }) => ({
      brand_id: brandIds.get(nameKey(brand.name)),
      category,
      name,
    })),
  )
  await replaceBuiltInRows(
    tx,
    'storage',
    splitLines(lists.storages).map((name) => ({
      name,
      gigabytes: Number(name.slice(0, -2)) * (name.endsWith('TB') ? 1024 : 1),
    })),
  )
  await replaceBuiltInRows(tx, 'colour', splitLines(lists.colours).map(parseName))
}

interface Name {
  name: string
  name_ur: string | null
}
interface ListedModel {
  brand: Name
  category: DeviceCategory
  name: string
}

/** Parses a list: a line without indentation is a brand, and the indented lines below it are its models, separated by commas. */
function parseModels(text: string, category: DeviceCategory): ListedModel[] {
  const models: ListedModel[] = []
  let brand: Name | undefined
  for (const line of splitLines(text)) {
    if (!line.startsWith(' ')) brand = parseName(line)
    else
      for (const name of line.split(','))
        if (brand && name.trim()) models.push({ brand, category, name: name.trim() })
  }
  return models
}

const splitLines = (text: string) =>
  text
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .filter((line) => line && !line.startsWith('#'))

/** Parses a line such as `Samsung = سام سنگ`. */
function parseName(line: string): Name {
  const [name = '', urdu] = line.split('=')
  return { name: name.trim(), name_ur: urdu?.trim() || null }
}

/** Calculates the same key as the generated column `key` of the tables. */
const nameKey = (name: string) => name.replace(/\s/g, '').toLowerCase()

/**
 * Replaces the built-in rows of a table with a new list. Rows that are no longer in the list get no position, and are no longer
 * offered.
 */
async function replaceBuiltInRows(
  tx: Transaction,
  table: 'brand' | 'model' | 'storage' | 'colour',
  newRows: { name: string; brand_id?: string | undefined }[],
) {
  const rowByKey = new Map<string, object>()
  for (const row of newRows) {
    const key = `${row.brand_id} ${nameKey(row.name)}`
    if (!rowByKey.has(key)) rowByKey.set(key, { ...row, position: rowByKey.size })
  }
  const columns = [...Object.keys(newRows[0]!), 'position']
  await tx.run(sql`update ${rawSql(table)} set position = null where shop_id is null`)
  await tx.run(sql`
    insert into ${rawSql(table)} (${rawSql(columns.join(', '))})
    select ${rawSql(columns.join(', '))}
    from jsonb_populate_recordset(null::${rawSql(table)}, ${JSON.stringify([...rowByKey.values()])}::jsonb)
    on conflict (shop_id, ${rawSql(table === 'model' ? 'brand_id, key' : 'key')}) do update
    set ${rawSql(columns.map((column) => `${column} = excluded.${column}`).join(', '))}`)
}

/** Moves models from a brand that a shop had added to the built-in brand with the same name, and deletes the shop's brand. */
async function mergeShopBrands(tx: Transaction) {
  const brandsWithSameNameSql = sql`brand own join brand built_in on built_in.shop_id is null and built_in.key = own.key where own.shop_id is not null`
  await tx.run(sql`
    update model set brand_id = twin.listed_id
    from (select own.id, built_in.id as listed_id from ${brandsWithSameNameSql}) twin where model.brand_id = twin.id`)
  await deleteIfUnused(tx, sql`delete from brand where id in (select own.id from ${brandsWithSameNameSql})`)
}
