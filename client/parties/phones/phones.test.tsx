/*
 * Runs the phones section of a party's page against a mocked server and checks what each user sees
 * and which requests leave the screen. The fixtures at the top are shared: one brand with a sold
 * and a bought model, and single phones that are sold, returned or bought. The tests cover what a
 * salesman may see, the scope of a payment by brand, model or phone, a late answer after its form
 * was closed, and the links in the list of all dealings.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { PartyJourney, PartyModel, PartyUnitDue, PartyUnitRow } from '../../../contract/reports/parties.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { CurrentUrl, openScreen, tap } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { PartyJourneySection } from '../journey/PartyJourneySection.tsx'
import { PartyPhonesSection } from './PartyPhonesSection.tsx'

const oppo = { brand_id: 'oppo', brand_name: 'Oppo' }
const a57 = { ...oppo, model_id: 'a57', model_name: 'A57' }
const f19 = { ...oppo, model_id: 'f19', model_name: 'F19' }
/**
 * Both models are Oppo, so the section has a single brand with two models. The bought one has no
 * `agreed` or `open`, as an answer without buying figures would.
 */
const models = [
  aRecord(PartyModel, { ...a57, role: 'sold_to', count: 4, open: 15_000 }),
  aRecord(PartyModel, { ...f19, role: 'bought_from', count: 1, agreed: undefined, open: undefined }),
]
/**
 * 5,000 for this one phone differs from the 15,000 of its model, so the amount in a form tells
 * which of the two it was opened for.
 */
const sold = aRecord(PartyUnitRow, { ...a57, id: 'a', role: 'sold_to', label: 'Oppo A57', remaining: 5_000 })
/**
 * Inherits remaining 5,000, but a returned phone counts as owing nothing. The first test looks for
 * one "Receive for this phone" button, and `getByRole` fails on two, so this row must not offer
 * it.
 */
const returned = { ...sold, id: 'b', returned_at: '2026-01-02' }
const bought = aRecord(PartyUnitRow, {
  ...{ ...f19, id: 'e', role: 'bought_from', label: 'Oppo F19' },
  ...{ agreed: undefined, paid: undefined, remaining: undefined },
})

const ali = aParty({ balance: 15_000 })

test('a salesman can receive money for phones, but gets no purchase figures and no list of all dealings', async () => {
  const due = aRecord(PartyUnitDue, { document_type: 'invoice', document_id: 'march', remaining: 15_000 })
  const requests = mockServer({
    'GET /parties/:id': ali,
    'GET /parties/:id/units': { models, receivable: 15_000, payable: null, other: null },
    'GET /parties/:id/units/rows': ({ query }) => (query.model_id === 'f19' ? [bought] : [sold, returned]),
    'GET /parties/:id/units/due': [due],
  })
  await openScreen(
    <>
      <PartyJourneySection party={ali} />
      <PartyPhonesSection party={ali} />
    </>,
    'salesman',
  )
  // A single brand is expanded from the start, so its button is already visible.
  const receive = screen.getByRole('button', { name: /Receive money.* 15,000/ })
  await tap(screen.getByRole('button', { name: /F19 × 1/ }))
  screen.getByText('Buying figures are for the owner and manager.')
  // One phone was bought and its amount is unknown to a salesman, so the counts line must not call
  // it settled.
  expect(screen.queryByText('Settled')).toBeNull()
  expect(screen.queryByRole('button', { name: /Pay/ })).toBeNull()

  await tap(receive)
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: /Amount/ }).value).toMatch(/15,?000/)
  await tap(screen.getByRole('button', { name: 'Close' }))
  await tap(screen.getByRole('button', { name: /A57 × 4/ }))
  await tap(screen.getByRole('button', { name: /Receive for this phone/ }))
  // Keeps only the queries of requests for unpaid documents, in the order they were sent.
  const asked = requests.flatMap(({ address, query }) => (address.endsWith('/due') ? [query] : []))
  // The first comes from the brand's button, the second from the row of one phone, which asks by
  // line_id and not by model.
  expect(asked).toEqual([
    { role: 'sold_to', brand_id: 'oppo' },
    { role: 'sold_to', line_id: 'a' },
  ])
  expect(JSON.stringify(requests)).not.toContain('journey')
})

