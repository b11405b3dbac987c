/*
 * Tests the draft functions directly, and then the payment form and the part payment picker
 * through the screen. The form tests run against a mock server: `answers` decides what it replies,
 * and `requests` records what the form sent. Both are renewed before each test. Most form tests
 * follow the same path: open the form with `show`, fill it with `write`, press `save`, and then
 * check the request or the text on the screen.
 */
import { fireEvent, screen, waitFor } from '@testing-library/react'
import { type ComponentProps, useState } from 'react'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Allocation, PaymentResult } from '../../../contract/money/payments.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import {
  dropConnection,
  type MockAnswers,
  type MockRequest,
  mockServer,
  refusal,
} from '../../testing/server.ts'
import type { BillToPay } from './billTargets.ts'
import { PartPaymentPicker } from './PartPaymentPicker.tsx'
import { PaymentForm } from './PaymentForm.tsx'
import {
  billPaymentComplete,
  billPaymentDetails,
  newPaymentDraft,
  type PaymentDraft,
  paymentDetailsOf,
  paymentDraftComplete,
  remittanceRupees,
} from './paymentDraft.ts'

/**
 * Clears the cheque date, which would otherwise be today, so that the expected details do not
 * depend on the day of the test run.
 */
const draft = (changes: Partial<PaymentDraft>): PaymentDraft => ({
  ...newPaymentDraft(),
  chequeDate: '',
  ...changes,
})
/**
 * The spaces around the sender check the trimming, and the product of amount and rate has more
 * than two decimals, which checks the rounding.
 */
const remittanceDraft = draft({ method: 'remittance', foreign: '123.45', rate: '76.789', sender: ' Akram ' })

describe('the payment method', () => {
  test('a cheque’s default date is the day of saving, not the day on which the form was opened', () => {
    // Created before the clock is changed. The draft holds the offset 0 and no date, so the
    // expected day can only come from the moment of conversion.
    const cheque = { ...newPaymentDraft('cheque'), bank: 'HBL', reference: '0042' }
    vi.useFakeTimers({ now: new Date('2027-01-02T10:00:00+05:00') })
    // Registered before the check, so that the real clock returns even if the check fails.
    onTestFinished(() => void vi.useRealTimers())
    expect(paymentDetailsOf(cheque)).toMatchObject({ cheque_date: '2027-01-02' })
  })

  // Each row has a complete draft with something blank or irrelevant in it, and the exact details
  // that may be sent. An extra key with a value would fail the comparison.
  test.each([
    ['no bank for cash', draft({ bank: 'HBL' }), undefined],
    [
      'no blank reference for an online payment',
      draft({ method: 'online', bank: 'Raast', reference: '  ' }),
      { method: 'online', bank: 'Raast' },
    ],
    [
      'no blank date for a cheque',
      draft({ method: 'cheque', bank: 'HBL', reference: ' 0042 ' }),
      { method: 'cheque', bank: 'HBL', reference: '0042' },
    ],
    [
      'no blank fields and no fee of 0 for a remittance',
      { ...remittanceDraft, fee: '0' },
      {
        method: 'remittance',
        currency: 'SAR',
        country: 'Saudi Arabia',
        foreign_amount: 123.45,
        rate: 76.789,
        sender_name: 'Akram',
      },
    ],
  ])('is complete, and is sent only with the details that apply: %s', (_, value, details) => {
    expect(paymentDraftComplete(value)).toBe(true)
    expect(paymentDetailsOf(value)).toEqual(details)
  })

  // Spaces alone count as blank, and a missing rate counts as 0, which is not enough.
  test.each([
    ['an online payment without a bank', draft({ method: 'online' })],
    ['a cheque without a number', draft({ method: 'cheque', bank: 'HBL', reference: ' ' })],
    ['a remittance without a sender', { ...remittanceDraft, sender: '  ' }],
    ['a remittance without an exchange rate', { ...remittanceDraft, rate: '' }],
  ])('is not complete: %s', (_, value) => expect(paymentDraftComplete(value)).toBe(false))

  // 123.45 × 76.789 is 9,479.60205, which becomes 9,479.60.
  test('the rupees of a payment from abroad are rounded to whole paisa', () =>
    expect(remittanceRupees(remittanceDraft)).toBe(9479.6))

  test('a bill on udhaar needs a payment method only for a part that is paid immediately', () => {
    const udhaar = draft({ method: 'udhaar' })
    const part = draft({ method: 'online' })
    // Nothing is paid now, so the part without a bank is ignored.
    expect([billPaymentComplete(udhaar, part, 0), billPaymentDetails(udhaar, part, 0)]).toEqual([
      true,
      undefined,
    ])
    // With 500 paid now, the same part counts, and its missing bank makes the bill incomplete.
    expect(billPaymentComplete(udhaar, part, 500)).toBe(false)
    expect(billPaymentDetails(udhaar, { ...part, bank: 'UBL' }, 500)).toEqual({
      method: 'online',
      bank: 'UBL',
    })
  })
})

