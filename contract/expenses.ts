import { z } from 'zod'
import type { Day } from './days.ts'
import { dayNotAfterToday, id, optionalText, rupees, rupeesAboveZero, text } from './fields.ts'
import type { Rupees } from './money.ts'

export interface ExpenseCategory {
  id: string
  /** Names the category's line in profit and loss. */
  key: string
  name: string
  name_ur: string | null
  /** Built in: every shop has it and none can change it. */
  is_global: boolean
}

export interface Expense {
  id: string
  no: string
  category_id: string
  category_key: string
  category_name: string
  category_name_ur: string | null
  amount: Rupees
  date: Day
  description: string | null
  notes: string | null
  /** A member of the staff whom it concerns, such as a salary. */
  staff_user_id: string | null
  staff_name: string | null
  party_id: string | null
  party_name: string | null
  status: 'posted' | 'voided'
  cash_account_id: string
  account_name: string
  /** Who entered it. */
  user_name: string
}

export const ExpenseRequest = z.object({
  category_id: id,
  amount: rupeesAboveZero,
  description: optionalText(300),
})
export type ExpenseRequest = z.input<typeof ExpenseRequest>

/** A correction brings the whole expense back, with what has changed. */
export const ExpenseCorrection = ExpenseRequest.extend({
  cash_account_id: id.nullish(),
  date: dayNotAfterToday.nullish(),
  party_id: id.nullish(),
  staff_user_id: id.nullish(),
  notes: optionalText(1000),
})
export type ExpenseCorrection = z.input<typeof ExpenseCorrection>

export const CategoryChanges = z.object({ name: text(80) })
export type CategoryChanges = z.input<typeof CategoryChanges>

/** The cash drawer today. */
export interface DayClosePreview {
  opening: Rupees
  cash_in: Rupees
  cash_out: Rupees
  expected: Rupees
  closed: boolean
}

export const DayCloseRequest = z.object({ counted: rupees })
export type DayCloseRequest = z.input<typeof DayCloseRequest>

/** What a closed day keeps. Nothing is booked for the difference. */
export interface DayClose extends Omit<DayClosePreview, 'closed'> {
  date: Day
  counted: Rupees
  difference: Rupees
}
