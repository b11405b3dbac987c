import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { BoxItemRequest } from '../../contract/stock/devices.ts'
import type { BoxItemKind } from '../../contract/stock/values.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/* The box items of units, such as a charger. Rows of earlier rounds remain in the table, so join by `round` too. */

/** A unit in one of its rounds. A round is the time from one arrival in the shop to the next. */
interface UnitRound {
  id: string
  round: number
}

export type NewBoxItem = z.output<typeof BoxItemRequest> & {
  /**
   * Only for a unit from another branch: the name of the seller who still owes the box item. That seller has a khata only in the
   * other branch.
   */
  seller_name?: string | null
  seller_phone?: string | null
}

export async function addBoxItems(
  tx: Transaction,
  shop: string,
  units: (UnitRound & { accessories: NewBoxItem[] })[],
) {
  const rows = units.flatMap(({ id, round, accessories }) =>
    accessories
      .filter((boxItem) => boxItem.came_with || boxItem.pending_from === 'vendor')
      .map((boxItem) => ({ ...boxItem, id, round })),
  )
  if (rows.length)
    await tx.run(sql`
      insert into device_accessory
        (shop_id, device_id, round, kind, label, came_with, owed_by_seller, expected_at, seller_name, seller_phone)
      select ${shop}::uuid, id, round, kind, label, came_with, not came_with, case when not came_with then expected_at end,
        seller_name, seller_phone
      from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb)
        as box_item (id uuid, round int, kind text, label text, came_with boolean, expected_at date, seller_name text, seller_phone text)`)
}

export interface BoxItemHandover {
  given: BoxItemKind[]
  pending: { kind: BoxItemKind; promised_at: Day | null }[]
}

/** Saves which box items each buyer has got, and which the shop has promised him. */
export async function handOverBoxItems(
  tx: Transaction,
  shop: string,
  units: (UnitRound & BoxItemHandover)[],
) {
  const rows = units.flatMap(({ id, round, given, pending }) => [
    ...given.map((kind) => ({ id, round, kind, given: true })),
    ...pending.map((boxItem) => ({ id, round, ...boxItem, given: false })),
  ])
  if (!rows.length) return
  await tx.run(sql`
    with handover as (
      select * from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb) as handover (id uuid, round int, kind text, given boolean, promised_at date)
    ),
    marked as (
      update device_accessory box set given_at_sale = given, owed_to_buyer = not given, promised_at = handover.promised_at
      from handover
      where shop_id = ${shop} and device_id = any(${units.map(({ id }) => id)}::uuid[])
        and (device_id, box.round, box.kind) = (handover.id, handover.round, handover.kind)
      returning device_id, box.kind
    )
    insert into device_accessory (shop_id, device_id, round, kind, came_with, given_at_sale, owed_to_buyer, promised_at)
    select ${shop}::uuid, id, round, kind, false, given, not given, promised_at
    from handover where (id, kind) not in (select device_id, kind from marked)`)
}

/**
 * When sold units come back, removes what was noted at the sale: which box items the buyer got, and which the shop still owed
 * him.
 */
export async function undoBoxItemHandovers(tx: Transaction, shop: string, unitIds: string[]) {
  if (!unitIds.length) return
  const filter = isOfPresentRoundSql(shop, unitIds)
  await tx.run(sql`delete from device_accessory box where ${filter} and not came_with and not owed_by_seller`)
  await tx.run(
    sql`update device_accessory box set given_at_sale = false, owed_to_buyer = false, promised_at = null where ${filter}`,
  )
}

/** Lists the box items that the sellers of these units still owe, as input for `addBoxItems` in another branch. */
export const listBoxItemsOwedBySellers = (tx: Transaction, shop: string, unitIds: string[]) =>
  tx.list<{ device_id: string } & NewBoxItem>(sql`
    select device_id, kind, label, false as came_with, 'vendor' as pending_from, expected_at,
      coalesce(party.name, seller_name) as seller_name, coalesce(party.phone, seller_phone) as seller_phone
    from device_accessory box
    join device on device.shop_id = box.shop_id and device.id = device_id and device.round = box.round
    left join party on party.shop_id = device.shop_id and party.id = source_party_id
    where box.shop_id = ${shop} and device_id = any(${unitIds}::uuid[]) and owed_by_seller`)

/**
 * If the seller delivered a missing box item while the unit was in another branch, marks it as delivered in the home shop too.
 * `units`: the ids of a unit's record in the home shop (`home_unit_id`) and in the branch (`branch_unit_id`).
 */
export const copyBoxItemDeliveriesToHome = (
  tx: Transaction,
  homeShop: string,
  branchShop: string,
  units: { home_unit_id: string; branch_unit_id: string }[],
) =>
  tx.run(sql`
    update device_accessory mine set came_with = true, owed_by_seller = false, expected_at = null
    from jsonb_to_recordset(${JSON.stringify(units)}::jsonb) as unit (home_unit_id uuid, branch_unit_id uuid)
    join device on device.shop_id = ${branchShop} and device.id = branch_unit_id
    join device_accessory box on box.shop_id = device.shop_id and box.device_id = branch_unit_id and box.round = device.round
    where mine.shop_id = ${homeShop} and mine.device_id = home_unit_id and mine.owed_by_seller and mine.kind = box.kind and box.came_with
      and mine.round = (select round from device home where home.shop_id = mine.shop_id and home.id = mine.device_id)`)

/** Lists the box items that the shop has now. They move with the units. */
export const listBoxItems = (tx: Transaction, shop: string, unitIds: string[]) =>
  tx.list<{ device_id: string } & Pick<z.output<typeof BoxItemRequest>, 'kind' | 'label'>>(sql`
    select device_id, kind, label from device_accessory box
    join device on device.shop_id = box.shop_id and device.id = device_id and device.round = box.round
    where box.shop_id = ${shop} and device_id = any(${unitIds}::uuid[]) and came_with and not given_at_sale`)

const givenToBuyerSql = sql`coalesce(jsonb_agg(distinct kind) filter (where given_at_sale), '[]')`
const owedToBuyerSql = sql`coalesce(
  jsonb_agg(distinct jsonb_build_object('kind', kind, 'promised_at', promised_at)) filter (where owed_to_buyer), '[]')`

/**
 * SQL for the box items that the buyer of a unit has got, and those that the shop still owes him. Only valid while he has the
 * unit. `line` must be a row of `sale_line`.
 */
export const lineHandoverSql = sql`(
  select jsonb_build_object('given', ${givenToBuyerSql}, 'pending', ${owedToBuyerSql}) from device_accessory box
  where box.shop_id = line.shop_id and box.device_id = line.device_id and box.round = line.round
)`

/** Lists which box items the buyers of these units have got, and which the shop still owes them. */
export const listBoxItemHandovers = (tx: Transaction, shop: string, unitIds: string[]) =>
  tx.list<BoxItemHandover & { id: string }>(sql`
    select device_id as id, ${givenToBuyerSql} as given, ${owedToBuyerSql} as pending
    from device_accessory box where ${isOfPresentRoundSql(shop, unitIds)} group by device_id`)

const isOfPresentRoundSql = (
  shop: string,
  unitIds: string[],
) => sql`box.shop_id = ${shop} and device_id = any(${unitIds}::uuid[])
  and round = (select round from device where device.shop_id = box.shop_id and device.id = box.device_id)`
