import { fireEvent, screen } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test, vi } from 'vitest'
import { NotificationMessage } from '../../../contract/settings/messages.ts'
import { InstallmentPlan, InstallmentRow } from '../../../contract/trade/installments.ts'
import { aRecord } from '../../testing/blank.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { InstallmentDetailPage } from './InstallmentDetailPage.tsx'
import { InstallmentsPage } from './InstallmentsPage.tsx'

const plan = aRecord(InstallmentPlan, {
  id: '1',
  status: 'active',
  monthly: 5000,
  remaining: 20_000,
})
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
const openPlan = () =>
  openScreen(
    <Routes>
      <Route path="/:id" element={<InstallmentDetailPage />} />
    </Routes>,
    'salesman',
    '/1',
  )

test.each([
  ['overdue', 'overdue'],
  ['nonsense', 'active'],
])('the plan list opened with view=%s loads the %s plans', async (view, read) => {
  const requests = mockServer()
  await openScreen(<InstallmentsPage />, 'owner', `/installments?view=${view}`)
  expect(requests.at(-1)!.query).toEqual({ view: read })
})

test('tapping a plan in the list opens that plan', async () => {
  const rows = ['1', '2'].map((id) =>
    aRecord(InstallmentRow, { id, party_name: `Ali ${id}`, invoice_no: 'S-1' }),
  )
  mockServer({ 'GET /installments': rows })
  const page = (
    <>
      <InstallmentsPage />
      <CurrentUrl />
    </>
  )
  await openScreen(page)
  await tap(screen.getByRole('button', { name: /Ali 2/ }))
  screen.getByText('/installments/2')
})

test('an installment must be between Rs. 1 and the unpaid amount, and a salesman can’t cancel the plan', async () => {
  const requests = mockServer({
    'GET /installments/:id': plan,
    'POST /installments/:id/collect': { payment_no: 'PAY-7' },
  })
  await openPlan()
  expect(screen.queryByText('Cancel this plan')).toBeNull()
  await tap(button('Take installment'))
  const amount = screen.getByDisplayValue('5,000')
  for (const wrong of ['', '0', '0.5', '20001']) {
    typeText(amount, wrong)
    expect(button('Receive').disabled).toBe(true)
  }
  typeText(amount, '4000')
  await tap(button('Receive'))
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({ amount: 4000 })
  expect(screen.getByRole('alert').textContent).toBe('Received. Payment PAY-7')
})

test('a closed plan without a schedule, as after a return, shows no installments', async () => {
  const schedule = [{ seq: 1, due_date: '2027-01-23', amount: 5000, paid: 5000, status: 'paid' as const }]
  const closed = { ...plan, status: 'closed' as const, months: 3 }
  mockServer({ 'GET /installments/:id': { ...closed, schedule } })
  const { unmount } = await openPlan()
  screen.getByText('Schedule')
  screen.getByText(/3 × Rs. 5,000/)
  unmount()

  mockServer({ 'GET /installments/:id': { ...closed, schedule: [] } })
  await openPlan()
  expect(screen.queryByText('Schedule')).toBeNull()
  expect(screen.queryByText(/3 × Rs. 5,000/)).toBeNull()
})

test('a reminder opens its window during the tap, and offers a link if the browser blocks the window', async () => {
  const link = 'https://wa.me/923001234567?text=x'
  mockServer({
    'GET /installments/:id': plan,
    'POST /installments/:id/remind': aRecord(NotificationMessage, { status: 'queued', link }),
  })
  const openWindow = vi.spyOn(window, 'open').mockReturnValue(null)
  await openPlan()
  fireEvent.click(button('Remind on WhatsApp'))
  expect(openWindow).toHaveBeenCalledOnce()
  expect((await screen.findByRole('link', { name: 'Open WhatsApp' })).getAttribute('href')).toBe(link)
})
