import { type Day, daysBetween } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { installmentSchedule, type Plan } from '../../../contract/trade/schedule.ts'

export interface Due {
  seq: number
  due_date: Day
  amount_paisa: Paisa
  paid_paisa: Paisa
  /** The part that the customer still has to pay, after free money on his khata. */
  asked_paisa: Paisa
  status: InstallmentPlan['schedule'][number]['status']
}

/** A plan with its bill's debt: all payments since the sale, and what is left. */
export interface PlanWithDebt extends Plan {
  status: InstallmentPlan['status']
  settled_paisa: Paisa
  remaining_paisa: Paisa
  /** The part of `remaining_paisa` that isn't covered by free money on the khata. */
  khata_paisa: Paisa
}

/**
 * Calculates which installments are paid, due and late on a day. Payments fill the installments in order. Free money on the khata
 * covers the next ones, so the customer isn't asked for them.
 */
export function calculatePlanStatus(plan: PlanWithDebt, today: Day) {
  const isRunning = plan.status === 'active'
  let remainingDebt = plan.status === 'void' ? plan.rest_paisa : plan.settled_paisa + plan.remaining_paisa
  let remainingPaid = plan.status === 'void' ? 0 : plan.settled_paisa
  let remainingCover = plan.remaining_paisa - plan.khata_paisa
  const dues = installmentSchedule(plan).flatMap((due): Due[] => {
    const amount = Math.min(due.amount_paisa, remainingDebt)
    const paid = Math.min(amount, remainingPaid)
    remainingDebt -= amount
    remainingPaid -= paid
    const unpaidAmount = amount - paid
    const askedAmount = isRunning ? Math.max(0, unpaidAmount - remainingCover) : 0
    remainingCover = Math.max(0, remainingCover - unpaidAmount)
    const unpaidStatus =
      !askedAmount || due.due_date > today ? 'due' : due.due_date === today ? 'today' : 'late'
    const status = paid === amount ? 'paid' : paid ? 'partial' : unpaidStatus
    return amount
      ? [{ ...due, amount_paisa: amount, paid_paisa: paid, asked_paisa: askedAmount, status }]
      : []
  })
  const openDues = dues.filter((due) => due.asked_paisa)
  const lateDues = openDues.filter((due) => due.due_date < today)
  return {
    dues,
    next_due: openDues[0]?.due_date ?? null,
    next_paisa: openDues[0]?.asked_paisa ?? null,
    overdue_count: lateDues.length,
    late_paisa: sumOf(lateDues, (due) => due.asked_paisa),
    days_late: lateDues[0] ? daysBetween(lateDues[0].due_date, today) : 0,
  }
}
