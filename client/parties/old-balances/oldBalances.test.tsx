import { fireEvent, screen, within } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import type { CatalogueBrand, CatalogueModel } from '../../../contract/catalogue.ts'
import type { OpeningBalanceEntry } from '../../../contract/parties.ts'
import { aParty } from '../../testing/records.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer } from '../../testing/server.ts'
import { OpeningBalancesSection } from './OpeningBalancesSection.tsx'
import { emptyGoodsDraft, goodsKinds, parseGoodsLine } from './oldGoods.ts'

const ali = aParty()
const apple: CatalogueBrand = { id: 'apple', name: 'Apple', name_ur: null, is_global: true, model_count: 1 }
const model = (name: string): CatalogueModel => ({ id: name, name, brand_id: 'apple', is_global: true })

let entries: OpeningBalanceEntry[]
let requests: MockRequest[]
beforeEach(() => {
  entries = []
  requests = mockServer({
    'GET /catalogue/brands': [apple],
    'GET /catalogue/models': [model('iPhone 13')],
    'GET /ledger/parties/:id/opening-balances': () => entries,
  })
})
const button = (name: string | RegExp) => screen.getByRole('button', { name })
const field = (name: string) => within(screen.getByRole('dialog')).getByLabelText(name)

test.each([
  ['the brand followed by the model', { brand: apple, model: model('iPhone 13') }, 'Apple iPhone 13'],
  [
    'only the model if its name starts with the brand',
    { brand: apple, model: model('APPLE Watch') },
    'APPLE Watch',
  ],
  ['the typed name without surrounding spaces', { brand: apple, typedName: ' Charger ' }, 'Charger'],
])('the description of old goods is %s, and pieces are rounded down', (_, draft, description) => {
  const line = { ...emptyGoodsDraft, ...draft, qty: '2.7', rate: '99.5' }
  expect(parseGoodsLine(line)).toEqual({ description, qty: 2, rate: 99.5 })
  expect(parseGoodsLine({ ...line, qty: '0.9' })).toBeUndefined()
  expect(parseGoodsLine({ ...line, rate: '' })).toBeUndefined()
  // A number field passes on such values if it can't read its text as a number.
  for (const unread of [{ rate: '15.000?' }, { qty: 'two' }])
    expect(parseGoodsLine({ ...line, ...unread })).toBeUndefined()
})

test('the goods offered for an old balance match the shop’s trade lines', () => {
  const lines = { mobiles: false, laptops: false, accessories: true, devices: false }
  expect(goodsKinds(lines)).toEqual(['accessory', 'other'])
})

test('an old balance can be saved as an amount only, and a blank note is not sent', async () => {
  await openScreen(<OpeningBalancesSection party={ali} />)
  await tap(button('Add old dealing'))
  await tap(button(/^I owe them/))
  await tap(button(/^Only the amount/))
  expect(isDisabled(button('Next'))).toBe(true)
  typeText(field('Amount still left'), '678.24')
  fireEvent.click(button('Next'))
  // The last step ignores an early Enter, because the user hasn't seen the step yet.
  expect(fireEvent.keyDown(field('Notes'), { key: 'Enter' })).toBe(false)
  typeText(field('Notes'), '   ')
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'POST')).toMatchObject({
    path: '/api/v1/ledger/parties/ali/opening-balance',
    headers: { 'Idempotency-Key': expect.any(String) },
    body: { party_owes: false, amount: 678.24 },
  })
  expect(requests.find(({ method }) => method === 'POST')!.body).not.toHaveProperty('memo')
  expect(screen.queryByRole('dialog')).toBeNull()
  expect(screen.getByText('Saved on the khata.')).toBeTruthy()
})

test('"Next" adds the finished line of old goods, and goods that are fully paid can’t be saved', async () => {
  await openScreen(<OpeningBalancesSection party={ali} />)
  await tap(button('Add old dealing'))
  await tap(button(/^They owe me/))
  await tap(button(/^Write what went/))
  await tap(button('Mobile'))
  await tap(button('Apple'))
  await tap(button('iPhone 13'))
  typeText(field('Pieces'), '2')
  expect(isDisabled(button('Next'))).toBe(true)
  typeText(field('Rate each'), '300')
  await tap(button('Next'))

  typeText(field('Already received from them'), '600')
  expect(screen.getByText(/^Nothing is left/)).toBeTruthy()
  expect(isDisabled(button('Save'))).toBe(true)
  typeText(field('Already received from them'), '599')
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({
    party_owes: true,
    items: [{ description: 'Apple iPhone 13', qty: 2, rate: 300 }],
    settled: 599,
  })
})

test('a salesman doesn’t see old balances, and his screen doesn’t request them', async () => {
  await openScreen(<OpeningBalancesSection party={ali} />, 'salesman')
  expect(document.body.textContent).toBe('')
  expect(requests).toEqual([])
})

test('an old balance is deleted with a reason, and deleted entries stay in the list', async () => {
  const live = {
    group_id: '1',
    party_owes: true,
    amount: 500,
    memo: 'paper',
    at: '2026-03-03T07:00:00.000Z',
    deleted: false,
  }
  entries = [{ ...live, group_id: '2', deleted: true }, live]
  await openScreen(<OpeningBalancesSection party={ali} />)
  expect(screen.getAllByText('Deleted')).toHaveLength(1)
  await tap(button(/^Delete this entry/))
  const sheet = within(screen.getByRole('dialog'))
  typeText(sheet.getByRole('textbox'), 'twice')
  await tap(sheet.getByRole('button', { name: 'Delete this entry' }))
  expect(requests.find(({ method }) => method === 'POST')).toMatchObject({
    path: '/api/v1/ledger/opening-balances/1/undo',
    body: { reason: 'twice' },
  })
})
