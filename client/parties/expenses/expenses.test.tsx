import { screen, within } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import { DayClosePreview, type Expense, type ExpenseCategory } from '../../../contract/money/expenses.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { aRecord } from '../../testing/blank.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import {
  dropConnection,
  type MockAnswers,
  type MockRequest,
  mockServer,
  refusal,
} from '../../testing/server.ts'
import { ExpensesPage } from './ExpensesPage.tsx'

const tea: ExpenseCategory = {
  id: 'tea',
  key: 'tea',
  name: 'Tea',
  name_ur: 'چائے',
  is_global: true,
  is_hidden: false,
}
const generator: ExpenseCategory = { ...tea, id: 'generator', key: 'g1', name: 'Generator', is_global: false }
const expense: Expense = {
  id: '1',
  no: 'EXP-1',
  category_id: 'tea',
  category_key: 'tea',
  category_name: 'Tea',
  category_name_ur: 'چائے',
  amount: 350.5,
  date: '2025-05-03',
  description: 'biscuits',
  notes: 'for the auditor',
  staff_user_id: 'danish',
  staff_name: 'Danish',
  party_id: 'ali',
  party_name: 'Ali',
  status: 'posted',
  cash_account_id: 'drawer',
  account_name: 'Galla',
  user_name: 'Bilal',
  expense_token: 'seen',
}

let categories: ExpenseCategory[]
let requests: MockRequest[]
let answers: MockAnswers

beforeEach(() => {
  categories = [tea, generator]
  answers = {
    'GET /expenses': [expense, { ...expense, id: '2', no: 'EXP-2', status: 'voided', amount: 900 }],
    'GET /expenses/categories': () => categories,
    'GET /expenses/day-close/preview': aRecord(DayClosePreview, { expected: 18_500 }),
  }
  requests = mockServer(answers)
})
const listWriteRequests = () => requests.filter(({ method }) => method !== 'GET')

const press = (name: string | RegExp) => tap(screen.getAllByRole('button', { name }).at(-1)!)
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
const fill = (name: string, value: string) => typeText(field(name), value)

test('the form for a new expense keeps unsaved input when reopened, and is empty after an abandoned edit', async () => {
  await openScreen(<ExpensesPage />)
  await press('New expense')
  fill('Amount', '75')
  await press('Close')
  await press('New expense')
  expect(field('Amount').value).toBe('75')
  await press('Close')

  await tap(screen.getByTestId('bill-edit'))
  expect([field('Amount').value, field('Details').value]).toEqual(['350.5', 'biscuits'])
  await press('Close')
  await press('New expense')
  expect([field('Amount').value, field('Details').value]).toEqual(['', ''])
  expect(screen.queryByRole('button', { pressed: true })).toBeNull()
})

test('if an expense was saved already, tapping its number closes the form and clears its input', async () => {
  answers['POST /expenses'] = refusal(409, 'key_reused', { no: 'EXP-1' })
  await openScreen(<ExpensesPage />)
  await press('New expense')
  await press('Tea')
  fill('Amount', '75')
  await press('Save')
  await press('EXP-1')
  expect(screen.queryByRole('dialog')).toBeNull()
  await press('New expense')
  expect(field('Amount').value).toBe('')
})

