/*
 * Tests the accessory screens through what a user sees and taps, against a mocked server. Most
 * tests set up the server's answers, open a screen, act on it, and then check the requests sent or
 * the text shown. Queries such as `getByText` and `getByRole` throw when nothing or more than one
 * element matches, so a bare call to one is itself an assertion. Where a test opens a second
 * screen, it unmounts the first, so that leftover elements can't satisfy a query.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test, vi } from 'vitest'
import { ItemBatch, type ItemTimelineEntry } from '../../contract/accessories/changes.ts'
import { AccessoryItem, ItemRow } from '../../contract/accessories/items.ts'
import { PendingBoxItem } from '../../contract/stock/from-items.ts'
import { installScanListener } from '../foundation/scan/scanner.ts'
import { aRecord } from '../testing/blank.ts'
import { aParty } from '../testing/records.ts'
import { scan } from '../testing/scan.ts'
import { openScreen, tap, typeText } from '../testing/screen.tsx'
import { dropConnection, mockServer, refusal } from '../testing/server.ts'
import { AccessoriesPage } from './AccessoriesPage.tsx'
import { type ItemFormValues, itemFormValues, itemPayload } from './form/values.ts'
import { ItemPicker } from './ItemPicker.tsx'
import { AccessoryDetailPage } from './item/AccessoryDetailPage.tsx'
import { ItemVariantsPanel } from './item/ItemVariantsPanel.tsx'
import { PendingBoxItems } from './PendingBoxItems.tsx'
import { AccessoryReportsPage } from './reports/AccessoryReportsPage.tsx'

const button = (name: string | RegExp) => screen.getByRole('button', { name })
const field = (name: string) => screen.getByRole('textbox', { name })
/**
 * Starts from a blank record of the schema, so a test names only the fields it depends on.
 */
const anItem = (more: Partial<AccessoryItem> = {}) =>
  aRecord(AccessoryItem, { id: 'i1', name: 'Cable', category: 'cable', ...more })

