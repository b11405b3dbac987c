import { screen } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import type { Payment } from '../../../contract/money/payments.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer } from '../../testing/server.ts'
import { PaymentsPage } from './PaymentsPage.tsx'

const payment: Payment = {
  id: '1',
  no: 'PAY-1',
  party_id: 'ali',
  party_name: 'Ali',
  party_phone_or_city: null,
  date: '2025-05-03',
  method: 'cash',
  status: 'posted',
  direction: 'out',
  amount: 2000,
  purpose: 'lending',
  notes: null,
  due_date: null,
  replaced_by: null,
  payment_token: 'seen',
}
const payments: Payment[] = [payment, { ...payment, id: '2', no: 'PAY-2', status: 'voided' }]

let requests: MockRequest[]
beforeEach(() => {
  requests = mockServer({ 'GET /payments': payments, 'PUT /payments/:id': { ...payment, id: '3' } })
})

test('in the payment list, len-den has its own edit form and delete warning, and deleted entries have no buttons', async () => {
  await openScreen(<PaymentsPage />)
  expect(screen.getByText('Deleted')).toBeTruthy()
  await tap(screen.getByTestId('bill-edit'))
  expect(screen.getByLabelText('Return date (optional)')).toBeTruthy()
  await tap(screen.getByRole('button', { name: 'Close' }))
  await tap(screen.getByTestId('bill-delete'))
  expect(screen.getByTestId('delete-warning').textContent).toContain('The len-den is cancelled')
  expect(requests.at(-1)!.path).toBe('/api/v1/delete-check/lending/1')
})

const pageWithUrl = (
  <>
    <PaymentsPage />
    <CurrentUrl />
  </>
)

test('after a payment was corrected in a list that shows it alone, the list shows the corrected payment', async () => {
  await openScreen(pageWithUrl, 'owner', '/payments?id=1')
  await tap(screen.getByTestId('bill-edit'))
  typeText(screen.getByTestId('pedit-reason'), 'typed wrong')
  await tap(screen.getByTestId('pedit-save'))
  expect(screen.getByTestId('address').textContent).toBe('/payments?id=3')
})

test('for a salesman, the edit button of a payment opens the party’s page', async () => {
  await openScreen(pageWithUrl, 'salesman')
  expect(screen.queryByTestId('bill-delete')).toBeNull()
  await tap(screen.getByTestId('bill-edit'))
  expect(screen.getByTestId('address').textContent).toBe('/parties/ali')
})
