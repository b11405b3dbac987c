import { type Paisa, roundUpRupees, toPaisa, toRupees, toRupeesOrNull } from '../../../contract/money.ts'
import type { InstallmentPlan, InstallmentRow } from '../../../contract/trade/installments.ts'
import { logActivity } from '../../core/activity.ts'
import { emptySql, sql, type Transaction } from '../../core/database/database.ts'
import { matchesDocumentNumberSql } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../../core/http/requests.ts'
import { cancelOutdatedMessages, queueMessage } from '../../core/messages.ts'
import { type MessageLocale, readMessageLocale } from '../../money/customer-messages.ts'
import { bookPayment } from '../../money/payments.ts'
import { partySoundsLikeSql } from '../../parties/parties.ts'
import { formatRupees } from '../bills.ts'
import { isPlanRunningSql, listPlans, type PlanWithStatus, readPlan } from './plans.ts'

/** Installment plans after their sale. The money is normal udhaar on the bill; the plan only says when it is due. */
export const installments = defineRoutes((on) => {
  on.get('/installments', { who: shopStaff }, listInstallmentPlans)
  on.get('/installments/:id', { who: shopStaff }, async (tx, asker, { id }) =>
    toInstallmentPlan(await readPlan(tx, asker, id)),
  )
  on.post('/installments/:id/collect', { who: shopStaff, idempotent: true }, collectInstallment)
  on.post(
    '/installments/:id/remind',
    { who: shopStaff, idempotent: true, unlogged: true },
    remindOfInstallment,
  )
  on.post('/installments/:id/cancel', { who: ownerOrManager, idempotent: true }, cancelPlan)
})

async function listInstallmentPlans(
  tx: Transaction,
  asker: Asker,
  { view, q }: RequestTo<'GET /installments'>,
) {
  const searchSql = q
    ? sql`and ((${partySoundsLikeSql(q)}) or strpos(lower(concat_ws(' ', no, guarantor_name, guarantor_phone, guarantor_cnic)), lower(${q})) > 0 or ${matchesDocumentNumberSql(sql`no`, q)})`
    : emptySql
  const plans = await listPlans(
    tx,
    asker,
    sql`${view === 'closed' ? sql`true` : isPlanRunningSql} ${searchSql}`,
  )
  const matchesView = (plan: PlanWithStatus) =>
    view === 'overdue'
      ? plan.overdue_count > 0
      : view === 'today'
        ? plan.next_due !== null && plan.next_due <= asker.day
        : (plan.status === 'active') === (view !== 'closed')
  return plans.filter(matchesView).map(toInstallmentRow)
}

async function collectInstallment(
  tx: Transaction,
  asker: Asker,
  { id, amount, payment }: RequestTo<'POST /installments/:id/collect'>,
) {
  const plan = await readRunningPlan(tx, asker, id)
  const amount_paisa = toPaisa(amount)
  if (amount > roundUpRupees(toRupees(plan.remaining_paisa)))
    throw new Refusal('above_plan', { left: formatRupees(plan.remaining_paisa) })
  const { no } = await bookPayment(tx, asker, {
    party: plan.party_id,
    direction: 'in',
    amount_paisa,
    details: payment,
    notes: `Installment of ${plan.invoice_no}`,
    chosenDebts: [{ document_id: plan.invoice_id, amount_paisa }],
  })
  return { payment_no: no }
}

async function remindOfInstallment(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'POST /installments/:id/remind'>,
) {
  const plan = await readRunningPlan(tx, asker, id)
  if (!plan.party_phone) throw new Refusal('no_phone', { name: plan.party_name })
  const messageLocale = await readMessageLocale(tx, asker.shop)
  const name = messageLocale.nameOf({ name: plan.party_name, name_ur: plan.party_name_ur })
  const body = messageLocale.words.letter(name, formatPlanReminder(messageLocale, plan))
  return queueMessage(tx, asker.shop, {
    topic: 'installment_reminder',
    about: id,
    party: plan.party_id,
    recipient: plan.party_phone,
    body,
  })
}

/** Describes the late installments of a plan for a reminder, and the next one if it is asked for. */
export function formatPlanReminder(
  { words: phrases, money: formatPaisa, day: formatDate }: MessageLocale,
  plan: PlanWithStatus,
) {
  const { late_paisa, asked_upcoming: upcoming } = plan
  const dueTexts = [
    // `next_due` is the day of the oldest unpaid installment, so it has passed if the plan is late.
    late_paisa && phrases.lateInstallment(formatPaisa(late_paisa), formatDate(plan.next_due!)),
    upcoming && phrases.installment(formatPaisa(upcoming.paisa), formatDate(upcoming.due_date)),
  ]
  return phrases.plan(
    `${plan.item}, ${plan.invoice_no}`,
    dueTexts.filter(Boolean).join(' '),
    formatPaisa(plan.remaining_paisa),
  )
}

/** The amount that a reminder asks for. */
export const paisaAskedByReminder = (plan: PlanWithStatus): Paisa =>
  plan.late_paisa + (plan.asked_upcoming?.paisa ?? 0)

async function cancelPlan(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /installments/:id/cancel'>,
) {
  const plan = await readRunningPlan(tx, asker, id)
  await tx.run(sql`
    update installment_plan set cancelled_at = ${asker.at}, cancelled_by = ${asker.user.id}, cancel_reason = ${reason}
    where shop_id = ${asker.shop} and id = ${id}`)
  await cancelOutdatedMessages(tx, asker.shop, plan.party_id)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'installment_plan',
    ref: plan.invoice_no,
    amount_paisa: plan.remaining_paisa,
  })
}

async function readRunningPlan(tx: Transaction, asker: Asker, id: string) {
  const plan = await readPlan(tx, asker, id)
  if (plan.status !== 'active') throw new Refusal('plan_not_running')
  return plan
}

const toInstallmentRow = (plan: PlanWithStatus): InstallmentRow => ({
  id: plan.id,
  party_name: plan.party_name,
  party_phone_or_city: plan.party_phone_or_city,
  item: plan.item,
  invoice_no: plan.invoice_no,
  status: plan.status,
  months: plan.months,
  next_due: plan.next_due,
  overdue_count: plan.overdue_count,
  days_late: plan.days_late,
  paid_count: plan.dues.filter((due) => due.status === 'paid').length,
  monthly: toRupees(plan.monthly_paisa),
  remaining: toRupees(plan.remaining_paisa),
  next_amount: toRupeesOrNull(plan.next_paisa),
})

function toInstallmentPlan(plan: PlanWithStatus): InstallmentPlan {
  const {
    party_id,
    party_phone,
    invoice_id,
    due_day,
    guarantor_name,
    guarantor_phone,
    guarantor_cnic,
    notes,
  } = plan
  const paid = plan.advance_paisa + plan.settled_paisa - plan.given_back_paisa
  return {
    ...toInstallmentRow(plan),
    party_id,
    party_phone,
    invoice_id,
    due_day,
    guarantor_name,
    guarantor_phone,
    guarantor_cnic,
    notes,
    // Leave returned goods out of the total, so that the paid and the remaining amount add up to it.
    total: toRupees(
      plan.status === 'void' ? plan.advance_paisa + plan.financed_paisa : paid + plan.remaining_paisa,
    ),
    paid: toRupees(paid),
    advance: toRupees(plan.advance_paisa),
    schedule: plan.dues.map(({ amount_paisa, paid_paisa, ...due }) => ({
      ...due,
      amount: toRupees(amount_paisa),
      paid: toRupees(paid_paisa),
    })),
  }
}
