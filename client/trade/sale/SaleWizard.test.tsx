import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { Link } from 'react-router'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { AccessoryItem, ItemRow, ItemSalePrice } from '../../../contract/accessories/items.ts'
import type { Party } from '../../../contract/parties.ts'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import type { SaleRules } from '../../../contract/settings/settings.ts'
import { type Device, DeviceAccessory } from '../../../contract/stock/devices.ts'
import { HeldSale } from '../../../contract/trade/held-sales.ts'
import { Sale, SaleLine, type SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import type { Role } from '../../../contract/users/users.ts'
import { setOnline } from '../../foundation/connection/online.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { presetDrafts } from '../../foundation/drafts.ts'
import { installScanListener } from '../../foundation/scan/scanner.ts'
import { aRecord } from '../../testing/blank.ts'
import { clearOutbox, queuePayment } from '../../testing/outbox.ts'
import { aParty, shopSettings } from '../../testing/records.ts'
import { scan } from '../../testing/scan.ts'
import { CurrentUrl, isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import {
  dropConnection,
  type MockAnswers,
  type MockRequest,
  mockServer,
  refusal,
} from '../../testing/server.ts'
import { newSaleDraft, type SaleDraft, saleLineOf } from './draft.ts'
import { resumeHeldSale } from './held/resume.ts'
import { SaleWizard } from './SaleWizard.tsx'
import { aUnit } from './testing.ts'

beforeAll(() => installScanListener())

const open = (query = '', role: Role = 'owner') =>
  openScreen(
    <>
      <SaleWizard />
      <CurrentUrl />
    </>,
    role,
    `/sale/new${query}`,
  )
function openWith(fields: Partial<SaleDraft>, role?: Role) {
  presetDrafts('sale.', { ...fields, step: 1 })
  return open('?step=2', role)
}
const button = (name: string | RegExp) => screen.getAllByRole<HTMLButtonElement>('button', { name }).at(-1)!
const values = (label: string) =>
  screen.queryAllByLabelText<HTMLInputElement>(label).map(({ value }) => value)
const total = () => screen.getByTestId('sale-total').textContent
const requestsTo = (requests: MockRequest[], address: string) =>
  requests.filter((asked) => asked.address === address)

const cable = {
  id: 'cable',
  name: 'Cable',
  name_ur: null,
  variant: 'Black',
  sku: 'C-1',
  qty: 2,
  price: 300,
}
/** Taps without waiting for requests that are still running. */
const tapNow = (element: HTMLElement) => act(async () => void fireEvent.click(element))
const enterIn = (field: HTMLElement) => act(async () => void fireEvent.keyDown(field, { key: 'Enter' }))

const glass = { key: 'k', description: 'Glass', qty: '1', unit_price: '200' }
const underpricedPhone = { ...saleLineOf(aUnit()), price: '44000' }
const underpricedCable = { key: 'c', description: 'Cable', qty: '2', unit_price: '200', min_price: 250 }
type Goods = 'an underpriced phone' | 'an underpriced item' | 'a phone at its asking price'
const billsByGoods: Record<Goods, Partial<SaleDraft>> = {
  'an underpriced phone': { lines: [underpricedPhone] },
  'an underpriced item': { misc: [underpricedCable] },
  'a phone at its asking price': { lines: [saleLineOf(aUnit())] },
}
const lookupAnswer = (what: Partial<BarcodeLookup>) => aRecord(BarcodeLookup, what)

test('a typed line can be replaced with a matching item that is in stock', async () => {
  mockServer({
    'GET /accessories': [aRecord(ItemRow, cable), aRecord(ItemRow, { id: 'gone', name: 'Old cable' })],
    'GET /accessories/:id/price': aRecord(ItemSalePrice, { price: 300, qty: 2 }),
  })
  await openWith({ misc: [{ ...glass, description: 'cable' }] })
  const offered = within(await screen.findByTestId('own-items')).getAllByRole('button')
  expect(offered).toHaveLength(1)
  await tap(offered[0]!)
  expect(values('Item')).toEqual([])
  expect(total()).toContain('300')
})

test('an item can’t be scanned beyond its stock, and its price depends on the customer until a price is entered', async () => {
  mockServer({
    'GET /parties': [aParty({ wholesale: true })],
    'GET /barcodes/lookup': ({ query }) =>
      lookupAnswer({
        item: query.code === 'CABLE-01' ? cable : { ...cable, id: 'cover', name: 'Cover' },
        sellable: true,
      }),
    'GET /accessories/:id/price': ({ query }) =>
      aRecord(ItemSalePrice, {
        qty: 2,
        ...(query.party_id ? { price: 250, tier: 'wholesale' } : { price: 300 }),
      }),
  })
  await open()
  await scan('COVER-01')
  for (let times = 3; times--; ) await scan('CABLE-01')
  await waitFor(() => expect(total()).toBe('Rs. 900'))

  // The line shows the colour, because each colour is a separate item.
  screen.getByText('Cable · Black')

  await tap(button(/^Ali/))
  await screen.findAllByText('Dealer price')
  expect(total()).toBe('Rs. 750')
  typeText(screen.getAllByLabelText('Unit price').at(-1)!, '280')
  await tap(button('Change'))
  expect(total()).toBe('Rs. 860')
})

test('a sale can’t be completed while a price for all phones is entered but not applied', async () => {
  mockServer({})
  await openWith({ lines: ['a', 'b'].map((id) => saleLineOf(aUnit({ id }))), walkIn: true })
  typeText(screen.getByLabelText('Price each'), '44000')
  await tap(button('Complete sale'))
  expect(screen.queryByRole('dialog')).toBeNull()
  await tap(button('Set for all 2'))
  await tap(button('Complete sale'))
  expect(screen.getByRole('dialog').textContent).toContain('88,000')
})

test.each([
  [
    'a sold phone',
    lookupAnswer({ device: { id: 'a15', brand_name: '', model_name: '', imei1: '' }, status: 'sold' }),
    'This phone is not in stock',
    'Return',
    '/return/new?device=a15',
  ],
  [
    'an item that is out of stock',
    lookupAnswer({ item: { ...cable, qty: 0 } }),
    'No stock left of this item',
    'Add it',
    '/purchase/new?code=A%2F1234',
  ],
  [
    'an item whose pieces are all reserved',
    lookupAnswer({ item: { ...cable, qty: 2 } }),
    'All pieces of this item are reserved',
    'Add it',
    '/purchase/new?code=A%2F1234',
  ],
  ['an item whose lookup fails', refusal(500), 'Item not found', 'Add it', '/purchase/new?code=A%2F1234'],
])(
  'a scan of %s adds nothing to the bill, shows the reason and offers the next step',
  async (_, answer, note, way, address) => {
    mockServer({ 'GET /barcodes/lookup': answer })
    await open()
    await scan('A/1234')
    await screen.findByText(note)
    expect(screen.queryByTestId('cart-line')).toBeNull()
    await tap(button(way))
    screen.getByText(address)
  },
)

test.each([
  { code: 'VQ000001', scanned: 'vq000001' },
  { code: '0190199534865', scanned: '190199534865' },
])(
  'if the device is offline, an item with the dealer’s or another branch’s code $code is found by $scanned',
  async ({ code, scanned }) => {
    mockServer({ 'GET /accessories': [aRecord(ItemRow, { ...cable, codes: [code] })] })
    await open()
    onTestFinished(() => setOnline(true))
    setOnline(false)
    await scan(scanned)
    await waitFor(() => expect(total()).toBe('Rs. 300'))
  },
)

test.each([true, false])(
  'if a scanned code belongs to two colours, the user picks the colour for each scan (online: %s)',
  async (isOnline) => {
    const [black, white] = [cable, { ...cable, id: 'white', variant: 'White' }]
    mockServer({
      'GET /accessories': [black, white].map((item) =>
        aRecord(ItemRow, { ...item, codes: ['6953156306300'] }),
      ),
      'GET /barcodes/lookup': lookupAnswer({ kind: 'items' }),
      'GET /accessories/:id/price': aRecord(ItemSalePrice, { price: 300, qty: 2 }),
    })
    await open()
    onTestFinished(() => setOnline(true))
    setOnline(isOnline)
    await scan('6953156306300')
    await scan('6953156306300')
    for (const field of screen.getAllByLabelText(/^Unit price/)) typeText(field, '300')
    for (let asked = 2; asked; asked--) {
      await waitFor(() => expect(screen.getAllByTestId('own-items')).toHaveLength(asked))
      screen.getByText(/Goods and prices/)
      await tap(screen.getAllByRole('button', { name: /White/ })[0]!)
    }
    screen.getByText('Cable · White')
    expect(values('Qty')).toEqual(['2'])
    expect(screen.queryByText(/Goods and prices/)).toBeNull()
  },
)

test('an unknown code stays on the screen while another scan finishes, and disappears with the next scan', async () => {
  const arrive: ((what: Partial<BarcodeLookup>) => void)[] = []
  mockServer({
    'GET /barcodes/lookup': () => new Promise((given) => arrive.push((what) => given(lookupAnswer(what)))),
    'GET /accessories/:id/price': aRecord(ItemSalePrice, { qty: 2, price: 300 }),
  })
  await open()
  for (const code of ['UNKNOWN', 'CABLE-01']) await scan(code)
  await act(async () => arrive[0]!({}))
  await act(async () => arrive[1]!({ item: cable, sellable: true }))
  await waitFor(() => expect(total()).toBe('Rs. 300'))
  screen.getByText('UNKNOWN')

  await scan('CABLE-01')
  await act(async () => arrive[2]!({ item: cable, sellable: true }))
  await waitFor(() => expect(total()).toBe('Rs. 600'))
  expect(screen.queryByText('UNKNOWN')).toBeNull()
})

test('if the server can’t look up a scanned phone, the phone is added from the device’s cache', async () => {
  const unit = aUnit()
  mockServer({ 'GET /devices': [unit], 'GET /barcodes/lookup': refusal(502) })
  await open()
  await screen.findByText(unit.imei1!, { exact: false })
  await scan(unit.imei1!)
  expect(await screen.findAllByTestId('cart-line')).toHaveLength(1)
})

test('a sale can’t be completed while the price of a scanned item is loading', async () => {
  let arrive = () => {}
  const requests = mockServer({
    'GET /barcodes/lookup': lookupAnswer({ item: cable, sellable: true }),
    'GET /accessories/:id/price': () =>
      new Promise((resolve) => {
        arrive = () => resolve(aRecord(ItemSalePrice, { qty: 2, price: 310 }))
      }),
  })
  await openWith({ misc: [glass], walkIn: true })
  await scan('CABLE-01')
  await waitFor(() => expect(requestsTo(requests, 'GET /accessories/:id/price')).toHaveLength(1))
  // The item is listed before its price has loaded: otherwise the user would add the item again.
  expect(values('Unit price')).toEqual(['200', '300'])
  await enterIn(screen.getAllByLabelText('Unit price')[0]!)
  expect(requestsTo(requests, 'POST /sales')).toEqual([])
  arrive()
  await waitFor(() => expect(total()).toBe('Rs. 510'))
  await tap(button('Complete sale'))
  expect(requestsTo(requests, 'POST /sales')).toMatchObject([{ body: { paid: 510 } }])
})

test('if item prices arrive in the wrong order, the price for the current customer counts', async () => {
  const prices: (() => void)[] = []
  mockServer({
    'GET /parties': [aParty({ wholesale: true })],
    'GET /barcodes/lookup': lookupAnswer({ item: cable, sellable: true }),
    'GET /accessories/:id/price': ({ query }) =>
      new Promise((given) =>
        prices.push(() => given(aRecord(ItemSalePrice, { qty: 2, price: query.party_id ? 250 : 300 }))),
      ),
  })
  await open()
  await scan('CABLE-01')
  await waitFor(() => expect(prices).toHaveLength(1))
  await act(async () => fireEvent.click(await screen.findByRole('button', { name: /^Ali/ })))
  await waitFor(() => expect(prices).toHaveLength(2))
  // The dealer's price arrives first, then the older request's price without a customer.
  await act(async () => prices[1]!())
  await act(async () => prices[0]!())
  await waitFor(() => expect(total()).toBe('Rs. 250'))
  await act(async () => fireEvent.click(button('Change')))
  await waitFor(() => expect(prices).toHaveLength(3))
  await act(async () => prices[2]!())
  await waitFor(() => expect(total()).toBe('Rs. 300'))
})

test('a dealer’s price is requested again if the first request fails', async () => {
  const answers = [refusal(502), aRecord(ItemSalePrice, { qty: 2, price: 250 })]
  mockServer({
    'GET /parties': [aParty({ wholesale: true })],
    'GET /barcodes/lookup': lookupAnswer({ item: cable, sellable: true }),
    'GET /accessories/:id/price': ({ query }) =>
      query.party_id ? answers.shift()! : aRecord(ItemSalePrice, { qty: 2, price: 300 }),
  })
  await open()
  await scan('CABLE-01')
  await waitFor(() => expect(total()).toBe('Rs. 300'))
  await act(async () => fireEvent.click(await screen.findByRole('button', { name: /^Ali/ })))
  await waitFor(() => expect(total()).toBe('Rs. 250'))
})

test('a customer and a new asking price that load late don’t replace the user’s walk-in customer and price', async () => {
  const pendingAnswers: (() => void)[] = []
  const requests = mockServer({
    'GET /parties/:id': () => new Promise((given) => pendingAnswers.push(() => given(aParty()))),
    'GET /devices': [aUnit()],
    'GET /devices/:id': () =>
      new Promise((given) => pendingAnswers.push(() => given(aUnit({ asking_price: 43_000 })))),
  })
  await open('?party=ali&device=a15')
  await tapNow(button(/A15/))
  typeText(screen.getByLabelText('Sold for (Rs)'), '44500')
  await tapNow(screen.getByLabelText('Walk-in customer (no name)'))
  await act(async () => {
    for (const arrive of pendingAnswers) arrive()
  })
  await waitFor(() => expect(isDisabled(button('Complete sale'))).toBe(false))
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  expect(requestsTo(requests, 'POST /sales')).toMatchObject([
    { body: { party_id: null, devices: [{ device_id: 'a15', price: 44_500 }] } },
  ])
})

test('a phone is sold at its current asking price if the list shows an old one, and the change is displayed', async () => {
  let arrive = () => {}
  const now = new Promise<Device>((given) => (arrive = () => given(aUnit({ asking_price: 43_000 }))))
  mockServer({ 'GET /devices': [aUnit()], 'GET /devices/:id': () => now })
  await open()
  await tapNow(button(/A15/))
  await tapNow(screen.getByLabelText('Walk-in customer (no name)'))
  // The sale can't be completed yet: otherwise the phone would be sold at its old price.
  expect(screen.queryByRole('button', { name: 'Complete sale' })).toBeNull()
  await act(async () => arrive())
  await waitFor(() => expect(isDisabled(button('Complete sale'))).toBe(false))
  expect(values('Sold for (Rs)')).toEqual(['43,000'])
  screen.getByText('Asking changed 45,000 → 43,000')
})

test.each([
  { typed: '20000', isHeld: true },
  { typed: '15000/', isHeld: true },
  { typed: '45000', isHeld: false },
])(
  'after entering $typed cash for a bill of 45,000, "Complete sale" and Enter are blocked: $isHeld',
  async (cash) => {
    await openWith({ lines: [saleLineOf(aUnit())], party: aParty() })
    const given = screen.getByLabelText(/^Cash given/)
    typeText(given, cash.typed)
    expect(isDisabled(button('Complete sale'))).toBe(cash.isHeld)
    await enterIn(given)
    expect(Boolean(screen.queryByRole('dialog'))).toBe(!cash.isHeld)
  },
)

test('a tap on "Udhaar" books cash that doesn’t cover the bill as a partial payment', async () => {
  const requests = mockServer({ 'POST /sales': aRecord(SavedSale, {}) })
  await openWith({ lines: [saleLineOf(aUnit())], party: aParty() })
  typeText(screen.getByLabelText(/^Cash given/), '20000')
  screen.getByText('Less than the bill')
  await tap(button('Udhaar'))
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  expect(requestsTo(requests, 'POST /sales')).toMatchObject([{ body: { paid: 20_000 } }])
})

test('a taxed sale needs a tax rate, and a cleared rate returns to the shop’s rate when the field loses focus', async () => {
  mockServer({ 'GET /shops/current': refusal(500) })
  await openWith({ lines: [saleLineOf(aUnit())], walkIn: true, taxOn: true })
  expect(isDisabled(button('Complete sale'))).toBe(true)
  typeText(screen.getByLabelText('Tax %'), '5')
  expect(isDisabled(button('Complete sale'))).toBe(false)

  mockServer({ 'GET /shops/current': shopSettings({ tax_rate: 5 }) })
  await openWith({ lines: [saleLineOf(aUnit())], walkIn: true, taxOn: true })
  const rate = screen.getAllByLabelText<HTMLInputElement>('Tax %').at(-1)!
  act(() => rate.focus())
  typeText(rate, '')
  expect(rate.value).toBe('')
  act(() => rate.blur())
  expect(rate.value).toBe('5')
})

test('several phones can be added together, and one price can be set for all identical phones', async () => {
  const shelf = [
    aUnit(),
    aUnit({ id: 'b', imei1: '2' }),
    aUnit({ id: 'c', imei1: '3', model_name: 'Galaxy S24' }),
    aUnit({ id: 'd', imei1: '4', storage_name: '256 GB' }),
  ]
  mockServer({
    'GET /devices': shelf,
    'GET /devices/:id': ({ params }) => shelf.find(({ id }) => id === params.id),
  })
  await open()
  await tap(screen.getByLabelText('Pick several'))
  for (const box of screen.getAllByLabelText(/^Samsung/).reverse()) await tap(box)
  await tap(button('Add 4 to the bill'))
  screen.getByText('Samsung Galaxy A15 × 2')
  typeText(screen.getByLabelText('Price each'), '46000')
  await tap(button('Set for all 2'))
  expect(values('Sold for (Rs)')).toEqual(['46,000', '46,000', '45,000', '45,000'])
})

test('skipping the ID check of one phone doesn’t allow the sale of a flagged phone that is added later', async () => {
  const stolen = aUnit({ id: 'x', model_name: 'Note 9', verification_status: 'flagged' })
  mockServer({ 'GET /devices': [stolen], 'GET /devices/:id': stolen })
  await openWith({ lines: [saleLineOf(aUnit({ verification_status: 'pending' }))], walkIn: true })
  await tap(button(/^Skip and sell/))
  expect(isDisabled(button('Complete sale'))).toBe(false)
  await tap(button(/Note 9/))
  expect(values('Selling without ID check? Write why')).toEqual([''])
  expect(isDisabled(button('Complete sale'))).toBe(true)
})

test.each([
  ['owner', true],
  ['salesman', false],
] as const)(
  'before confirming a sale, the %s sees the new asking price; cost and profit are hidden from a salesman',
  async (role, seesCost) => {
    const sale_rules = { below_asking: 'allow', asking_change: 'allow' } as const
    mockServer({
      'GET /shops/current': shopSettings({ sale_rules }),
      'POST /sales': refusal(403, 'approval_required'),
    })
    const line = {
      ...saleLineOf(aUnit()),
      price: '42000',
      revise: true,
      new_asking: '43000',
      asking_reason: 'Old stock',
    }
    await openWith({ lines: [line], walkIn: true }, role)
    await tap(button('Complete sale'))
    const sheet = within(screen.getByRole('dialog'))
    sheet.getByText('Asking changed 45,000 → 43,000 · Old stock')
    sheet.getByText('Rs. 1,000 under the asking price')
    expect([sheet.queryByText('40,000'), sheet.queryByText('Profit 2,000')].map(Boolean)).toEqual([
      seesCost,
      seesCost,
    ])

    await tap(button('Confirm and make the bill'))
    await sheet.findByText(/needs the owner or manager/)
    expect(sheet.queryByRole('button', { name: /^Confirm/ })).toBeNull()
  },
)

test.each<{
  rule: SaleRules['below_asking']
  who: Role
  goods: Goods
  note?: RegExp
  isRefused?: true
}>([
  {
    rule: 'manager',
    who: 'salesman',
    goods: 'an underpriced phone',
    note: /needs the owner or manager/,
    isRefused: true,
  },
  {
    rule: 'manager',
    who: 'salesman',
    goods: 'an underpriced item',
    note: /needs the owner or manager/,
    isRefused: true,
  },
  { rule: 'pin', who: 'salesman', goods: 'an underpriced phone', note: /owner’s PIN is needed/ },
  { rule: 'pin', who: 'salesman', goods: 'an underpriced item', note: /owner’s PIN is needed/ },
  { rule: 'allow', who: 'salesman', goods: 'an underpriced phone' },
  { rule: 'manager', who: 'manager', goods: 'an underpriced phone' },
])(
  'with the price rule $rule, a $who selling $goods sees whose approval he needs, and can only hold a forbidden sale',
  async ({ rule, who, goods, note, isRefused }) => {
    const bill = billsByGoods[goods]
    const sale_rules = { below_asking: rule, asking_change: rule }
    const requests = mockServer({
      'GET /shops/current': shopSettings({ sale_rules }),
      'GET /devices/:id': aUnit(),
    })
    await openWith({ ...bill, walkIn: true }, who)
    await tap(button('Complete sale'))
    const dialog = screen.getByRole('dialog')
    expect(dialog.textContent).toMatch(note ?? /^((?!price needs|PIN).)*$/)
    if (!isRefused) return
    const sheet = within(dialog)
    expect(sheet.queryByRole('button', { name: /^Confirm/ })).toBeNull()
    await tap(sheet.getByRole('button', { name: 'Hold sale' }))
    await tap(button('Hold'))
    expect(requests.filter(({ method }) => method === 'POST')).toMatchObject([
      { address: 'POST /sales/held' },
    ])
  },
)

test('if a sale is rejected because the asking price has changed, the retry shows and uses the new price', async () => {
  const answers: MockAnswers = { 'GET /devices/:id': aUnit(), 'POST /sales': refusal(409, 'asking_changed') }
  const requests = mockServer(answers)
  await openWith({ lines: [saleLineOf(aUnit())], walkIn: true })
  answers['GET /devices/:id'] = aUnit({ asking_price: 48_000 })
  const sell = async () => {
    await tap(button('Complete sale'))
    await tap(button('Confirm and make the bill'))
  }
  await sell()
  await screen.findByText('Asking changed 45,000 → 48,000')
  screen.getByText('English asking_changed')
  delete answers['POST /sales']
  await sell()
  expect(requestsTo(requests, 'POST /sales').map(({ body }) => (body as SaleRequest).devices)).toMatchObject([
    [{ price: 45_000, seen_asking_price: 45_000 }],
    [{ price: 48_000, seen_asking_price: 48_000 }],
  ])
})

test.each<{ allowed: string; bill: Partial<SaleDraft>; now: MockAnswers }>([
  {
    allowed: 'a lower asking price',
    bill: { lines: [underpricedPhone] },
    now: { 'GET /devices/:id': aUnit({ asking_price: 44_000 }) },
  },
  {
    allowed: 'a lower minimum price',
    bill: { misc: [{ ...underpricedCable, accessory_id: 'cable' }] },
    now: { 'GET /accessories/:id/price': aRecord(ItemSalePrice, { price: 300, min_price: 200 }) },
  },
  {
    allowed: 'sales below the asking price',
    bill: { lines: [underpricedPhone] },
    now: {
      'GET /shops/current': shopSettings({ sale_rules: { below_asking: 'allow', asking_change: 'manager' } }),
    },
  },
])(
  'a salesman can complete a blocked sale without a reload after the owner has allowed $allowed',
  async ({ bill, now }) => {
    const answers: MockAnswers = {
      'GET /devices/:id': aUnit(),
      'GET /accessories/:id/price': aRecord(ItemSalePrice, { price: 300, min_price: 250 }),
    }
    const requests = mockServer(answers)
    await openWith({ ...bill, walkIn: true }, 'salesman')
    await tap(button('Complete sale'))
    expect(screen.queryByRole('button', { name: /^Confirm/ })).toBeNull()
    await tap(button('Close'))

    Object.assign(answers, now)
    await tap(button('Complete sale'))
    await tap(button('Confirm and make the bill'))
    expect(requestsTo(requests, 'POST /sales')).toHaveLength(1)
  },
)

test.each<{
  who: Role
  rule: SaleRules['below_asking']
  goods: Goods
  told: RegExp[]
  waits: boolean
}>([
  {
    who: 'salesman',
    rule: 'manager',
    goods: 'an underpriced phone',
    told: [/needs the owner or manager/],
    waits: false,
  },
  {
    who: 'salesman',
    rule: 'manager',
    goods: 'an underpriced item',
    told: [/needs the owner or manager/],
    waits: false,
  },
  {
    who: 'salesman',
    rule: 'pin',
    goods: 'an underpriced phone',
    told: [/Without internet he enters it later/],
    waits: true,
  },
  {
    who: 'salesman',
    rule: 'pin',
    goods: 'an underpriced item',
    told: [/Without internet he enters it later/],
    waits: true,
  },
  { who: 'salesman', rule: 'allow', goods: 'an underpriced phone', told: [], waits: true },
  { who: 'manager', rule: 'manager', goods: 'an underpriced phone', told: [], waits: true },
  { who: 'salesman', rule: 'manager', goods: 'a phone at its asking price', told: [], waits: true },
])(
  'selling $goods offline with the price rule $rule, a $who sees the warnings $told, and the sale is queued: $waits',
  async ({ who, rule, goods, told, waits }) => {
    const bill = billsByGoods[goods]
    clearOutbox()
    const sale_rules = { below_asking: rule, asking_change: rule }
    mockServer({
      'POST /sales': dropConnection,
      'GET /shops/current': shopSettings({ sale_rules }),
      'GET /devices/:id': aUnit(),
    })
    await openWith({ ...bill, walkIn: true }, who)
    await tap(button('Complete sale'))
    for (const words of told) screen.getByText(words)
    const confirm = screen.queryByRole('button', { name: 'Confirm and make the bill' })
    if (confirm) await tap(confirm)
    expect(useOutbox.getState().queue).toHaveLength(waits ? 1 : 0)
  },
)

test('a faulty phone is marked as faulty on the bill, even if no faults are listed', async () => {
  const [damaged, noSound] = [[], ['speaker']].map((faults, at) =>
    aUnit({ id: `${at}`, status: 'faulty', faults }),
  )
  await openWith({ lines: [saleLineOf(damaged!)] })
  screen.getByText('Faulty')
  await openWith({ lines: [saleLineOf(noSound!)] })
  screen.getByText('Faulty: Speaker')
})

test('free money on the khata lowers the amount to pay, and must be confirmed again for another customer', async () => {
  const [ali, sana] = [aParty({ balance: -3_000 }), aParty({ id: 'sana', name: 'Sana', balance: -800 })]
  const requests = mockServer({
    'GET /parties': [ali, sana],
    'GET /parties/:id': ({ params }) => (params.id === 'ali' ? ali : sana),
    'POST /sales': aRecord(SavedSale, {}),
  })
  await openWith({ lines: [saleLineOf(aUnit())], party: ali })
  expect(isDisabled(button('Complete sale'))).toBe(true)
  screen.getByText('Rs. 3,000 of his money is with you')
  await tap(button('Take Rs. 42,000'))
  expect(isDisabled(button('Complete sale'))).toBe(false)

  await tap(button('Change'))
  await tap(button(/^Sana/))
  expect(isDisabled(button('Complete sale'))).toBe(true)
  await tap(button('Take Rs. 44,200'))
  await tap(button('Complete sale'))
  expect(screen.getByRole('dialog').textContent).toMatch(
    /TotalRs. 45,000.*Credit on his khata− 800.*Paid now44,200/,
  )
  await tap(button('Confirm and make the bill'))
  expect(requestsTo(requests, 'POST /sales')).toMatchObject([{ body: { party_id: 'sana', paid: 44_200 } }])
})

test.each([
  { goods: 'a phone', bill: { lines: [saleLineOf(aUnit())] }, total: 45_000 },
  { goods: 'a cover', bill: { misc: [{ ...glass, unit_price: '5000' }] }, total: 5_000 },
])(
  'a sale of $goods shows the higher amount before saving if the customer’s free money was used elsewhere',
  async ({ bill, total }) => {
    const answers: MockAnswers = {
      'GET /parties/:id': aParty({ balance: -1_000 }),
      'POST /sales': refusal(409, 'customer_money_used'),
    }
    const requests = mockServer(answers)
    const take = (amount: number) => `Take Rs. ${amount.toLocaleString('en')}`
    await openWith({ ...bill, party: aParty({ balance: -3_000 }) })
    await tap(button(take(total - 3_000)))
    await tap(button('Complete sale'))
    await tap(button('Confirm and make the bill'))
    expect(requestsTo(requests, 'POST /sales')).toMatchObject([
      { body: { paid: total - 3_000, from_khata: 3_000 } },
    ])
    await waitFor(() => button(take(total - 1_000)))
    screen.getByText('English customer_money_used')
    delete answers['POST /sales']
    await tap(button('Complete sale'))
    await tap(button('Confirm and make the bill'))
    expect(requestsTo(requests, 'POST /sales')[1]!.body).toMatchObject({
      paid: total - 1_000,
      from_khata: 1_000,
    })
  },
)

test('a customer chosen after a rejected sale isn’t replaced when the previous customer finishes loading', async () => {
  let answer = () => {}
  const answers: MockAnswers = {
    'GET /parties/:id': aParty({ balance: -3_000 }),
    'GET /parties': [aParty({ id: 'sana', name: 'Sana' })],
    'POST /sales': refusal(409, 'customer_money_used'),
  }
  mockServer(answers)
  await openWith({ lines: [saleLineOf(aUnit())], party: aParty({ balance: -3_000 }) })
  await tap(button('Take Rs. 42,000'))
  const reloadedAli = new Promise<Party>((resolve) => (answer = () => resolve(aParty())))
  answers['GET /parties/:id'] = () => reloadedAli
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  await tap(button('Close'))
  await tap(button('Change'))
  await tap(button(/^Sana/))
  await act(async () => answer())
  button('Change')
  expect(screen.queryByText('Ali')).toBeNull()
  screen.getByText('Sana')
})

// The customer has paid 42,000 in cash. Free money on his khata has paid the other 3,000.
test.each<{
  change: string
  type?: [string, string]
  taps?: (string | RegExp)[]
  sends: object
  open?: string
}>([
  { change: 'nothing', sends: { party_id: 'ali', paid: 42_000 } },
  {
    change: 'the price to 46,000',
    type: ['Sold for (Rs)', '46000'],
    sends: { party_id: 'ali', paid: 42_000 },
    open: '1,000',
  },
  {
    change: 'the customer',
    taps: ['Change', /^Sana/],
    sends: { party_id: 'sana', paid: 42_000 },
    open: '3,000',
  },
  {
    change: 'the payment method to online',
    taps: ['Online', 'Easypaisa'],
    sends: { paid: 42_000, payment: { method: 'online', bank: 'Easypaisa' } },
  },
  {
    change: 'nothing and only selects "Cash" again',
    taps: ['Cash'],
    sends: { paid: 42_000 },
  },
  { change: 'the amount paid now', type: ['Paid now (if any)', '45000'], sends: { paid: 45_000 } },
])(
  'an edit that changes $change books only money that was really paid, and shows no change to give back',
  async ({ type, taps = [], sends, open: unpaid }) => {
    const lines = [aRecord(SaleLine, { device_id: 'a15', unit_price: 45_000, net_total: 45_000 })]
    const requests = mockServer({
      'GET /sales/:id': aRecord(Sale, {
        ...{ party_id: 'ali', payment: null, lines },
        ...{ paid: 45_000, paid_for_rest: 42_000, cash_tendered: 50_000 },
      }),
      'GET /devices/:id': aUnit(),
      'GET /parties': [aParty({ id: 'sana', name: 'Sana', balance: -800 })],
      'GET /parties/:id': aParty({ balance: -1_500 }),
    })
    await open('?replace=old')
    typeText(await screen.findByLabelText('Reason'), 'Wrong')
    if (type) typeText(screen.getByLabelText(type[0]), type[1])
    for (const name of taps) await tap(button(name))
    expect(screen.queryByText(/Change to give back|of his money is with you/)).toBeNull()
    expect(document.body.textContent.match(/Remaining udhaar([\d,]+)/)?.[1]).toBe(unpaid)
    await tap(button('Complete sale'))
    await tap(button('Confirm and make the bill'))
    const [{ body }] = requestsTo(requests, 'POST /sales/:id/replace') as [MockRequest]
    expect(body).toMatchObject(sends)
    expect(body).not.toHaveProperty('cash_tendered')
    expect(body).not.toHaveProperty('from_khata')
    expect(screen.queryByTestId('change-back')).toBeNull()
  },
)

test('an udhaar sale that was paid later stays udhaar in an edit, and a higher price isn’t booked as paid', async () => {
  const line = aRecord(SaleLine, { description: 'Glass', qty: 1, unit_price: 2_000, net_total: 2_000 })
  const requests = mockServer({
    'GET /sales/:id': aRecord(Sale, { party_id: 'ali', payment: null, paid: 2_000, lines: [line] }),
    'GET /parties/:id': aParty(),
  })
  await open('?replace=old')
  typeText(await screen.findByLabelText('Reason'), 'Wrong price')
  typeText(screen.getByLabelText('Unit price'), '2300')
  await tap(button('Complete sale'))
  expect(requestsTo(requests, 'POST /sales/:id/replace')).toMatchObject([{ body: { paid: 0 } }])
})

test.each([1_800, 2_300])(
  'a cash sale stays fully paid if an edit changes its price to %i',
  async (price) => {
    const line = aRecord(SaleLine, { description: 'Glass', qty: 1, unit_price: 2_000, net_total: 2_000 })
    const requests = mockServer({
      'GET /sales/:id': aRecord(Sale, { payment: null, paid_for_rest: 2_000, lines: [line] }),
    })
    await open('?replace=old')
    typeText(await screen.findByLabelText('Reason'), 'Wrong price')
    typeText(screen.getByLabelText('Unit price'), String(price))
    await tap(button('Complete sale'))
    expect(requestsTo(requests, 'POST /sales/:id/replace')).toMatchObject([{ body: { paid: price } }])
  },
)

test('in an edit, "Cash" marks an udhaar sale as fully paid, and "Udhaar" restores the amount paid before', async () => {
  const line = aRecord(SaleLine, { description: 'Glass', qty: 1, unit_price: 2_000, net_total: 2_000 })
  const requests = mockServer({
    'GET /sales/:id': aRecord(Sale, {
      ...{ party_id: 'ali', payment: null, lines: [line] },
      ...{ paid: 500, paid_for_rest: 500, balance_due: 1_500 },
    }),
    'GET /parties/:id': aParty({ balance: 1_500 }),
  })
  await open('?replace=old')
  typeText(await screen.findByLabelText('Reason'), 'Was cash')
  const cash = () => tap(screen.getAllByRole('button', { name: 'Cash' })[0]!)
  await cash()
  expect(screen.queryByText('Remaining udhaar')).toBeNull()
  await tap(button('Udhaar'))
  expect(values('Paid now (if any)')).toEqual(['500'])
  await cash()
  await tap(button('Complete sale'))
  expect(requestsTo(requests, 'POST /sales/:id/replace')).toMatchObject([{ body: { paid: 2_000 } }])
})

test('in an edit, "Udhaar" sets the paid amount of a cash sale to 0', async () => {
  const line = aRecord(SaleLine, { description: 'Glass', qty: 1, unit_price: 2_000, net_total: 2_000 })
  const requests = mockServer({
    'GET /sales/:id': aRecord(Sale, { party_id: 'ali', payment: null, paid_for_rest: 2_000, lines: [line] }),
    'GET /parties/:id': aParty(),
  })
  await open('?replace=old')
  typeText(await screen.findByLabelText('Reason'), 'Was udhaar')
  await tap(button('Udhaar'))
  await tap(button('Complete sale'))
  expect(requestsTo(requests, 'POST /sales/:id/replace')).toMatchObject([{ body: { paid: 0 } }])
})

test.each([
  { who: 'a customer with old udhaar', balance: 500, cashGiven: '47000', toKhata: true },
  { who: 'a customer whose own money pays a part', balance: -3_000, cashGiven: '43500', fromKhata: true },
])(
  'the cash to give back to $who is shown before confirming and after the sale',
  async ({ who, balance, ...bill }) => {
    mockServer({ 'POST /sales': aRecord(SavedSale, { total: 45_000, paid: 45_000 }) })
    await openWith({ lines: [saleLineOf(aUnit())], party: aParty({ balance }), ...bill })
    await tap(button('Complete sale'))
    expect(screen.getByRole('dialog').textContent).toContain('Change to give backRs. 1,500')
    await tap(button('Confirm and make the bill'))
    expect(screen.getByTestId('change-back').textContent).toBe('Change to give backRs. 1,500')
  },
)

test.each([
  [-14_000, /Balance -14,000/],
  [-0.18, /^((?!Balance).)*$/],
])(
  'after a sale, a khata balance of %s is shown with its sign, or hidden if it is less than a rupee',
  async (party_balance_after, text) => {
    mockServer({ 'POST /sales': aRecord(SavedSale, { total: 200, party_balance_after }) })
    await openWith({ misc: [glass], party: aParty() })
    await tap(button('Complete sale'))
    const { parentElement } = await screen.findByText('Sale complete')
    expect(parentElement!.textContent).toMatch(text)
  },
)

test('"Complete sale" focuses the monthly amount and its error if the installments leave nothing for the last month', async () => {
  mockServer()
  const inst = { ...newSaleDraft().inst, on: true, monthly: '9000' }
  await openWith({ lines: [saleLineOf(aUnit())], party: aParty(), paidNow: '0', inst })
  await tap(button('Complete sale'))
  expect(document.activeElement).toBe(screen.getByRole('textbox', { description: /^Check the advance/ }))
})

test('a resumed sale keeps its prices, and loses only phones that are out of stock', async () => {
  const lines = ['a15', 'sold', 'deleted'].map((id) => ({ ...saleLineOf(aUnit({ id })), price: '44000' }))
  const answers: MockAnswers = {
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines, discount: '500', party: aParty() } })],
    'GET /devices/:id': refusal(502),
  }
  mockServer(answers)
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await within(screen.getByRole('dialog')).findByRole('alert')

  answers['GET /devices/:id'] = ({ params: { id } }) =>
    id === 'deleted' ? refusal(404, 'not_found') : aUnit({ status: id === 'sold' ? 'sold' : 'faulty' })
  await tap(button('Resume'))
  await screen.findByText(/^2 phone\(s\) on this bill were sold meanwhile/)
  expect(total()).toBe('Rs. 43,500')
})

