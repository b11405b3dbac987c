/*
 * Tests the rules for units and the sheets that edit them. The first tests call the functions for
 * a unit's history and details directly. The others open a component against a mock server, type
 * and tap as a user would, and then check the text on the screen or the request that was sent. A
 * mock server is set up before each screen is opened, because a component may send requests as
 * soon as it appears.
 */
import { fireEvent, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { PriceHint } from '../../../contract/stock/checks.ts'
import { DeviceHistoryEntry, DeviceOptions } from '../../../contract/stock/devices.ts'
import { translator } from '../../foundation/text/translator.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { FaultSheet } from './Faults.tsx'
import { findPurchasePrice, isUntouchedOpeningStock, wasSoldSincePurchase } from './history.ts'
import { PriceHintCard } from './PriceHintCard.tsx'
import { PtaCheckSheet } from './PtaCheck.tsx'
import { SpecFields } from './SpecFields.tsx'
import { deviceSpecFields, type Specs, specFieldsFor, specLabel, specRows } from './specs.ts'

type Entry = Partial<DeviceHistoryEntry>
/**
 * Without an amount, this stands for a purchase whose price the user may not see.
 */
const bought = (amount?: number): Entry => ({ type: 'purchased', document_type: 'purchase', amount })
const corrected = (to?: number): Entry => ({ type: 'corrected', data: { field: 'cost', to } })
const opening: Entry = { type: 'purchased', document_type: 'opening_stock' }

// A row names only the results that differ from the defaults: no price, not sold, not untouched.
// In the second row the last purchase has `seq` 3, so the correction (1) and the sale (2) belong
// to an earlier round. The price is 70 and the unit counts as unsold.
test.each<{ story: string; entries: Entry[]; price?: number; sold?: true; untouched?: true }>([
  { story: 'with two cost corrections', entries: [bought(100), corrected(90), corrected(95)], price: 95 },
  {
    story: 'that was sold and bought again',
    entries: [bought(100), corrected(90), { type: 'sold' }, bought(70)],
    price: 70,
  },
  {
    story: 'that was sold and returned',
    entries: [bought(100), { type: 'sold' }, { type: 'sale_returned' }],
    price: 100,
    sold: true,
  },
  { story: 'with prices hidden from a salesman', entries: [bought(), corrected()] },
  {
    story: 'of old stock with an ID check',
    entries: [{ type: 'barcode_assigned' }, opening, { type: 'verified' }],
    untouched: true,
  },
  { story: 'of old stock with a user’s note', entries: [opening, { type: 'note' }] },
  {
    story: 'of old stock whose sale was deleted',
    entries: [opening, { type: 'note', document_type: 'invoice_void' }],
    untouched: true,
  },
])(
  'purchase price, sale and old-stock state are read from the history of a unit $story',
  ({ entries, price = null, sold = false, untouched = false }) => {
    // The position in the list becomes `seq`, because the functions compare `seq` to find what
    // came after a purchase.
    const history = entries.map((entry, seq) => aRecord(DeviceHistoryEntry, { ...entry, seq }))
    expect([
      findPurchasePrice(history),
      wasSoldSincePurchase(history),
      isUntouchedOpeningStock(history),
    ]).toEqual([price, sold, untouched])
  },
)

test('every spec has a translated label, and a unit’s specs are listed in a fixed order', () => {
  // Compares the fields without a label with an empty list, so that a failure shows which ones
  // they are.
  expect(deviceSpecFields.filter(({ key }) => !translator.has(specLabel(key)))).toEqual([])
  expect(
    [specFieldsFor('laptop', 'common'), specFieldsFor('laptop', 'rest'), specFieldsFor('watch')].map(
      (part) => part.length,
    ),
  ).toEqual([6, 13, 23])
  // `cpu` is not a detail of a watch and `os` is empty, so both are left out. `sensors` comes
  // before `nfc`, as in the table, although it is given after it.
  const rows = specRows(
    'watch',
    { nfc: false, sensors: ['sleep', 'hr'], os: '', cpu: 'M1' },
    translator.lookup,
  )
  expect(rows.map(({ value }) => value)).toEqual(['Sleep, Heart rate', 'No'])
})

/**
 * Holds the value as a real parent would, and prints it so that a test can read what would be
 * saved.
 */
function Editor() {
  const [value, setValue] = useState<Specs>({})
  return (
    <>
      <SpecFields category="laptop" part="common" value={value} onChange={setValue} />
      <output>{JSON.stringify(value)}</output>
    </>
  )
}
/**
 * An `<output>` element has the role `status` by default.
 */
const specs = () => JSON.parse(screen.getByRole('status').textContent)

test('a display size such as 14.5 can be typed without interruption, and a second tap clears a choice', async () => {
  mockServer()
  await openScreen(<Editor />)
  const size = screen.getByLabelText<HTMLInputElement>('Display size (inches): other…')
  // Each step adds to what the field shows at that moment. After "14" the value equals an option,
  // so without the kept typed text the field would turn empty and the next step would start from
  // nothing.
  for (const key of '14.5') typeText(size, size.value + key)
  await tap(screen.getByText('Yes'))
  expect(specs()).toEqual({ display_in: 14.5, gaming: true })
  await tap(screen.getByText('Yes'))
  // Not a plain number, so it is saved as text. The second tap on "Yes" has removed `gaming`.
  typeText(size, '15.6 inch')
  expect(specs()).toEqual({ display_in: '15.6 inch' })
})

// Asking prices of 0 count as unknown and give no line, but 0 days to sell is a known figure and
// is shown.
test.each<{ hint: Partial<PriceHint>; lines: string[] }>([
  { hint: {}, lines: [] },
  { hint: { basis: 'stock', in_stock_same: 2, stock_asking_low: 0, stock_asking_high: 0 }, lines: [] },
  {
    hint: { basis: 'stock', in_stock_same: 2, stock_asking_low: 1000, stock_asking_high: 2000 },
    lines: ['2 in stock now at Rs. 1,000 – 2,000'],
  },
  {
    hint: { samples: 1, last: { price: 45_000, date: '2026-03-04', days_to_sell: 0 } },
    lines: ['Last sold Rs. 45,000 on 04-03-2026 · sold in 0 days'],
  },
])('the price hint leaves out unknown figures: $lines', async ({ hint, lines }) => {
  mockServer({ 'GET /devices/price-hint': aRecord(PriceHint, hint) })
  await openScreen(<PriceHintCard modelId="a15" onUse={() => {}} />)
  // Compares the full list, so an unexpected extra line also fails.
  expect(screen.queryAllByRole('listitem').map((line) => line.textContent)).toEqual(lines)
  // The lines have no `dir="auto"`: it ignores the text in their `<bdi>` elements, and would show Urdu from left to right.
  expect(document.querySelector('li[dir]')).toBeNull()
  expect(screen.queryByText(/^Use /)).toBeNull()
})

test('a PTA check is sent with the selected method, and if it is rejected, the sheet stays open with the error', async () => {
  const requests = mockServer({ 'POST /devices/:id/pta-check': refusal(422, 'pta_needs_imei') })
  const onClose = vi.fn()
  await openScreen(<PtaCheckSheet open imei="356938035643809" deviceId="unit" onClose={onClose} />)
  // The method starts as `dirbs`, so `sms` in the request proves that this tap was noticed.
  await tap(screen.getByText('SMS to 8484'))
  await tap(screen.getByText('Blocked'))
  // `getByText` throws if the text is missing, so this line is a check in itself.
  screen.getByText('English pta_needs_imei')
  expect(requests.at(-1)!.body).toEqual({ result: 'blocked', via: 'sms' })
  expect(onClose).not.toHaveBeenCalled()
})

test('built-in faults are saved by their keys, and the user’s own faults are cut to 40 letters', async () => {
  const requests = mockServer({ 'GET /devices/options': aRecord(DeviceOptions, { faults: ['camera'] }) })
  const onClose = vi.fn()
  await openScreen(<FaultSheet open deviceId="unit" currentFaults={[]} onClose={onClose} />)
  // With no fault chosen there is nothing to save.
  expect(screen.getByText('Save').closest('button')!.disabled).toBe(true)
  await tap(screen.getByText('Camera'))
  const own = screen.getByLabelText('Another fault')
  // 50 letters are typed, and the request below must hold 40.
  typeText(own, 'x'.repeat(50))
  fireEvent.keyDown(own, { key: 'Enter' })
  await tap(screen.getByText('Save'))
  // The built-in fault is sent as its key `camera`, not as the label "Camera" that was tapped.
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({
    type: 'marked_faulty',
    data: { faults: ['camera', 'x'.repeat(40)] },
  })
  expect(onClose).toHaveBeenCalled()
})
