import { addDays, type Day, daysBetween } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { installmentSchedule, type Plan } from '../../../contract/trade/schedule.ts'

export interface Installment {
  seq: number
  due_date: Day
  amount_paisa: Paisa
  paid_paisa: Paisa
  status: InstallmentPlan['schedule'][number]['status']
}

/** A plan with its bill's debt: all payments since the sale, and what is left to pay. */
export interface PlanWithDebt extends Plan {
  status: InstallmentPlan['status']
  settled_paisa: Paisa
  remaining_paisa: Paisa
}

const unpaidPaisa = (installment: Installment): Paisa => installment.amount_paisa - installment.paid_paisa

/** Calculates which installments are paid, due and late on a day. Payments fill the installments in order. */
export function calculatePlanStatus(plan: PlanWithDebt, today: Day) {
  const isRunning = plan.status === 'active'
  let remainingDebt = plan.status === 'void' ? plan.financed_paisa : plan.settled_paisa + plan.remaining_paisa
  let unassignedPayments = plan.status === 'void' ? 0 : plan.settled_paisa
  const dues = installmentSchedule(plan).flatMap((installment): Installment[] => {
    const amount = Math.min(installment.amount_paisa, remainingDebt)
    const paid = Math.min(amount, unassignedPayments)
    remainingDebt -= amount
    unassignedPayments -= paid
    const unpaidStatus =
      !isRunning || installment.due_date > today ? 'due' : installment.due_date === today ? 'today' : 'late'
    const status = paid === amount ? 'paid' : paid ? 'partial' : unpaidStatus
    return amount ? [{ ...installment, amount_paisa: amount, paid_paisa: paid, status }] : []
  })
  const openDues = isRunning ? dues.filter(unpaidPaisa) : []
  const lateDues = openDues.filter((installment) => installment.due_date < today)
  const upcomingDue = openDues.find((installment) => installment.due_date >= today)
  return {
    dues,
    next_due: openDues[0]?.due_date ?? null,
    next_paisa: openDues[0] ? unpaidPaisa(openDues[0]) : null,
    overdue_count: lateDues.length,
    late_paisa: sumOf(lateDues, unpaidPaisa),
    /**
     * The next installment that isn't late, if a reminder should ask for it. If other installments are late, reminders ask for
     * this one only from the day before its due date.
     */
    asked_upcoming:
      upcomingDue && (!lateDues.length || upcomingDue.due_date <= addDays(today, 1))
        ? { due_date: upcomingDue.due_date, paisa: unpaidPaisa(upcomingDue) }
        : null,
    days_late: lateDues[0] ? daysBetween(lateDues[0].due_date, today) : 0,
  }
}
