import { toPaisa } from '../../contract/money.ts'
import { goodsWords } from '../../contract/search.ts'
import { goneStatuses, heldStatuses, onHandStatuses, shelfStatuses } from '../../contract/stock/values.ts'
import { holdsGoodsWords } from '../catalogue/goods-search.ts'
import { emptySql, joinSql, rawSql, type Sql, sql } from '../core/database/database.ts'
import { type Asker, canManage, type RequestTo } from '../core/http/requests.ts'
import { shopDaySql } from '../core/periods.ts'
import { partyIsCalled } from '../parties/parties.ts'

/* SQL conditions that all lists, cards and reports share, so that they count alike. Each refers to a row named `device`. */

// Inlined instead of passed as a parameter, so that the query planner can estimate how few units match.
const statusIn = (statuses: readonly string[]) => rawSql(`device.status in ('${statuses.join("', '")}')`)

/** Excludes units whose purchase was deleted. Not needed in a condition on a specific status. */
export const isKnown = sql`device.status <> 'removed'`
/** Units that belong to the shop, wherever they are. These are in the books. */
export const onHand = statusIn(onHandStatuses)
/** Units on the shelf, in repair, or with a customer for approval. Units on amanat aren't included. */
export const held = statusIn(heldStatuses)
/** SQL for the units that reports call "In stock": those on the shelf. */
export const onShelf = statusIn(shelfStatuses)
export const holdsNumber = sql`not ${statusIn([...goneStatuses, 'removed'])}`

export const lockFailed = sql`coalesce(device.lock_checks @? '$.* ? (@ == "not_cleared")', false)`
export const lockOn = sql`(device.lock_type is not null or ${lockFailed})`
export const lockUnchecked = sql`(device.condition <> 'box_pack' and device.lock_checks is null)`
export const checkOpen = sql`device.verification_status in ('pending', 'flagged')`

export const sellable = sql`(device.status = 'in_stock' and device.reserved_party_id is null and not ${checkOpen} and not ${lockOn})`
export const reserved = sql`(${onShelf} and device.reserved_party_id is not null)`
export const inspection = sql`(${onShelf} and (${checkOpen} or ${lockOn}))`
export const locked = sql`(${onShelf} and device.lock_type is not null)`

/**
 * SQL for whether a unit was written off as lost. Units that were taken apart for parts have the same status, but also a
 * `lock_type`.
 */
export const isWrittenOff = sql`(device.status = 'used_for_parts' and device.lock_type is null)`

/** The status that is shown to users. Missing units have the status `used_for_parts` in the table. */
export const displayStatus = sql`case when ${isWrittenOff} then 'written_off' else device.status end`

/** "Samsung Galaxy A15 128GB" */
export const unitLabel = sql`concat_ws(' ',
  (select name from brand where brand.id = device.brand_id),
  (select name from model where model.id = device.model_id),
  (select name from storage where storage.id = device.storage_id)
)`

/** Joins the names of a `device`. `joinedLabel` is then the same as `unitLabel`, and much faster in long lists. */
export const withNames = sql`
  join brand on brand.id = device.brand_id join model on model.id = device.model_id left join storage on storage.id = device.storage_id`
export const joinedLabel = sql`concat_ws(' ', brand.name, model.name, storage.name)`

/** The day on which the unit last came in. Its age in stock is counted from this day. */
export const cameInOn = shopDaySql(sql`device.came_in_at`)

/** Sorts units as the stock page does: those that came in last are first. */
export const latestFirst = sql`order by device.came_in_at desc, device.id`

/** When the unit left the shop. `null`: it still belongs to the shop. */
export const leftAt = sql`(case when not ${onHand} then (
  select at from device_event event
  where event.shop_id = device.shop_id and device_id = device.id and from_status <> to_status and not reversed
  order by seq desc limit 1
) end)`

/** SQL for the name of the party whose id is in this column of `device`. */
export const partyName = (column: 'source_party_id' | 'current_party_id' | 'reserved_party_id') =>
  sql`(select name from party where party.shop_id = device.shop_id and party.id = device.${rawSql(column)})`