test('a resumed sale is listed again once its form is left, and each till sells it under the same idempotency key', async () => {
  const requests = mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass], walkIn: true } })],
    'POST /sales/held': refusal(500),
    'POST /sales': refusal(422),
  })
  for (let visit = 2; visit--; ) {
    await open()
    await tap(button(/^Held sales/))
    await tap(button('Resume'))
    await waitFor(() => expect(total()).toBe('Rs. 200'))
    expect(screen.queryByRole('button', { name: /^Held sales/ })).toBeNull()
    await tap(button('Hold sale'))
    await tap(button('Hold'))
    await tap(button('Close'))
    await tap(button('Complete sale'))
    cleanup()
    sessionStorage.clear()
  }
  expect(requestsTo(requests, 'DELETE /sales/held/:id')).toEqual([])
  expect(requestsTo(requests, 'POST /sales/held')).toMatchObject(
    // The new held sale is also sold under this key, in case another till sells the old one.
    Array(2).fill({ body: { held_sale_id: 'h', cart: { sale_key: 'h' } } }),
  )
  const sales = requestsTo(requests, 'POST /sales')
  expect(sales).toMatchObject(
    Array(2).fill({ body: { held_sale_id: 'h' }, headers: { 'Idempotency-Key': 'h' } }),
  )
  // The second till must not get the first one's answer, as if it had just sold the goods.
  expect(new Set(sales.map(({ body }) => body.resumption_id)).size).toBe(2)
})

