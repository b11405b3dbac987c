import { act, screen, waitFor } from '@testing-library/react'
import { expect, onTestFinished, test } from 'vitest'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { presetDrafts } from '../../foundation/drafts.ts'
import { blankDeviceLine } from '../../stock/form/line.ts'
import { clearOutbox, queuePayment } from '../../testing/outbox.ts'
import { aParty } from '../../testing/records.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, mockServer, refusal } from '../../testing/server.ts'
import { aUnit } from '../sale/testing.ts'
import { newExchangeMoneyDraft } from './ExchangePaymentStep.tsx'
import { ExchangeWizard } from './ExchangeWizard.tsx'

test.each<{ phone: Device; note: RegExp | undefined }>([
  { phone: aUnit(), note: undefined },
  { phone: aUnit({ verification_status: 'pending' }), note: /ID card check is pending/ },
  { phone: aUnit({ verification_status: 'flagged' }), note: /^Suspected stolen/ },
])(
  'an exchange stops at the new phone only if its ID check is pending or flagged: $phone.verification_status',
  async ({ phone, note }) => {
    mockServer({ 'GET /devices/:id': phone })
    const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
    presetDrafts('exchange.', { step: 2, party: aParty(), old, phone, price: '45000' })
    await openScreen(<ExchangeWizard />, 'owner', '/exchange/new?step=3')
    expect(isDisabled(screen.getByRole('button', { name: 'Next' }))).toBe(note !== undefined)
    if (note) screen.getByText(note)
  },
)

test.each([
  { balance: 0, left: '25,000' },
  { balance: -3_000, left: '22,000' },
])(
  'at a khata balance of $balance, the unpaid $left of an exchange goes on the khata unless it is paid now',
  async ({ balance, left }) => {
    const requests = mockServer({ 'GET /devices/:id': aUnit() })
    const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
    presetDrafts('exchange.', {
      step: 3,
      party: aParty({ balance }),
      old,
      phone: aUnit(),
      price: '45000',
    })
    await openScreen(<ExchangeWizard />, 'owner', '/exchange/new?step=4')
    const paid = screen.getByLabelText<HTMLInputElement>('Paid now')
    expect(paid.value).toBe('')
    expect(screen.getByTestId('balance-after').textContent).toMatch(
      new RegExp(`^To get from customer.*${left}$`),
    )
    typeText(paid, left)
    await tap(screen.getByRole('button', { name: /^Online/ }))
    await tap(screen.getByRole('button', { name: 'HBL' }))
    expect(screen.getByTestId('balance-after').textContent).toBe('Settled: nobody owes')
    await tap(screen.getByRole('button', { name: 'Complete exchange' }))
    const { paid: sent, payment } = requests.find(({ method }) => method === 'POST')!.body
    expect([sent, payment]).toEqual([Number(left.replace(',', '')), { method: 'online', bank: 'HBL' }])
  },
)

test('if no price is entered, the new phone of an exchange is sold at its current asking price', async () => {
  const answers: MockAnswers = { 'GET /devices/:id': aUnit() }
  mockServer(answers)
  const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
  presetDrafts('exchange.', { step: 2, party: aParty(), old, phone: aUnit() })
  await openScreen(<ExchangeWizard />, 'owner', '/exchange/new?step=3')
  let arrive = () => {}
  const reloadedPhone = new Promise<Device>(
    (given) => (arrive = () => given(aUnit({ asking_price: 43_000 }))),
  )
  answers['GET /devices/:id'] = () => reloadedPhone
  void refreshShopData()
  // The user can't continue while the new asking price is loading: otherwise the exchange would use the old price.
  await waitFor(() => expect(isDisabled(screen.getByRole('button', { name: '…' }))).toBe(true))
  const price = screen.getByLabelText<HTMLInputElement>('Sale price')
  expect(price.value).toBe('45,000')
  arrive()
  await waitFor(() => expect(price.value).toBe('43,000'))
  await tap(screen.getByRole('button', { name: 'Next' }))
  expect(screen.getByTestId('balance-after').textContent).toContain('Rs. 23,000')
})

test('free money on a khata doesn’t pay for an exchange if a queued payment already refunds it', async () => {
  clearOutbox()
  onTestFinished(clearOutbox)
  queuePayment('ali', 'out')
  mockServer({ 'GET /devices/:id': aUnit(), 'GET /parties': [aParty({ balance: -3_000 })] })
  const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
  presetDrafts('exchange.', { old, phone: aUnit(), price: '45000' })
  await openScreen(<ExchangeWizard />, 'owner', '/exchange/new')
  await tap(screen.getByRole('button', { name: /^Ali/ }))
  for (const _ of ['old phone', 'new phone', 'money']) await tap(screen.getByRole('button', { name: 'Next' }))
  screen.getByText('Customer pays the difference')
  expect(screen.queryByText(/of his money/)).toBeNull()
})

test('a customer chosen after a rejected exchange isn’t replaced when the previous customer finishes loading', async () => {
  const answers: MockAnswers = {
    'GET /devices/:id': aUnit(),
    'GET /parties/:id': aParty({ balance: -3_000 }),
    'GET /parties': [aParty({ id: 'sana', name: 'Sana' })],
    'POST /exchanges': refusal(409, 'customer_money_used'),
  }
  mockServer(answers)
  const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
  presetDrafts('exchange.', { step: 3, party: aParty(), old, phone: aUnit(), price: '45000' })
  await openScreen(<ExchangeWizard />, 'owner', '/exchange/new?step=4')
  let answer = () => {}
  const reloadedAli = new Promise<Party>((resolve) => (answer = () => resolve(aParty())))
  answers['GET /parties/:id'] = () => reloadedAli
  await tap(screen.getByRole('button', { name: 'Complete exchange' }))
  for (const _ of ['new phone', 'old phone', 'customer'])
    await tap(screen.getByRole('button', { name: 'Back' }))
  await tap(screen.getByRole('button', { name: 'Change' }))
  await tap(screen.getByRole('button', { name: /^Sana/ }))
  await act(async () => answer())
  expect(screen.queryByText('Ali')).toBeNull()
  screen.getByText('Sana')
})

test('after a lost answer and a reload, an exchange doesn’t ask for the amount that the khata has already paid', async () => {
  mockServer({ 'GET /devices/:id': aUnit({ status: 'sold' }), 'GET /parties/:id': aParty() })
  const old = { ...blankDeviceLine('', 'trade_in'), cost: '20000' }
  presetDrafts('exchange.', {
    ...{ step: 3, party: aParty({ balance: -3_000 }), old, phone: aUnit(), price: '45000' },
    ...{ money: { ...newExchangeMoneyDraft(), paid: '22000' }, key: 'sent' },
  })
  await openScreen(<ExchangeWizard />, 'owner', '/exchange/new?step=4')
  expect(screen.getByTestId('balance-after').textContent).toBe('Settled: nobody owes')
})