/** SQL for the units that match a filter of the stock page or an export. */
export function unitsWhere(asker: Asker, filter: Partial<RequestTo<'GET /devices'>>): Sql {
  const { status, q, location, age_min } = filter
  const is = (column: string, value: unknown) => value != null && sql`device.${rawSql(column)} = ${value}`
  const among = (column: string, values?: string[]) =>
    !!values?.length && sql`device.${rawSql(column)} = any(${values})`
  const between = (column: string, least?: number, most?: number) => [
    least !== undefined && sql`device.${rawSql(column)} >= ${toPaisa(least)}`,
    most !== undefined && sql`device.${rawSql(column)} <= ${toPaisa(most)}`,
  ]
  const tests = [
    sql`device.shop_id = ${asker.shop} and ${isKnown}`,
    status &&
      status !== 'all' &&
      (status === 'in_stock' && filter.with_faulty ? onShelf : statusIn([status])),
    !!filter.statuses?.length && statusIn([...new Set(filter.statuses)].sort()),
    filter.bill_id &&
      sql`device.id in (select device_id from device_event where shop_id = ${asker.shop} and document_id = ${filter.bill_id})`,
    is('category', filter.category),
    is('model_id', filter.model_id),
    is('grade', filter.grade),
    is('ram_gb', filter.ram_gb),
    is('source_party_id', filter.supplier_id),
    among('brand_id', filter.brand_ids),
    among('condition', filter.conditions),
    among('pta_status', filter.pta_statuses),
    among('verification_status', filter.verification),
    location && sql`strpos(lower(device.location), lower(${location})) > 0`,
    ...between('asking_paisa', filter.price_min, filter.price_max),
    // Apply the limits for the cost only for managers: others could find out a cost by narrowing the limits.
    ...(canManage(asker) ? between('cost_paisa', filter.cost_min, filter.cost_max) : []),
    !!age_min &&
      sql`coalesce(${shopDaySql(leftAt)}, ${asker.day}::date) - ${cameInOn}
        >= ${Math.min(Math.max(0, Math.ceil(age_min)), 36_500)}::int`,
    filter.lock_unchecked && lockUnchecked,
    filter.sellable && sellable,
    filter.inspection && inspection,
    filter.reserved && reserved,
    filter.locked && locked,
    !!q && holdsWords(asker.shop, q),
  ]
  return joinSql(
    tests.filter((test) => typeof test === 'object' && test !== null),
    ' and ',
  )
}

/** Which people's names and phone numbers a search includes. */
type Whose = 'anybody' | 'buyer' | 'nobody'

/** SQL for whether each word of a search matches the unit, one of its numbers, or a person such as its seller. */
export const holdsWords = (shop: string, q: string, whose: Whose = 'anybody') =>
  holdsGoodsWords(q, {
    words: sql`device.words`,
    codes: sql`device.search`,
    also: ({ typed }) => whose !== 'nobody' && isOfPerson(shop, typed, whose),
  })

const digitsOf = (word: string) =>
  /^\+?[\d-]+$/.test(word) ? word.replace(/\D/g, '').replace(/^92(?=3\d{9}$)/, '') : ''

/**
 * Whether typed digits can be a phone number. Short numbers don't count: among thousands of parties, they would always match
 * somebody's number.
 */
const mayBePhone = (digits: string) => (digits.length >= 7 || digits.startsWith('03')) && digits.length < 14

/** Returns whether this search includes people. */
export const canNamePerson = (q: string) =>
  goodsWords(q).some(({ typed }) => !digitsOf(typed) || mayBePhone(digitsOf(typed)))

function isOfPerson(shop: string, word: string, whose: Whose): Sql | false {
  const digits = digitsOf(word)
  const person = digits ? mayBePhone(digits) && sql`strpos(party.digits, ${digits}) > 0` : partyIsCalled(word)
  const people = person && sql`(select id from party where shop_id = ${shop} and ${person})`
  return (
    people &&
    sql`device.current_party_id in ${people} ${whose === 'anybody' ? sql`or device.source_party_id in ${people} or device.reserved_party_id in ${people}` : emptySql}`
  )
}
