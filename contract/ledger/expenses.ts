import { z } from 'zod'
import { date, file, money, record } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { PeriodExportQuery } from '../documents.ts'
import {
  DatedListQuery,
  id,
  optionalText,
  pastDay,
  rupees,
  rupeesAboveZero,
  stateToken,
  text,
} from '../fields.ts'

export const ExpenseCategory = record({
  id: z.string(),
  /** Names the category's line in profit and loss. */
  key: z.string(),
  name: z.string(),
  name_ur: z.string().nullable(),
  /** Built in: every shop has it and none can change it. */
  is_global: z.boolean(),
  /** Known, but not offered for an expense: the shop owes no sales tax, or nobody pays for it, such as lost stock. */
  is_hidden: z.boolean(),
})
export type ExpenseCategory = z.output<typeof ExpenseCategory>

/** Paid out and entered like an expense, but none, so it lowers no profit. Each is an account of the books by its key. */
export const nonExpenseCategories = ['owner_drawing', 'tax_payable'] as const
export const isNonExpense = (categoryKey: string): categoryKey is (typeof nonExpenseCategories)[number] =>
  nonExpenseCategories.some((key) => key === categoryKey)

export const Expense = record({
  id: z.string(),
  no: z.string(),
  category_id: z.string(),
  category_key: z.string(),
  category_name: z.string(),
  category_name_ur: z.string().nullable(),
  amount: money,
  date,
  description: z.string().nullable(),
  notes: z.string().nullable(),
  /** A member of the staff whom it concerns, such as a salary. */
  staff_user_id: z.string().nullable(),
  staff_name: z.string().nullable(),
  party_id: z.string().nullable(),
  party_name: z.string().nullable(),
  status: z.enum(['posted', 'voided']),
  cash_account_id: z.string(),
  account_name: z.string(),
  /** Who entered it. */
  user_name: z.string(),
  /** Sent back with a correction. */
  expense_token: z.string(),
})
export type Expense = z.output<typeof Expense>

export const ExpenseRequest = z.object({
  category_id: id,
  amount: rupeesAboveZero,
  description: optionalText(300),
})
export type ExpenseRequest = z.input<typeof ExpenseRequest>

/** A correction brings the whole expense back, with what has changed. */
export const ExpenseCorrection = ExpenseRequest.extend({
  cash_account_id: id.nullish(),
  date: pastDay.nullish(),
  party_id: id.nullish(),
  staff_user_id: id.nullish(),
  notes: optionalText(1000),
  expense_token: stateToken,
})
export type ExpenseCorrection = z.input<typeof ExpenseCorrection>

const CategoryChanges = z.object({ name: text(80) })

const CashDifference = record({ amount: money, since: date })

const Drawer = record({
  opening: money,
  cash_in: money,
  cash_out: money,
  /** Lay in the drawer that was counted at night, and is of the next day. Below 0: more went out. */
  since_midnight: money,
  expected: money,
  /** What the counts before this day were over or short by, since when, while nobody has put it right: it comes back in each count. */
  old_difference: CashDifference.nullable(),
  /**
   * The old difference if an entry of exactly its amount was made since. A count that still differs by that amount shows that the
   * entry was for something else, and that the difference is the old one.
   */
  corrected_difference: CashDifference.nullable(),
})

/** What a closed day keeps, whatever is booked on it later. Nothing is booked for the difference. */
export const DayClose = Drawer.extend({
  date,
  counted: money,
  /** Below 0: cash was missing. */
  difference: money,
  user_name: z.string(),
})
export type DayClose = z.output<typeof DayClose>

/** The cash drawer today. */
export const DayClosePreview = Drawer.extend({
  /** Until the night ends, the evening before. */
  date: date,
  /** Sent back with the count. */
  drawer_token: z.string(),
  closed: z.boolean(),
  /** How it was closed. */
  close: DayClose.nullable(),
})
export type DayClosePreview = z.output<typeof DayClosePreview>

/** The day that the sheet has shown: the night may have ended while the cash was counted. */
const CountedDay = z.object({ date: pastDay.nullish() })
export const DayCloseRequest = CountedDay.extend({ counted: rupees, drawer_token: stateToken })

export const expensesApi = {
  'GET /expenses': {
    query: DatedListQuery,
    answer: z.array(Expense),
  },
  'POST /expenses': { body: ExpenseRequest, answer: Expense },
  'PUT /expenses/:id': { body: ExpenseCorrection, answer: Expense },
  'POST /expenses/:id/void': { body: VoidRequest },
  'GET /delete-check/expense/:id': { answer: DeleteCheck },
  'GET /exports/expenses': { query: PeriodExportQuery, answer: file },
  'GET /expenses/categories': { answer: z.array(ExpenseCategory) },
  'PATCH /expenses/categories/:id': { body: CategoryChanges, answer: ExpenseCategory },
  'DELETE /expenses/categories/:id': {},
  'GET /expenses/day-close/preview': { query: CountedDay, answer: DayClosePreview },
  'POST /expenses/day-close': { body: DayCloseRequest, answer: DayClose },
} as const
