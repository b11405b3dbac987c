/*
 * Answers the requests that read stock: lists and searches, a single unit with its history, the
 * lookup of a number, form options, and the counts of the stock page. A handler picks rows of
 * device, and selectDevicesSql wraps that query to add names, amounts and box items, so a list and
 * a single read return units in the same shape. The conditions for status cards and lists come
 * from the shared SQL of unit-sql.ts. Nothing here changes a unit.
 */
import type {
  Device,
  DeviceHistoryEntry,
  DeviceOptions,
  ImeiLookup,
  StockStatus,
} from '../../contract/stock/devices.ts'
import {
  boxItemKinds,
  defaultFaults,
  defaultRegionCodes,
  defaultSimTypes,
  deviceCategories,
  isImei,
  luhnValid,
  normalizeSerial,
} from '../../contract/stock/values.ts'
import { isItemListedSql, isOutOfStockSql, isStockLowSql } from '../accessories/item-sql.ts'
import { nameMatchesSearchSql, searchWithSpellingCorrection } from '../catalogue/goods-search.ts'
import {
  joinSql,
  listJsonChunks,
  listViaJson,
  rawSql,
  type Sql,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  blocksNumberReuseSql,
  isLockedOnShelfSql,
  isNotRemovedSql,
  isOnStockPageSql,
  isOwnedByShopSql,
  isReservedSql,
  isSellableSql,
  latestFirstSql,
  leftAtSql,
  needsInspectionSql,
  partyNameSql,
  unitFilterSql,
} from './unit-sql.ts'
import { detailColumns, findBranchWithUnit, listUnits, matchesNumbersSql, readUnit } from './units.ts'

export const devices = defineRoutes((on) => {
  on.get('/devices', { who: shopStaff }, listDevices)
  on.get('/devices/options', { who: shopStaff }, readDeviceOptions)
  on.get('/devices/stock-status', { who: shopStaff }, countStock)
  on.get('/devices/imei/:number', { who: shopStaff }, lookUpImei)
  // readDevice takes a shop and not an asker, because handlers elsewhere also call it in their own
  // transaction to return the unit they have just changed.
  on.get('/devices/:id', { who: shopStaff }, (tx, asker, { id }) => readDevice(tx, asker.shop, id))
  on.get('/devices/:id/history', { who: shopStaff }, (tx, asker, { id }) =>
    listUnitHistory(tx, asker.shop, id),
  )
})

/** SQL that turns rows of `device` into `Device`s, newest first as on the stock page. */
export const selectDevicesSql = (unitsSql: Sql, order = latestFirstSql) => sql`
  select device.id, ${rawSql(detailColumns.map((column) => `device.${column}`).join(', '))}, device.status, device.verification_status,
  brand.name as brand_name, model.name as model_name, storage.name as storage_name, colour.name as colour_name,
  rupees(device.asking_paisa) as asking_price, rupees(device.cost_paisa) as cost_price,
  device.reserved_party_id, ${partyNameSql('reserved_party_id')} as reserved_party_name, device.reserved_until, device.reserved_note,
  ${partyNameSql('source_party_id')} as source_party_name,
  device.current_party_id, ${partyNameSql('current_party_id')} as current_party_name,
  moment(device.came_in_at) as first_seen_at, moment(${leftAtSql}) as left_at, moment(device.last_event_at) as last_event_at, device.words, (
    select coalesce(json_agg(json_build_object(
      'id', box.id, 'kind', kind, 'label', label, 'came_with', came_with, 'given_at_sale', given_at_sale,
      'pending_from', case when owed_by_seller then 'vendor' when owed_to_buyer then 'shop' else 'none' end,
      'expected_at', case when owed_by_seller then expected_at when owed_to_buyer then promised_at end
    ) order by array_position(${rawSql(`'{${boxItemKinds}}'`)}::text[], kind), box.id), '[]')
    from device_accessory box where box.shop_id = device.shop_id and device_id = device.id and box.round = device.round
  ) as accessories
  from (${unitsSql}) device
  left join brand on brand.id = device.brand_id
  left join model on model.id = device.model_id
  left join storage on storage.id = device.storage_id
  left join colour on colour.id = device.colour_id
  ${order}`

