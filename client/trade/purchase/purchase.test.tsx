import { act, cleanup, screen, within } from '@testing-library/react'
import { lazy } from 'react'
import { Link, Route, Routes, useNavigate } from 'react-router'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { AccessoryItem, ItemRow } from '../../../contract/accessories/items.ts'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { Device } from '../../../contract/stock/devices.ts'
import { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import type { Role } from '../../../contract/users/users.ts'
import { setOnline } from '../../foundation/connection/online.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { presetDrafts } from '../../foundation/drafts.ts'
import { installScanListener } from '../../foundation/scan/scanner.ts'
import { newPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { blankDeviceLine } from '../../stock/form/line.ts'
import { aRecord } from '../../testing/blank.ts'
import { clearOutbox } from '../../testing/outbox.ts'
import { aParty } from '../../testing/records.ts'
import { scan } from '../../testing/scan.ts'
import { CurrentUrl, isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { dropConnection, type MockRequest, mockServer, refusal, signIn } from '../../testing/server.ts'
import { PurchaseDetailPage } from './bills/PurchaseDetailPage.tsx'
import { newPurchaseDraft, type PurchaseDraft } from './draft.ts'
import { PurchaseWizard } from './PurchaseWizard.tsx'
import { listInvalidFields, toPurchaseRequest, toReplacementRequest } from './request.ts'
import { loadPurchaseDraft } from './savedPurchase.ts'

const phone = { ...blankDeviceLine('356938035643809'), cost: '2000' }
const typedLine = (description: string, qty: string) => ({
  key: description,
  description,
  qty,
  unit_cost: '0.1',
})
const udhaar = newPaymentDraft('udhaar')
const online = { ...newPaymentDraft('online'), bank: 'JazzCash' }
const aDraft = (changes: Partial<PurchaseDraft>) => ({
  ...newPurchaseDraft(),
  party: aParty(),
  devices: [phone],
  ...changes,
})
const editedBill = (purchased_at = '') => ({
  id: 'bill',
  no: 'PUR-7',
  purchased_at,
  bill_token: 'seen',
})

describe('the purchase request', () => {
  test.each<[string, Partial<PurchaseDraft>, object]>([
    ['leaves out a line without a description', { misc: [typedLine(' ', '5')] }, { paid: 2000, misc: [] }],
    [
      'counts one piece if the quantity is empty',
      { misc: [typedLine('Bag', '')] },
      { paid: 2000.1, misc: [{ qty: 1 }] },
    ],
    [
      'has no floating-point error in the amount paid',
      { devices: [], misc: [typedLine('Bag', '3')] },
      { paid: 0.3 },
    ],
    [
      'sends the quantity in boxes if the item was bought in boxes',
      { misc: [{ ...typedLine('Cable', '2'), accessory_id: 'cable', unit: 'box', sizes: { box: 20 } }] },
      { misc: [{ qty: 2, unit: 'box' }] },
    ],
    [
      'converts an earlier purchase time from Pakistan time to UTC',
      { earlier: true, when: '2025-03-07T02:30' },
      { purchased_at: '2025-03-06T21:30:00.000Z' },
    ],
    [
      'pays only the extra costs if the discount is higher than the price',
      { discount: '9000', extraCosts: '50' },
      { paid: 50 },
    ],
    ['pays no more than the total', { payment: udhaar, paidNow: '3000' }, { paid: 2000 }],
    [
      'of an edited cash purchase pays the new total',
      { replaces: editedBill(), paidNow: '1500' },
      { paid: 2000 },
    ],
    [
      'contains the payment details of the part that is paid now',
      { payment: udhaar, paidNow: '5', partPay: online },
      { payment: { bank: 'JazzCash' } },
    ],
  ])('%s', (_, changes, sent) => expect(toPurchaseRequest(aDraft(changes))).toMatchObject(sent))

  test.each<[string, Partial<PurchaseDraft>]>([
    ['a total of 0', { discount: '2000' }],
    ['a quantity of 0', { misc: [typedLine('Bag', '0')] }],
    ['more paid than the total', { payment: udhaar, paidNow: '3000' }],
    ['a price without a description', { misc: [typedLine('Bag', '1'), typedLine('', '1')] }],
    ['an online payment without a bank', { payment: newPaymentDraft('online') }],
    ['an earlier purchase without a time', { earlier: true, when: '' }],
    ['a purchase time in the future', { earlier: true, when: '2999-01-01T10:00' }],
    ['an edit whose reason is too short', { replaces: editedBill(), reason: ' ab ' }],
  ])('has one validation error with %s', (_, changes) =>
    expect(listInvalidFields(aDraft(changes))).toHaveLength(1),
  )

  test('of an edit sends empty and unused fields as null', () => {
    const replaces = editedBill('2025-01-01T10:00:30.000Z')
    expect(toReplacementRequest(aDraft({ replaces, dueDate: '2030-01-01' }))).toMatchObject({
      reference: null,
      due_date: null,
    })
  })
})

const button = (name: string) => screen.getAllByRole<HTMLButtonElement>('button', { name }).at(-1)!
const posts = (requests: MockRequest[]) => requests.filter(({ method }) => method === 'POST')
const unitLine = (id: string, verification_status: PurchaseLine['verification_status']) =>
  aRecord(PurchaseLine, { id, device_id: id, device_label: id, verification_status })
/** The server's answers when the wizard saves a purchase. */
function purchaseAnswers(fields: Partial<Purchase>) {
  const purchase = aRecord(Purchase, { id: 'bill', ...fields })
  return { 'POST /purchases': purchase, 'GET /purchases/:id': purchase }
}
const open = (address: string, role: Role = 'owner') =>
  openScreen(
    <Routes>
      <Route path="/purchase/new" element={<PurchaseWizard />} />
      <Route path="/purchases/:id" element={<PurchaseDetailPage />} />
      <Route path="*" element={<CurrentUrl />} />
    </Routes>,
    role,
    address,
  )

function WayBack() {
  const navigate = useNavigate()
  return <button type="button" aria-label="Back" onClick={() => navigate(-1)} />
}

describe('the purchase wizard', () => {
  async function save(changes: Partial<PurchaseDraft>) {
    signIn()
    presetDrafts('purchase.', aDraft({ step: 1, chosen: true, ...changes }))
    await open('/purchase/new?step=2')
    await tap(button('Put in stock'))
    expect(isDisabled(button('Put in stock'))).toBe(true)
    await tap(screen.getByLabelText('I have checked: every detail is right'))
    await tap(button('Put in stock'))
  }
  const listOfferedChecks = () =>
    screen.getAllByTestId('bought-unit').map((card) => Boolean(within(card).queryByText('Check ID card now')))

  test('offers an ID check after a purchase from a dealer only for units that need one', async () => {
    mockServer(purchaseAnswers({ lines: [unitLine('laptop', 'not_required'), unitLine('used', 'pending')] }))
    await save({})
    expect(listOfferedChecks()).toEqual([false, true])
    expect(screen.queryByText('Check the phone is not stolen')).toBeNull()
  })

  test('offers to add several pieces only for a new phone, not while editing a phone on the bill', async () => {
    mockServer()
    signIn()
    presetDrafts('purchase.', aDraft({ step: 1, chosen: true }))
    await open('/purchase/new?step=2')
    const severalPieces = () => screen.queryByText('Several pieces of the same (same model, colour and cost)')
    await tap(screen.getByRole('button', { name: /^Edit/ }))
    expect([button('Save').type, severalPieces()]).toEqual(['submit', null])
    await tap(button('Close'))
    await tap(button('Add device'))
    expect([button('Add').type, severalPieces()]).toEqual(['submit', expect.anything()])
  })

  test('keeps the purchase if skipping an ID check fails, and still offers the check for that phone', async () => {
    const requests = mockServer({
      ...purchaseAnswers({ kind: 'walk_in', lines: [unitLine('a', 'pending'), unitLine('b', 'pending')] }),
      'POST /devices/:id/verification/override': ({ params }) =>
        params.id === 'b' ? dropConnection() : undefined,
    })
    await save({ kind: 'walk_in', skipCheck: true })
    expect(listOfferedChecks()).toEqual([false, true])
    expect(posts(requests)[1]!.body).toEqual({ reason: 'Known person, verification skipped by shopkeeper' })
    screen.getByText('Skipped, known person')
    screen.getByText('Check the phone is not stolen')
  })

  test('offers only the remaining ID checks after the first is completed, and is empty when opened from the menu', async () => {
    const bought = {
      id: 'bill',
      kind: 'walk_in',
      lines: [unitLine('a', 'pending'), unitLine('b', 'pending')],
    } as const
    const checked = [unitLine('a', 'clear'), unitLine('b', 'pending')]
    mockServer({
      'POST /purchases': aRecord(Purchase, { ...bought, lines: [...bought.lines] }),
      'GET /purchases/:id': () => aRecord(Purchase, { ...bought, lines: checked }),
    })
    signIn()
    presetDrafts('purchase.', aDraft({ step: 1, chosen: true, kind: 'walk_in' }))
    await openScreen(
      <>
        <Link to="/purchase/new">Menu</Link>
        <Routes>
          <Route path="/purchase/new" element={<PurchaseWizard />} />
          <Route path="*" element={<WayBack />} />
        </Routes>
      </>,
      'owner',
      '/purchase/new?step=2',
    )
    await tap(button('Put in stock'))
    await tap(screen.getByLabelText('I have checked: every detail is right'))
    await tap(button('Put in stock'))
    await tap(screen.getAllByText('Check ID card now').at(-1)!)
    await tap(button('Back'))
    expect(listOfferedChecks()).toEqual([false, true])
    await tap(screen.getByText('Menu'))
    screen.getByText('From a dealer')
  })

  test('shows "Stolen? Do not sell" for a flagged phone, and its ID check can’t be skipped', async () => {
    mockServer(purchaseAnswers({ kind: 'walk_in', lines: [unitLine('a', 'flagged')] }))
    await save({ kind: 'walk_in' })
    screen.getByText('Stolen? Do not sell')
    expect(isDisabled(button('Skip, I know this person'))).toBe(true)
  })

  test('says that a skipped ID check stays open if the device goes offline', async () => {
    mockServer()
    presetDrafts('purchase.', aDraft({ step: 1, kind: 'walk_in', skipCheck: true }))
    await open('/purchase/new?step=2')
    const countNotices = () => screen.queryAllByText(/the check stays open/).length
    expect(countNotices()).toBe(0)
    act(() => setOnline(false))
    expect(countNotices()).toBe(1)
  })

  test('puts an offline purchase in the outbox, and doesn’t skip its ID check', async () => {
    const requests = mockServer({ 'POST /purchases': dropConnection })
    await save({ kind: 'walk_in', skipCheck: true })
    expect(screen.getByTestId('address').textContent).toBe('/')
    expect(useOutbox.getState().queue).toMatchObject([
      // The label contains the goods and the price, so that the user recognises the purchase if the server rejects it later.
      { label: expect.stringMatching(/^Add stock · Rs. 2,000 · Ali · .*356938035643809$/) },
    ])
    expect(posts(requests)).toHaveLength(1)
  })

  test('queues an offline purchase once if the save button is tapped twice while the home screen is loading', async () => {
    clearOutbox()
    mockServer({ 'POST /purchases': dropConnection })
    presetDrafts('purchase.', aDraft({ step: 1 }))
    const Home = lazy(() => new Promise<never>(() => {}))
    await openScreen(
      <Routes>
        <Route path="/purchase/new" element={<PurchaseWizard />} />
        <Route path="/" element={<Home />} />
      </Routes>,
      'owner',
      '/purchase/new?step=2',
    )
    await tap(button('Put in stock'))
    await tap(screen.getByLabelText('I have checked: every detail is right'))
    const saveButton = button('Put in stock')
    await tap(saveButton)
    await tap(saveButton)
    expect(useOutbox.getState().queue).toHaveLength(1)
  })

  test('lists each phone in the review with its own IMEI and cost, and "Edit" opens its form', async () => {
    signIn()
    const devices = ['356938035643817', '356938035643825'].map((imei) => ({
      ...blankDeviceLine(imei),
      ...{ brand_name: 'Samsung', model_name: 'A15', cost: '2000' },
    }))
    presetDrafts('purchase.', aDraft({ step: 1, devices }))
    await open('/purchase/new?step=2')
    await tap(button('Put in stock'))
    const sheet = within(screen.getByRole('dialog'))
    expect(sheet.getAllByText(/^\d\./).map((head) => head.textContent)).toEqual([
      '1. Samsung A15',
      '2. Samsung A15',
    ])
    expect(sheet.getAllByText('Cost price')).toHaveLength(2)
    await tap(sheet.getAllByRole('button', { name: /^Edit/ })[1]!)
    expect(screen.getByLabelText<HTMLInputElement>('IMEI').value).toBe('356938035643825')
  })

  test('keeps the review open and shows the error if the server rejects the purchase', async () => {
    mockServer({ 'POST /purchases': refusal(409, 'duplicate_imei') })
    await save({})
    within(screen.getByRole('dialog')).getByText('English duplicate_imei')
  })

  test('loads all phones of a purchase in one request when the purchase is edited', async () => {
    sessionStorage.clear()
    const lines = ['a', 'b', 'c'].map((id) => unitLine(id, 'clear'))
    const requests = mockServer({
      'GET /purchases/:id': aRecord(Purchase, { id: 'bill', party_id: 'p', lines }),
      'GET /parties/:id': aParty(),
      'GET /devices': lines.map(({ id }) => aRecord(Device, { id, model_name: 'A15' })),
    })
    await open('/purchase/new?replace=bill')
    expect(await screen.findAllByText('A15')).toHaveLength(3)
    expect(requests.filter(({ address }) => address === 'GET /devices/:id')).toEqual([])
  })

  test('keeps the dealer, the cost of each phone and the bank of the partial payment in an edit without changes', async () => {
    signIn()
    const costs = { a: 12_000, b: 8_000 }
    const lines = Object.entries(costs).map(([id, cost]) => ({
      ...unitLine(id, 'clear'),
      ...{ qty: 1, unit_cost: cost, net_cost: cost, landed_cost: cost },
    }))
    const payment = { method: 'online', bank: 'JazzCash', reference: '4711' } as const
    mockServer({
      'GET /purchases/:id': aRecord(Purchase, { party_id: 'hamza', lines, payment, paid_for_rest: 5_000 }),
      'GET /parties/:id': ({ params }) => aParty({ id: params.id! }),
      'GET /devices/:id': ({ params }) => aRecord(Device, { id: params.id! }),
    })
    expect(toReplacementRequest((await loadPurchaseDraft('bill'))!)).toMatchObject({
      party_id: 'hamza',
      devices: [{ cost: 12_000 }, { cost: 8_000 }],
      paid: 5_000,
      payment,
    })
  })

  test('sets the paid amount to 0 if an edit changes a cash purchase to udhaar', async () => {
    const costs = { unit_cost: 900, net_cost: 900, landed_cost: 900 }
    const line = aRecord(PurchaseLine, { description: 'Cable', qty: 1, ...costs })
    mockServer({
      'GET /purchases/:id': aRecord(Purchase, {
        party_id: 'p',
        lines: [line],
        payment: null,
        paid_for_rest: 900,
      }),
      'GET /parties/:id': aParty(),
    })
    const draft = (await loadPurchaseDraft('bill'))!
    expect(toReplacementRequest(draft)).toMatchObject({ paid: 900 })
    expect(toReplacementRequest({ ...draft, payment: newPaymentDraft('udhaar') })).toMatchObject({ paid: 0 })
  })

  test('doesn’t open a purchase for editing if some of its data fails to load', async () => {
    sessionStorage.clear()
    mockServer({
      'GET /purchases/:id': aRecord(Purchase, { id: 'bill', party_id: 'p', lines: [unitLine('a', 'clear')] }),
      'GET /devices/:id': dropConnection,
    })
    await open('/purchase/new?replace=bill')
    screen.getByTestId('load-error')
    expect(screen.queryByText('From a dealer')).toBeNull()
  })

  test('shows the error and keeps unsaved input if another user has already edited the purchase', async () => {
    const line = aRecord(PurchaseLine, { description: 'Cable', qty: 1, unit_cost: 100, landed_cost: 100 })
    mockServer({
      'GET /purchases/:id': aRecord(Purchase, { id: 'bill', party_id: 'hamza', lines: [line] }),
      'GET /parties/:id': aParty({ id: 'hamza' }),
      'POST /purchases/:id/replace': refusal(409, 'already_replaced'),
    })
    await openScreen(<PurchaseWizard />, 'owner', '/purchase/new?replace=bill')
    typeText(await screen.findByLabelText('Reason'), 'Wrong')
    await tap(button('Put in stock'))
    await tap(screen.getByRole('checkbox', { name: /^I have checked/ }))
    await tap(button('Put in stock'))
    await tap(button('Close'))
    screen.getByText('English already_replaced')
    const reason = async () => (await screen.findByLabelText<HTMLInputElement>('Reason')).value
    expect(await reason()).toBe('Wrong')
    cleanup()
    await openScreen(<PurchaseWizard />, 'owner', '/purchase/new?replace=bill')
    expect(await reason(), 'a reload must discard the unsaved input and open the saved bill').toBe('')
  })

  test('starts a new purchase when opened from the menu during an edit', async () => {
    mockServer()
    presetDrafts('purchase.', aDraft({ step: 1, replaces: editedBill() }))
    await openScreen(
      <>
        <Link to="/purchase/new">Menu</Link>
        <PurchaseWizard />
      </>,
      'owner',
      '/purchase/new?replace=bill&step=2',
    )
    screen.getByText(/Editing bill PUR-7/)
    await tap(screen.getByText('Menu'))
    screen.getByText('From a dealer')
    expect(screen.queryByText(/Editing bill/)).toBeNull()
  })

  test.each([
    ['a phone shop opens the form for a phone', undefined, "Maker's barcode (optional)"],
    ['an accessory shop opens the form for an item', ['no_mobiles', 'accessories'], 'Name'],
  ])('adds scanned items to the bill; for an unknown code, %s', async (_, modules, asked) => {
    installScanListener()
    const item = {
      id: 'cable',
      name: 'Cable',
      name_ur: null,
      variant: null,
      sku: 'CABLE-01',
      qty: 3,
      price: 300,
    }
    mockServer({
      'GET /barcodes/lookup': ({ query }) =>
        aRecord(BarcodeLookup, query.code === item.sku ? { kind: 'item', item } : { kind: 'none' }),
      'GET /accessories/:id': aRecord(AccessoryItem, { id: 'cable', name: 'Cable', avg_cost: 150 }),
    })
    presetDrafts('purchase.', aDraft({ step: 1, devices: [] }))
    await openScreen(<PurchaseWizard />, 'owner', '/purchase/new?step=2')
    if (modules) act(() => useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules } } })))
    for (let times = 2; times--; ) await scan(item.sku)
    expect(await within(await screen.findByTestId('misc-line')).findByDisplayValue('2')).toBeTruthy()
    await scan('8901234567894')
    await screen.findByRole('dialog')
    screen.getByLabelText(asked)
  })

  test('asks for the colour if a scanned code belongs to two colours, and adds a piece for each scan', async () => {
    installScanListener()
    const colours = ['Black', 'White'].map((variant) =>
      aRecord(ItemRow, { id: variant, name: 'Cable', variant }),
    )
    mockServer({
      'GET /barcodes/lookup': aRecord(BarcodeLookup, { kind: 'items' }),
      'GET /accessories': colours,
    })
    presetDrafts('purchase.', aDraft({ step: 1, devices: [] }))
    await open('/purchase/new?step=2')
    // The second piece is scanned while the user is still asked about the first one.
    for (let times = 2; times--; ) await scan('6953156306300')
    for (let times = 2; times--; ) await tap(await screen.findByRole('button', { name: /White/ }))
    expect(await within(await screen.findByTestId('misc-line')).findByDisplayValue('2')).toBeTruthy()
  })

  test('adapts the suggested cost of an item to the pack size, but keeps a cost entered by the user', async () => {
    installScanListener()
    const cable = {
      id: 'cable',
      name: 'Cable',
      name_ur: null,
      variant: null,
      sku: 'CABLE-01',
      qty: 3,
      price: 800,
    }
    mockServer({
      'GET /barcodes/lookup': aRecord(BarcodeLookup, { kind: 'item', item: cable }),
      'GET /accessories/:id': aRecord(AccessoryItem, {
        id: 'cable',
        avg_cost: 333.33,
        units: { piece: 1, dozen: 12, box: 10, carton: 120 },
      }),
    })
    presetDrafts('purchase.', aDraft({ step: 1, devices: [] }))
    await open('/purchase/new?step=2')
    await scan(cable.sku)
    const cost = await screen.findByLabelText<HTMLInputElement>('Unit cost')
    expect(cost.value).toBe('333.33')
    await tap(button('Dozen ×12'))
    expect(cost.value).toBe('4,000')
    typeText(cost, '4800')
    await tap(button('Piece'))
    expect(cost.value).toBe('4,800')
  })

  describe('scanning an item', () => {
    const cable = aRecord(ItemRow, { id: 'cable', name: 'Cable', sku: 'CABLE-01', avg_cost: 150 })
    const lookup = {
      id: 'cable',
      name: 'Cable',
      name_ur: null,
      variant: null,
      sku: 'CABLE-01',
      qty: 3,
      price: 300,
    }
    const answers = {
      'GET /barcodes/lookup': ({ query }: MockRequest) =>
        aRecord(BarcodeLookup, query.code === cable.sku ? { kind: 'item', item: lookup } : { kind: 'none' }),
      'GET /accessories/:id': aRecord(AccessoryItem, { id: 'cable', name: 'Cable', avg_cost: 150 }),
    }
    const findTwoCables = async () =>
      within(await screen.findByTestId('misc-line')).findByDisplayValue<HTMLInputElement>('2')
    beforeEach(() => {
      installScanListener()
      sessionStorage.clear()
    })

    test('during the review adds the item to the bill, and the bill must be confirmed again', async () => {
      mockServer(answers)
      presetDrafts('purchase.', aDraft({ step: 1, chosen: true }))
      await open('/purchase/new?step=2')
      await tap(button('Put in stock'))
      const checked = () => screen.getByRole<HTMLInputElement>('checkbox', { name: /I have checked/ })
      await tap(checked())
      expect(isDisabled(button('Put in stock'))).toBe(false)
      await scan(cable.sku)
      await within(screen.getByRole('dialog')).findByText('Cable')
      expect(isDisabled(button('Put in stock'))).toBe(true)
    })

    test('while the purchase is being saved has no effect', async () => {
      let answer = () => {}
      const saved = new Promise<void>((resolve) => {
        answer = resolve
      })
      const requests = mockServer({
        ...answers,
        'POST /purchases': async () => {
          await saved
          return aRecord(Purchase, { id: 'bill', lines: [] })
        },
      })
      presetDrafts('purchase.', aDraft({ step: 1, chosen: true }))
      await open('/purchase/new?step=2')
      await tap(button('Put in stock'))
      await tap(screen.getByLabelText('I have checked: every detail is right'))
      await act(async () => button('Put in stock').click())
      await scan(cable.sku)
      expect(requests.filter(({ address }) => address === 'GET /barcodes/lookup')).toEqual([])
      await act(async () => answer())
      await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    })

    test('while offline finds an item that is cached on the device', async () => {
      mockServer({ 'GET /accessories': [cable] })
      presetDrafts('purchase.', aDraft({ step: 1, devices: [], chosen: true }))
      await open('/purchase/new?step=2')
      await tap(screen.getByText('Add accessory / watch'))
      await tap(button('Close'))
      mockServer({}, dropConnection)
      for (const code of [cable.sku, cable.sku]) await scan(code)
      await findTwoCables()
      expect(screen.queryByRole('dialog')).toBeNull()
    })
  })

  test('opens a new purchase instead of an edit for a salesman, with a customer as seller if the URL has an IMEI', async () => {
    sessionStorage.clear()
    const requests = mockServer()
    await open('/purchase/new?replace=bill&code=356938035643809', 'salesman')
    screen.getByText('Who is selling the phone?')
    expect(requests.map(({ address }) => address)).not.toContain('GET /purchases/:id')
  })
})

