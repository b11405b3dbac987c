/*
 * Checks the stock list at two levels. Functions that build requests, sort units, choose columns
 * and compose texts are called directly with small records, while the page tests render StockPage
 * or InStockSearch against answers given to mockServer. Those answers are set before openScreen,
 * because rendering the page starts its requests. Filters travel between renders through
 * sessionStorage and the session store, so both are shared state here.
 */
import { act, cleanup, screen, waitFor } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { ItemRow } from '../../../contract/accessories/items.ts'
import { Party } from '../../../contract/parties.ts'
import { Device } from '../../../contract/stock/devices.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { readStickerPrefs } from '../stickers/stickerPrefs.ts'
import { sortByColumn, visibleTableColumns } from './columns.ts'
import {
  emptySelection,
  filterAndSortUnits,
  readInitialFilters,
  stockExportPath,
  toDeviceFilter,
} from './filters.ts'
import { InStockSearch } from './InStockSearch.tsx'
import { StockPage } from './StockPage.tsx'
import { laptopSpecLine } from './specLine.ts'

// Filters are saved in sessionStorage and buildFilters reads them back, so without this a category
// tapped in one test would be the starting filter of the next one with the same shop and user.
beforeEach(() => {
  sessionStorage.clear()
  localStorage.removeItem('veltora.labelPrefs')
})

/**
 * The changes are spread last and replace whole fields. A test that changes one extra filter must
 * therefore copy the others first. Without filters in the route, the base is whatever this tab has
 * stored.
 */
const buildFilters = (changes: object, route = '') => ({
  ...readInitialFilters(new URLSearchParams(route)),
  q: '',
  modelId: undefined,
  canSeeCost: false,
  ...changes,
})

// Without a card, status falls back to "all" and the ticked statuses go into statuses. A card
// empties statuses, so "faulty" sends just its own status. In the last row "odd" is not an allowed
// PTA value and is dropped, while the default in_stock stays.
test.each([
  [{}, '', 'status=all&cols=name&statuses=in_stock'],
  [{ selection: emptySelection }, '', 'status=all&cols=name'],
  [{ mode: 'faulty' }, '', 'status=faulty&cols=name'],
  [
    { mode: 'locked', sort: 'priceHigh' },
    '',
    'status=in_stock&cols=name&with_faulty=true&locked=true&sort=asking&desc=true',
  ],
  [
    {},
    'category=watch&condition=used&pta_status=odd',
    'status=all&cols=name&statuses=in_stock&category=watch&conditions=used',
  ],
])('the stock export uses the filters of the list: %o, opened with "%s"', (changes, route, query) => {
  // The whole string is compared, so the order of the parameters counts too. The limit of the list
  // must not appear in it.
  expect(stockExportPath(buildFilters(changes, route), [], null)).toBe(`/api/v1/exports/stock?${query}`)
})

test('a price filter can start at 0, and a salesman’s stored cost filter is ignored', () => {
  // Typed numbers are strings: '0' becomes 0, and only '' means that there is no limit.
  const extraFilters = { ...buildFilters({}).extraFilters, min: '0', max: '9', costMin: '5', costMax: '7' }
  const prices = { price_min: 0, price_max: 9 }
  expect(toDeviceFilter(buildFilters({ extraFilters, canSeeCost: true }))).toMatchObject({
    ...{ ...prices, cost_min: 5, cost_max: 7 },
  })
  // The cost limits are still in the filters, but canSeeCost is false here, so they never reach
  // the request.
  expect(toDeviceFilter(buildFilters({ extraFilters }))).toMatchObject({
    ...{ ...prices, cost_min: undefined, cost_max: undefined },
  })
})

// Descending is not simply ascending reversed, which would put null first.
test.each([
  [true, [85, 100, null]],
  [false, [100, 85, null]],
])('sorted by battery (ascending: %s), units without a battery value come last', (up, order) => {
  // The input begins with null, so a sort that leaves the order alone fails. String takes the
  // place of the lookup that turns a text into the user's language.
  const units = [null, 100, 85].map((battery_health) => aRecord(Device, { battery_health }))
  expect(
    sortByColumn(units, { key: 'battery', isAscending: up }, String).map((d) => d.battery_health),
  ).toEqual(order)
})

test('the stock table hides only costs and columns for Apple devices while they are empty in every row', () => {
  const unit = (more: Partial<Device>) => aRecord(Device, { cost_price: undefined, ...more })
  const columnsOf = (units: Device[]) =>
    visibleTableColumns(['battery', 'cycles', 'cost'], units).map(({ key }) => key)
  expect(columnsOf([unit({}), unit({})])).toEqual(['battery'])
  // A value of 0 is not empty, and one row with a value is enough to show the column for all rows.
  expect(columnsOf([unit({ battery_cycles: 0 }), unit({ cost_price: 0 })])).toEqual([
    'battery',
    'cycles',
    'cost',
  ])
})

test('sorted by price, units without a price count as 0', () => {
  const units = [null, 900, 500].map((asking_price) => aRecord(Device, { asking_price }))
  // The prices are returned unconverted, so a unit that was sorted as 0 still shows up as null:
  // first from low to high, last from high to low.
  const listPrices = (sort: string) =>
    filterAndSortUnits(units, buildFilters({ sort })).map(({ asking_price }) => asking_price)
  expect([listPrices('priceLow'), listPrices('priceHigh')]).toEqual([
    [null, 500, 900],
    [900, 500, null],
  ])
})