async function listDevices(tx: Transaction, asker: Asker, { limit, ...filter }: RequestTo<'GET /devices'>) {
  // Hide the limit in a subquery. If PostgreSQL knew the number, it would plan the statement again for every search.
  const limitSql = sql`limit (select ${limit}::int)`
  // Takes the words as a parameter, so that the same filter can be run again with other words than
  // the typed ones.
  const listMatches = (q = filter.q) => {
    const filterSql = unitFilterSql(asker, { ...filter, q })
    // The limit is applied inside the subquery, so names and box items are gathered only for the
    // units that are returned. The order is needed twice: inside to choose the rows, and outside
    // because joins do not keep an order.
    if (!q)
      return listJsonChunks(
        tx,
        selectDevicesSql(sql`select * from device where ${filterSql} ${latestFirstSql} ${limitSql}`),
      )
    // Units whose own name matches come before those whose seller's name matches.
    const order = sql`order by is_named desc, device.came_in_at desc, device.id`
    // is_named is calculated in the inner query and passed on by the subquery, so the outer order
    // can use it too. The id at the end settles ties between units that arrived at the same
    // moment.
    const matchesSql = sql`select *, ${nameMatchesSearchSql(q, sql`device.words`)} as is_named from device where ${filterSql} ${order} ${limitSql}`
    return listJsonChunks(tx, selectDevicesSql(matchesSql, order))
  }
  return new JsonAnswer(await searchWithSpellingCorrection(tx, asker.shop, filter.q, listMatches))
}

/**
 * A unit that was removed, or that belongs to another shop, matches no row.
 */
export function readDevice(tx: Transaction, shop: string, id: string): Promise<Device> {
  return tx.read<Device>(
    selectDevicesSql(sql`select * from device where shop_id = ${shop} and id = ${id} and ${isNotRemovedSql}`),
  )
}

export async function listUnitHistory(tx: Transaction, shop: string, id: string) {
  // The unit itself is not used. Without this read, an id that the shop does not have would simply
  // get an empty history from the query below.
  await readUnit(tx, shop, id)
  // Include events that undo another event: they are marked as reversed from the start.
  return listViaJson<DeviceHistoryEntry>(
    tx,
    sql`
    select seq, type, moment(at) as at, (select name from app_user where id = user_id) as user_name, party_id,
      (select name from party where party.shop_id = event.shop_id and id = party_id) as party_name,
      document_type, document_id, document_no, rupees(amount_paisa) as amount, data
    from device_event event
    where shop_id = ${shop} and device_id = ${id} and (not reversed or undoes_seq is not null)
    order by seq`,
  )
}

/** Finds a unit by its IMEI. A number that the shop never had is a valid answer, not an error. */
async function lookUpImei(
  tx: Transaction,
  asker: Asker,
  { number }: RequestTo<'GET /devices/imei/:number'>,
): Promise<ImeiLookup> {
  const { shop } = asker
  // Lets a number be found however its letters and dashes were typed.
  const normalizedNumber = normalizeSerial(number)
  // Several rows can have the same number. The one that still blocks its reuse is preferred, and
  // among equals the one that came in last.
  const [unit] = await listUnits(
    tx,
    shop,
    sql`${matchesNumbersSql(shop, [normalizedNumber])} and ${isNotRemovedSql} order by ${blocksNumberReuseSql} desc, came_in_at desc limit 1`,
  )
  const branch = await findBranchWithUnit(tx, asker, [normalizedNumber], blocksNumberReuseSql)
  // luhn_ok is null for a number that does not have the form of an IMEI, such as a serial. When
  // nothing is found, times_bought is 0 and device is null, while in_branch is left out altogether
  // if no branch has the unit.
  return {
    found: Boolean(unit),
    luhn_ok: isImei(normalizedNumber) ? luhnValid(normalizedNumber) : null,
    times_bought: unit?.times_bought ?? 0,
    device: unit ? await readDevice(tx, shop, unit.id) : null,
    ...(branch && { in_branch: branch.name }),
  }
}

