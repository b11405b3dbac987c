import type {
  CatalogueBrand,
  CatalogueColour,
  CatalogueModel,
  CatalogueRow,
} from '../../contract/catalogue.ts'
import type { DeviceCategory } from '../../contract/stock/values.ts'
import { logActivity } from '../core/activity.ts'
import {
  deleteIfUnused,
  emptySql,
  joinSql,
  rawSql,
  type Sql,
  setClause,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { matchesGoodsSearchSql, modelWordsSql, searchWithSpellingCorrection } from './goods-search.ts'

/** The brands, models, storage sizes and colours of units: built-in ones, and those that the shop added. */
export const catalogue = defineRoutes((on) => {
  on.get('/catalogue/brands', { who: shopStaff }, (tx, asker, { category }) =>
    listBrands(tx, asker.shop, category),
  )
  on.get('/catalogue/models', { who: shopStaff }, (tx, asker, filter) => listModels(tx, asker.shop, filter))
  on.get('/catalogue/storages', { who: shopStaff }, (tx, asker) => listStorages(tx, asker.shop))
  on.get('/catalogue/colours', { who: shopStaff }, (tx, asker) => listColours(tx, asker.shop))

  // Everybody who enters a unit may add a missing name. `unlogged`: if the name already exists, nothing is logged.
  const nameAdditionRoute = { who: shopStaff, idempotent: true, unlogged: true } as const
  on.post('/catalogue/brands', nameAdditionRoute, (tx, asker, brand) =>
    findOrCreateName(tx, asker, 'brand', brand),
  )
  on.post('/catalogue/models', nameAdditionRoute, async (tx, asker, model) => {
    if (!(await findRow(tx, asker.shop, 'brand', sql`id = ${model.brand_id}`))) throw new Refusal('not_found')
    return findOrCreateName(tx, asker, 'model', model)
  })
  on.post('/catalogue/storages', nameAdditionRoute, (tx, asker, storage) =>
    findOrCreateName(tx, asker, 'storage', storage),
  )
  on.post('/catalogue/colours', nameAdditionRoute, (tx, asker, colour) =>
    findOrCreateName(tx, asker, 'colour', colour),
  )

  for (const table of ['brand', 'model', 'storage', 'colour'] as const) {
    on.patch(`/catalogue/${table}s/:id`, { who: ownerOrManager }, (tx, asker, { id, ...changes }) =>
      renameRow(tx, asker, table, id, changes),
    )
    on.delete(`/catalogue/${table}s/:id`, { who: ownerOrManager }, (tx, asker, { id }) =>
      deleteRow(tx, asker, table, id),
    )
  }
})

type Table = 'brand' | 'model' | 'storage' | 'colour'

/**
 * SQL for the rows of a table that a shop can choose from: its own and the built-in ones. If both have the same name, only the
 * shop's own row is offered, because its units refer to that row.
 */
const offeredRowsSql = (table: Table, shop: string) => sql`(
  select *, false as is_global from ${rawSql(table)} where shop_id = ${shop}
  union all
  select *, true as is_global from ${rawSql(table)} built_in
  where shop_id is null and position is not null and not exists (
    select 1 from ${rawSql(table)} own
    where own.shop_id = ${shop} and own.key = built_in.key
      ${table === 'model' ? sql`and own.brand_id = built_in.brand_id` : emptySql}
  )
)`

/** Lists brands in the order of the built-in lists. A brand without models is offered in every category. */
export const listBrands = (tx: Transaction, shop: string, category?: DeviceCategory | null) =>
  tx.list<CatalogueBrand>(sql`
    with counted as (
      select brand_id, count(*)::int as model_count, min(position) as first_position
      from ${offeredRowsSql('model', shop)} model
      where ${category ?? null}::text is null or category is null or category = ${category}
      group by brand_id
    )
    select id, name, name_ur, is_global, coalesce(model_count, 0) as model_count
    from ${offeredRowsSql('brand', shop)} brand left join counted on brand_id = brand.id
    where model_count > 0 or not exists (select 1 from model where brand_id = brand.id)
    order by first_position, lower(name)`)

/**
 * Lists models: first those that the shop added, then the built-in ones in the order of their list, which begins with the newest.
 */
const listModels = (
  tx: Transaction,
  shop: string,
  { brand_id, q, category }: RequestTo<'GET /catalogue/models'>,
) =>
  searchWithSpellingCorrection(tx, shop, q, (q) =>
    tx.list<CatalogueModel>(sql`
    select model.id, model.name, brand_id, model.is_global
    from ${offeredRowsSql('model', shop)} model join brand on brand.id = brand_id
    where true
      ${brand_id ? sql`and brand_id = ${brand_id}` : emptySql}
      ${category ? sql`and (category is null or category = ${category})` : emptySql}
      ${q ? sql`and ${matchesGoodsSearchSql(q, { words: modelWordsSql })}` : emptySql}
    order by model.position nulls first, lower(model.name)`),
  )

export const listStorages = (tx: Transaction, shop: string) =>
  tx.list<CatalogueRow>(sql`
    select id, name, is_global from ${offeredRowsSql('storage', shop)} storage order by gigabytes, lower(name)`)

export const listColours = (tx: Transaction, shop: string) =>
  tx.list<CatalogueColour>(sql`
    select id, name, name_ur, is_global from ${offeredRowsSql('colour', shop)} colour order by position, lower(name)`)

const findRow = (tx: Transaction, shop: string, table: Table, filter: Sql) =>
  tx.find<CatalogueRow>(sql`
    select id, name, is_global ${table === 'model' ? sql`, brand_id` : emptySql}
    from ${offeredRowsSql(table, shop)} offered where ${filter}`)

/** SQL that compares names without regard to case and spaces. */
const hasNameSql = (table: Table, { name, brand_id }: { name: string; brand_id?: string }) =>
  sql`key = lower(regexp_replace(${name}, '\\s', '', 'g')) ${table === 'model' ? sql`and brand_id = ${brand_id}` : emptySql}`

export const findCatalogueRowByName = (
  tx: Transaction,
  shop: string,
  table: Table,
  row: { name: string; brand_id?: string },
) => findRow(tx, shop, table, hasNameSql(table, row))

/** Adds a name for this shop, or returns the existing row with that name. */
export async function findOrCreateName(
  tx: Transaction,
  asker: Asker,
  table: Table,
  row: { name: string; brand_id?: string },
): Promise<CatalogueRow> {
  const existingRow = await findCatalogueRowByName(tx, asker.shop, table, row)
  if (existingRow) return existingRow
  // The column names are safe as SQL, because they come from the request's schema, not from the user.
  await tx.run(sql`
    insert into ${rawSql(table)} (shop_id, ${rawSql(Object.keys(row).join(', '))})
    values (${asker.shop}, ${joinSql(Object.values(row))})`)
  await logActivity(tx, asker, { action: 'create', entity: table, ref: row.name })
  return (await findRow(tx, asker.shop, table, hasNameSql(table, row)))!
}

/** Reads a row that the shop added itself. Built-in rows are refused, because every shop uses them. */
async function readOwnRow(tx: Transaction, shop: string, table: Table, id: string) {
  const row = await findRow(tx, shop, table, sql`id = ${id}`)
  if (!row) throw new Refusal('not_found')
  if (row.is_global) throw new Refusal('built_in_name')
  return row
}

async function renameRow(
  tx: Transaction,
  asker: Asker,
  table: Table,
  id: string,
  changes: { name: string; gigabytes?: number | undefined },
) {
  const row = await readOwnRow(tx, asker.shop, table, id)
  const rowWithSameName = await findRow(tx, asker.shop, table, hasNameSql(table, { ...row, ...changes }))
  if (rowWithSameName && rowWithSameName.id !== id)
    throw new Refusal('name_taken', { name: rowWithSameName.name })
  await tx.run(
    sql`update ${rawSql(table)} set ${setClause(changes)} where shop_id = ${asker.shop} and id = ${id}`,
  )
  await logActivity(tx, asker, { action: 'update', entity: table, ref: changes.name })
  return readOwnRow(tx, asker.shop, table, id)
}

async function deleteRow(tx: Transaction, asker: Asker, table: Table, id: string) {
  const { name } = await readOwnRow(tx, asker.shop, table, id)
  const isDeleted = await deleteIfUnused(
    tx,
    sql`delete from ${rawSql(table)} where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!isDeleted) throw new Refusal('name_in_use', { name })
  await logActivity(tx, asker, { action: 'delete', entity: table, ref: name })
}

/** Changes the category of models that the shop has added itself. Models without a category stay as they are. */
export const changeModelCategory = (tx: Transaction, shop: string, ids: string[], category: string) =>
  tx.run(
    sql`update model set category = ${category} where shop_id = ${shop} and id = any(${ids}::uuid[]) and category is not null`,
  )

/** The catalogue rows that make up a unit's name. */
interface CatalogueIds {
  brand_id: string
  model_id: string
  storage_id: string | null
  colour_id: string | null
}

/**
 * For a unit that comes from another branch: finds its brand, model, storage and colour in the asker's shop, and adds those that
 * the shop doesn't have yet. Returns their ids. The ids of built-in names are the same in every shop.
 */
export async function findOrCreateOwnCatalogueIds(
  tx: Transaction,
  asker: Asker,
  ids: CatalogueIds,
): Promise<CatalogueIds> {
  const findOrAdd = async (table: Table, id: string, columns: Sql, brand?: { brand_id: string }) => {
    const customRow = await tx.find<{ name: string }>(sql`
      select ${columns} from ${rawSql(table)} where id = ${id} and shop_id is not null`)
    return customRow ? (await findOrCreateName(tx, asker, table, { ...customRow, ...brand })).id : id
  }
  const brand_id = await findOrAdd('brand', ids.brand_id, sql`name`)
  return {
    brand_id,
    model_id: await findOrAdd('model', ids.model_id, sql`name, category`, { brand_id }),
    storage_id: ids.storage_id && (await findOrAdd('storage', ids.storage_id, sql`name, gigabytes`)),
    colour_id: ids.colour_id && (await findOrAdd('colour', ids.colour_id, sql`name`)),
  }
}
