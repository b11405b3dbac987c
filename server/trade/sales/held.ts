import { toPaisa } from '../../../contract/money.ts'
import type { HeldSale } from '../../../contract/trade/held-sales.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'

/** Held sales, visible on all devices of the shop. They change neither stock nor money. */
export const heldSales = defineRoutes((on) => {
  on.get('/sales/held', { who: shopStaff }, (tx, { shop }) =>
    tx.list<HeldSale>(
      sql`select ${heldSaleColumns} from held_sale where shop_id = ${shop} order by held_sale.created_at desc`,
    ),
  )
  on.post('/sales/held', { who: shopStaff, idempotent: true }, holdSale)
  on.delete('/sales/held/:id', { who: shopStaff }, deleteHeldSale)
})

const heldSaleColumns = sql`
  id, label, rupees(total_paisa) as total, items, cart, moment(created_at) as created_at,
  (select name from app_user where app_user.id = user_id) as created_by_name`

async function holdSale(
  tx: Transaction,
  asker: Asker,
  { held_sale_id, label, total, items, cart }: RequestTo<'POST /sales/held'>,
) {
  const amount_paisa = toPaisa(total)
  const resumedSale = await endHeldSale(tx, asker.shop, held_sale_id)
  // A sale that is held again, for example because the user resumes another one, keeps the name under which it is looked for.
  const ref = label ?? resumedSale?.label ?? null
  await logActivity(tx, asker, { action: 'create', entity: 'held_sale', ref, amount_paisa })
  return tx.one<HeldSale>(sql`
    insert into held_sale (shop_id, label, total_paisa, items, cart, user_id)
    values (${asker.shop}, ${ref}, ${amount_paisa}, ${items}, ${JSON.stringify(cart)}, ${asker.user.id})
    returning ${heldSaleColumns}`)
}

/** Removes a resumed held sale from the list, because it was sold or held again. Another till may have removed it before. */
export const endHeldSale = (tx: Transaction, shop: string, id: string | null | undefined) =>
  tx.find<{ label: string | null }>(
    sql`delete from held_sale where shop_id = ${shop} and id = ${id} returning label`,
  )

async function deleteHeldSale(tx: Transaction, asker: Asker, { id }: RequestTo<'DELETE /sales/held/:id'>) {
  const heldSale = await tx.read<{ ref: string | null; amount_paisa: number }>(sql`
    delete from held_sale where shop_id = ${asker.shop} and id = ${id} returning label as ref, total_paisa as amount_paisa`)
  await logActivity(tx, asker, { action: 'delete', entity: 'held_sale', ...heldSale })
}
