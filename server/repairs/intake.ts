import { randomBytes, randomUUID } from 'node:crypto'
import { toPaisa } from '../../contract/money.ts'
import { findOrCreateCashAccount } from '../books/cash-accounts.ts'
import { readKhata } from '../books/khata.ts'
import { credit, debit, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { applyUnitEvents } from '../stock/moves.ts'
import { readUnit } from '../stock/units.ts'
import { repairDocument, repairEntry } from './progress.ts'
import { checkTechnician } from './repairs.ts'
import { describeProblem } from './words.ts'

export const intake = defineRoutes((on) => {
  on.post('/repairs', { who: shopStaff, idempotent: true }, createRepair)
})

type NewRepairRequest = RequestTo<'POST /repairs'>

/** Saves a new repair. Its advance is no income yet: it stays in the account `suspense` until the repair is closed. */
async function createRepair(tx: Transaction, asker: Asker, request: NewRepairRequest) {
  const { shop, day, at, user } = asker
  const { party_id = null, technician_id = null, fault_text } = request
  if (!request.fault_codes.length && !fault_text) throw new Refusal('repair_needs_fault')
  await checkTechnician(tx, shop, technician_id)
  const { unit, device_desc, imei } = await readRepairedPhone(tx, shop, request)

  const repair = { id: randomUUID(), no: await allocateDocumentNumber(tx, shop, 'repair', 'R'), device_desc }
  const advance = toPaisa(request.advance)
  const publicStatusToken = party_id && randomBytes(16).toString('base64url')
  if (unit)
    await applyUnitEvents(tx, asker, [
      {
        unit,
        type: 'sent_to_repair',
        document: repairDocument(repair),
        data: { note: describeProblem(request).en },
      },
    ])
  await tx.run(sql`
    with logged as (
      insert into repair_log (shop_id, job_id, to_status, at, user_id) values (${shop}, ${repair.id}, 'received', ${at}, ${user.id})
    )
    insert into repair_job (shop_id, id, no, status, party_id, device_id, device_desc, imei, fault_codes, fault_text,
      received_accessories, technician_id, promised_at, estimate_paisa, advance_paisa, status_token, day, user_id, created_at)
    values (${shop}, ${repair.id}, ${repair.no}, 'received', ${party_id}, ${unit?.id ?? null}, ${device_desc}, ${imei},
      ${[...new Set(request.fault_codes)]}, ${fault_text}, ${[...new Set(request.received_accessories)]}, ${technician_id},
      ${request.promised_at ?? null}, ${toPaisa(request.estimate)}, ${advance}, ${publicStatusToken}, ${day}, ${user.id}, ${at})`)
  await postEntry(tx, asker, repairEntry(repair, party_id), [
    debit({ cash: await findOrCreateCashAccount(tx, shop, day, null), reason: 'repairs' }, advance),
    credit('suspense', advance),
  ])
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'repair',
    ref: repair.no,
    ...(advance > 0 && { amount_paisa: advance }),
  })
  return { id: repair.id, no: repair.no }
}

async function readRepairedPhone(tx: Transaction, shop: string, request: NewRepairRequest) {
  const { device_id, party_id, device_desc, imei, advance } = request
  if (device_id) {
    if (party_id || advance) throw new Refusal('own_repair_has_no_customer')
    const unit = await readUnit(tx, shop, device_id)
    return { unit, device_desc: unit.label, imei: unit.imei1 }
  }
  if (!party_id || !device_desc) throw new Refusal('repair_needs_phone')
  await readKhata(tx, shop, party_id)
  return { unit: null, device_desc, imei }
}
