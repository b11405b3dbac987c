import { toPaisa } from '../../contract/money.ts'
import { parseGoodsSearch } from '../../contract/search.ts'
import {
  leftShopStatuses,
  ownedStatuses,
  shelfStatuses,
  stockPageStatuses,
} from '../../contract/stock/values.ts'
import { matchesGoodsSearchSql } from '../catalogue/goods-search.ts'
import { emptySql, joinSql, rawSql, type Sql, sql } from '../core/database/database.ts'
import { type Asker, canManage, type RequestTo } from '../core/http/requests.ts'
import { shopDaySql } from '../core/periods.ts'
import { partyNameMatchesSql } from '../parties/parties.ts'

/*
 * SQL conditions that all lists, cards and reports share, so that they include the same units. Each refers to a row named
 * `device`.
 */

// Inlined instead of passed as a parameter, so that the query planner can estimate how few units match.
const hasStatusSql = (statuses: readonly string[]) => rawSql(`device.status in ('${statuses.join("', '")}')`)

/** Excludes units whose purchase was deleted. Not needed in a condition on a specific status. */
export const isNotRemovedSql = sql`device.status <> 'removed'`
/** Units that belong to the shop, wherever they are. These are in the books. */
export const isOwnedByShopSql = hasStatusSql(ownedStatuses)
/** Units on the shelf, in repair, or with a customer for approval. Units on amanat aren't included. */
export const isOnStockPageSql = hasStatusSql(stockPageStatuses)
/** SQL for the units that reports call "In stock": those on the shelf. */
export const isOnShelfSql = hasStatusSql(shelfStatuses)
/** Units whose IMEI or serial number is taken: no other unit of the shop can have the same number. */
export const blocksNumberReuseSql = sql`not ${hasStatusSql([...leftShopStatuses, 'removed'])}`

const hasFailedLockCheckSql = sql`coalesce(device.lock_checks @? '$.* ? (@ == "not_cleared")', false)`
export const isLockedSql = sql`(device.lock_type is not null or ${hasFailedLockCheckSql})`
export const isLockUncheckedSql = sql`(device.condition <> 'box_pack' and device.lock_checks is null)`
export const isIdCheckOpenSql = sql`device.verification_status in ('pending', 'flagged')`

export const isSellableSql = sql`(device.status = 'in_stock' and device.reserved_party_id is null and not ${isIdCheckOpenSql} and not ${isLockedSql})`
export const isReservedSql = sql`(${isOnShelfSql} and device.reserved_party_id is not null)`
export const needsInspectionSql = sql`(${isOnShelfSql} and (${isIdCheckOpenSql} or ${isLockedSql}))`
export const isLockedOnShelfSql = sql`(${isOnShelfSql} and device.lock_type is not null)`

/**
 * SQL for whether a unit was written off as lost. Units that were taken apart for parts have the same status, but also a
 * `lock_type`.
 */
export const isWrittenOffSql = sql`(device.status = 'used_for_parts' and device.lock_type is null)`

/** The status that is shown to users. Missing units have the status `used_for_parts` in the table. */
export const displayStatusSql = sql`case when ${isWrittenOffSql} then 'written_off' else device.status end`

/** "Samsung Galaxy A15 128GB" */
export const unitLabelSql = sql`concat_ws(' ',
  (select name from brand where brand.id = device.brand_id),
  (select name from model where model.id = device.model_id),
  (select name from storage where storage.id = device.storage_id)
)`

/** Joins the names of a `device`. `joinedUnitLabelSql` is then the same as `unitLabelSql`, and much faster in long lists. */
export const withNames = sql`
  join brand on brand.id = device.brand_id join model on model.id = device.model_id left join storage on storage.id = device.storage_id`
export const joinedUnitLabelSql = sql`concat_ws(' ', brand.name, model.name, storage.name)`

/** The day on which the unit last came in. Its age in stock is counted from this day. */
export const cameInOnSql = shopDaySql(sql`device.came_in_at`)

/** Sorts units as the stock page does: those that came in last are first. */
export const latestFirstSql = sql`order by device.came_in_at desc, device.id`

/** When the unit left the shop. `null`: it still belongs to the shop. */
export const leftAtSql = sql`(case when not ${isOwnedByShopSql} then (
  select at from device_event event
  where event.shop_id = device.shop_id and device_id = device.id and from_status <> to_status and not reversed
  order by seq desc limit 1
) end)`

/** SQL for the name of the party whose id is in this column of `device`. */
export const partyNameSql = (column: 'source_party_id' | 'current_party_id' | 'reserved_party_id') =>
  sql`(select name from party where party.shop_id = device.shop_id and party.id = device.${rawSql(column)})`

