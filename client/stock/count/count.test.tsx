import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useSession } from '../../foundation/connection/session.ts'
import { openScreen, tap, type } from '../../testing/screen.tsx'
import { serve } from '../../testing/server.ts'
import { StockCountPage } from './StockCountPage.tsx'

test('a count under way waits in its shop while another one is worked in', async () => {
  serve({})
  await openScreen(<StockCountPage />)
  for (const code of ['VQ1', ' ', 'VQ1']) {
    type(screen.getByRole('textbox'), code)
    fireEvent.submit(screen.getByRole('textbox'))
  }
  const own = useSession.getState().activeShopId
  const scannedIn = async (activeShopId: string | null) => {
    await act(async () => useSession.setState({ activeShopId }))
    return screen.getByTestId('count-scanned').textContent
  }
  expect([await scannedIn('another'), await scannedIn(own)]).toEqual(['0', '2'])
})

test('a shop of accessories alone is told of its items, and of no phones found or missing', async () => {
  const cable = { id: 'c', name: 'Cable', sku: 'CB-1', scanned: 18, qty: 20 }
  serve({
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
