import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useSession } from '../../foundation/connection/session.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { StockCountPage } from './StockCountPage.tsx'

test('a count under way waits in its shop while another one is worked in', async () => {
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

test('a shop of accessories alone is told of its items, and of no phones found or missing', async () => {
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

test('a count goes on where it was left: in every tab, after a power cut, and only who asks for it clears it', async () => {
  mockServer({})
  const now = Date.now()
  const keep = (scans: unknown[]) => localStorage.setItem(listOf(), JSON.stringify({ begun: 0, scans }))
  const before = ['OLD1', 'OLD2'].map((code, index) => [code, now - 3 * 86_400_000 + index])
  keep(before)
  await openScreen(<StockCountPage />)
  screen.getByText(/^This list was begun on/)
  const kept = (): string[] =>
    JSON.parse(localStorage.getItem(listOf())!).scans.map(([code]: string[]) => code)
  const shown = () => screen.getByTestId('count-scanned').textContent
  const scan = (code: string) => {
    typeText(screen.getByRole('textbox'), code)
    fireEvent.submit(screen.getByRole('textbox'))
  }
  // Another tab has scanned on meanwhile.
  keep([...before, ['THERE', now - 5]])
  scan('HERE')
  expect([shown(), kept()]).toEqual(['4', ['OLD1', 'OLD2', 'THERE', 'HERE']])

  // And at the same moment: it had not read the last code when it kept its own.
  keep([...before, ['THERE', now - 5], ['AT ONCE', now + 1]])
  await act(async () => void window.dispatchEvent(new StorageEvent('storage', { key: listOf() })))
  expect([shown(), kept().length]).toEqual(['5', 5])
  expect(kept()).toContain('HERE')

  // What is taken back doesn't return with a list that still has it.
  const still = localStorage.getItem(listOf())!
  await tap(screen.getAllByRole('button', { name: /^Delete/ })[0]!)
  localStorage.setItem(listOf(), still)
  await act(async () => void window.dispatchEvent(new StorageEvent('storage', { key: listOf() })))
  expect(shown()).toBe('4')

  await tap(screen.getByRole('button', { name: 'Clear' }))
  expect(shown()).toBe('4')
  await tap(screen.getAllByRole('button', { name: 'Clear' }).at(-1)!)
  localStorage.setItem(listOf(), still)
  scan('NEW')
  expect([shown(), kept()]).toEqual(['1', ['NEW']])
})

test('a list that was begun before the last update goes on', async () => {
  mockServer({})
  const scans = [
    { code: 'GONE', at: 1, isGone: true },
    { code: 'HERE', at: 2 },
  ]
  localStorage.setItem(listOf(), JSON.stringify({ begun: 0, scans }))
  await openScreen(<StockCountPage />)
  expect(screen.getByTestId('count-scanned').textContent).toBe('1')
})

test('every scan of the same code counts, also after the clock was set back', async () => {
  mockServer({})
  const later = Date.now() + 3_600_000
  const scans = [later + 1, later].map((at) => ['SAME', at])
  localStorage.setItem(listOf(), JSON.stringify({ begun: 0, scans }))
  await openScreen(<StockCountPage />)
  typeText(screen.getByRole('textbox'), 'SAME')
  fireEvent.submit(screen.getByRole('textbox'))
  expect(screen.getByTestId('count-scanned').textContent).toBe('3')
})

const listOf = () => `veltora.stockCount.${useSession.getState().activeShopId}`

test('what differs stands first and leads to its item; parts of repaired phones are not missing', async () => {
  const item = (name: string, scanned: number, qty: number, fitted = 0) => ({
    ...{ id: name, name, sku: name, scanned, qty, fitted },
  })
  const items = [item('Cable', 5, 5), item('Panel', 0, 2, 2), item('Charger', 0, 6)]
  const none = { found_devices: [], missing: [], unexpected: [], in_stock: 0 }
  mockServer({ 'POST /barcodes/count': { ...none, found_items: items } })
  const { unmount } = await openScreen(
    <>
      <StockCountPage />
      <CurrentUrl />
    </>,
  )
  await tap(screen.getByRole('button', { name: 'Check against stock' }))
  const rows = screen.getAllByRole('button', { name: /scanned \d of/ })
  expect(rows.map((row) => row.textContent).join('|')).toMatch(
    /^Charger.*0 of 6.*differs\|Cable.*matches\|Panel.*2 in repaired phones.*matches$/,
  )
  expect(screen.getByTestId('count.itemsDiffer').textContent).toContain('1')
  await tap(rows[0]!)
  await screen.findByText('/accessories/Charger')

  // Whoever has put it right there and comes back finds it among those that match.
  unmount()
  mockServer({ 'POST /barcodes/count': { ...none, found_items: [item('Charger', 1, 1)] } })
  await openScreen(<StockCountPage />)
  await screen.findByText(/scanned 1 of 1/)
  expect(screen.getByTestId('count.itemsDiffer').textContent).toContain('0')
})
