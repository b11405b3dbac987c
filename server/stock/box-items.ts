import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { NewDeviceAccessory } from '../../contract/stock/devices.ts'
import type { AccessoryKind } from '../../contract/stock/values.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/* What lies in a unit's box. Rows of earlier rounds stay, and count for nothing: join them by `round` too. */

interface Round {
  id: string
  round: number
}

export async function addBoxItems(
  tx: Transaction,
  shop: string,
  units: (Round & { accessories: z.output<typeof NewDeviceAccessory>[] })[],
) {
  const rows = units.flatMap(({ id, round, accessories }) =>
    accessories
      .filter((thing) => thing.came_with || thing.pending_from === 'vendor')
      .map((thing) => ({ ...thing, id, round })),
  )
  if (rows.length)
    await tx.run(sql`
      insert into device_accessory (shop_id, device_id, round, kind, label, came_with, owed_by_seller, expected_at)
      select ${shop}::uuid, id, round, kind, label, came_with, not came_with, case when not came_with then expected_at end
      from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb)
        as thing (id uuid, round int, kind text, label text, came_with boolean, expected_at date)`)
}

export interface HandedOver {
  given: AccessoryKind[]
  pending: { kind: AccessoryKind; promised_at: Day | null }[]
}

/** What goes to the buyer with each unit, and what the shop promises him. It may be something that the box never held. */
export async function handOverBoxItems(tx: Transaction, shop: string, units: (Round & HandedOver)[]) {
  const rows = units.flatMap(({ id, round, given, pending }) => [
    ...given.map((kind) => ({ id, round, kind, given: true })),
    ...pending.map((thing) => ({ id, round, ...thing, given: false })),
  ])
  if (!rows.length) return
  await tx.run(sql`
    with thing as (
      select * from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb) as thing (id uuid, round int, kind text, given boolean, promised_at date)
    ),
    marked as (
      update device_accessory box set given_at_sale = given, owed_to_buyer = not given, promised_at = thing.promised_at
      from thing
      where shop_id = ${shop} and device_id = any(${units.map(({ id }) => id)}::uuid[])
        and (device_id, box.round, box.kind) = (thing.id, thing.round, thing.kind)
      returning device_id, box.kind
    )
    insert into device_accessory (shop_id, device_id, round, kind, came_with, given_at_sale, owed_to_buyer, promised_at)
    select ${shop}::uuid, id, round, kind, false, given, not given, promised_at
    from thing where (id, kind) not in (select device_id, kind from marked)`)
}

/** The sale is deleted or the unit has come back: its box is as before, and its buyer is owed nothing. */
export async function takeBackBoxItems(tx: Transaction, shop: string, units: string[]) {
  if (!units.length) return
  const ofTheirRound = ofPresentRound(shop, units)
  await tx.run(
    sql`delete from device_accessory box where ${ofTheirRound} and not came_with and not owed_by_seller`,
  )
  await tx.run(
    sql`update device_accessory box set given_at_sale = false, owed_to_buyer = false, promised_at = null where ${ofTheirRound}`,
  )
}

/** What lies with these units now, and goes wherever they go. */
export const listThingsInBox = (tx: Transaction, shop: string, units: string[]) =>
  tx.list<{ device_id: string } & Pick<z.output<typeof NewDeviceAccessory>, 'kind' | 'label'>>(sql`
    select device_id, kind, label from device_accessory thing
    join device on device.shop_id = thing.shop_id and device.id = device_id and device.round = thing.round
    where thing.shop_id = ${shop} and device_id = any(${units}::uuid[]) and came_with and not given_at_sale`)

/** What the buyers of these units have got of their boxes by now, and what they are still owed. */
export const listHandedOver = (tx: Transaction, shop: string, units: string[]) =>
  tx.list<HandedOver & { id: string }>(sql`
    select device_id as id, coalesce(json_agg(kind) filter (where given_at_sale), '[]') as given,
      coalesce(json_agg(json_build_object('kind', kind, 'promised_at', promised_at)) filter (where owed_to_buyer), '[]') as pending
    from device_accessory box where ${ofPresentRound(shop, units)} group by device_id`)

const ofPresentRound = (
  shop: string,
  units: string[],
) => sql`box.shop_id = ${shop} and device_id = any(${units}::uuid[])
  and round = (select round from device where device.shop_id = box.shop_id and device.id = box.device_id)`
