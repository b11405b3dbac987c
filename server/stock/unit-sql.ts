import { toPaisa } from '../../contract/money.ts'
import { goodsWords } from '../../contract/search.ts'
import { goneStatuses, heldStatuses, onHandStatuses, shelfStatuses } from '../../contract/stock/values.ts'
import { holdsGoodsWords } from '../catalogue/goods-search.ts'
import { emptySql, joinSql, rawSql, type Sql, sql } from '../core/database/database.ts'
import { type Asker, canManage, type RequestTo } from '../core/http/requests.ts'
import { shopDaySql } from '../core/periods.ts'
import { partyIsCalled } from '../parties/parties.ts'

/* What every list, card and report must count alike. All of it speaks of a row named `device`. */

// Written into the text, so that the planner knows how few of a shop's units these are.
const statusIn = (statuses: readonly string[]) => rawSql(`device.status in ('${statuses.join("', '")}')`)

/** Not one whose purchase was deleted. Every other test of the status says so by itself. */
export const isKnown = sql`device.status <> 'removed'`
/** The shop's own, wherever it lies: the units in the books. */
export const onHand = statusIn(onHandStatuses)
/** What it holds: without amanat. The status cards add up to it. */
export const held = statusIn(heldStatuses)
/** "In stock" of the reports. */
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

/** As `isWrittenOff` of the contract: missing, and not taken apart for parts. */
export const isWrittenOff = sql`(device.status = 'used_for_parts' and device.lock_type is null)`

/** For whoever reads where a unit is: what is missing was not used for parts. */
export const displayStatus = sql`case when ${isWrittenOff} then 'written_off' else device.status end`

/** "Samsung Galaxy A15 128GB" */
export const unitLabel = sql`concat_ws(' ',
  (select name from brand where brand.id = device.brand_id),
  (select name from model where model.id = device.model_id),
  (select name from storage where storage.id = device.storage_id)
)`

/** `joinedLabel` is the same for a `device` that is joined to its names. Where many are listed, that takes far less time. */
export const withNames = sql`
  join brand on brand.id = device.brand_id join model on model.id = device.model_id left join storage on storage.id = device.storage_id`
export const joinedLabel = sql`concat_ws(' ', brand.name, model.name, storage.name)`

/** The shop's day on which it last came in. Its age is today less this. */
export const cameInOn = shopDaySql(sql`device.came_in_at`)

/** As on the stock page. */
export const latestFirst = sql`order by device.came_in_at desc, device.id`

/** When it left the shop. Null while it is the shop's own. */
export const leftAt = sql`(case when not ${onHand} then (
  select at from device_event event
  where event.shop_id = device.shop_id and device_id = device.id and from_status <> to_status and not reversed
  order by seq desc limit 1
) end)`

/** The name of the party in one of its columns. */
export const partyName = (column: 'source_party_id' | 'current_party_id' | 'reserved_party_id') =>
  sql`(select name from party where party.shop_id = device.shop_id and party.id = device.${rawSql(column)})`

/** The shop's units that fit a filter of the stock page or an export. */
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
    // Anybody else could find a cost by narrowing the bounds.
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

/** By which people a unit is found. */
type Whose = 'anybody' | 'buyer' | 'nobody'

/**
 * Each word stands in what the unit's row shows, in its numbers, or in the name or mobile number of its seller, its holder or whom
 * it is kept for.
 */
export const holdsWords = (shop: string, q: string, whose: Whose = 'anybody') =>
  holdsGoodsWords(q, {
    words: sql`device.words`,
    codes: sql`device.search`,
    also: ({ typed }) => whose !== 'nobody' && isOfPerson(shop, typed, whose),
  })

const digitsOf = (word: string) =>
  /^\+?[\d-]+$/.test(word) ? word.replace(/\D/g, '').replace(/^92(?=3\d{9}$)/, '') : ''

/** A few digits are the end of an IMEI: among thousands of people they would also fit somebody's phone. */
const mayBePhone = (digits: string) => (digits.length >= 7 || digits.startsWith('03')) && digits.length < 14

/** Whether people are looked for by it, too. */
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
