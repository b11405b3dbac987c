import type { ReservationRow } from '../../contract/stock/reservations.ts'
import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { itemLabelSql } from './item-sql.ts'
import { readItem } from './items.ts'
import { readListedItem } from './listed.ts'

/*
 * Reserves pieces for a customer until he buys them or somebody releases them. `until` only reminds the staff to release them:
 * the reservation doesn't end by itself.
 */

export const itemReservations = defineRoutes((on) => {
  on.get('/accessories/:id/reservations', { who: shopStaff }, (tx, asker, { id }) =>
    listReservations(tx, asker.shop, id),
  )
  on.post('/accessories/:id/reserve', { who: shopStaff, idempotent: true }, reservePieces)
  on.post('/accessories/reservations/:id/release', { who: shopStaff, idempotent: true }, releasePieces)
})

async function listReservations(tx: Transaction, shop: string, id: string) {
  await readItem(tx, shop, id)
  return tx.list<ReservationRow>(sql`
    select held.id, status, party.name as party_name, qty_left as "left", until, note
    from item_reservation held join party on party.shop_id = held.shop_id and party.id = party_id
    where held.shop_id = ${shop} and item_id = ${id}
    order by held.created_at`)
}

async function reservePieces(
  tx: Transaction,
  asker: Asker,
  { id, party_id, qty, until, note }: RequestTo<'POST /accessories/:id/reserve'>,
) {
  const item = await readListedItem(tx, asker.shop, id)
  const customer = await readKhata(tx, asker.shop, party_id)
  const freeQty = Math.max(0, item.qty - item.held)
  if (qty > freeQty) throw new Refusal('no_stock', { item: item.label, free: freeQty, qty })
  await tx.run(sql`
    insert into item_reservation (shop_id, item_id, party_id, qty, qty_left, until, note, user_id)
    values (${asker.shop}, ${id}, ${customer.id}, ${qty}, ${qty}, ${until ?? null}, ${note}, ${asker.user.id})`)
  await logActivity(tx, asker, { action: 'update', entity: 'accessory', ref: item.label })
}

async function releasePieces(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'POST /accessories/reservations/:id/release'>,
) {
  const reservation = await tx.read<{ status: string; label: string }>(sql`
    select status, ${itemLabelSql} as label
    from item_reservation held join item on item.shop_id = held.shop_id and item.id = item_id
    where held.shop_id = ${asker.shop} and held.id = ${id}`)
  if (reservation.status !== 'open') throw new Refusal('not_reserved')
  await tx.run(
    sql`update item_reservation set status = 'released' where shop_id = ${asker.shop} and id = ${id}`,
  )
  await logActivity(tx, asker, { action: 'update', entity: 'accessory', ref: reservation.label })
}