test('a resumed sale whose form is left while it is being sent shows its receipt when the user returns', async () => {
  let answerSale = (_: SavedSale) => {}
  const requests = mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass], walkIn: true } })],
    'POST /sales': () => new Promise<SavedSale>((resolve) => (answerSale = resolve)),
  })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await tapNow(button('Complete sale'))
  cleanup()
  const reopened = open()
  answerSale(aRecord(SavedSale, { no: 'INV-7' }))
  await reopened
  await screen.findByText('INV-7')
  const [sale, ...repeated] = requestsTo(requests, 'POST /sales')
  expect(repeated).toEqual([])
  // If the answer is lost, the same request gets it again. This header would refuse it.
  expect(sale!.headers).not.toHaveProperty('X-Typed-Anew')
})

test('a resumed sale whose goods were all removed is listed again, and the next sale has nothing to do with it', async () => {
  const requests = mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass], walkIn: true } })],
    'POST /sales': refusal(422),
  })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await tap(button('Delete'))
  await screen.findByRole('button', { name: /^Held sales/ })
  await tap(button('+ Charger, cover or other item'))
  typeText(screen.getByLabelText('Item'), 'Cover')
  typeText(screen.getByLabelText('Unit price'), '300')
  await tap(button('Complete sale'))
  const [sale] = requestsTo(requests, 'POST /sales')
  expect(sale!.body).not.toHaveProperty('held_sale_id')
  expect(sale!.headers).not.toMatchObject({ 'Idempotency-Key': 'h' })
})

