import type { UseQueryResult } from '@tanstack/react-query'
import { useState } from 'react'
import type { Expense, ExpenseCategory, ExpenseRequest } from '../../../contract/money/expenses.ts'
import { AlreadySavedError } from '../../foundation/connection/entries.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomBar,
  BottomSheet,
  ChoiceChips,
  Form,
  HelpButton,
  InlineButton,
  LoadState,
  SaveButton,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ExpenseCategories } from './ExpenseCategories.tsx'

export interface ExpenseFormValues {
  category_id: string
  amount: string
  description: string
}
export const emptyExpenseForm: ExpenseFormValues = { category_id: '', amount: '', description: '' }
export const expenseToFormValues = ({ category_id, amount, description }: Expense): ExpenseFormValues => ({
  category_id,
  amount: String(amount),
  description: description ?? '',
})

interface Props {
  /** The expense to correct. Absent: a new expense. */
  editedExpense?: Expense | undefined
  categoriesQuery: UseQueryResult<ExpenseCategory[]>
  values: ExpenseFormValues
  onChange: (values: ExpenseFormValues) => void
  onClose: () => void
  /** Called when the expense was saved, and also when it was put into the outbox. */
  onSaved: () => void
}

export function ExpenseForm({ editedExpense, categoriesQuery, values, onChange, onClose, onSaved }: Props) {
  const { pick } = useUiLanguage()
  const [areCategoriesOpen, setCategoriesOpen] = useState(false)
  // `undefined` if the chosen category was deleted in the meantime.
  const category = categoriesQuery.data?.find(({ id }) => id === values.category_id)
  const createMutation = useShopMutation('POST', () => '/api/v1/expenses', {
    queue: {
      kind: 'expense',
      label: ({ amount, description }) =>
        [pick('more.expenses'), category && pick(nameOf(category)), description, formatMoney(amount)]
          .filter(Boolean)
          .join(' · '),
    },
  })
  const correctMutation = useShopMutation('PUT', () => `/api/v1/expenses/${editedExpense?.id}`)
  const offeredCategories =
    categoriesQuery.data?.filter(({ id, is_hidden }) => !is_hidden || id === editedExpense?.category_id) ?? []

  const save = () => {
    const expense: ExpenseRequest = {
      category_id: values.category_id,
      amount: Number(values.amount),
      ...(values.description && { description: values.description }),
    }
    // Ignore the error here: `SaveButton` shows it.
    if (!editedExpense) return createMutation.mutateAsync(expense).then(onSaved, () => {})
    const { cash_account_id, date, party_id, staff_user_id, notes, expense_token } = editedExpense
    const unchangedFields = { cash_account_id, date, party_id, staff_user_id, notes, expense_token }
    correctMutation
      .mutateAsync({ ...expense, ...unchangedFields })
      .then(onSaved, (error) => isPreviewStale(error) && void refreshShopData())
  }
  const close = () => {
    // The user has read that this expense is saved already. If it stayed in the form, he could save it again as a new one.
    if (createMutation.error instanceof AlreadySavedError) onChange(emptyExpenseForm)
    onClose()
  }
  return (
    <BottomSheet open onClose={close} title={editedExpense ? 'crud.editExpense' : 'expense.new'}>
      <Form onSubmit={save}>
        <div data-part="category">
          <div className="mb-1.5 flex items-center gap-1.5">
            <Text text="expense.category" tone="muted" />
            <HelpButton term="expense.category" />
            <span className="ms-auto">
              <InlineButton text="crud.categories" onClick={() => setCategoriesOpen(true)} />
            </span>
          </div>
          {!categoriesQuery.data && (
            <LoadState error={categoriesQuery.error} retry={categoriesQuery.refetch} />
          )}
          <ChoiceChips
            options={offeredCategories.map((offeredCategory) => ({
              value: offeredCategory.id,
              text: nameOf(offeredCategory),
            }))}
            value={category?.id}
            onChange={(category_id) => onChange({ ...values, category_id })}
          />
        </div>
        <AmountField
          label="expense.amount"
          help="common.amount"
          value={values.amount}
          onChange={(amount) => onChange({ ...values, amount })}
        />
        <TextField
          label="expense.description"
          help="expense.description"
          maxLength={300}
          value={values.description}
          onChange={(description) => onChange({ ...values, description })}
        />
        <BottomBar>
          <div className="w-full space-y-2">
            <SaveButton
              mutation={editedExpense ? correctMutation : createMutation}
              missingField={!category ? 'category' : values.amount ? undefined : 'expense.amount'}
            />
          </div>
        </BottomBar>
      </Form>
      {areCategoriesOpen && (
        <ExpenseCategories categoriesQuery={categoriesQuery} onClose={() => setCategoriesOpen(false)} />
      )}
    </BottomSheet>
  )
}