describe('the purchase page', () => {
  const bill = aRecord(Purchase, { id: 'bill', party_name: 'Hamza', total: 100_000, paid: 60_000 })

  test.each([
    ['salesman', 'a purchase', bill, []],
    ['owner', 'a voided purchase', { ...bill, status: 'voided' }, []],
    [
      'owner',
      'a purchase in an exchange',
      { ...bill, exchange_id: 'swap' },
      ['Delete this exchange', 'Change what was paid'],
    ],
    [
      'manager',
      'a purchase',
      bill,
      [
        'Edit this bill (phones, costs, payment)',
        'Delete this bill',
        'Change what was paid',
        'Change dealer / customer',
      ],
    ],
  ] as const)('shows the %s only the allowed actions for %s', async (role, _, purchase, offered) => {
    mockServer({ 'GET /purchases/:id': purchase })
    await open('/purchases/bill', role)
    expect(
      screen.queryAllByRole('button', { name: /^(Edit|Delete|Change) / }).map((one) => one.textContent),
    ).toEqual(offered)
  })

  test('shows the bank and number of the cheque that paid the purchase', async () => {
    const payment = { method: 'cheque', bank: 'Meezan', reference: '004512' } as const
    mockServer({ 'GET /purchases/:id': { ...bill, payment } })
    await open('/purchases/bill', 'owner')
    screen.getByText('Cheque · Meezan · 004512')
  })

  test('explains that the seller of a phone from an exchange can’t be changed, and opens no dialog', async () => {
    mockServer({ 'GET /purchases/:id': { ...bill, exchange_id: 'swap' } })
    await open('/purchases/bill?change=1')
    expect(screen.queryByRole('dialog')).toBeNull()
    screen.getByText(/Delete the exchange and enter it anew/)
  })

  test.each([
    { unit: 'wasn’t returned yet', returned_at: null, sheets: 1 },
    { unit: 'was already returned', returned_at: '2026-01-02T10:00:00.000Z', sheets: 0 },
  ])('opens $sheets dialogs if the URL asks to return a phone that $unit', async (asked) => {
    const lineOf = (id: string) => aRecord(Purchase.shape.lines.element, { id, device_id: id })
    const lines = [{ ...lineOf('a15'), returned_at: asked.returned_at }, lineOf('a06')]
    mockServer({ 'GET /purchases/:id': { ...bill, lines } })
    await open('/purchases/bill?return=a15')
    expect(screen.queryAllByRole('dialog')).toHaveLength(asked.sheets)
  })

  test('names the payment that blocks a change of the seller', async () => {
    mockServer({
      'GET /purchases/:id': bill,
      'GET /parties': [aParty({ id: 'ali', name: 'Ali' })],
      'POST /purchases/:id/party': () =>
        refusal(409, 'blocked', { blockers: [{ code: 'later_payment', ref: 'PAY-7', amount: 500 }] }),
    })
    await open('/purchases/bill?change=1')
    await tap(await screen.findByRole('button', { name: /^Ali/ }))
    typeText(screen.getByLabelText('Reason'), 'Wrong dealer')
    await tap(button('Save'))
    await screen.findByText(/PAY-7.* Delete that payment first/)
  })

  test('accepts a corrected paid amount only if the amount has changed and isn’t above the maximum', async () => {
    const requests = mockServer({
      'GET /purchases/:id': bill,
      'GET /purchases/:id/paid': { paid_at_purchase: 50_000, max_at_purchase: 90_000, paid_later: 10_000 },
    })
    await open('/purchases/bill?paid=1')
    typeText(await screen.findByLabelText('Reason'), 'Was udhaar')
    for (const amount of ['50000', '90001']) {
      typeText(screen.getByLabelText('Really paid at the purchase'), amount)
      expect(button('Save').disabled).toBe(true)
    }
    await tap(button('Paid in full'))
    await tap(button('Cheque'))
    expect(button('Save').disabled).toBe(true)
    await tap(button('Nothing paid (all udhaar)'))
    screen.getByText("Rs. 50,000 goes back into the money account; Hamza's khata: Rs. 50,000 more to give.")
    await tap(button('Save'))
    expect(posts(requests).map(({ body }) => body)).toEqual([{ paid_now: 0, reason: 'Was udhaar' }])
  })

  test('shows no form for the paid amount if nothing was paid at the purchase and nothing is owed', async () => {
    mockServer({
      'GET /purchases/:id': bill,
      'GET /purchases/:id/paid': { paid_at_purchase: 0, max_at_purchase: 0, paid_later: 100_000 },
    })
    await open('/purchases/bill?paid=1')
    await screen.findByText(/there is nothing to change/)
    expect(screen.queryByLabelText('Reason')).toBeNull()
  })
})