test('a resumed sale that was completed offline is no longer listed on this device', async () => {
  clearOutbox()
  onTestFinished(clearOutbox)
  mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass], walkIn: true } })],
    'POST /sales': dropConnection,
  })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await tap(button('Complete sale'))
  await screen.findByText(/^Sale saved/)
  expect(screen.queryByRole('button', { name: /^Held sales/ })).toBeNull()
})

test('resuming a held sale first holds the current sale, and takes over none of its input', async () => {
  const answers: MockAnswers = {
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass] } })],
    'POST /sales/held': refusal(500),
  }
  const requests = mockServer(answers)
  presetDrafts('sale.', { lines: [saleLineOf(aUnit())], party: aParty(), cashGiven: '50000' })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await within(screen.getByRole('dialog')).findByRole('alert')

  delete answers['POST /sales/held']
  await tap(button('Resume'))
  await screen.findByText(/^Sale held/)
  expect(requestsTo(requests, 'POST /sales/held')[1]!.body).toMatchObject({
    label: 'Ali',
    total: 45_000,
    items: 1,
  })
  expect([total(), values('Cash given by the customer')]).toEqual(['Rs. 200', ['']])
})

test('a resumed sale ignores fields that a held sale must not set, such as a permitted loss or a bill to replace', async () => {
  const { lossOk, replaces, reason, cashGiven } = newSaleDraft()
  const forbiddenFields = {
    lossOk: true,
    replaces: { id: 'bill' },
    reason: 'Typed wrong',
    cashGiven: '9',
    key: 'sent',
  }
  const cart = { lines: [], misc: [glass], discount: '50', ...forbiddenFields }
  const { draft: bill } = await resumeHeldSale(aRecord(HeldSale, { cart }))
  expect(bill).toMatchObject({ misc: [glass], discount: '50', lossOk, replaces, reason, cashGiven })
  expect(bill).not.toHaveProperty('key')
})

