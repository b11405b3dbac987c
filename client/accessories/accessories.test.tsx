import { fireEvent, screen, within } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test, vi } from 'vitest'
import type { ItemTimelineEntry } from '../../contract/accessories/changes.ts'
import { AccessoryItem, ItemRow } from '../../contract/accessories/items.ts'
import { aRecord } from '../testing/blank.ts'
import { aParty } from '../testing/records.ts'
import { openScreen, tap, type } from '../testing/screen.tsx'
import { dropConnection, mockServer, refusal } from '../testing/server.ts'
import { AccessoriesPage } from './AccessoriesPage.tsx'
import { type ItemValues, itemFormValues, itemPayload } from './form/values.ts'
import { ItemPicker } from './ItemPicker.tsx'
import { AccessoryDetailPage } from './item/AccessoryDetailPage.tsx'
import { ItemVariantsPanel } from './item/ItemVariantsPanel.tsx'
import { AccessoryReportsPage } from './reports/AccessoryReportsPage.tsx'

const button = (name: string | RegExp) => screen.getByRole('button', { name })
const field = (name: string) => screen.getByRole('textbox', { name })
const anItem = (more: Partial<AccessoryItem> = {}) =>
  aRecord(AccessoryItem, { id: 'i1', name: 'Cable', category: 'cable', ...more })

test.each<[Partial<ItemValues>, object]>([
  [{ box: '12', carton: '0' }, { pack_units: { box: 12 } }],
  [
    { tax_inclusive: true, markup_pct: '40', brand: '  ' },
    { pack_units: null, tax_inclusive: null, markup_pct: null, brand: null },
  ],
  [
    { tax_rate: '0', pricing_mode: 'markup', markup_pct: '40' },
    { tax_rate: 0, tax_inclusive: false, markup_pct: 40 },
  ],
  [
    {
      supplier_skus: [
        { key: 'a', party_id: 'p', sku: ' ' },
        { key: 'b', party_id: null, sku: ' X1 ' },
      ],
    },
    { supplier_skus: [{ party_id: null, sku: 'X1' }] },
  ],
])('the item form sends %j as %j', (typed, sent) => {
  expect(itemPayload({ ...itemFormValues(), ...typed })).toEqual(expect.objectContaining(sent))
})

test.each([
  { mode: 'sell', pastZero: false, picks: 0 },
  { mode: 'sell', pastZero: true, picks: 1 },
  { mode: 'buy', pastZero: false, picks: 1 },
] as const)(
  'a finished item is picked $picks times to $mode (past zero: $pastZero)',
  async ({ picks, ...picker }) => {
    mockServer({ 'GET /accessories': [aRecord(ItemRow, { name: 'Cable', qty: 0 })] })
    const onPick = vi.fn()
    await openScreen(<ItemPicker {...picker} onPick={onPick} />)
    await tap(screen.getByText('Cable'))
    expect(onPick).toHaveBeenCalledTimes(picks)
  },
)

test.each([
  {
    typed: { Black: '2', Red: '4' },
    picks: [
      ['Black', '2'],
      ['Red', '4'],
    ],
  },
  { typed: {}, picks: [] },
])('colours made while buying go to the bill, never into opening stock: $typed', async ({ typed, picks }) => {
  const colours = ['Black', 'White', 'Red']
  const made = vi.fn((_: { body: unknown }) => colours.map((variant) => anItem({ id: variant, variant })))
  mockServer({ 'POST /accessories/with-variants': made })
  const onPick = vi.fn()
  await openScreen(<ItemPicker mode="buy" onPick={onPick} />)
  await tap(button(/New item/))
  type(field('Name'), 'Cable')
  for (const colour of colours) await tap(button(colour))
  type(field('Add your own'), ' black ')
  fireEvent.keyDown(field('Add your own'), { key: 'Enter' })
  for (const [colour, qty] of Object.entries(typed)) type(field(`Bought · ${colour}`), qty)
  type(field('Cost of one piece'), '120')
  await tap(button('Save and add'))

  expect(made.mock.calls[0]![0].body).toMatchObject({
    opening_cost: 0,
    variants: colours.map((label) => ({ label, opening_qty: 0 })),
  })
  expect(onPick.mock.calls.map(([item, bought]) => [item.id, bought])).toEqual(
    picks.map(([id, qty]) => [id, { qty, cost: '120' }]),
  )
  if (!picks.length) expect(screen.getByDisplayValue('Cable')).toHaveProperty('inputMode', 'search')
})

const move = (more: Partial<ItemTimelineEntry & { kind: 'move' }>): ItemTimelineEntry => ({
  kind: 'move',
  at: '2026-01-01T10:00:00.000Z',
  id: null,
  reason: 'adjust',
  qty_delta: -1,
  qty_after: 4,
  unit_cost: null,
  party_name: null,
  doc_no: null,
  document_type: 'other',
  document_id: 'd',
  amount: null,
  remaining: null,
  note: null,
  ...more,
})
const openItem = (role: 'owner' | 'salesman', address = '/i1') =>
  openScreen(
    <Routes>
      <Route path="/:id" element={<AccessoryDetailPage />} />
    </Routes>,
    role,
    address,
  )

