import type { DeleteBlocker } from '../../contract/corrections.ts'
import { reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { deleteDebt } from '../money/debts.ts'
import { listMovedUnits, undoUnitMoves } from '../stock/moves.ts'
import { describeLoweredBill, describeRepair, type Repair, readRepair, setRepairStatus } from './progress.ts'
import { tripsWithLab } from './repair-sql.ts'

export const cancelling = defineRoutes((on) => {
  on.get('/delete-check/repair/:id', { who: ownerOrManager }, async (tx, { shop }, { id }) => {
    const blockers = await listRepairBlockers(tx, shop, await readRepair(tx, shop, id))
    return { ok: !blockers.length, blockers }
  })
  on.post('/repairs/:id/cancel', { who: ownerOrManager, idempotent: true }, cancelRepair)
})

/** Cancels a repair, as if the phone had never been brought. An advance is booked as paid back in cash. */
async function cancelRepair(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /repairs/:id/cancel'>,
) {
  const repair = await readRepair(tx, asker.shop, id)
  if (repair.status === 'cancelled') throw new Refusal('already_voided')
  const blockers = await listRepairBlockers(tx, asker.shop, repair)
  if (blockers.length) throw new Refusal('blocked', { no: repair.no }, { blockers })

  const reversal = { kind: 'void', reason } as const
  // A phone of the shop that came back unrepaired is faulty since then. Undo this, unless something has happened to it afterwards.
  const [comeback] = await listMovedUnits(tx, asker.shop, id, 'repair_returned')
  if (!comeback || comeback.seq === comeback.unit.last_seq) {
    await undoUnitMoves(tx, asker, id, reversal, 'repair_returned')
    await undoUnitMoves(tx, asker, id, reversal)
  }
  await reverseEntries(tx, asker, id, reversal)
  await deleteDebt(tx, asker, id)
  await tx.run(sql`
    update lab_trip set status = 'cancelled', cancel_reason = ${reason}
    where shop_id = ${asker.shop} and job_id = ${id} and status = 'at_lab'`)
  await setRepairStatus(tx, asker, repair, 'cancelled', reason)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'repair',
    ref: repair.no,
    amount_paisa: repair.advance_paisa,
    security: {
      ...describeRepair(repair),
      kind: 'reversal',
      ...(await describeLoweredBill(tx, asker.shop, repair, 0)),
      reason,
    },
  })
}

async function listRepairBlockers(tx: Transaction, shop: string, repair: Repair): Promise<DeleteBlocker[]> {
  if (repair.status === 'delivered')
    return [{ code: 'repair_given_back', ref: repair.no, to: `/repairs/${repair.id}` }]
  return tx.list<DeleteBlocker>(sql`
    select 'lab_charge_booked' as code, ${repair.no}::text as ref, lab.name as who,
      rupees(greatest(final_cost_paisa, paid_now_paisa)) as amount, '/parties/' || lab.id as "to"
    from ${tripsWithLab} where trip.shop_id = ${shop} and job_id = ${repair.id} and final_cost_paisa + paid_now_paisa > 0
    union all
    -- Refuse to cancel if the advance was already paid back through the khata: cancelling would pay it out a second time. After the
    -- repair was reopened, that money is still with the customer.
    select 'later_payment', no, null, rupees(payment.amount_paisa), '/payments?id=' || payment.id
    from payment join debt on debt.shop_id = payment.shop_id and document_id = payment.id
    where payment.shop_id = ${shop} and payment.party_id = ${repair.party_id} and payment.direction = 'out' and (
      exists (
        select from settlement
        where shop_id = ${shop} and ${repair.id} in (debit_id, credit_id) and payment.id in (debit_id, credit_id)
      )
      or not is_lending and due_paisa > 0 and ${repair.advance_paisa > 0 && repair.status !== 'returned_unrepaired'} and exists (
        select from repair_log where shop_id = ${shop} and job_id = ${repair.id} and to_status in ('delivered', 'returned_unrepaired')
      )
    )`)
}