test('the items of a resumed sale have their current prices, except for prices entered by the user', async () => {
  const held = { ...glass, accessory_id: 'glass', priced_for: null, min_price: 150 }
  const misc = [
    { ...held, auto: true },
    { ...held, key: 'typed', accessory_id: 'typed' },
  ]
  mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc } })],
    'GET /accessories/:id/price': aRecord(ItemSalePrice, { price: 260, qty: 2 }),
  })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await waitFor(() => expect(values('Unit price')).toEqual(['260', '200']))
})

test('a sale stays on the screen if holding it fails, and is held under the customer’s name by default', async () => {
  const answers: MockAnswers = { 'POST /sales/held': refusal(500) }
  const requests = mockServer(answers)
  await openWith({ lines: [saleLineOf(aUnit())], party: aParty() })
  await tap(button('Hold sale'))
  typeText(screen.getByLabelText(/^Name to find it/), ' ')
  await tap(button('Hold'))
  expect(total()).toBe('Rs. 45,000')
  delete answers['POST /sales/held']
  await tap(button('Hold'))
  await screen.findByText(/^Sale held/)
  expect(requestsTo(requests, 'POST /sales/held')[1]!.body).toMatchObject({
    label: 'Ali',
    total: 45_000,
    items: 1,
  })
  expect(screen.queryByTestId('cart-line')).toBeNull()
})

