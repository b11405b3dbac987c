import { type Day, utcDay } from '../days.ts'
import type { Paisa } from '../money.ts'

/** What is left of a bill after the down payment, paid in monthly installments. */
export interface Plan {
  financed_paisa: Paisa
  months: number
  monthly_paisa: Paisa
  due_day: number
  first_due: Day
}

/** The monthly amount if none was agreed: equal installments, rounded up to whole rupees. */
export const equalInstallment = (unpaid: Paisa, months: number): Paisa =>
  Math.ceil(unpaid / Math.max(1, months) / 100) * 100

/** Checks that something is left for the last installment. */
export const isValidPlan = ({ financed_paisa, months, monthly_paisa }: Omit<Plan, 'due_day' | 'first_due'>) =>
  financed_paisa > 0 && months >= 1 && monthly_paisa > 0 && monthly_paisa * (months - 1) < financed_paisa

/** Returns the day `dueDay` of a later month, or the last day of that month if it is shorter. */
export function dueDayAfter(day: Day, months: number, dueDay: number): Day {
  const [year = 0, month = 0] = day.split('-').map(Number)
  const daysInMonth = new Date(Date.UTC(year, month + months, 0)).getUTCDate()
  return utcDay(new Date(Date.UTC(year, month - 1 + months, Math.min(dueDay, daysInMonth))))
}

/** The day of the month on which installments are due. Default: the day of the first installment. */
export const dueDayOfMonth = (chosenDay?: number | null, firstDue?: Day | null) =>
  chosenDay || Number(firstDue?.slice(8)) || 10

/** Returns the due dates of all installments. Without `first_due`, the first one is due in the month after the sale. */
export function dueDates(
  { months, due_day, first_due }: { months: number; due_day?: number | null; first_due?: Day | null },
  saleDay: Day,
): Day[] {
  const dueDay = dueDayOfMonth(due_day, first_due)
  const firstDueDate = first_due || dueDayAfter(saleDay, 1, dueDay)
  return Array.from({ length: months }, (_, index) =>
    index ? dueDayAfter(firstDueDate, index, dueDay) : firstDueDate,
  )
}

/** Returns all installments of a plan. The last one is the amount that remains after the others. */
export const installmentSchedule = (plan: Plan): { seq: number; due_date: Day; amount_paisa: Paisa }[] =>
  dueDates(plan, plan.first_due).map((due_date, index) => ({
    seq: index + 1,
    due_date,
    amount_paisa:
      index < plan.months - 1 ? plan.monthly_paisa : plan.financed_paisa - plan.monthly_paisa * index,
  }))