test('a colour that the item has is not offered for it again', async () => {
  const black = { id: 'i1', variant: 'Black', sku: 'VQ1', qty: 1, price: 300 }
  mockServer({ 'GET /accessories/:id/variants': [black] })
  await openScreen(<ItemVariantsPanel item={anItem({ variant: 'Black' })} canAdd />)
  await tap(button('Add another colour or size'))
  button('White')
  expect(screen.queryByRole('button', { name: 'Black' })).toBeNull()
})

test("an item's history calls a movement by its paper where the reason would name another", async () => {
  mockServer({
    'GET /accessories/:id': anItem(),
    'GET /accessories/:id/timeline': [
      move({ reason: 'void', document_type: 'purchase_void' }),
      move({ reason: 'void', document_type: 'invoice_void' }),
      move({ reason: 'void', document_type: 'repair' }),
      move({ reason: 'adjust', document_type: 'branch_transfer' }),
      move({ reason: 'purchase', document_type: 'opening_stock' }),
    ],
  })
  await openItem('salesman')
  for (const title of [
    'Purchase deleted',
    'Sale cancelled',
    'Repair opened again',
    'Branch transfer',
    'Old stock',
  ])
    screen.getByText(title)
})

test('only an adjustment that still stands can be undone, and by no salesman', async () => {
  mockServer({
    'GET /accessories/:id': anItem(),
    'GET /accessories/:id/timeline': [
      move({ id: 'm3', document_type: 'adjust_undo', document_id: 'm1' }),
      move({ id: 'm2' }),
      move({ id: 'm1' }),
      move({ id: 'm0', reason: 'sale' }),
    ],
  })
  const page = await openItem('owner')
  expect(screen.getAllByTestId('row-delete')).toHaveLength(1)
  page.unmount()
  await openItem('salesman', '/i1?edit=1')
  expect([
    screen.queryByTestId('row-delete'),
    screen.queryByRole('dialog'),
    screen.queryByText('Avg cost'),
  ]).toEqual([null, null, null])
})

test('pieces are counted off by the sign button, and a lost answer is sent again under its key', async () => {
  const requests = mockServer({
    'GET /accessories/:id': anItem({ qty: 5 }),
    'POST /accessories/:id/adjust': dropConnection,
  })
  await openItem('owner')
  await tap(button('Adjust stock'))
  type(field('Change (+/−)'), '2')
  type(field('Cost each'), '90')
  await tap(button('Plus or minus'))
  for (const reason of ['lost', 'broken']) {
    type(field('Reason (required)'), reason)
    await tap(button('Save'))
  }
  const [first, second] = requests.filter(({ method }) => method === 'POST')
  expect(first!.body).toEqual({ qty_delta: -2, note: 'lost' })
  expect(first!.headers['Idempotency-Key']).toBeDefined()
  expect(second!.headers['Idempotency-Key']).toBe(first!.headers['Idempotency-Key'])
})

test('ended reservations hold nothing, and a refused one keeps its sheet', async () => {
  const hold = { party_name: 'Sana', until: null, note: null }
  mockServer({
    'GET /accessories/:id': anItem({ qty: 5 }),
    'GET /parties': [aParty({ name: 'Ali' })],
    'GET /accessories/:id/reservations': [
      { ...hold, id: 'a', status: 'open', left: 3 },
      { ...hold, id: 'b', status: 'released', left: 4 },
    ],
    'POST /accessories/:id/reserve': refusal(409, 'no_stock'),
  })
  await openItem('salesman')
  screen.getByText('2 free to sell')
  await tap(button('Reserve for a customer'))
  await tap(await screen.findByText('Ali'))
  await tap(button('Reserve'))
  within(screen.getByRole('dialog')).getByRole('alert')
})

test('a list that cannot be read says so, instead of "No items"', async () => {
  mockServer({ 'GET /accessories': refusal(403, 'forbidden') })
  await openScreen(<AccessoriesPage />)
  await screen.findByTestId('load-error')
  expect(screen.queryByText('No items')).toBeNull()
})

test('prices are not raised again by a second tap', async () => {
  mockServer({ 'POST /accessories/bulk-price': { updated: 12 } })
  await openScreen(<AccessoryReportsPage />)
  await tap(button('Change prices'))
  type(field('Change by %'), '10')
  await tap(button('Confirm'))
  screen.getByText('Prices updated: 12')
  expect(button('Confirm')).toHaveProperty('disabled', true)
  type(field('Change by %'), '5')
  expect(button('Confirm')).toHaveProperty('disabled', false)
})