test('saving an edited expense also sends the fields that were not changed', async () => {
  await openScreen(<ExpensesPage />)
  await tap(screen.getByTestId('bill-edit'))
  fill('Amount', '500')
  fill('Details', '')
  await press('Save')
  expect(listWriteRequests()).toMatchObject([{ method: 'PUT', path: '/api/v1/expenses/1' }])
  expect(listWriteRequests()[0]!.body).toEqual({
    category_id: 'tea',
    amount: 500,
    cash_account_id: 'drawer',
    date: '2025-05-03',
    party_id: 'ali',
    staff_user_id: 'danish',
    notes: 'for the auditor',
    expense_token: 'seen',
  })
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('an expense is cancelled with a reason', async () => {
  await openScreen(<ExpensesPage />)
  await press(/^Tea/)
  await press('Cancel this expense')
  typeText(screen.getByRole('textbox'), 'typed twice')
  await press('Cancel this expense')
  expect(listWriteRequests()).toMatchObject([
    { path: '/api/v1/expenses/1/void', body: { reason: 'typed twice' } },
  ])
})

test('a retried edit keeps its first state token, so that it can’t overwrite another user’s change', async () => {
  await openScreen(<ExpensesPage />)
  await tap(screen.getByTestId('bill-edit'))
  fill('Details', 'biscuits and cake')
  answers['PUT /expenses/:id'] = refusal(409, 'preview_stale')
  answers['GET /expenses'] = [{ ...expense, amount: 530, expense_token: 'newer' }]
  for (const _ of ['first', 'second']) await press('Save')
  screen.getByText('English preview_stale')
  expect(field('Details').value).toBe('biscuits and cake')
  expect(listWriteRequests().map(({ body }) => body.expense_token)).toEqual(['seen', 'seen'])
})

test('an expense saved offline waits in the outbox, and the form is ready for the next expense', async () => {
  answers['POST /expenses'] = dropConnection
  await openScreen(<ExpensesPage />)
  await press('New expense')
  await press('Tea')
  fill('Amount', '1200')
  await press('Save')
  expect(useOutbox.getState().queue).toMatchObject([
    { kind: 'expense', label: 'Expenses · Tea · Rs. 1,200', body: { category_id: 'tea', amount: 1200 } },
  ])
  expect(screen.queryByRole('dialog')).toBeNull()
  await press('New expense')
  expect(field('Amount').value).toBe('')
  expect(screen.getByRole('button', { pressed: true }).textContent).toBe('Tea')
})

test('an expense can’t be saved with a category that was deleted meanwhile', async () => {
  await openScreen(<ExpensesPage />)
  await press('New expense')
  await press('Generator')
  fill('Amount', '10')
  const save = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Save', hidden: true })
  expect(isDisabled(save())).toBe(false)
  await press('Categories')
  await press('Delete Generator')
  categories = [tea]
  await press('Delete')
  expect(listWriteRequests()).toMatchObject([
    { method: 'DELETE', path: '/api/v1/expenses/categories/generator' },
  ])
  expect(isDisabled(save())).toBe(true)
})

test('a hidden category, such as "Lost stock", is not offered for a new expense', async () => {
  categories = [tea, { ...tea, id: 'lost', key: 'stock_loss', name: 'Lost stock', is_hidden: true }]
  await openScreen(<ExpensesPage />)
  await press('New expense')
  expect(screen.getByRole('button', { name: 'Tea' })).toBeTruthy()
  expect(screen.queryByRole('button', { name: 'Lost stock' })).toBeNull()
})

test('a salesman can close the day, but can’t edit expenses', async () => {
  await openScreen(<ExpensesPage />, 'salesman')
  expect(screen.queryByTestId('bill-edit')).toBeNull()
  // The cancelled expense isn't a button, because it can't be opened.
  expect(screen.getAllByRole('button', { name: /^Tea/ })).toHaveLength(1)
  await press(/^Tea/)
  expect(within(screen.getByRole('dialog')).queryByRole('button', { name: 'Edit' })).toBeNull()
  await press('Close')

  await press('Close the day')
  fill('Counted cash', '0')
  await press('Close the day')
  expect(listWriteRequests()).toMatchObject([{ path: '/api/v1/expenses/day-close', body: { counted: 0 } }])
})

test('closing the day shows how much cash is missing today, and how much was missing last time', async () => {
  answers['GET /expenses/day-close/preview'] = aRecord(DayClosePreview, {
    expected: 4_500,
    last_difference: -300,
  })
  await openScreen(<ExpensesPage />, 'salesman')
  await press('Close the day')
  fill('Counted cash', '4000')
  screen.getByText('− Rs. 500')
  screen.getByText('− Rs. 300')
})

test('the count of one day is not filled in for the next day', async () => {
  await openScreen(<ExpensesPage />, 'salesman')
  await press('Close the day')
  fill('Counted cash', '500')
  await press('Close the day')
  await press('Close the day')
  expect(field('Counted cash').value).toBe('')
})
