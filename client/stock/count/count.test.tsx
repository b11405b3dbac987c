import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useSession } from '../../foundation/connection/session.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { StockCountPage } from './StockCountPage.tsx'

test('an unfinished stock count is kept for its branch while the user works in another branch', async () => {
  mockServer({})
  await openScreen(<StockCountPage />)
  for (const code of ['VQ1', ' ', 'VQ1']) {
    typeText(screen.getByRole('textbox'), code)
    fireEvent.submit(screen.getByRole('textbox'))
  }
  const own = useSession.getState().activeShopId
  const scannedIn = async (activeShopId: string | null) => {
    await act(async () => useSession.setState({ activeShopId }))
    return screen.getByTestId('count-scanned').textContent
  }
  expect([await scannedIn('another'), await scannedIn(own)]).toEqual(['0', '2'])
})

test('in a shop that only sells accessories, a stock count shows no results for phones', async () => {
  const cable = { id: 'c', name: 'Cable', sku: 'CB-1', scanned: 18, qty: 20, fitted: 0 }
  mockServer({
    'POST /barcodes/count': {
      found_devices: [],
      missing: [],
      unexpected: [],
      found_items: [cable],
      in_stock: 0,
    },
  })
  await openScreen(<StockCountPage />)
  const plan = { modules: ['no_mobiles', 'accessories'] }
  await act(async () => useSession.setState(({ me }) => ({ me: { ...me!, plan } })))
  await tap(screen.getByRole('button', { name: 'Check against stock' }))
  expect(screen.getByText(/scanned 18 of 20/)).toBeTruthy()
  expect(screen.getByTestId('count.unexpected')).toBeTruthy()
  expect(screen.queryByText(/should be in stock|^Found|^Missing/)).toBeNull()
})

test('an unfinished stock count survives leaving the page, and is cleared only after confirmation', async () => {
  mockServer({})
  const { unmount } = await openScreen(<StockCountPage />)
  for (const code of ['SAME', 'SAME', 'OTHER']) {
    typeText(screen.getByRole('textbox'), code)
    fireEvent.submit(screen.getByRole('textbox'))
  }
  unmount()
  await openScreen(<StockCountPage />)
  const scanned = () => screen.getByTestId('count-scanned').textContent
  expect(scanned()).toBe('3')
  await tap(screen.getByRole('button', { name: 'Clear' }))
  expect(scanned()).toBe('3')
  await tap(screen.getAllByRole('button', { name: 'Clear' }).at(-1)!)
  expect(scanned()).toBe('0')
})

test('parts used in open repairs are not counted as missing', async () => {
  const item = (name: string, scanned: number, qty: number, fitted = 0) => ({
    ...{ id: name, name, sku: name, scanned, qty, fitted },
  })
  const found_items = [
    item('Cable', 5, 5),
    item('Panel', 1, 3, 2),
    item('Flex', 3, 3, 2),
    item('Charger', 2, 6),
  ]
  const none = { found_devices: [], missing: [], unexpected: [], in_stock: 0 }
  mockServer({ 'POST /barcodes/count': { ...none, found_items } })
  await openScreen(<StockCountPage />)
  await tap(screen.getByRole('button', { name: 'Check against stock' }))
  expect(document.body.textContent).toMatch(
    /Cable.*matches.*Panel.*2 in repairs.*matches.*Flex.*matches.*Charger.*2 of 6.*differs/,
  )
})