async function readDeviceOptions(tx: Transaction, { shop }: Asker): Promise<DeviceOptions> {
  const { require_lock_check, grades } = (await readShopSettings(tx, shop)).device_prefs
  const shopWords = await tx.list<{ kind: string; word: string }>(sql`
    select kind, word from device_word where shop_id = ${shop} order by lower(word)`)
  // Built-in words keep their order and come first, followed by the shop's own words by alphabet.
  // The set drops exact repeats only, so "Dead" would stay next to a built-in "dead".
  const addShopWords = (kind: string, builtIn: readonly string[]) => [
    ...new Set([...builtIn, ...shopWords.flatMap((row) => (row.kind === kind ? row.word : []))]),
  ]
  return {
    require_lock_check,
    grades,
    region_codes: addShopWords('region_code', defaultRegionCodes),
    sim_types: addShopWords('sim_type', defaultSimTypes),
    faults: addShopWords('fault', defaultFaults),
  }
}

/** The status cards of the stock page. */
const statusCardFilters = {
  on_hand: isOnStockPageSql,
  available: isSellableSql,
  reserved: isReservedSql,
  approval: sql`status = 'with_customer_for_approval'`,
  inspection: needsInspectionSql,
  in_repair: sql`status = 'in_repair'`,
  faulty: sql`status = 'faulty'`,
  locked: isLockedOnShelfSql,
}

/** A JSON object with the number of rows for each filter. */
const countsJsonSql = (filters: [name: string, filter: Sql][]) =>
  sql`json_build_object(${joinSql(filters.map(([name, filter]) => sql`${rawSql(`'${name}'`)}, count(*) filter (where ${filter})`))})`

/** Counts the units for the status cards. With a category, `units` and their value include only that category. */
export function countStock(
  tx: Transaction,
  { shop }: Asker,
  { category }: RequestTo<'GET /devices/stock-status'> = {},
) {
  // Without a category the column is compared with itself, which lets each unit through.
  const isInCategorySql = sql`category = coalesce(${category ?? null}, category)`
  const cardFilters = Object.entries(statusCardFilters).map(([name, filter]): [string, Sql] => [
    name,
    sql`${isInCategorySql} and ${filter}`,
  ])
  // These counts ignore the requested category. In a shop with 3 phones and no laptops, asking for
  // laptops gives an on_hand of 0 but still a phone count of 3.
  const categoryFilters = deviceCategories.map((unitCategory): [string, Sql] => [
    unitCategory,
    sql`${isOnStockPageSql} and category = ${unitCategory}`,
  ])
  // Both parts aggregate without grouping and so give exactly one row, even in an empty shop,
  // which makes their cross join one row too. value_cost covers the owned units of all categories
  // plus the items, while units_value_cost follows the category and the stock page. A negative
  // item quantity counts as 0, so that it does not reduce the quantity of other items.
  return tx.one<StockStatus>(sql`
    with unit_totals as (
      select ${countsJsonSql(cardFilters)} as units, ${countsJsonSql(categoryFilters)} as by_kind,
        coalesce(sum(cost_paisa), 0) as paisa, coalesce(sum(cost_paisa) filter (where ${isInCategorySql} and ${isOnStockPageSql}), 0) as category_paisa
      from device where shop_id = ${shop} and ${isOwnedByShopSql}
    ),
    item_totals as (
      select coalesce(sum(value_paisa), 0) as paisa, json_build_object(
        'on_hand', coalesce(sum(greatest(qty, 0)), 0), 'low', count(*) filter (where ${isStockLowSql(shop)}), 'out', count(*) filter (where ${isOutOfStockSql(shop)}),
        'reserved', (select coalesce(sum(qty_left), 0) from item_reservation where shop_id = ${shop} and status = 'open')
      ) as items
      from item where shop_id = ${shop} and ${isItemListedSql}
    )
    select units, items, by_kind, rupees(unit_totals.paisa + item_totals.paisa) as value_cost, rupees(category_paisa) as units_value_cost
    from unit_totals, item_totals`)
}
