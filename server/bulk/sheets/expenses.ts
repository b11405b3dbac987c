import type { Day } from '../../../contract/days.ts'
import { toPaisa } from '../../../contract/money.ts'
import { listCashAccounts } from '../../books/cash-accounts.ts'
import { isDayOpen } from '../../books/days.ts'
import { timestampOn } from '../../books/ledger.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import { formatDay } from '../../core/documents/format.ts'
import { listInChunks } from '../../core/pagination.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { listCategories } from '../../money/expense-categories.ts'
import { addExpense } from '../../money/expenses.ts'
import { singleRowStep } from '../chunks.ts'
import {
  bilingual,
  dateHelp,
  listHelp,
  optionalColumn,
  optionalHelp,
  requiredColumn,
  sampleRowText,
  toChoice,
} from '../columns.ts'
import type { ImportContext, SheetDefinition } from '../sheet.ts'

const drawerName = bilingual('Cash (galla)', 'گلہ')

export const expenses: SheetDefinition = {
  title: bilingual('Expenses', 'خرچے'),
  columns: [
    optionalColumn('date', 'day', bilingual('Date', 'تاریخ'), dateHelp),
    requiredColumn('category', 'text', bilingual('Category', 'کیٹیگری'), listHelp),
    requiredColumn('amount', 'number', bilingual('Amount', 'رقم'), bilingual('In rupees.', 'روپوں میں۔')),
    optionalColumn('description', 'text', bilingual('Details', 'تفصیل'), optionalHelp),
    optionalColumn(
      'account',
      'text',
      bilingual('Account', 'اکاؤنٹ'),
      bilingual('The account that paid. Empty means the drawer.', 'جس اکاؤنٹ سے رقم گئی۔ خالی ہو تو گلہ۔'),
    ),
  ],
  samples: [
    ['2025-03-01', bilingual('Shop rent', 'دکان کا کرایہ'), 15_000, sampleRowText, bilingual('Bank', 'بینک')],
    ['2025-03-10', bilingual('Electricity and bills', 'بجلی اور بل'), 8200, sampleRowText, drawerName],
    ['2025-03-25', bilingual('Tea and food', 'چائے اور کھانا'), 350, sampleRowText, null],
  ],
  listChoices: async (tx, shop) => ({
    category: (await listCategories(tx, shop)).map(toChoice),
    account: (await listCashAccounts(tx, shop)).map(toChoice),
  }),

  async planSteps(context, rows) {
    const { day: today } = context.asker
    const importedExpenses = await listImportedExpenses(context)
    return mapInTimeSlices(rows, (row) => {
      const day = row.readDay('date', today) ?? today
      const category_id = row.readChoice('category')!
      const amount = row.readMoney('amount', 0.01)!
      const description = row.readText('description', 300)
      const accountId = row.readChoice('account') ?? undefined
      const sheetExpense: ExpenseFields = { day, category_id, amount, description }
      const details = formatExpenseDetails(sheetExpense)
      const importedIndex = importedExpenses.findIndex(({ versions }) =>
        versions.some((version) => version.day === day && version.details === details),
      )
      if (importedIndex >= 0) {
        importedExpenses.splice(importedIndex, 1)
        row.skip(
          'In already, by an earlier upload. Another account? Change it under "Expenses".',
          'یہ پہلے کی اپ لوڈ سے موجود ہے۔ اکاؤنٹ کوئی اور ہے؟ تو "خرچے" میں بدلیں۔',
        )
      }
      return singleRowStep(row, async ({ tx, asker, createdCounts, createdRecords }) => {
        // Book the expense on its own day, however long ago that was: last year's rent is not a loss of today.
        const { id } = await addExpense(
          tx,
          { ...asker, day, at: timestampOn(asker, day) },
          { category_id, amount, description },
          accountId,
        )
        createdCounts.expenses++
        createdRecords.add({ kind: 'expense', id, sheet_values: sheetExpense })
        // Warn if an earlier upload has a similar expense: the user may have corrected an amount in the sheet, or uploaded a sheet
        // without dates again on another day. Expenses that match a row of this sheet are no longer in the list.
        const similarExpense = importedExpenses.find(
          (expense) =>
            (expense.day === day &&
              expense.category_id === category_id &&
              expense.description === description) ||
            (!row.values.date && expense.versions.some((version) => version.details === details)),
        )
        if (similarExpense) {
          const importedAmount = context.formatMoney(toPaisa(similarExpense.amount))
          const importedDay = formatDay(similarExpense.day)
          row.note(
            `An earlier upload has this expense on ${importedDay}, with ${importedAmount}. This row adds another one.`,
            `پہلے کی اپ لوڈ میں یہی خرچہ ${importedDay} کو ${importedAmount} کا ہے۔ اس قطار سے ایک اور بنے گا۔`,
          )
        }
        if (!(await isDayOpen(tx, asker.shop, day)))
          row.note(
            'This day is closed, or before the shop began here: its money leaves the account today.',
            'یہ دن بند ہو چکا ہے یا دکان کے یہاں شروع ہونے سے پہلے کا ہے: رقم اکاؤنٹ سے آج نکلے گی۔',
          )
      })
    })
  },

  listExportRecords: (tx, shop) =>
    listInChunks(
      tx,
      sql`select id from expense where shop_id = ${shop} and voided_at is null order by day, no`,
      (ids) =>
        listViaJson(
          tx,
          sql`
    select day as date, category_id as category, rupees(amount_paisa) as amount, description,
      case when account.deleted_at is null then account.id::text else account.name end as account
    from expense join cash_account account on account.shop_id = expense.shop_id and account.id = cash_account_id
    where expense.shop_id = ${shop} and expense.id = any(${ids}::uuid[]) order by day, no`,
        ),
    ),
}

interface ExpenseFields {
  day: Day
  category_id: string
  amount: number
  description: string | null
}

const formatExpenseDetails = ({ category_id, description, amount }: ExpenseFields) =>
  [category_id, description, amount].join(' ')

/**
 * Lists the expenses of earlier uploads, to skip their rows when a user corrects a sheet and uploads it again. Each expense matches
 * only one row, because a shop can have two equal expenses on one day. `versions`: the expense as the sheet had it, and as it is
 * now, because a user may have corrected it in the app.
 */
async function listImportedExpenses({ database, asker, continuedImportId }: ImportContext) {
  const expenses = await database.transaction((tx) =>
    tx.list<ExpenseFields & { sheet_values: ExpenseFields | null }>(sql`
      select sheet_values, day, category_id, rupees(amount_paisa) as amount, description
      from bulk_import_record record join expense on expense.shop_id = record.shop_id and expense.id = record_id
      where record.shop_id = ${asker.shop} and kind = 'expense' and voided_at is null
        and import_id is distinct from ${continuedImportId}::uuid
      order by position`),
  )
  return expenses.map(({ sheet_values, ...expense }) => ({
    ...expense,
    versions: [sheet_values ?? expense, expense].map((version) => ({
      day: version.day,
      details: formatExpenseDetails(version),
    })),
  }))
}
