import { type Day, daysBetween } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { installmentSchedule, type Plan } from '../../../contract/trade/schedule.ts'

export interface Due {
  seq: number
  due_date: Day
  amount_paisa: Paisa
  paid_paisa: Paisa
  status: InstallmentPlan['schedule'][number]['status']
}

/** A plan with its bill's debt: what came in since the sale, by whichever way, and what is left. */
export interface PlanWithDebt extends Plan {
  status: InstallmentPlan['status']
  settled_paisa: Paisa
  remaining_paisa: Paisa
}

/**
 * Where a plan stands on a day. Money fills the dues in order, so a deleted payment opens them again by itself. Goods that
 * came back shorten the plan from its end. A plan that was stopped has nothing next and nothing late.
 */
export function standingOf(plan: PlanWithDebt, today: Day) {
  const isRunning = plan.status === 'active'
  let owed = plan.status === 'void' ? plan.rest_paisa : plan.settled_paisa + plan.remaining_paisa
  let money = plan.status === 'void' ? 0 : plan.settled_paisa
  const dues = installmentSchedule(plan).flatMap((due): Due[] => {
    const amount = Math.min(due.amount_paisa, owed)
    const paid = Math.min(amount, money)
    owed -= amount
    money -= paid
    const unpaid = !isRunning || due.due_date > today ? 'due' : due.due_date === today ? 'today' : 'late'
    const status = paid === amount ? 'paid' : paid ? 'partial' : unpaid
    return amount ? [{ ...due, amount_paisa: amount, paid_paisa: paid, status }] : []
  })
  const open = isRunning ? dues.filter((due) => due.status !== 'paid') : []
  const late = open.filter((due) => due.due_date < today)
  const lacking = (due: Due) => due.amount_paisa - due.paid_paisa
  return {
    dues,
    next_due: open[0]?.due_date ?? null,
    next_paisa: open[0] ? lacking(open[0]) : null,
    overdue_count: late.length,
    late_paisa: sumOf(late, lacking),
    days_late: late[0] ? daysBetween(late[0].due_date, today) : 0,
  }
}