/** SQL for the units that match a filter of the stock page or an export. */
export function unitFilterSql(asker: Asker, filter: Partial<RequestTo<'GET /devices'>>): Sql {
  const { status, q, location, age_min } = filter
  const equalsSql = (column: string, value: unknown) =>
    value != null && sql`device.${rawSql(column)} = ${value}`
  const isAnyOfSql = (column: string, values?: string[]) =>
    !!values?.length && sql`device.${rawSql(column)} = any(${values})`
  const rangeSql = (column: string, min?: number, max?: number) => [
    min !== undefined && sql`device.${rawSql(column)} >= ${toPaisa(min)}`,
    max !== undefined && sql`device.${rawSql(column)} <= ${toPaisa(max)}`,
  ]
  const clauses = [
    sql`device.shop_id = ${asker.shop} and ${isNotRemovedSql}`,
    status &&
      status !== 'all' &&
      (status === 'in_stock' && filter.with_faulty ? isOnShelfSql : hasStatusSql([status])),
    !!filter.statuses?.length && hasStatusSql([...new Set(filter.statuses)].sort()),
    filter.bill_id &&
      sql`device.id in (select device_id from device_event where shop_id = ${asker.shop} and document_id = ${filter.bill_id})`,
    equalsSql('category', filter.category),
    equalsSql('model_id', filter.model_id),
    equalsSql('grade', filter.grade),
    equalsSql('ram_gb', filter.ram_gb),
    equalsSql('source_party_id', filter.supplier_id),
    isAnyOfSql('brand_id', filter.brand_ids),
    isAnyOfSql('condition', filter.conditions),
    isAnyOfSql('pta_status', filter.pta_statuses),
    location && sql`strpos(lower(device.location), lower(${location})) > 0`,
    ...rangeSql('asking_paisa', filter.price_min, filter.price_max),
    // Apply the limits for the cost only for managers: others could find out a cost by narrowing the limits.
    ...(canManage(asker) ? rangeSql('cost_paisa', filter.cost_min, filter.cost_max) : []),
    !!age_min &&
      sql`coalesce(${shopDaySql(leftAtSql)}, ${asker.day}::date) - ${cameInOnSql}
        >= ${Math.min(Math.max(0, Math.ceil(age_min)), 36_500)}::int`,
    filter.lock_unchecked && isLockUncheckedSql,
    filter.sellable && isSellableSql,
    filter.inspection && needsInspectionSql,
    filter.reserved && isReservedSql,
    filter.locked && isLockedOnShelfSql,
    !!q && matchesUnitSearchSql(asker.shop, q),
  ]
  return joinSql(
    clauses.filter((clause) => typeof clause === 'object' && clause !== null),
    ' and ',
  )
}

/** Which people's names and phone numbers a search includes. */
type PeopleScope = 'anybody' | 'buyer' | 'nobody'

/** SQL for whether each word of a search matches the unit, one of its numbers, or a person such as its seller. */
export const matchesUnitSearchSql = (shop: string, q: string, peopleScope: PeopleScope = 'anybody') =>
  matchesGoodsSearchSql(q, {
    words: sql`device.words`,
    codes: sql`device.search`,
    otherMatchSql: ({ typedText }) =>
      peopleScope !== 'nobody' && matchesPersonSql(shop, typedText, peopleScope),
  })

const extractPhoneDigits = (word: string) =>
  /^\+?[\d-]+$/.test(word) ? word.replace(/\D/g, '').replace(/^92(?=3\d{9}$)/, '') : ''

/**
 * Whether typed digits can be a phone number. Short numbers don't count: among thousands of parties, they would always match
 * somebody's number.
 */
const canBePhoneNumber = (digits: string) =>
  (digits.length >= 7 || digits.startsWith('03')) && digits.length < 14

/** Returns whether a search can find people: one of its words can be a name or a phone number. */
export const canMatchPerson = (q: string) =>
  parseGoodsSearch(q).some(
    ({ typedText }) => !extractPhoneDigits(typedText) || canBePhoneNumber(extractPhoneDigits(typedText)),
  )

/**
 * Builds SQL for whether a person of the unit, such as its buyer, has this word in his name or phone number. Returns false for a
 * number that is no phone number.
 */
function matchesPersonSql(shop: string, word: string, peopleScope: PeopleScope): Sql | false {
  const digits = extractPhoneDigits(word)
  const personSql = digits
    ? canBePhoneNumber(digits) && sql`strpos(party.digits, ${digits}) > 0`
    : partyNameMatchesSql(word)
  const partyIdsSql = personSql && sql`(select id from party where shop_id = ${shop} and ${personSql})`
  return (
    partyIdsSql &&
    sql`device.current_party_id in ${partyIdsSql} ${peopleScope === 'anybody' ? sql`or device.source_party_id in ${partyIdsSql} or device.reserved_party_id in ${partyIdsSql}` : emptySql}`
  )
}