// Each case pairs typed values with part of the payload. A pack size of 0 is dropped, and blank
// text becomes null. Without a tax rate `tax_inclusive` is null, but a rate of "0" counts as a
// rate and gives false. The markup of 40 is sent only in the case that sets the `markup` pricing
// mode. A supplier row with a blank code is left out, and the other is sent trimmed and without
// its `key`.
test.each<[Partial<ItemFormValues>, object]>([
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

// With a quantity of 0, a row gets no tap handler when selling unless out-of-stock items are
// allowed. When buying, an empty stock never blocks the choice.
test.each([
  { mode: 'sell', allowOutOfStock: false, picks: 0 },
  { mode: 'sell', allowOutOfStock: true, picks: 1 },
  { mode: 'buy', allowOutOfStock: false, picks: 1 },
] as const)(
  'a tap on an out-of-stock item picks the item $picks times to $mode (out of stock allowed: $allowOutOfStock)',
  async ({ picks, ...picker }) => {
    mockServer({ 'GET /accessories': [aRecord(ItemRow, { name: 'Cable', qty: 0 })] })
    const onPick = vi.fn()
    await openScreen(<ItemPicker {...picker} onPick={onPick} />)
    await tap(screen.getByText('Cable'))
    expect(onPick).toHaveBeenCalledTimes(picks)
  },
)

// In the first case White gets no quantity, so only Black and Red are picked. In the second no
// colour has one, so nothing is picked and the picker returns to its list.
test.each([
  {
    typed: { Black: '2', Red: '4' },
    picks: [
      ['Black', '2'],
      ['Red', '4'],
    ],
  },
  { typed: {}, picks: [] },
])(
  'pieces of a new item’s colours go on the purchase, not into opening stock: $typed',
  async ({ typed, picks }) => {
    const colours = ['Black', 'White', 'Red']
    // The variant doubles as the id, so the picks below can be compared by colour name.
    const createVariants = vi.fn((_: { body: unknown }) =>
      colours.map((variant) => anItem({ id: variant, variant })),
    )
    mockServer({ 'POST /accessories/with-variants': createVariants })
    const onPick = vi.fn()
    await openScreen(<ItemPicker mode="buy" onPick={onPick} />)
    await tap(button(/New item/))
    typeText(field('Name'), 'Cable')
    for (const colour of colours) await tap(button(colour))
    // Differs from the chosen "Black" only in case and spaces. The request below must still hold
    // three variants, so it may not be added as a fourth.
    typeText(field('Add your own'), ' black ')
    fireEvent.keyDown(field('Add your own'), { key: 'Enter' })
    for (const [colour, qty] of Object.entries(typed)) typeText(field(`Bought · ${colour}`), qty)
    typeText(field('Cost of one piece'), '120')
    await tap(button('Save and add'))

    // The opening quantities stay 0 although 2 and 4 were typed. Those pieces reach the purchase
    // through `onPick`; sent here as well, they would be counted twice.
    expect(createVariants.mock.calls[0]![0].body).toMatchObject({
      opening_cost: 0,
      variants: colours.map((label) => ({ label, opening_qty: 0 })),
    })
    expect(onPick.mock.calls.map(([item, bought]) => [item.id, bought])).toEqual(
      picks.map(([id, qty]) => [id, { qty, cost: '120' }]),
    )
    // The form's name field also held "Cable". The `search` input mode proves that this is the
    // picker's search box, now filled with the new item's name.
    if (!picks.length) expect(screen.getByDisplayValue('Cable')).toHaveProperty('inputMode', 'search')
  },
)

// A scan sets both the search text and the scanned code. As the two are equal, the form starts
// with an empty name.
test('a barcode scanned into the item search becomes the new item’s supplier code, not its name', async () => {
  installScanListener()
  const createItem = vi.fn((_: { body: unknown }) => anItem())
  mockServer({ 'GET /accessories': [], 'POST /accessories': createItem })
  await openScreen(<ItemPicker mode="buy" onPick={vi.fn()} />)
  await scan('8901234567894')
  await tap(button(/New item/))
  expect(field('Name')).toHaveProperty('value', '')
  typeText(field('Name'), 'Handsfree')
  await tap(button('Save and add'))
  expect(createItem.mock.calls[0]![0].body).toMatchObject({ supplier_skus: [{ sku: '8901234567894' }] })
})

/**
 * By default an adjustment that took one piece and left 4. Tests override the fields that matter
 * to them.
 */
const aMovement = (more: Partial<ItemTimelineEntry & { kind: 'move' }>): ItemTimelineEntry => ({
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
  ...more,
})
/**
 * The route supplies the `:id` that the page reads, and `address` may carry a query such as
 * `?edit=1`.
 */
const openItem = (role: 'owner' | 'salesman', address = '/i1') =>
  openScreen(
    <Routes>
      <Route path="/:id" element={<AccessoryDetailPage />} />
    </Routes>,
    role,
    address,
  )

test('a colour that the item already has is not offered as a new variant', async () => {
  const black = { id: 'i1', variant: 'Black', sku: 'VQ1', qty: 1, price: 300 }
  mockServer({ 'GET /accessories/:id/variants': [black] })
  await openScreen(<ItemVariantsPanel item={anItem({ variant: 'Black' })} canAdd />)
  await tap(button('Add another colour or size'))
  // Makes sure that the colour choices are on screen, since otherwise the missing "Black" would
  // prove nothing.
  button('White')
  expect(screen.queryByRole('button', { name: 'Black' })).toBeNull()
})

// Three entries share the reason `void` yet need three different titles, and opening stock has the
// reason `purchase` without being one.
test("an item's history names a movement by its document type where its reason would be misleading", async () => {
  mockServer({
    'GET /accessories/:id': anItem(),
    'GET /accessories/:id/timeline': [
      aMovement({ reason: 'void', document_type: 'purchase_void' }),
      aMovement({ reason: 'void', document_type: 'invoice_void' }),
      aMovement({ reason: 'void', document_type: 'repair' }),
      aMovement({ reason: 'purchase', document_type: 'opening_stock' }),
    ],
  })
  await openItem('salesman')
  for (const title of ['Purchase deleted', 'Sale cancelled', 'Repair opened again', 'Old stock'])
    screen.getByText(title)
})

// `m3` is the undo of `m1`, and `m0` is a sale, which leaves `m2` as the only movement that can be
// undone.
test('a stock adjustment can be undone once, and never by a salesman', async () => {
  const requests = mockServer({
    'GET /accessories/:id': anItem(),
    'GET /accessories/:id/timeline': [
      aMovement({ id: 'm3', document_type: 'adjust_undo', document_id: 'm1' }),
      aMovement({ id: 'm2' }),
      aMovement({ id: 'm1' }),
      aMovement({ id: 'm0', reason: 'sale' }),
    ],
    'POST /accessories/:id/movements/:movement_id/undo': anItem(),
  })
  const page = await openItem('owner')
  // Also proves that there is exactly one delete button, because a second would make this query
  // throw.
  await tap(screen.getByTestId('row-delete'))
  typeText(within(screen.getByRole('dialog')).getByRole('textbox'), 'Miscounted')
  await tap(within(screen.getByRole('dialog')).getAllByRole('button').at(-1)!)
  expect(requests.find(({ method }) => method === 'POST')).toMatchObject({
    params: { movement_id: 'm2' },
    body: { reason: 'Miscounted' },
  })
  // The salesman's address asks for the edit form, but no dialog may open, and the average cost
  // must stay hidden too.
  page.unmount()
  await openItem('salesman', '/i1?edit=1')
  expect([
    screen.queryByTestId('row-delete'),
    screen.queryByRole('dialog'),
    screen.queryByText('Avg cost'),
  ]).toEqual([null, null, null])
})

test('the plus/minus button makes a stock adjustment negative, and a retry reuses the idempotency key', async () => {
  const requests = mockServer({
    'GET /accessories/:id': anItem({ qty: 5 }),
    'POST /accessories/:id/adjust': dropConnection,
  })
  await openItem('owner')
  await tap(button('Adjust stock'))
  typeText(field('Change (+/−)'), '2')
  typeText(field('Cost each'), '90')
  await tap(button('Plus or minus'))
  // The connection drops on each save, so the second pass is a retry from the same form, even
  // though its reason has changed.
  for (const reason of ['lost', 'broken']) {
    typeText(field('Reason (required)'), reason)
    await tap(button('Save'))
  }
  const [first, second] = requests.filter(({ method }) => method === 'POST')
  // The typed 2 has become -2, and the cost of 90 isn't sent with a negative change.
  expect(first!.body).toEqual({ qty_delta: -2, note: 'lost' })
  // Without this check, two missing headers would pass as equal.
  expect(first!.headers['Idempotency-Key']).toBeDefined()
  expect(second!.headers['Idempotency-Key']).toBe(first!.headers['Idempotency-Key'])
})

test('released reservations no longer hold pieces, and a rejected reservation keeps its sheet open', async () => {
  const hold = { party_name: 'Sana', until: null, note: null }
  const requests = mockServer({
    'GET /accessories/:id': anItem({ qty: 7 }),
    'GET /parties': [aParty({ id: 'hamza', name: 'Hamza' }), aParty()],
    'GET /accessories/:id/reservations': [
      { ...hold, id: 'a', status: 'open', left: 3 },
      { ...hold, id: 'b', status: 'released', left: 4 },
      { ...hold, id: 'c', party_name: 'Usman', status: 'open', left: 2 },
    ],
    'POST /accessories/reservations/:id/release': undefined,
    'POST /accessories/:id/reserve': refusal(409, 'no_stock'),
  })
  await openItem('salesman')
  // Of 7 pieces the open reservations hold 3 and 2, which leaves 2. The released one's 4 pieces
  // don't count.
  screen.getByText('2 free to sell')
  // The second button belongs to `c`, because the released reservation `b` has none. The request
  // for `c` checked below confirms it.
  await tap(screen.getAllByRole('button', { name: 'Release' })[1]!)
  await tap(button('Reserve for a customer'))
  await tap(await screen.findByText('Ali'))
  typeText(field('How many'), '2')
  await tap(button('Reserve'))
  // The server refused with 409, so the error must appear inside a dialog that is still open.
  within(screen.getByRole('dialog')).getByRole('alert')
  expect(requests.filter(({ method }) => method === 'POST')).toMatchObject([
    { params: { id: 'c' } },
    { params: { id: 'i1' }, body: { party_id: 'ali', qty: 2 } },
  ])
})

test('an item list that fails to load shows an error instead of "No items"', async () => {
  mockServer({ 'GET /accessories': refusal(403, 'forbidden') })
  await openScreen(<AccessoriesPage />)
  // Waits for the failure first; checked any earlier, "No items" could be absent merely because
  // the list was still loading.
  await screen.findByTestId('load-error')
  expect(screen.queryByText('No items')).toBeNull()
})

test('a bulk price change can’t be confirmed again until its percentage is changed', async () => {
  const requests = mockServer({ 'POST /accessories/bulk-price': { updated: 12 } })
  await openScreen(<AccessoryReportsPage />)
  await tap(button('Change prices'))
  await tap(button('Minimum sale price'))
  typeText(field('Change by %'), '10')
  await tap(button('Confirm'))
  screen.getByText('Prices updated: 12')
  // The percentage goes out as a number, and the amount and category that were left alone as null.
  expect(requests.find(({ method }) => method === 'POST')?.body).toEqual({
    ...{ field: 'min_price', pct: 10, amount: null, category: null },
  })
  // A second tap would raise the prices by another 10% on top of the first. Typing a different
  // percentage enables the button again.
  expect(button('Confirm')).toHaveProperty('disabled', true)
  typeText(field('Change by %'), '5')
  expect(button('Confirm')).toHaveProperty('disabled', false)
})

test('each price of an item has its own label on the item’s page and in its forms', async () => {
  // All five differ, so a value under the wrong label fails the test. The profit of 300 is 900 -
  // 600, and the stock value of 4,200 is 7 × 600.
  const prices = { price: 900, wholesale_price: 800, min_price: 700, promo_price: 750, avg_cost: 600 }
  mockServer({
    'GET /accessories': [aRecord(ItemRow, { price: 900, avg_cost: 600, qty: 7 })],
    'GET /accessories/:id': anItem({ ...prices, category: 'watch', profit: 300, stock_value: 4_200, qty: 7 }),
    'GET /accessories/:id/batches': [aRecord(ItemBatch, { qty_left: 3, qty_in: 4, unit_cost: 185 })],
  })
  // A test DOM does no layout, so the height is faked: each HTML element reports 200.
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(200)
  const list = await openScreen(<AccessoriesPage />)
  // The list may show the sale price only, not the average cost of 600 that the row also carries.
  expect(screen.getAllByText(/^Rs\. \d/).map((price) => price.textContent)).toEqual(['Rs. 900'])
  list.unmount()
  const page = await openItem('owner')
  // Currency signs and punctuation are stripped before comparing, so a label runs straight into
  // its value. In the batch row, the double space is what remains around the separator between 3
  // left and 4 received.
  for (const row of [
    'Wholesale price800',
    'Minimum sale price700',
    'Promo price750',
    'Avg cost600',
    'Profit each300',
    'Stock value4,200',
    '3  4 left185',
  ])
    expect(document.body.textContent!.replace(/[^\w, ]|Rs\. /g, '')).toContain(row)
  await tap(button('Edit'))
  await tap(button(/More details/))
  // Looks up the dialog anew on each call, so it serves the edit form and later the serial form.
  const typed = (label: string | RegExp) =>
    within(screen.getByRole('dialog')).getByLabelText<HTMLInputElement>(label).value
  expect(['Sale price', 'Wholesale price', 'Minimum sale price', 'Promo price'].map(typed)).toEqual([
    ...['900', '800', '700', '750'],
  ])
  page.unmount()
  await openItem('owner')
  await tap(button('Track one by serial (make a unit)'))
  // The form for a single unit starts from the item's average cost and sale price.
  expect(['Cost price', /^Asking price/].map(typed)).toEqual(['600', '900'])
})

test('"Delivered" applies to the tapped box item, even if the seller and the shop both owe the same item', async () => {
  // The label is the item id, so the two `a15` rows look alike except for the side that owes.
  const owed = (item_id: string, pending_from: 'vendor' | 'shop') =>
    aRecord(PendingBoxItem, { item_id, pending_from, kind: 'charger', device_label: item_id })
  const requests = mockServer({
    'GET /accessories/pending': [owed('a15', 'vendor'), owed('a15', 'shop'), owed('a25', 'vendor')],
    'POST /accessories/pending/:id/deliver': undefined,
  })
  await openScreen(<PendingBoxItems />)
  // The indexes count from 0, so these are the second and third rows. The second shares its item
  // id with the untouched first row, and only `pending_from` tells their requests apart.
  for (const row of [1, 2]) await tap(screen.getAllByRole('button', { name: /^Delivered/ })[row]!)
  expect(requests.filter(({ method }) => method === 'POST')).toMatchObject([
    { params: { id: 'a15' }, body: { pending_from: 'shop' } },
    { params: { id: 'a25' }, body: { pending_from: 'vendor' } },
  ])
})