// Vivo has 900 for Y21 and 70 for Y33, so its brand button must say 970. There are two brands
// here, so neither starts open and Vivo has to be tapped first.
test('"Receive money" at a brand or model covers only phones of that brand or model', async () => {
  const vivo = { brand_id: 'vivo', brand_name: 'Vivo', role: 'sold_to' as const, open: 900 }
  const asked = mockServer({
    'GET /parties/:id': ali,
    'GET /parties/:id/units': {
      ...{ receivable: 15_900, payable: null, other: null },
      models: [
        ...models,
        aRecord(PartyModel, { ...vivo, model_id: 'y21', model_name: 'Y21' }),
        aRecord(PartyModel, { ...vivo, model_id: 'y33', model_name: 'Y33', open: 70 }),
      ],
    },
    'GET /parties/:id/units/rows': [{ ...sold, agreed: 12_000, paid: 7_000 }],
  })
  await openScreen(<PartyPhonesSection party={ali} />)
  await tap(screen.getByRole('button', { name: /Vivo/ }))
  await tap(screen.getByRole('button', { name: /Receive money.* 970/ }))
  await tap(screen.getByRole('button', { name: 'Close' }))
  await tap(screen.getByRole('button', { name: /Y33/ }))
  // The brand's button, ending in 970, is still on the page. The space before 70 and the `$` after
  // it leave only the model's button as a match.
  await tap(screen.getByRole('button', { name: /Receive money.* 70$/ }))
  const choices = asked.flatMap(({ address, query }) => (address.endsWith('/due') ? [query] : []))
  expect(choices).toEqual([
    { role: 'sold_to', brand_id: 'vivo' },
    { role: 'sold_to', model_id: 'y33' },
  ])
  // Agreed, paid and remaining must appear in this order with no other digits between them: 12,000
  // − 7,000 = 5,000.
  expect(document.body.textContent).toMatch(/12,000\D+7,000\D+5,000/)
})

test('a late answer for a closed payment form doesn’t change the form opened for another phone', async () => {
  const due = (line_id = 'all') => [
    aRecord(PartyUnitDue, {
      document_type: 'invoice',
      document_id: line_id,
      remaining: line_id === 'all' ? 15_000 : 5_000,
    }),
  ]
  let answer = () => {}
  // The promise runs its callback at once, so `answer` is the real resolver before any request is
  // made.
  const first = new Promise<void>((resolve) => {
    answer = resolve
  })
  mockServer({
    'GET /parties/:id': ali,
    'GET /parties/:id/units': { models, receivable: 15_000, payable: null, other: null },
    'GET /parties/:id/units/rows': [sold],
    'GET /parties/:id/units/due': async ({ query }) => {
      // Only the request for the whole brand waits. The one for a single phone has a line_id and
      // is answered straight away, so it overtakes the first.
      if (!query.line_id) await first
      return due(query.line_id)
    },
  })
  await openScreen(<PartyPhonesSection party={ali} />, 'owner')
  // `tap` would wait for the delayed answer, so click without waiting.
  const clickButton = async (name: RegExp) => fireEvent.click(await screen.findByRole('button', { name }))
  const amount = async () => (await screen.findByRole<HTMLInputElement>('textbox', { name: /Amount/ })).value
  await clickButton(/Receive money.* 15,000/)
  await clickButton(/^Close/)
  await clickButton(/A57 × 4/)
  await clickButton(/Receive for this phone/)
  expect(await amount()).toMatch(/^5,?000$/)

  // Releases the 15,000 of the closed form while the form for 5,000 is open; the amount read next
  // must still be 5,000.
  await act(async () => answer())
  expect(await amount()).toMatch(/^5,?000$/)
  await clickButton(/^Close/)
  expect(screen.queryByRole('dialog')).toBeNull()
})

// A return is opened by its ref_id, here "bill". The payment has no ref_id, so its own id,
// "document", goes into the address.
test.each([
  { kind: 'sale_return', ref_id: 'bill', page: '/sales/bill' },
  { kind: 'payment_in', ref_id: null, page: '/payments?id=document' },
] as const)('in the list of all dealings, a $kind opens $page', async ({ page, ...event }) => {
  const timeline = [{ ...event, id: 'document', no: 'NO-1', date: '2026-01-02', devices: [], amount: 500 }]
  mockServer({ 'GET /shop-audit/parties/:id/journey': aRecord(PartyJourney, { timeline }) })
  await openScreen(
    <>
      <PartyJourneySection party={ali} />
      <CurrentUrl />
    </>,
  )
  await tap(screen.getByRole('button', { name: /^Every dealing.*1/ }))
  await tap(screen.getByRole('button', { name: /NO-1/ }))
  screen.getByText(page)
})