test('a resumed sale has its due date and installment plan, but not the cash given by the customer', async () => {
  let cart: HeldSale['cart']
  mockServer({
    'GET /sales/held': () => (cart ? [aRecord(HeldSale, { id: 'h', cart })] : []),
    'POST /sales/held': ({ body }) => {
      cart = (body as HeldSale).cart
      return aRecord(HeldSale, { id: 'h', cart })
    },
    'GET /devices/:id': aUnit(),
    // The customer has paid an advance since the sale was held.
    'GET /parties/:id': aParty({ balance: -3_000 }),
  })
  const { inst } = newSaleDraft()
  const terms = { dueDate: '2027-01-10', inst: { ...inst, on: true, months: '3', gName: 'Rafiq' } }
  await openWith({
    lines: [saleLineOf(aUnit())],
    party: aParty(),
    paidNow: '15000',
    cashGiven: '50000',
    ...terms,
  })
  await tap(button('Hold sale'))
  await tap(button('Hold'))
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  expect(values("Guarantor's name")).toEqual(['Rafiq'])
  expect(screen.getByText(/^Rs. 30,000 over 3 months/)).toBeTruthy()
  screen.getByText(/^You already hold Rs. 3,000 of his money/)
  expect((await resumeHeldSale({ id: 'h', cart: cart! })).draft).toMatchObject(terms)
  expect(cart!).not.toHaveProperty('cashGiven')
})

