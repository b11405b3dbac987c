import { z } from 'zod'
import { date, file, money, strictObject } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { PeriodExportQuery } from '../documents.ts'
import {
  id,
  optionalText,
  PaginationQuery,
  pastDay,
  rupees,
  rupeesAboveZero,
  stateToken,
  text,
} from '../fields.ts'

export const ExpenseCategory = strictObject({
  id: z.string(),
  /** The category's key in the profit and loss report. */
  key: z.string(),
  name: z.string(),
  name_ur: z.string().nullable(),
  /** A built-in category. Every shop has it, and none can change it. */
  is_global: z.boolean(),
  /** Hidden in the form for new expenses. These are costs without a payment, such as lost stock. */
  is_hidden: z.boolean(),
})
export type ExpenseCategory = z.output<typeof ExpenseCategory>

/** Payments of these categories are entered like expenses, but don't lower the profit. */
export const nonExpenseCategories = ['owner_drawing', 'tax_payable'] as const
export const isNonExpense = (categoryKey: string): categoryKey is (typeof nonExpenseCategories)[number] =>
  nonExpenseCategories.some((key) => key === categoryKey)

export const Expense = strictObject({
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
  /** The staff member whom the expense concerns, for example for a salary. */
  staff_user_id: z.string().nullable(),
  staff_name: z.string().nullable(),
  party_id: z.string().nullable(),
  party_name: z.string().nullable(),
  status: z.enum(['posted', 'voided']),
  cash_account_id: z.string(),
  account_name: z.string(),
  /** The user who entered the expense. */
  user_name: z.string(),
  /** The state token, sent back with a correction. */
  expense_token: z.string(),
})
export type Expense = z.output<typeof Expense>

export const ExpenseRequest = z.object({
  category_id: id,
  amount: rupeesAboveZero,
  description: optionalText(300),
})
export type ExpenseRequest = z.input<typeof ExpenseRequest>

/** A correction sends all fields of the expense, also those that didn't change. */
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

/** The cash count of a closed day. Later entries don't change it, and missing cash isn't booked as a loss. */
export const DayClose = strictObject({
  date,
  counted: money,
  /** Negative: cash was missing. */
  difference: money,
})
export type DayClose = z.output<typeof DayClose>

export const DayClosePreview = strictObject({
  /** The day that can be closed now. Until 06:00 this is the day before. */
  date,
  opening: money,
  cash_in: money,
  cash_out: money,
  /** Cash of the next day that is already in the drawer: the cash received since midnight, minus the cash paid out. */
  since_midnight: money,
  expected: money,
  /**
   * The difference in the previous cash count. Unless somebody has corrected it, this count differs by the same amount. 0: none.
   */
  last_difference: money,
  closed: z.boolean(),
  /** The state token, sent back with the counted amount. */
  drawer_token: z.string(),
})
export type DayClosePreview = z.output<typeof DayClosePreview>

const DayCloseRequest = z.object({ counted: rupees, drawer_token: stateToken })

export const expensesApi = {
  'GET /expenses': {
    query: PaginationQuery,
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
  'GET /expenses/day-close/preview': { answer: DayClosePreview },
  'POST /expenses/day-close': { body: DayCloseRequest, answer: DayClose },
} as const
