import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Device } from '../../../contract/stock/devices.ts'
import { Loan } from '../../../contract/stock/loans.ts'
import { localDate } from '../../foundation/format/index.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { LoansPage } from './LoansPage.tsx'

const loan = aRecord(Loan, {
  id: 'loan',
  status: 'out',
  verification_status: 'clear',
  out_at: new Date(Date.now() - 36 * 3_600_000).toISOString(),
})
const button = (name: string | RegExp) => screen.getByRole('button', { name })

test('the holder of an amanat phone can buy it on udhaar after its ID check, but can’t pay more than the price', async () => {
  const others = aRecord(Loan, { id: 'other', status: 'out', out_at: loan.out_at, party_name: 'Sana' })
  const requests = mockServer({ 'GET /loans': [others, loan], 'POST /loans/:id/sell': loan })
  await openScreen(<LoansPage />, 'salesman', '/loans?view=overdue')
  expect(screen.getAllByText('1 day out')).toHaveLength(2)
  expect(screen.queryByTestId('row-delete')).toBeNull()

  await tap(screen.getAllByRole('button', { name: /They kept it/ })[1]!)
  typeText(screen.getByLabelText('Agreed price'), '20000')
  typeText(screen.getByLabelText('Paid now'), '25000')
  expect(button('Confirm')).toHaveProperty('disabled', true)
  typeText(screen.getByLabelText('Paid now'), '')
  await tap(button('Confirm'))
  expect(requests.find(({ method }) => method === 'POST')).toMatchObject({
    params: { id: 'loan' },
    body: { price: 20_000, paid: 0 },
  })
  screen.getByText(/^Sold to them; the bill/)
})

test('selling an amanat phone with a pending ID check asks first, and sends the reason if the check is skipped', async () => {
  const waiting = { ...loan, device_id: 'phone', verification_status: 'pending' as const }
  const requests = mockServer({ 'GET /loans': [waiting], 'POST /loans/:id/sell': loan })
  await openScreen(<LoansPage />, 'salesman')
  await tap(button(/They kept it/))
  typeText(screen.getByLabelText('Agreed price'), '20000')
  await tap(button('Confirm'))
  expect(requests.some(({ method }) => method === 'POST')).toBe(false)
  await tap(button(/Skip and sell/))
  await tap(button('Confirm'))
  expect(requests.find(({ method }) => method === 'POST')?.body).toEqual({
    price: 20_000,
    paid: 0,
    override_reason: 'Known person, verification skipped by shopkeeper',
  })
})

test.each([
  { chip: '7 days', back: { expected_back_at: localDate(7) } },
  { chip: 'No date', back: {} },
])('a phone is given on amanat, with the return date $chip', async ({ chip, back }) => {
  const requests = mockServer({
    'GET /devices': [
      aRecord(Device, { id: 'another', model_name: 'Galaxy A25' }),
      aRecord(Device, { id: 'phone', model_name: 'Galaxy A15' }),
    ],
    'GET /parties': [aParty({ id: 'sana', name: 'Sana' }), aParty()],
    'POST /loans': loan,
  })
  await openScreen(<LoansPage />)
  await tap(button('Give a phone on amanat'))
  await tap(button(/Galaxy A15/))
  await tap(button(/^Ali/))
  await tap(button(chip))
  await tap(button(/Give on loan/))
  expect(requests.find(({ method }) => method === 'POST')?.body).toEqual({
    device_id: 'phone',
    party_id: 'ali',
    ...back,
  })
})