const savedSale = aRecord(Sale, {
  no: 'INV-000007',
  created_by_name: 'Salman',
  payment: { method: 'online', bank: 'HBL', reference: '4711' },
  party_id: 'ali',
  tax_rate: 10,
  total: 50_750,
  paid: 20_200,
  paid_for_rest: 20_000,
  discount: 20,
  due_date: '2027-01-10',
  lines: [
    aRecord(SaleLine, {
      device_id: 'a15',
      unit_price: 45_000,
      tax_rate: 10,
      warranty_days: 30,
      net_total: 49_500,
      accessories_given: ['cable'],
    }),
    aRecord(SaleLine, {
      id: 'cables',
      accessory_id: 'cable',
      description: 'Cable',
      qty: 2,
      unit_price: 500,
      tax_rate: 5,
      net_total: 1050,
    }),
    aRecord(SaleLine, {
      description: 'Glass',
      qty: 1,
      unit_price: 200,
      discount: 20,
      net_total: 200,
      returned_at: '2026-01-01T00:00:00.000Z',
    }),
  ],
})

const boxItems = (['box', 'cable'] as const).map((kind) =>
  aRecord(DeviceAccessory, { kind, came_with: true }),
)

test('an edit opens only with complete data, and a retry after a lost answer reuses the idempotency key', async () => {
  const answers: MockAnswers = {
    'GET /sales/:id': savedSale,
    'GET /sales/held': [aRecord(HeldSale, {})],
    'GET /devices': [aUnit({ id: 'next', model_name: 'Note 9' })],
    'GET /devices/:id': ({ params }) => aUnit({ id: params.id!, accessories: boxItems }),
    // The item's present tax rate. The item was sold at 5 %, and the edit keeps that rate.
    'GET /accessories/:id': aRecord(AccessoryItem, { tax_rate: 18 }),
    'GET /parties/:id': refusal(500),
    'POST /sales/:id/replace': dropConnection,
  }
  const requests = mockServer(answers)
  await open('?replace=old')
  await screen.findByTestId('load-error')
  expect(screen.queryByRole('button', { name: 'Complete sale' })).toBeNull()
  answers['GET /parties/:id'] = aParty()
  await tap(button('Try again'))
  await screen.findByText(/^Editing bill INV-000007/)
  expect(total()).toBe('Rs. 50,550')
  expect(screen.queryByRole('button', { name: /^(Hold sale|Held sales)/ })).toBeNull()
  expect(isDisabled(button('Complete sale'))).toBe(true)

  typeText(screen.getByLabelText('Reason'), ' Wrong price ')
  await tap(button('Complete sale'))
  within(screen.getByRole('dialog')).getByText('Salman')
  await tap(button('Confirm and make the bill'))
  delete answers['POST /sales/:id/replace']
  await tap(button('Confirm and make the bill'))
  await screen.findByText('Sale complete')
  screen.getByText('/sale/new')
  const [lost, answered] = requestsTo(requests, 'POST /sales/:id/replace')
  expect(answered!.headers['Idempotency-Key']).toBe(lost!.headers['Idempotency-Key'])
  expect(answered!.body).toMatchObject({
    reason: 'Wrong price',
    discount: 0,
    total: 50_550,
    paid: 20_000,
    payment: savedSale.payment,
    due_date: '2027-01-10',
    devices: [{ device_id: 'a15', warranty_days: 30, accessories_given: ['cable'] }],
    misc: [{ accessory_id: 'cable', qty: 2 }],
  })

  await tap(button('Another sale'))
  await tap(button(/Note 9/))
  await tap(screen.getByRole('checkbox', { name: /^Walk-in/ }))
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  expect(requestsTo(requests, 'POST /sales')).toMatchObject([
    { body: { party_id: null, paid: 45_000, tax_rate: 0 } },
  ])
})

test('if another user has already edited the sale, saving is rejected and unsaved input is kept', async () => {
  mockServer({
    'GET /sales/:id': savedSale,
    'GET /devices/:id': aUnit(),
    'GET /accessories/:id': aRecord(AccessoryItem, { tax_rate: 5 }),
    'GET /parties/:id': aParty(),
    'POST /sales/:id/replace': refusal(409, 'preview_stale'),
  })
  await open('?replace=old')
  typeText(await screen.findByLabelText('Reason'), 'Wrong price')
  typeText(screen.getAllByLabelText('Unit price').at(-1)!, '480')
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  await tap(button('Close'))
  screen.getByText('English preview_stale')
  expect([...values('Reason'), ...values('Unit price')]).toEqual(['Wrong price', '480'])
  cleanup()
  await open('?replace=old')
  await screen.findByText(/^Editing bill/)
  expect(values('Reason'), 'a reload must discard the unsaved input and open the saved bill').toEqual([''])
})

const online = { method: 'online', bank: 'HBL', reference: 'TID 9' } as const
const remittance = {
  method: 'remittance',
  currency: 'SAR',
  country: 'Saudi Arabia',
  foreign_amount: 600,
  rate: 75,
  sender_name: 'Usman',
  service: 'Bank',
  reference: '77',
} as const
test.each([
  { how: 'in the bank', payment: online, paid_for_rest: 45_000 },
  { how: 'in part in the bank', payment: online, paid_for_rest: 20_000 },
  { how: 'from abroad', payment: remittance, paid_for_rest: 45_000 },
  {
    how: 'from abroad, also for goods that came back,',
    payment: { ...remittance, foreign_amount: 800 },
    paid_for_rest: 45_000,
    paid_for_returned: 15_000,
  },
  { how: 'in cash', payment: undefined, paid_for_rest: 45_000 },
])('an edit doesn’t change a payment that was made $how, and shows the original salesman', async (money) => {
  const { payment, paid_for_rest, paid_for_returned = 0 } = money
  const lines = [aRecord(SaleLine, { device_id: 'a15', unit_price: 45_000, net_total: 45_000 })]
  const requests = mockServer({
    'GET /sales/:id': aRecord(Sale, {
      ...{
        party_id: 'ali',
        created_by_name: 'Sajid',
        paid: paid_for_rest,
        paid_for_rest,
        paid_for_returned,
        lines,
      },
      payment: payment ?? null,
    }),
    'GET /devices/:id': aUnit(),
    'GET /parties/:id': aParty({ balance: 45_000 - paid_for_rest }),
  })
  await open('?replace=old')
  typeText(await screen.findByLabelText('Reason'), 'Wrong warranty')
  await tap(button('Complete sale'))
  screen.getByText('Sajid')
  await tap(button('Confirm and make the bill'))
  const { payment: how, paid } = requestsTo(requests, 'POST /sales/:id/replace')[0]!.body as SaleRequest
  expect([how, paid]).toEqual([payment, paid_for_rest])
})

