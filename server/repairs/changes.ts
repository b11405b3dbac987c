import { type Paisa, sumOf, toPaisa, toRupees } from '../../contract/money.ts'
import { isItemListedSql } from '../accessories/item-sql.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { checkStateToken } from '../core/state-tokens.ts'
import { refuseTooLargeAmount } from '../trade/bills.ts'
import { returnUnrepaired } from './closing.ts'
import {
  describeLoweredBill,
  type Repair,
  readOpenRepair,
  refuseIfAtLab,
  setRepairStatus,
} from './progress.ts'
import { checkTechnician } from './repairs.ts'

/** Changes an open repair: its progress and its bill. Saving the bill moves neither stock nor money yet. */
export const changes = defineRoutes((on) => {
  on.post('/repairs/:id/status', { who: shopStaff, idempotent: true }, changeStatus)
  on.put('/repairs/:id/parts', { who: shopStaff }, changeParts)
  on.patch('/repairs/:id', { who: shopStaff, idempotent: true }, changeRepair)
})

/** Changes the given fields of an open repair. Absent fields stay as they are. */
async function changeRepair(
  tx: Transaction,
  asker: Asker,
  { id, parts, parts_token, status, labour, labour_before, technician_id }: RequestTo<'PATCH /repairs/:id'>,
) {
  const repair = await readOpenRepair(tx, asker.shop, id)
  if (labour_before !== undefined && toPaisa(labour_before) !== repair.labour_paisa)
    throw new Refusal('preview_stale')
  if (technician_id !== undefined) {
    await checkTechnician(tx, asker.shop, technician_id)
    await tx.run(sql`
      update repair_job set technician_id = ${technician_id} where shop_id = ${asker.shop} and id = ${id}`)
  }
  if (parts || labour !== undefined)
    await saveRepairBill(
      tx,
      asker,
      repair,
      parts
        ? await saveParts(tx, asker, repair, { parts, parts_token })
        : repair.total_paisa - repair.labour_paisa,
      labour === undefined ? repair.labour_paisa : toPaisa(labour),
    )
  else
    await logActivity(tx, asker, {
      action: 'update',
      entity: 'repair',
      ref: repair.no,
    })
  if (status) await changeStatus(tx, asker, { id, status })
}

async function changeStatus(
  tx: Transaction,
  asker: Asker,
  { id, status }: RequestTo<'POST /repairs/:id/status'>,
) {
  const repair = await readOpenRepair(tx, asker.shop, id)
  if (status === 'repaired') {
    refuseIfAtLab(repair)
    // If no technician was chosen, save the technician who has fixed the phone.
    if (asker.user.role === 'technician')
      await tx.run(sql`
        update repair_job set technician_id = ${asker.user.id}
        where shop_id = ${asker.shop} and id = ${id} and technician_id is null`)
  }
  if (status === 'returned_unrepaired') await returnUnrepaired(tx, asker, repair)
  else await setRepairStatus(tx, asker, repair, status)
  await logActivity(tx, asker, {
    action: 'status',
    entity: 'repair',
    ref: repair.no,
    security: status === 'returned_unrepaired' && (await describeLoweredBill(tx, asker.shop, repair, 0)),
  })
}

async function changeParts(
  tx: Transaction,
  asker: Asker,
  { id, ...request }: RequestTo<'PUT /repairs/:id/parts'>,
) {
  const repair = await readOpenRepair(tx, asker.shop, id)
  await saveRepairBill(tx, asker, repair, await saveParts(tx, asker, repair, request), repair.labour_paisa)
}

/** Saves the parts and returns their total. The caller must save this total together with the rest of the bill. */
async function saveParts(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  { parts, parts_token }: Omit<RequestTo<'PUT /repairs/:id/parts'>, 'id'>,
): Promise<Paisa> {
  const { shop } = asker
  checkStateToken(parts_token, repair.parts_token)
  const itemIds = [...new Set(parts.flatMap((part) => part.accessory_id ?? []))]
  const listedItems = await tx.list(sql`
    select id from item where shop_id = ${shop} and id = any(${itemIds}::uuid[]) and ${isItemListedSql}`)
  if (listedItems.length < itemIds.length) throw new Refusal('not_found')

  const rows = parts.map((part, position) => ({ ...part, position, paisa: toPaisa(part.unit_price) }))
  await tx.run(sql`delete from repair_part where shop_id = ${shop} and job_id = ${repair.id}`)
  await tx.run(sql`
    insert into repair_part (shop_id, job_id, position, description, item_id, qty, unit_price_paisa)
    select ${shop}::uuid, ${repair.id}::uuid, position, description, accessory_id, qty, paisa
    from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb)
      as part (position int, description text, accessory_id uuid, qty int, paisa bigint)`)
  return sumOf(rows, (row) => row.qty * row.paisa)
}

async function saveRepairBill(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  partsTotal: Paisa,
  labour: Paisa,
) {
  const total = partsTotal + labour
  refuseTooLargeAmount(toRupees(total))
  await tx.run(sql`
    update repair_job set labour_paisa = ${labour}, total_paisa = ${total} where shop_id = ${asker.shop} and id = ${repair.id}`)
  if (repair.status === 'received' && total > 0) await setRepairStatus(tx, asker, repair, 'diagnosed')
  await logActivity(tx, asker, {
    action: partsTotal > repair.total_paisa - repair.labour_paisa ? 'parts' : 'update',
    entity: 'repair',
    ref: repair.no,
    amount_paisa: total,
    security: await describeLoweredBill(tx, asker.shop, repair, total),
  })
}