/**
 * A positive balance is what the party owes. The 5,000 of the answer below reduces these 13,000 to
 * 8,000.
 */
const ali = aParty({ balance: 13_000 })
/**
 * The mock server returns this whatever was sent. It is consistent in itself: 4,000 for the bill
 * and 1,000 left make 5,000.
 */
const saved: PaymentResult = {
  id: '1',
  no: 'PAY-1',
  amount: 5000,
  allocations: [{ document_id: 'a', document_no: 'INV-1', amount: 4000 }],
  unallocated: 1000,
  party_balance_after: 8000,
}
const bill = (id: string, remaining: number, more: Partial<BillToPay> = {}): BillToPay => ({
  document_type: 'invoice',
  document_id: id,
  document_no: `INV-${id}`,
  remaining,
  ...more,
})

let requests: MockRequest[]
let answers: MockAnswers

// The mock server keeps using this same object, so a test can change an answer after this point.
// The new object for each test stops such a change from reaching the next one.
beforeEach(() => {
  answers = { 'POST /payments': saved }
  requests = mockServer(answers)
})

const show = (props: Partial<ComponentProps<typeof PaymentForm>> = {}) =>
  openScreen(<PaymentForm party={ali} direction="in" onDone={() => {}} {...props} />)
/**
 * Puts a query for the parties beside the form, so that there is something to refresh after the
 * payment.
 */
function FormOnPage({ onDone }: Pick<ComponentProps<typeof PaymentForm>, 'onDone'>) {
  useShopQuery('/api/v1/parties')
  return <PaymentForm party={ali} direction="in" onDone={onDone} />
}
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
const write = (name: string, value: string) => typeText(field(name), value)
const press = (name: string | RegExp) => tap(screen.getByRole('button', { name }))
/**
 * The text of the button varies with the kind of payment, so any of the three beginnings matches.
 */
const save = () => press(/^(Receive|Pay|Save)/)