test('opening a sale from the menu during an edit starts an empty sale', async () => {
  mockServer({ 'GET /sales/:id': savedSale, 'GET /devices/:id': aUnit(), 'GET /parties/:id': aParty() })
  await openScreen(
    <>
      <Link to="/sale/new">Menu</Link>
      <SaleWizard />
    </>,
    'owner',
    '/sale/new?replace=old',
  )
  await screen.findByText(/^Editing bill INV-000007/)
  await tap(screen.getByText('Menu'))
  expect(screen.queryByText(/^Editing bill/)).toBeNull()
  expect(screen.queryByTestId('cart-line')).toBeNull()
})

test('the URL of a sale can preset a phone and a customer, but opens no edit for a salesman', async () => {
  const requests = mockServer({ 'GET /devices/:id': aUnit(), 'GET /parties/:id': aParty({ name: 'Usman' }) })
  await open('?replace=old&device=a15&party=ali', 'salesman')
  await screen.findByText('Usman')
  expect(total()).toBe('Rs. 45,000')
  expect(requestsTo(requests, 'GET /sales/:id')).toEqual([])
})

test('a price entered while the item’s price is loading isn’t overwritten', async () => {
  let arrive = () => {}
  const requests = mockServer({
    'GET /barcodes/lookup': lookupAnswer({ item: cable, sellable: true }),
    'GET /accessories/:id/price': () =>
      new Promise((resolve) => {
        arrive = () => resolve(aRecord(ItemSalePrice, { qty: 2, price: 310 }))
      }),
  })
  await openWith({ misc: [glass], walkIn: true })
  await scan('CABLE-01')
  await waitFor(() => expect(requestsTo(requests, 'GET /accessories/:id/price')).toHaveLength(1))
  typeText(screen.getAllByLabelText('Unit price')[1]!, '450')
  await act(async () => arrive())
  expect(values('Unit price')).toEqual(['200', '450'])
})

test.each([{ customer: 'the same customer' }, { customer: 'another customer' }])(
  'a rejected offline sale that is corrected and saved for $customer leaves the waiting list',
  async ({ customer }) => {
    clearOutbox()
    onTestFinished(clearOutbox)
    const ali = aParty({ address: 'Model Town' })
    const answers: MockAnswers = {
      'GET /parties': [ali, aParty({ id: 'sana', name: 'Sana' })],
      'GET /parties/:id': ali,
      'GET /devices/:id': aUnit(),
      'POST /sales': dropConnection,
    }
    const requests = mockServer(answers)
    const sell = async () => {
      await tap(button('Complete sale'))
      await tap(button('Confirm and make the bill'))
    }
    const unchecked = { verification_status: 'pending' } as const
    await openWith({ lines: [saleLineOf(aUnit(unchecked))], party: ali, overrideReason: 'Known person' })
    await sell()
    const { id, createdAt } = useOutbox.getState().queue[0]!
    // The outbox stays on the device after the user has signed out, so it must not contain the cost or the customer's address.
    expect(JSON.stringify(useOutbox.getState().queue)).not.toMatch(/40000|Model Town/)
    useOutbox.getState().setError(id, 'Refused')
    cleanup()

    delete answers['POST /sales']
    answers['GET /devices/:id'] = aUnit({ asking_price: 55_000, ...unchecked })
    setOnline(true)
    await open(`?waiting=${id}`)
    expect(total()).toBe('Rs. 45,000')
    // A sale from the waiting list can't be held: otherwise it would exist twice.
    expect(screen.queryByRole('button', { name: /^(Hold sale|Held sales)/ })).toBeNull()
    typeText(screen.getByLabelText('Sold for (Rs)'), '44000')
    // The user reloads the page.
    cleanup()
    await open(`?waiting=${id}&step=2`)
    expect(total()).toBe('Rs. 44,000')
    screen.getByText(/^Correct it and save it here/)
    if (customer === 'another customer') {
      await tap(button('Change'))
      await tap(button(/^Sana/))
    }
    await sell()
    expect(useOutbox.getState().queue).toEqual([])
    const keys = requestsTo(requests, 'POST /sales').map(({ headers }) => headers['Idempotency-Key'])
    expect(keys).toEqual([id, id])
    // The sale is booked on the day when the customer took the goods, not on the day of the correction.
    expect(requestsTo(requests, 'POST /sales')[1]!.headers['X-Made-At']).toBe(createdAt)
  },
)

test('if the server doesn’t answer for ten seconds, the sale moves to the outbox, and taps are ignored until then', async () => {
  clearOutbox()
  onTestFinished(clearOutbox)
  mockServer()
  await openWith({ misc: [glass], walkIn: true })
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) =>
      new Promise((_, reject) => signal!.addEventListener('abort', reject)),
  )
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const isLocked = () => button('Accessory / watch').closest('.pointer-events-none') !== null
  fireEvent.click(button('Complete sale'))
  await act(() => vi.advanceTimersByTimeAsync(9_000))
  expect(isLocked()).toBe(true)
  await act(() => vi.advanceTimersByTimeAsync(1_000))
  expect(isLocked()).toBe(false)
  expect(useOutbox.getState().queue).toMatchObject([{ kind: 'sale', body: { paid: 200 } }])
  const notice = /^Sale saved. There is no internet, so its bill comes later/
  screen.getByText(notice)
  const { queue, setError } = useOutbox.getState()
  act(() => setError(queue[0]!.id, 'The day is closed'))
  expect(
    screen.queryByText(notice),
    'the notice "Sale saved" must disappear if the sale is rejected',
  ).toBeNull()
  act(() => setError(queue[0]!.id, null))
  screen.getByText(notice)
  await tapNow(button('+ Charger, cover or other item'))
  expect(
    screen.queryByText(notice),
    'the notice "Sale saved" must disappear when the next sale is started',
  ).toBeNull()
})

test('offline, free money on a khata is offered only until a queued sale or payment uses it', async () => {
  clearOutbox()
  const [ali, sana] = [aParty({ balance: -3_000 }), aParty({ id: 'sana', name: 'Sana', balance: -800 })]
  mockServer({
    'GET /parties': [ali, sana],
    'GET /parties/:id': ({ params }) => (params.id === 'ali' ? ali : sana),
    'POST /sales': dropConnection,
  })
  await openWith({ lines: [saleLineOf(aUnit())], party: ali })
  await tap(button('Take Rs. 42,000'))
  await tap(button('Complete sale'))
  await tap(button('Confirm and make the bill'))
  expect(useOutbox.getState().queue).toMatchObject([{ body: { party_id: ali.id, paid: 42_000 } }])

  await openWith({ misc: [glass] })
  await tap(button(/^Ali/))
  expect(screen.queryByText(/of his money is with you/)).toBeNull()
  expect(isDisabled(button('Complete sale'))).toBe(false)
  await tap(button('Change'))
  await tap(button(/^Sana/))
  screen.getByText('Rs. 800 of his money is with you')

  queuePayment('sana', 'out')
  await tap(button('Change'))
  await tap(button(/^Sana/))
  expect(screen.queryByText(/of his money is with you/)).toBeNull()
  // A sale that was already open doesn't offer the money either.
  await openWith({ misc: [glass], party: sana })
  expect(screen.queryByText(/of his money is with you/)).toBeNull()
})

test('a resumed sale doesn’t offer free money that a queued payment already uses', async () => {
  clearOutbox()
  onTestFinished(clearOutbox)
  const ali = aParty({ balance: -500 })
  mockServer({
    'GET /sales/held': [aRecord(HeldSale, { id: 'h', cart: { lines: [], misc: [glass], party: ali } })],
    'GET /parties/:id': ali,
  })
  queuePayment('ali', 'out')
  presetDrafts('sale.', { party: ali })
  await open()
  await tap(button(/^Held sales/))
  await tap(button('Resume'))
  await waitFor(() => expect(total()).toBe('Rs. 200'))
  expect(screen.queryByText(/of his money is with you/)).toBeNull()
})
