/*
 * Lends single units to parties and keeps a loan row beside the unit's own history. Lending,
 * returning and cancelling each go through the unit's events first, which refuse a move that its
 * status forbids, and only then write the loan row and the activity log. Returning and cancelling
 * accept a loan only while its status is `out`. The loan's id is also the document id of its unit
 * events, and this is how cancelling finds the move to undo.
 */
import { randomUUID } from 'node:crypto'
import type { Loan } from '../../contract/stock/loans.ts'
import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import { firstOrNotFound, listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { phoneOrCitySql } from '../parties/parties.ts'
import { applyUnitEvents, undoUnitMoves } from './moves.ts'
import { unitLabelSql } from './unit-sql.ts'
import { formatUnitName, readUnit } from './units.ts'

/**
 * Amanat: a unit that somebody has on trust. No money moves, and the unit stays in the books. Selling it to its holder is a
 * normal sale.
 */
export const loans = defineRoutes((on) => {
  on.get('/loans', { who: shopStaff }, (tx, asker, { status }) =>
    listLoans(
      tx,
      asker,
      sql`loan.status = any(${status ? statusesByView[status] : Object.values(statusesByView).flat()})`,
    ),
  )
  on.post('/loans', { who: shopStaff, idempotent: true }, createLoan)
  on.post('/loans/:id/return', { who: shopStaff, idempotent: true }, returnLoan)
  on.post('/loans/:id/cancel', { who: ownerOrManager, idempotent: true }, cancelLoan)
})

/**
 * The view `returned` also shows cancelled loans. Without a view, the route flattens all three
 * lists into `out`, `returned`, `cancelled` and `sold`.
 */
const statusesByView = { out: ['out'], returned: ['returned', 'cancelled'], sold: ['sold'] }

/**
 * A loan is overdue only after its expected day: one due on the 5th becomes overdue on the 6th.
 * Without an expected day, or once the loan has ended, it is never overdue.
 */
const listLoans = (tx: Transaction, { shop, day }: Asker, filter: Sql) =>
  listViaJson<Loan>(
    tx,
    sql`
    select loan.id, device_id, ${unitLabelSql} as device_label, imei1, verification_status, party_id, party.name as party_name, ${phoneOrCitySql} as party_phone_or_city, loan.status,
      loan.status = 'out' and coalesce(expected_back_at < ${day}, false) as overdue, moment(out_at) as out_at, expected_back_at,
      moment(settled_at) as settled_at, invoice_id
    from loan
    join device on device.shop_id = loan.shop_id and device.id = device_id
    join party on party.shop_id = loan.shop_id and party.id = party_id
    where loan.shop_id = ${shop} and ${filter}
    order by loan.out_at desc, loan.id`,
  )

async function readLoan(tx: Transaction, asker: Asker, id: string): Promise<Loan> {
  return firstOrNotFound(await listLoans(tx, asker, sql`loan.id = ${id}`))
}

/**
 * Call this before any step that ends a loan, so that a loan which is already over is refused
 * instead of being settled twice.
 */
export async function readOpenLoan(tx: Transaction, asker: Asker, id: string): Promise<Loan> {
  const loan = await readLoan(tx, asker, id)
  if (loan.status !== 'out') throw new Refusal('loan_over', { unit: formatLoanUnitName(loan) })
  return loan
}

const formatLoanUnitName = ({ device_label, imei1 }: Loan) => formatUnitName({ label: device_label, imei1 })

async function createLoan(tx: Transaction, asker: Asker, request: RequestTo<'POST /loans'>) {
  const unit = await readUnit(tx, asker.shop, request.device_id)
  const party = await readKhata(tx, asker.shop, request.party_id)
  const id = randomUUID()
  // This refuses a unit that is not `in_stock` or is reserved, so no loan row is written for it. A
  // faulty unit therefore can't be lent.
  await applyUnitEvents(tx, asker, [
    {
      unit,
      type: 'loaned_out',
      party: party.id,
      document: loanDocument(id),
      data: { note: request.notes ?? undefined },
    },
  ])
  await tx.run(sql`
    insert into loan (shop_id, id, device_id, party_id, out_at, expected_back_at, notes, user_id)
    values (${asker.shop}, ${id}, ${unit.id}, ${party.id}, ${asker.at}, ${request.expected_back_at ?? null}, ${request.notes},
      ${asker.user.id})`)
  await logActivity(tx, asker, { action: 'create', entity: 'loan', ref: formatUnitName(unit) })
  return readLoan(tx, asker, id)
}

const loanDocument = (id: string) => ({ type: 'loan', id }) as const

async function returnLoan(tx: Transaction, asker: Asker, { id }: RequestTo<'POST /loans/:id/return'>) {
  const loan = await readOpenLoan(tx, asker, id)
  const unit = await readUnit(tx, asker.shop, loan.device_id)
  await applyUnitEvents(tx, asker, [
    { unit, type: 'loan_returned', party: loan.party_id, document: loanDocument(id) },
  ])
  return endLoan(tx, asker, loan, { status: 'returned' })
}

/** Cancels a loan that was entered by mistake, as if the unit had never left. */
async function cancelLoan(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /loans/:id/cancel'>,
) {
  const loan = await readOpenLoan(tx, asker, id)
  // Reverses the `loaned_out` event and restores the fields it had changed. A returned loan has
  // two moves under this id, so the check for an open loan must come first.
  await undoUnitMoves(tx, asker, id, { kind: 'void', reason })
  return endLoan(tx, asker, loan, { status: 'cancelled', reason })
}

const activityActionByStatus = { returned: 'return', sold: 'sold', cancelled: 'void' } as const

/**
 * Changes only the loan row, so the caller must move the unit itself. For a sale, pass the id of
 * the sale's document as `invoice`: `undoUnitMoves` looks for that id to set the loan back to
 * `out` when the sale is undone.
 */
export async function endLoan(
  tx: Transaction,
  asker: Asker,
  loan: Loan,
  {
    status,
    invoice,
    reason,
  }: { status: keyof typeof activityActionByStatus; invoice?: string; reason?: string },
): Promise<Loan> {
  await tx.run(sql`
    update loan set status = ${status}, settled_at = ${asker.at}, invoice_id = ${invoice ?? null}, cancel_reason = ${reason ?? null}
    where shop_id = ${asker.shop} and id = ${loan.id}`)
  await logActivity(tx, asker, {
    action: activityActionByStatus[status],
    entity: 'loan',
    ref: formatLoanUnitName(loan),
  })
  return readLoan(tx, asker, loan.id)
}
