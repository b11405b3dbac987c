import type { PendingBoxItem } from '../../contract/stock/from-items.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { unitLabelSql } from './unit-sql.ts'

export const pendingBoxItems = defineRoutes((on) => {
  on.get('/accessories/pending', { who: shopStaff }, (tx, asker) =>
    tx.list<PendingBoxItem>(
      sql`${pendingBoxItemsSql(asker)} order by owed.day nulls last, device_label, kind`,
    ),
  )
  on.post('/accessories/pending/:id/deliver', { who: shopStaff, idempotent: true }, markDelivered)
})

/** Lists the box items, such as chargers, that a seller still owes the shop or the shop still owes a buyer. */
const pendingBoxItemsSql = ({ shop, day }: Asker) => sql`
  select box.id as item_id, box.kind, ${unitLabelSql} || ' · ' || device.imei1 as device_label, owed.pending_from,
    coalesce(party.name, case owed.pending_from when 'vendor' then seller_name end) as party_name,
    coalesce(party.phone, case owed.pending_from when 'vendor' then seller_phone end) as party_phone, coalesce(owed.day < ${day}, false) as overdue,
    case owed.pending_from when 'shop' then owed.day end as promised_to_customer_at,
    case owed.pending_from when 'vendor' then owed.day end as expected_at
  from device_accessory box
  join device on device.shop_id = box.shop_id and device.id = box.device_id and device.round = box.round
  join lateral (values
    ('vendor', owed_by_seller and status not in ('removed', 'returned_to_supplier', 'transferred'), source_party_id, box.expected_at),
    ('shop', owed_to_buyer and status = 'sold', current_party_id, box.promised_at)
  ) owed (pending_from, is_open, party_id, day) on is_open
  left join party on party.shop_id = box.shop_id and party.id = owed.party_id
  where box.shop_id = ${shop} and (owed_by_seller or owed_to_buyer)`

async function markDelivered(
  tx: Transaction,
  asker: Asker,
  { id, pending_from }: RequestTo<'POST /accessories/pending/:id/deliver'>,
) {
  const filter = sql`shop_id = ${asker.shop} and id = ${id}`
  if (!(await tx.find(sql`select id from device_accessory where ${filter}`))) throw new Refusal('not_found')
  const pendingRows = await tx.list<PendingBoxItem>(
    sql`${pendingBoxItemsSql(asker)} and box.id = ${id} order by pending_from desc`,
  )
  const boxItem = pendingRows.find((row) => !pending_from || row.pending_from === pending_from)
  if (!boxItem) throw new Refusal('not_pending')
  const deliveredSql =
    boxItem.pending_from === 'vendor'
      ? sql`came_with = true, owed_by_seller = false, expected_at = null`
      : sql`given_at_sale = true, owed_to_buyer = false, promised_at = null`
  await tx.run(sql`update device_accessory set ${deliveredSql} where ${filter}`)
  await logActivity(tx, asker, {
    action: 'deliver',
    entity: 'accessory',
    ref: `${boxItem.kind} · ${boxItem.device_label}`,
  })
}
