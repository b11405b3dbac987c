import { act, screen, waitFor } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, onTestFinished, test } from 'vitest'
import { AccessoryItem } from '../../../contract/accessories/items.ts'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { Device } from '../../../contract/stock/devices.ts'
import { BranchTransfer } from '../../../contract/stock/transfers.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { installScanListener, subscribeScans } from '../../foundation/scan/scanner.ts'
import { aRecord } from '../../testing/blank.ts'
import { scan } from '../../testing/scan.ts'
import { CurrentUrl, isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { dropConnection, mockServer } from '../../testing/server.ts'
import { TransferNewPage } from './TransferNewPage.tsx'
import { TransferDetailPage } from './TransfersPage.tsx'

test('a transfer can’t exceed the stock, and a retry after a lost answer reuses its idempotency key', async () => {
  let tries = 0
  const requests = mockServer({
    'GET /transfers/branches': [
      { id: 'township', name: 'Township', city: null },
      { id: 'gulberg', name: 'Gulberg', city: null },
    ],
    'GET /devices/:id': aRecord(Device, { id: 'phone', cost_price: 40_000 }),
    'GET /accessories/:id': aRecord(AccessoryItem, { id: 'cable', name: 'Cable', qty: 12, avg_cost: 150 }),
    'POST /transfers': () => (++tries === 1 ? dropConnection() : { id: 'made' }),
  })
  await openScreen(
    <>
      <TransferNewPage />
      <CurrentUrl />
    </>,
    'owner',
    '/transfers/new?device=phone&item=cable',
  )
  const send = screen.getByRole('button', { name: 'Send now' })
  expect(isDisabled(send)).toBe(true)
  await tap(send)
  expect(document.activeElement?.textContent).toBe('Township')
  const qty = screen.getByLabelText('How many')
  for (const [typed, kept] of [
    ['0', '1'],
    ['25', '12'],
  ] as const) {
    typeText(qty, typed)
    expect(qty).toHaveProperty('value', kept)
  }
  screen.getByText(/41,800/)

  await tap(screen.getByRole('button', { name: 'Gulberg' }))
  await tap(send)
  await tap(send)
  const [first, second] = requests.filter(({ method }) => method === 'POST')
  expect(second?.body).toEqual({
    to_shop_id: 'gulberg',
    devices: ['phone'],
    items: [{ id: 'cable', qty: 12 }],
    note: null,
  })
  expect(second?.headers['Idempotency-Key']).toBe(first?.headers['Idempotency-Key'])
  screen.getByText('/transfers/made')
})

test('a code scanned into a transfer’s phone search is searched there, and has no other effect in the app', async () => {
  onTestFinished(installScanListener())
  const handledCodes: string[] = []
  onTestFinished(subscribeScans((code) => handledCodes.push(code)))
  mockServer({
    'GET /transfers/branches': [{ id: 'township', name: 'Township', city: null }],
    'GET /devices': ({ query }) =>
      query.q === 'VQ000123' ? [aRecord(Device, { model_name: 'Galaxy A15' })] : [],
  })
  await openScreen(<TransferNewPage />, 'owner')
  await tap(screen.getByRole('button', { name: 'Add a phone' }))
  await scan('VQ000123')
  await tap(await screen.findByText(/Galaxy A15/))
  screen.getByRole('button', { name: 'Remove' })
  expect(handledCodes).toEqual([])
})

test('scanned goods are added to a transfer only if they are in stock', async () => {
  onTestFinished(installScanListener())
  const unit = (id: string) => ({
    device: { id, brand_name: 'Samsung', model_name: 'Galaxy A15', imei1: id },
  })
  const cable = {
    id: 'cable',
    name: 'Cable',
    name_ur: null,
    variant: null,
    sku: 'VQ000001',
    qty: 2,
    price: 300,
  }
  const found: Record<string, object> = { PHONE: unit('a15'), SOLD: unit('sold'), CABLE: { item: cable } }
  const requests = mockServer({
    'GET /transfers/branches': [{ id: 'township', name: 'Township', city: null }],
    'GET /barcodes/lookup': ({ query }) =>
      aRecord(BarcodeLookup, { device: null, item: null, ...found[query.code!] }),
    'GET /devices/:id': ({ path }) =>
      aRecord(Device, { id: path.split('/').at(-1), status: path.endsWith('sold') ? 'sold' : 'faulty' }),
    'GET /accessories/:id': aRecord(AccessoryItem, { ...cable, avg_cost: 150 }),
    'POST /transfers': { id: 'made' },
  })
  await openScreen(<TransferNewPage />, 'owner')
  await tap(screen.getByRole('button', { name: 'Township' }))
  for (const code of ['PHONE', 'PHONE', 'CABLE', 'CABLE', 'CABLE']) await scan(code)
  expect(screen.queryByRole('alert')).toBeNull()
  await scan('SOLD')
  expect((await screen.findByRole('alert')).textContent).toMatch(/cannot be sent.*SOLD/)
  await scan('UNKNOWN')
  await screen.findByText('Item not found')
  await tap(screen.getByRole('button', { name: 'Send now' }))
  expect(requests.find(({ method }) => method === 'POST')?.body).toMatchObject({
    devices: ['a15'],
    items: [{ id: 'cable', qty: 2 }],
  })
})

test('a transfer can’t be sent while a scan is being looked up, and an unknown code is reported', async () => {
  onTestFinished(installScanListener())
  const arrive: ((found: Partial<BarcodeLookup>) => void)[] = []
  mockServer({
    'GET /transfers/branches': [{ id: 'township', name: 'Township', city: null }],
    'GET /devices/:id': aRecord(Device, { id: 'a15', status: 'in_stock' }),
    'GET /barcodes/lookup': () =>
      new Promise((given) => arrive.push((found) => given(aRecord(BarcodeLookup, found)))),
  })
  await openScreen(<TransferNewPage />, 'owner', '/transfers/new?device=a15')
  await tap(screen.getByRole('button', { name: 'Township' }))
  const send = screen.getByRole('button', { name: 'Send now' })
  for (const code of ['UNKNOWN', 'PHONE']) await scan(code)
  await act(async () => arrive[0]!({}))
  expect([isDisabled(send), send.textContent]).toEqual([true, 'Looking up the last scan…'])
  await act(async () => arrive[1]!({ device: aRecord(BarcodeLookup.shape.device.unwrap(), { id: 'a15' }) }))
  await waitFor(() => expect(isDisabled(send)).toBe(false))
  expect(send.textContent).toBe('Send now')
  screen.getByText('Item not found')
})

test('scans are ignored while a transfer is being sent', async () => {
  onTestFinished(installScanListener())
  let arrive = (_: { id: string }) => {}
  const requests = mockServer({
    'GET /transfers/branches': [{ id: 'township', name: 'Township', city: null }],
    'GET /devices/:id': aRecord(Device, { id: 'a15', status: 'in_stock' }),
    'POST /transfers': () => new Promise((given) => (arrive = given)),
  })
  await openScreen(<TransferNewPage />, 'owner', '/transfers/new?device=a15')
  await tap(screen.getByRole('button', { name: 'Township' }))
  await act(async () => screen.getByRole('button', { name: 'Send now' }).click())
  await waitFor(() => expect(isDisabled(screen.getByRole('button', { name: 'Add a phone' }))).toBe(true))
  await scan('PHONE')
  expect(requests.map(({ address }) => address)).not.toContain('GET /barcodes/lookup')
  await act(async () => arrive({ id: 'made' }))
})

test('a shop that sells only accessories sees one button to add items to a transfer', async () => {
  mockServer({ 'GET /transfers/branches': [{ id: 'township', name: 'Township', city: null }] })
  await openScreen(<TransferNewPage />)
  expect(screen.getByRole('button', { name: 'Add a phone' })).toBeTruthy()
  act(() =>
    useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', 'accessories'] } } })),
  )
  expect(screen.getAllByRole('button', { name: 'Add an item' })).toHaveLength(1)
})

test('a sent transfer can be taken back on its own page, and only once', async () => {
  const sent = aRecord(BranchTransfer, {
    id: 'sent',
    no: 'BT-000001',
    direction: 'out',
    other_shop: 'Township',
  })
  let undone_by: string | null = null
  const requests = mockServer({
    'GET /transfers/:id': () => ({ ...sent, undone_by }),
    'POST /transfers/:id/undo': () => {
      undone_by = 'back'
      return { id: 'back' }
    },
  })
  await openScreen(
    <Routes>
      <Route path="/transfers/:id" element={<TransferDetailPage />} />
    </Routes>,
    'owner',
    '/transfers/sent',
  )
  await tap(screen.getByTestId('row-delete'))
  typeText(screen.getByLabelText(/^Why/), 'Wrong branch')
  await tap(screen.getByRole('button', { name: 'Send this transfer back' }))
  expect(requests.find(({ method }) => method === 'POST')?.body).toEqual({ reason: 'Wrong branch' })
  await waitFor(() => expect(screen.queryByTestId('row-delete')).toBeNull())
})
