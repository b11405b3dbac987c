import { undoItemMoves } from '../accessories/moves.ts'
import { reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { reopenDebt } from '../money/debts.ts'
import { undoUnitMoves } from '../stock/moves.ts'
import { describeRepair, type Repair, readRepair, setRepairStatus } from './progress.ts'

/** Reopens a repair whose phone was given back by mistake or with a wrong bill. */
export const reopening = defineRoutes((on) => {
  on.post('/repairs/:id/reopen', { who: ownerOrManager, idempotent: true }, reopenRepair)
})

/** Undoes only the closing of a repair: the advance stays paid, and the labs' charges stay owed. */
async function reopenRepair(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /repairs/:id/reopen'>,
) {
  const { shop } = asker
  const repair = await readRepair(tx, shop, id)
  if (repair.status !== 'delivered' && repair.status !== 'returned_unrepaired')
    throw new Refusal('repair_not_given_back', { no: repair.no })

  const reversal = { kind: 'void', reason } as const
  await undoItemMoves(tx, asker, id, reversal)
  await undoUnitMoves(tx, asker, id, reversal, 'repair_returned')
  await reverseEntries(tx, asker, id, reversal, closingEntriesSql(repair))
  await reopenDebt(tx, asker, id)
  await tx.run(
    sql`update repair_part set cost_paisa = null where shop_id = ${shop} and job_id = ${id} and cost_paisa is not null`,
  )
  await tx.run(sql`
    update repair_job set paid_paisa = 0, parts_cost_paisa = 0, outside_cost_paisa = 0,
      paid_before_reopening_paisa = case status when 'delivered' then paid_paisa end
    where shop_id = ${shop} and id = ${id}`)
  const { before } = await tx.one<{ before: Repair['status'] }>(sql`
    select to_status as before from repair_log
    where shop_id = ${shop} and job_id = ${id} and to_status <> ${repair.status} order by seq desc limit 1`)
  await setRepairStatus(tx, asker, repair, before, reason)
  await logActivity(tx, asker, {
    action: 'reverse',
    entity: 'repair',
    ref: repair.no,
    amount_paisa: repair.status === 'delivered' && repair.party_id ? repair.total_paisa : 0,
    security: { ...describeRepair(repair), kind: 'reversal', reason },
  })
}

/**
 * SQL for the journal entries that closed the repair. For a phone of the shop, these are the entries without a party: the others
 * are the charges of labs.
 */
const closingEntriesSql = ({ party_id }: Repair) =>
  party_id
    ? sql`and exists (
        select from journal_line line where line.shop_id = entry.shop_id and line.entry_id = entry.id
          and (account = 'repair_income' or khata_movement = 'repairs')
      )`
    : sql`and party_id is null`