describe('a payment', () => {
  const a = bill('a', 6000)
  const b = bill('b', 7000)
  // An empty amount leaves the suggested one in the field. An expected `undefined` means that the
  // request has no allocations, which is different from an empty list.
  test.each([
    ['pays several bills in the given order', { allocations: [a, b] }, '10000', { a: 6000, b: 4000 }],
    [
      'is not allocated to a bill if the bills before it use up the amount',
      { allocations: [a, b] },
      '3000',
      { a: 3000 },
    ],
    [
      'is allocated once to a bill that is listed twice, with the sum of both amounts',
      { allocations: [bill('a', 2000), bill('a', 1500.5)] },
      '',
      { a: 3500.5 },
    ],
    [
      'is allocated to a bill only up to the unpaid amount',
      { allocations: [bill('a', 4000)] },
      '5000',
      { a: 4000 },
    ],
    ['pays an unpaid amount to the exact paisa', { allocations: [bill('a', 678.24)] }, '', { a: 678.24 }],
    ['has an empty allocation list if allocation is turned off', { noAllocation: true }, '500', {}],
    ['without a bill leaves the allocation to the server', {}, '500', undefined],
  ])('%s', async (_, props, amount, expected) => {
    await show(props)
    if (amount) write('Amount', amount)
    await save()
    // The shares are turned into an object by bill id. If a bill were sent twice, the later share
    // would replace the earlier one, so the duplicate test would see 1,500.5 and not 3,500.5.
    const { allocations } = requests[0]!.body
    expect(
      allocations &&
        Object.fromEntries(allocations.map((share: Allocation) => [share.document_id, share.amount])),
    ).toEqual(expected)
  })

  // In the first row, the held money follows from the balance: 15,000 on the bill less 13,000 owed
  // is 2,000. In the others it is given by `held`, and the rest is 9,000 - 2,000 and 9,500 -
  // 2,500.
  test.each([
    ['a bill', [bill('a', 15_000)], '2,000', '13,000'],
    ['one of several bills', [bill('a', 9_000, { held: 2_000 })], '2,000', '7,000'],
    ['two bills', [bill('a', 9_000, { held: 2_000 }), bill('b', 500, { held: 500 })], '2,500', '7,000'],
  ])(
    'for %s shows the party’s money that the shop already holds, and starts with the unpaid amount',
    async (_, bills, held, left) => {
      await show({ allocations: bills })
      screen.getByText(new RegExp(`hold Rs. ${held} of his money.*Only Rs. ${left}`))
      expect(field('Amount').value).toBe(left.replace(',', ''))
    },
  )

  // A bill is suggested to the exact paisa, as tested above. Without one, the suggestion is in
  // whole rupees.
  test.each([
    ['in', '679'],
    ['out', '678'],
  ] as const)(
    'with direction "%s" and without a bill rounds the suggested 678.24 rupees to %s',
    async (direction, amount) => {
      await show({ direction, party: { ...ali, balance: 0 }, amount: 678.24 })
      expect(field('Amount').value).toBe(amount)
    },
  )

  // The bill of 12,000 is still open, but a balance of 0 or less shows that the party owes nothing
  // overall.
  test.each([
    ['in', 0],
    ['out', 0],
    ['in', -10_000],
  ] as const)(
    'with direction "%s" suggests no amount if money on the khata covers the whole bill (balance: %i)',
    async (direction, balance) => {
      await show({ direction, party: { ...ali, balance }, allocations: [bill('a', 12_000)] })
      expect(field('Amount').value).toBe('')
      screen.getByText(/Rs\. 12,000.*Nothing is left/)
    },
  )

  // Only the excess over the debt is an advance: 50,000 - 12,500 is 37,500. With -3,000 the party
  // owes nothing, so all of it is. For money paid out the signs turn round: 50,000 - 20,000 is
  // 30,000, and exactly 50,000 leaves none. Len-den announces no advance.
  test.each([
    { direction: 'in', isLending: false, balance: 12_500, advance: '37,500' },
    { direction: 'in', isLending: false, balance: -3_000, advance: '50,000' },
    { direction: 'out', isLending: false, balance: -20_000, advance: '30,000' },
    { direction: 'out', isLending: false, balance: -50_000, advance: undefined },
    { direction: 'in', isLending: true, balance: 12_500, advance: undefined },
  ] as const)(
    'of 50,000 (direction: $direction, len-den: $isLending) on a balance of $balance announces this advance: $advance',
    async ({ balance, advance, ...props }) => {
      await show({ ...props, party: { ...ali, balance } })
      write('Amount', '50000')
      const advanceNote = screen.queryByText(/^More than is owed/)?.textContent
      expect(advanceNote).toBe(
        advance && `More than is owed: Rs. ${advance} stays on the khata as an advance.`,
      )
    },
  )

  test('for some phones of a bill is allocated to those phones', async () => {
    // The same bill with different phones must not be merged, though its number is shown only
    // once.
    await show({ allocations: [bill('a', 2000, { device_id: 'x' }), bill('a', 1500, { device_id: 'y' })] })
    expect(screen.getAllByText('INV-a')).toHaveLength(1)
    await save()
    expect(requests[0]!.body.allocations).toMatchObject([
      { device_id: 'x', amount: 2000 },
      { device_id: 'y', amount: 1500 },
    ])
  })

  test('can be saved with Enter immediately after its suggested amount was changed', async () => {
    await show({ allocations: [bill('a', 4000)] })
    write('Amount', '1000')
    // `fireEvent` returns `false` if a handler prevented the default action, which would stop
    // Enter from submitting the form.
    expect(fireEvent.keyDown(field('Amount'), { key: 'Enter' }), 'Enter must reach the form').toBe(true)
  })

  test('from abroad is converted to rupees', async () => {
    await show()
    await press('From abroad')
    write('Amount (SAR)', '500')
    write('1 SAR = Rs.', '74.83')
    expect(field('Amount').value).toBe('37,415')
  })

  test('that was rejected keeps its input, and is retried with the same idempotency key', async () => {
    const onDone = vi.fn()
    // Counts the requests at the moment of the answer: the first one fails, and the later ones
    // succeed.
    answers['POST /payments'] = () => (requests.length === 1 ? refusal(500, 'broken') : saved)
    await show({ onDone })
    write('Amount', '5000')
    write('Notes', 'half')
    await save()
    expect(screen.getByRole('alert').textContent).toBe('English broken')
    await save()
    const [first, second] = requests.filter(({ method }) => method === 'POST')
    expect(first!.headers['Idempotency-Key']).toBeTruthy()
    // The same key and the same body let the server recognize the second request as a repeat of
    // the first.
    expect([second!.headers, second!.body]).toEqual([first!.headers, first!.body])

    expect(screen.getByText('Advance kept').closest('div')!.textContent).toContain('1,000')
    screen.getByText(/8,000/)
    // A browser returns `null` from `open` if it blocks the new window. The receipt must still be
    // requested.
    vi.stubGlobal('open', () => null)
    await press(/^Print/)
    expect(requests.at(-1)!.path).toContain('/payments/1/receipt')
    await press('Done')
    expect(onDone).toHaveBeenCalledWith(saved)
  })

  test('closes its form only after the page behind it has been refreshed', async () => {
    const onDone = vi.fn()
    await openScreen(<FormOnPage onDone={onDone} />)
    let answer = () => {}
    // Set only after the screen has opened, so that it holds up the refresh and not the first
    // load. `answer` does nothing until that request arrives.
    answers['GET /parties'] = () => new Promise((resolve) => (answer = () => resolve([ali])))
    write('Amount', '5000')
    fireEvent.click(screen.getByRole('button', { name: /^Receive/ }))
    fireEvent.click(await screen.findByRole('button', { name: 'Done' }))
    // The button shows this text while it waits, which proves that the click was registered before
    // `onDone` is checked.
    await screen.findByRole('button', { name: '…' })
    expect(onDone).not.toHaveBeenCalled()
    answer()
    await waitFor(() => expect(onDone).toHaveBeenCalledWith(saved))
  })

  test('saved offline waits in the outbox', async () => {
    answers['POST /payments'] = dropConnection
    await show({ isLending: true })
    write('Amount', '5000')
    await save()
    expect(screen.getByRole('alert').textContent).toContain('Saved on this phone')
    // The queued entry needs the complete request, and a label by which the user can recognize it.
    expect(useOutbox.getState().queue).toMatchObject([
      {
        kind: 'payment',
        label: 'Took money, no bill (le liye) · Ali · Rs. 5,000',
        body: { party_id: 'ali', direction: 'in', amount: 5000, purpose: 'lending' },
      },
    ])
  })
})

/**
 * The picker keeps no value of its own, so this holds it. It starts with udhaar, which the picker
 * doesn't offer, to test the fallback to cash.
 */
function Part() {
  const [value, onChange] = useState(draft({ method: 'udhaar' }))
  return <PartPaymentPicker value={value} onChange={onChange} paidAmount={500} />
}

test('the part of a bill that is paid immediately can’t be udhaar or a remittance, and is cash by default', async () => {
  await openScreen(<Part />)
  // Collects all pressed tiles, so two marked at once would fail too.
  const tiles = () => screen.getAllByRole('button', { pressed: true }).map(({ textContent }) => textContent)
  expect(tiles()).toEqual(['Cash'])
  expect(screen.queryByRole('button', { name: /Udhaar|From abroad/ })).toBeNull()
  await press('Cheque')
  expect(tiles()).toEqual(['Cheque'])
})