test('a laptop’s short description lists processor, memory, drives and display size', () => {
  // No graphics card is given, so that part must vanish together with its separator.
  const specs = { cpu: 'i5', cpu_gen: '8th', storage_type: 'SSD', storage2: '1TB', display_in: 14 }
  expect(laptopSpecLine({ specs, ram_gb: 8, storage_name: '256GB' })).toBe(
    'i5 8th · 8GB · 256GB SSD + 1TB · 14"',
  )
})

test("a browser's own sticker settings override the shop's, and settings of an older version are converted", () => {
  // 'gone' is an unknown field and is dropped, and the unknown bar value becomes 'imei'. No size
  // is stored, so the shop's 'a4' applies. Battery and cycles are added by the conversion.
  localStorage.setItem('veltora.labelPrefs', JSON.stringify({ fields: ['specs', 'gone', 'ram'], bar: 'odd' }))
  expect(readStickerPrefs({ size: 'a4', fields: ['name'] })).toMatchObject({
    size: 'a4',
    bar: 'imei',
    fields: ['specs', 'ram', 'battery', 'cycles'],
  })
})

test('the selected filter card is remembered when the stock page is left, but not for another branch', async () => {
  mockServer({})
  await openScreen(<StockPage />)
  await tap(screen.getByTestId('card-faulty'))
  // Unmounting discards the React state, so the next line can find the card only in
  // sessionStorage.
  cleanup()
  expect(buildFilters({}).mode).toBe('faulty')
  // The shop is part of the storage key, so another shop finds nothing stored and gets the default
  // of no card.
  useSession.setState({ activeShopId: 'another' })
  expect(buildFilters({}).mode).toBe('')
})

test('the stock page of a shop without accessories has no cards for them', async () => {
  mockServer({})
  await openScreen(<StockPage />)
  screen.getByText('Low stock (items)')
  // Changes the plan while the page is open. The label was found just before, so its absence
  // afterwards is due to the plan.
  await act(async () => useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['laptops'] } } })))
  expect(screen.queryByText(/stock \(items\)/)).toBeNull()
})

test('a stock list that reaches its limit of 500 units says that it is incomplete', async () => {
  // A DOM without layout reports a height of 0, so a fixed height gives the list something to
  // measure.
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(200)
  mockServer({ 'GET /devices': Array.from({ length: 500 }, (_, i) => aRecord(Device, { id: `${i}` })) })
  await openScreen(<StockPage />)
  expect(screen.getByTestId('list-cut').textContent).toContain('500')
})

test('the stock search also finds parties, even if no unit matches', async () => {
  mockServer({
    'GET /devices': [],
    'GET /parties': [aRecord(Party, { name: 'Rashid Mehmood' })],
  })
  await openScreen(<StockPage />, 'owner', '/?q=Rashid')
  await screen.findByText('Rashid Mehmood')
  expect(screen.queryByText('Nothing found')).toBeNull()
})

test('the stock search also finds accessories, even if no unit matches', async () => {
  mockServer({
    'GET /devices': [],
    'GET /accessories': [aRecord(ItemRow, { name: 'Power bank', qty: 9 })],
  })
  await openScreen(<StockPage />, 'owner', '/?q=power')
  await screen.findByText('Power bank')
  expect(screen.queryByText('Nothing found')).toBeNull()
})

test('a sold phone is found by the last digits of its IMEI', async () => {
  const sold = aRecord(Device, { imei1: '356938035644512', status: 'sold' })
  // The default request carries statuses=in_stock and gets no units. The sold phone is found only
  // if the page also asks without statuses.
  mockServer({ 'GET /devices': ({ query }) => (query.statuses ? [] : [sold]) })
  await openScreen(<StockPage />, 'owner', '/?q=4512')
  await screen.findByText(sold.imei1)
})

test('a stock list that fails to load shows an error instead of "No devices"', async () => {
  mockServer({ 'GET /devices': refusal(403, 'forbidden') })
  await openScreen(<StockPage />)
  // After a failure there is no answer at all, which must not be treated like an empty list.
  expect(screen.queryByTestId('load-error')).not.toBeNull()
  expect(screen.queryByText(/No devices/)).toBeNull()
})

test('with a filter, an empty stock list says "Nothing found" instead of "No devices"', async () => {
  mockServer({ 'GET /devices': [] })
  await openScreen(<StockPage />)
  screen.getByText(/^No devices/)
  await tap(screen.getByRole('button', { name: /^Tablets/ }))
  screen.getByText('Nothing found')
})

test('an empty stock no longer says "No phones in stock" while it is read again', async () => {
  // The handler reads this variable at each request, so reassigning it changes the next answer.
  let devices: Device[] | Promise<Device[]> = []
  mockServer({ 'GET /devices': () => devices })
  await openScreen(<InStockSearch maxRows={5} onPick={() => {}} />)
  screen.getByText('No phones in stock')
  let answer = (_: Device[]) => {}
  // The promise runs its callback at once, so answer is the real resolve function before anything
  // calls it.
  devices = new Promise((resolve) => (answer = resolve))
  // Not awaited, because the new request stays open until answer is called below.
  act(() => void refreshShopData())
  await waitFor(() => expect(screen.queryByText('No phones in stock')).toBeNull())
  await act(async () => answer([aRecord(Device, { id: 'u', model_name: 'Galaxy A15' })]))
  await screen.findByText(/Galaxy A15/)
})
