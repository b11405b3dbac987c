import { act, fireEvent, screen, within } from '@testing-library/react'
import { Link, Route, Routes, useNavigate } from 'react-router'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ItemRow } from '../../contract/accessories/items.ts'
import { LabTrip } from '../../contract/repairs/labs.ts'
import { PublicRepairStatus, RepairJob, RepairRow } from '../../contract/repairs/repairs.ts'
import type { Role } from '../../contract/users/users.ts'
import { refreshShopData } from '../foundation/connection/queries.ts'
import { localDate } from '../foundation/format/index.ts'
import { aRecord } from '../testing/blank.ts'
import { aParty } from '../testing/records.ts'
import { CurrentUrl, isDisabled, openScreen, tap, typeText } from '../testing/screen.tsx'
import { dropConnection, type MockAnswers, type MockRequest, mockServer, refusal } from '../testing/server.ts'
import { RepairStatusPage } from './link/RepairStatusPage.tsx'
import { NewRepairPage, RepairDetailPage, RepairsPage } from './pages.ts'

const button = (name: string | RegExp) => screen.getAllByRole('button', { name }).at(-1)!
const writes = (requests: MockRequest[]) => requests.filter(({ method }) => method !== 'GET')

async function openJob(job: Partial<RepairJob>, answers: MockAnswers = {}, role: Role = 'owner') {
  const repair = aRecord(RepairJob, { id: 'job', party_id: 'zain', status: 'repaired', ...job })
  const requests = mockServer({
    'GET /repairs/:id': repair,
    'POST /repairs/:id/deliver': undefined,
    ...answers,
  })
  await openScreen(
    <>
      <Routes>
        <Route path="/repairs/:id" element={<RepairDetailPage />} />
        <Route path="*" element={null} />
      </Routes>
      <CurrentUrl />
    </>,
    role,
    '/repairs/job',
  )
  return requests
}

function BackButton() {
  const navigate = useNavigate()
  return <button type="button" aria-label="Back" onClick={() => navigate(-1)} />
}

test('ready phones are listed first, also those that are too old for the first page of all repairs', async () => {
  const row = (id: string, more: Partial<RepairRow>) =>
    aRecord(RepairRow, { id, device_desc: `Phone ${id}`, ...more })
  const [a, ready, c] = [
    row('a', { estimate: 400 }),
    row('b', { status: 'repaired', total: 250, estimate: 400 }),
    row('c', {}),
  ]
  mockServer({ 'GET /repairs': ({ query }) => (query.open_only === 'true' ? [a, ready, c] : [a, c]) })
  await openScreen(<RepairsPage />, 'salesman')
  const readRows = () =>
    screen
      .getAllByRole('button', { name: /^Phone/ })
      .map((button) => button.textContent)
      .join('|')
  // A repair without a bill shows its estimate.
  expect(readRows()).toMatch(/^Phone b.*250\|Phone a.*400\|Phone c/)
  expect([screen.queryByText('Repair reports'), screen.queryByTestId('bill-delete')]).toEqual([null, null])
  await tap(button('All'))
  expect(readRows()).toMatch(/^Phone b.*\|Phone a.*\|Phone c[^|]*$/)
})

test.each([
  { status: 'received', says: /Total\D*5,000/ },
  { status: 'delivered', says: /Total\D*0\D/ },
  { status: 'returned_unrepaired', says: /Total\D*0\D/ },
] as const)('a repair with status $status and no bill shows $says', async ({ status, says }) => {
  await openJob({ status, estimate: 5_000 })
  expect(screen.getByTestId('repair-bill').textContent).toMatch(says)
})

test.each([
  { books: { qty: 0, fitted: 1 }, isAsked: true },
  { books: { qty: 1, fitted: 1 }, isAsked: false },
])(
  'returning the shop’s own phone from repair asks for a part’s purchase only if the part isn’t in stock: $isAsked',
  async ({ books, isAsked }) => {
    const parts = [{ description: 'Battery', accessory_id: 'battery', qty: 1, unit_price: 900 }]
    const items = [
      aRecord(ItemRow, { id: 'battery', ...books }),
      aRecord(ItemRow, { id: 'cable', fitted: 2 }),
    ]
    await openJob({ parts, party_id: null }, { 'GET /accessories': items })
    await tap(button('Back from repair'))
    expect(document.body.textContent!.includes('Not in your stock: Battery. Enter the purchase')).toBe(
      isAsked,
    )
  },
)

test('a repair form left open overnight still suggests tomorrow as the promised date', async () => {
  mockServer()
  await openScreen(<NewRepairPage />)
  const readPromisedDay = () => [
    screen.getByRole('button', { name: 'Tomorrow', pressed: true }).textContent,
    screen.getByLabelText<HTMLInputElement>('Date').value,
  ]
  expect(readPromisedDay()).toEqual(['Tomorrow', localDate(1)])
  const dayAfter = localDate(2)
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  act(() => void document.dispatchEvent(new Event('visibilitychange')))
  expect(readPromisedDay()).toEqual(['Tomorrow', dayAfter])
})

test('a repair that couldn’t be saved keeps its input while the user visits the sale page', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null)
  const requests = mockServer({
    'GET /parties': [aParty()],
    'GET /repairs/fault-codes': [{ code: 'screen', en: 'Screen', ur: 'اسکرین' }],
    'POST /repairs': dropConnection,
    'GET /repairs/:id/job-sheet': refusal(404, 'not_found'),
  })
  await openScreen(
    <>
      <Link to="/sale/new">Sell</Link>
      <Routes>
        <Route path="/repairs/new" element={<NewRepairPage />} />
        <Route path="/sale/new" element={<BackButton />} />
        <Route path="*" element={null} />
      </Routes>
    </>,
    'salesman',
    '/repairs/new',
  )
  await tap(button(/^Ali/))
  typeText(screen.getByLabelText(/^Phone name/), 'Oppo A57')
  await tap(button('Screen'))
  await tap(button(/^IMEI, things left/))
  await tap(button('Charger'))
  await tap(screen.getByText("Shop's technician"))
  await tap(button(/^Save and print/))
  await tap(screen.getByText('Sell'))
  expect(screen.queryByLabelText(/^Phone name/)).toBeNull()
  await tap(button('Back'))
  screen.getByRole('button', { name: 'Charger', pressed: true })
  await tap(button(/^Save and print/))
  const [first, second] = writes(requests)
  expect(second).toMatchObject({
    body: { party_id: 'ali', device_desc: 'Oppo A57', fault_codes: ['screen'] },
  })
  expect(second!.headers['Idempotency-Key']).toBe(first!.headers['Idempotency-Key'])
})

test('returning to the form while a repair is being saved opens the saved repair, sent to its lab only once', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null)
  let answer = (_: { id: string; no: string }) => {}
  const requests = mockServer({
    'GET /parties': [aParty(), aParty({ id: 'chip', name: 'Chip Masters', kinds: ['technician'] })],
    'GET /repairs/fault-codes': [{ code: 'screen', en: 'Screen', ur: 'اسکرین' }],
    'POST /repairs': () => new Promise((resolve) => (answer = resolve)),
    'POST /repairs/:id/lab': { id: 'trip' },
    'GET /repairs/:id/job-sheet': refusal(404, 'not_found'),
  })
  await openScreen(
    <>
      <Link to="/sale/new">Sell</Link>
      <Routes>
        <Route path="/repairs/new" element={<NewRepairPage />} />
        <Route path="*" element={<BackButton />} />
      </Routes>
      <CurrentUrl />
    </>,
    'salesman',
    '/repairs/new',
  )
  await tap(button(/^Ali/))
  typeText(screen.getByLabelText(/^Phone name/), 'Oppo A57')
  await tap(button('Screen'))
  await tap(screen.getByText('Outside lab / technician'))
  await tap(button(/^Chip Masters/))
  // Save, leave the form and return to it before the server has answered.
  for (const find of [() => button(/^Save and print/), () => screen.getByText('Sell'), () => button('Back')])
    await act(async () => void fireEvent.click(find()))
  await screen.findByLabelText(/^Phone name/)
  await act(async () => answer({ id: 'job', no: 'R-000007' }))
  await screen.findByText('/repairs/job')
  expect(writes(requests).map(({ address }) => address)).toEqual(['POST /repairs', 'POST /repairs/:id/lab'])
})

test('if sending a new repair to the lab fails, Save repeats only this step and creates no second repair', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null)
  let tries = 0
  const requests = mockServer({
    'GET /parties': [aParty(), aParty({ id: 'chip', name: 'Chip Masters', kinds: ['technician'] })],
    'GET /repairs/fault-codes': [
      { code: 'battery', en: 'Battery', ur: 'بیٹری' },
      { code: 'screen', en: 'Screen', ur: 'اسکرین' },
    ],
    'POST /repairs': { id: 'job', no: 'R-000007' },
    'POST /repairs/:id/lab': () => (tries++ ? { id: 'trip' } : refusal(422, 'not_a_lab')),
    'GET /repairs/:id/job-sheet': refusal(404, 'not_found'),
  })
  await openScreen(
    <>
      <NewRepairPage />
      <CurrentUrl />
    </>,
  )
  await tap(button(/^Ali/))
  typeText(screen.getByLabelText(/^Phone name/), 'Oppo A57')
  await tap(button('Screen'))
  typeText(screen.getByLabelText(/^Other problem/), 'fell in tea')
  typeText(screen.getByLabelText(/^Likely cost/), '2500')
  typeText(screen.getByLabelText(/^Advance/), '400')
  await tap(screen.getByText('Outside lab / technician'))
  expect(isDisabled(button(/^Save and print/))).toBe(true)
  await tap(button(/^Chip Masters/))
  typeText(screen.getByLabelText(/^Lab's price/), '900')
  await tap(button(/^Save and print/))
  await screen.findByText(/saved as R-000007/)
  await tap(button(/^Save and print/))
  await screen.findByText('/repairs/job')
  const labRequest = {
    address: 'POST /repairs/:id/lab',
    body: { lab_party_id: 'chip', problem: 'Screen, fell in tea', quoted_cost: 900 },
  }
  expect(writes(requests)).toMatchObject([
    { address: 'POST /repairs', body: { party_id: 'ali', estimate: 2_500, advance: 400 } },
    labRequest,
    labRequest,
  ])
})

test.each([
  {
    rule: 'says that the unpaid rest goes to the customer’s khata',
    job: { total: 3_000 },
    typed: '2000',
    paid: 2_000,
    says: /rest goes to/,
  },
  {
    rule: 'says that the shop owes the customer the rest of his advance',
    job: { total: 300, advance: 500 },
    paid: 0,
    says: /owes the customer Rs. 200/,
  },
  {
    rule: 'starts with the earlier payment if the repair was reopened',
    job: { total: 3_000, advance: 500, taken_before: 700 },
    paid: 700,
    says: /rest goes to/,
  },
  {
    rule: 'says that the rest of the advance lowers the customer’s debt',
    job: { total: 300, advance: 500, khata: -16_500 },
    paid: 0,
    says: /^Rs. 200 .* taken off what he owes/,
  },
  {
    rule: 'shows how much khata credit the customer has left',
    job: { total: 300, khata: 500 },
    paid: 0,
    says: /owes .* Rs. 200/,
  },
  {
    rule: 'asks for an outside technician’s cost if the phone is the shop’s own',
    job: { total: 3_000, party_id: null },
    paid: 0,
    says: /outside technician/,
  },
  {
    rule: 'shows the part of the bill that doesn’t raise the cost of the shop’s own phone',
    job: {
      party_id: null,
      parts: [
        { description: 'Glass', accessory_id: null, qty: 2, unit_price: 1_000 },
        { description: 'Battery', accessory_id: 'battery', qty: 1, unit_price: 900 },
      ],
      labour: 500,
    },
    paid: 0,
    says: /^Rs. 2,500 of it is typed parts and work/,
  },
])('the delivery form saves the amount paid now and $rule', async ({ job, typed, paid, says }) => {
  const giveBack = job.party_id === null ? /^Back from repair/ : /^Give back/
  const requests = await openJob(job)
  await tap(button(giveBack))
  if (typed) typeText(screen.getByLabelText('Taken now'), typed)
  within(screen.getByRole('dialog')).getByText(says)
  await tap(button(giveBack))
  expect(writes(requests).map(({ body }) => body)).toMatchObject([{ paid }])
})

test('the amount to take on delivery includes a part that a colleague has just added to the bill', async () => {
  let total = 6_000
  await openJob(
    {},
    {
      'GET /repairs/:id': () =>
        aRecord(RepairJob, { id: 'job', party_id: 'zain', status: 'repaired', total }),
    },
  )
  total = 7_800
  await tap(button(/^Give back/))
  await vi.waitFor(() => expect(screen.getByLabelText<HTMLInputElement>('Taken now').value).toBe('7,800'))
})

test('if another till has used the customer’s khata credit, delivery asks him for the full amount', async () => {
  let khata = 500
  const requests = await openJob(
    {},
    {
      'GET /repairs/:id': () =>
        aRecord(RepairJob, { id: 'job', party_id: 'zain', status: 'repaired', total: 800, khata }),
      'POST /repairs/:id/deliver'({ body }) {
        if (!body.from_khata) return undefined
        khata = 0
        return refusal(409, 'customer_money_used')
      },
    },
  )
  await tap(button(/^Give back/))
  await tap(button(/^Give back/))
  await vi.waitFor(() => expect(screen.getByLabelText<HTMLInputElement>('Taken now').value).toBe('800'))
  screen.getByText('English customer_money_used')
  await tap(button(/^Give back/))
  expect(writes(requests).map(({ body }) => [body.paid, body.from_khata])).toEqual([
    [300, 500],
    [800, undefined],
  ])
})

test('a delivery retried after a lost answer sends the same amounts, though the khata credit is used by now', async () => {
  let isSaved = false
  const requests = await openJob(
    {},
    {
      'GET /repairs/:id': () =>
        aRecord(RepairJob, {
          id: 'job',
          party_id: 'zain',
          total: 1_500,
          ...(isSaved ? { status: 'delivered', paid: 1_500 } : { status: 'repaired', khata: 800 }),
        }),
      'POST /repairs/:id/deliver'() {
        if (isSaved) return undefined
        isSaved = true
        return dropConnection()
      },
    },
  )
  await tap(button(/^Give back/))
  await tap(button(/^Give back/))
  await act(() => refreshShopData())
  expect(screen.getByLabelText<HTMLInputElement>('Taken now').value).toBe('700')
  await tap(button(/^Give back/))
  const [first, second] = writes(requests)
  expect(second!.body).toEqual(first!.body)
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})

test('"Could not fix" closes a repair at once, and the page then says that the shop owes the customer his advance', async () => {
  let job = aRecord(RepairJob, { id: 'job', party_id: 'zain', status: 'in_progress', advance: 1_500 })
  const requests = await openJob(
    {},
    {
      'GET /repairs/:id': () => job,
      'POST /repairs/:id/status'() {
        job = { ...job, status: 'returned_unrepaired', credit: 1_500 }
      },
    },
  )
  await tap(button('Could not fix'))
  expect(writes(requests)).toMatchObject([{ body: { status: 'returned_unrepaired' } }])
  await screen.findByText(/owes the customer Rs. 1,500/)
})

test('a phone’s return from the lab saves the lab’s price and the part of it that is paid now', async () => {
  const at_lab = aRecord(LabTrip, { id: 'trip', lab_party_id: 'chip', quoted_cost: 1_200 })
  const requests = await openJob(
    { status: 'in_progress', at_lab, trips: [at_lab] },
    { 'POST /repairs/:id/lab/:trip_id/back': undefined },
  )
  await tap(button(/^Back from lab/))
  typeText(screen.getByLabelText('Paid to the lab now'), '500')
  within(screen.getByRole('dialog')).getByText(/700/)
  await tap(button('Save'))
  expect(writes(requests).map(({ path, body }) => [path, body])).toEqual([
    ['/api/v1/repairs/job/lab/trip/back', { outcome: 'fixed', final_cost: 1_200, paid_now: 500 }],
  ])
})

test('the technician of a received repair can be chosen', async () => {
  const answers = {
    'GET /repairs/technicians': [{ id: 'usman', name: 'Usman' }],
    'PATCH /repairs/:id': undefined,
  }
  const requests = await openJob({ status: 'received' }, answers)
  typeText(await screen.findByLabelText('Technician'), 'usman')
  await vi.waitFor(() =>
    expect(writes(requests)).toMatchObject([
      { address: 'PATCH /repairs/:id', body: { technician_id: 'usman' } },
    ]),
  )
})

test('a technician can’t deliver a repair or edit its bill', async () => {
  await openJob({}, {}, 'technician')
  screen.getByTestId('repair-bill')
  expect(screen.queryByRole('button', { name: /^Give back|^Parts and/ })).toBeNull()
})

test('"It is fixed" saves status and parts in one request, and needs a name for each part with a price', async () => {
  const parts = [
    { description: 'Glass', accessory_id: null, qty: 0, unit_price: 200 },
    { description: '', accessory_id: null, qty: 1, unit_price: 0 },
  ]
  const requests = await openJob(
    { status: 'received', parts },
    { 'PATCH /repairs/:id': refusal(409, 'repair_closed') },
  )
  await tap(button(/^It is fixed/))
  await tap(button(/^It is fixed/))
  await screen.findByText('English repair_closed')
  expect(writes(requests)).toMatchObject([{ body: { parts: [{ ...parts[0], qty: 1 }], status: 'repaired' } }])

  // A part with a price but no name wouldn't be saved, and the bill would be lower than the price that the customer was told.
  await tap(button('+ Part'))
  typeText(screen.getAllByLabelText('Price').at(-1)!, '500')
  expect([button('Save'), button(/^It is fixed/)].map(isDisabled)).toEqual([true, true])
})

test('after a lost answer, "It is fixed" sends the same request again', async () => {
  let status: RepairJob['status'] = 'received'
  const requests = await openJob(
    {},
    {
      'GET /repairs/:id': () => aRecord(RepairJob, { id: 'job', party_id: 'zain', status }),
      'PATCH /repairs/:id'() {
        if (status === 'repaired') return undefined
        status = 'repaired'
        return refusal(502)
      },
    },
  )
  await tap(button(/^It is fixed/))
  await tap(button(/^It is fixed/))
  // The page behind the dialog already shows the repair as ready.
  await screen.findByRole('button', { name: /^Give back to customer/, hidden: true })
  await tap(button(/^It is fixed/))
  expect(screen.queryByRole('dialog')).toBeNull()
  const [first, second] = writes(requests)
  expect([second!.body, second!.headers['Idempotency-Key']]).toEqual([
    first!.body,
    first!.headers['Idempotency-Key'],
  ])
})

test('an item picked from stock fills the part row being typed, and stays linked if the row is renamed', async () => {
  const mic = aRecord(ItemRow, { id: 'mic', name: 'Mic', words: 'mic', price: 200, qty: 3 })
  const requests = await openJob({ status: 'received' }, { 'GET /accessories': [mic] })
  await tap(button(/^It is fixed/))
  await tap(button('+ Part'))
  typeText(screen.getByLabelText('Part'), 'mi')
  await tap(button(/Mic \(3\)/))
  typeText(screen.getByLabelText('Part'), 'Speaker')
  await tap(button('+ Part'))
  typeText(screen.getAllByLabelText('Part').at(-1)!, 'Cleaning')
  await tap(button('Save'))
  expect(writes(requests)[0]!.body.parts).toEqual([
    { description: 'Speaker', accessory_id: 'mic', qty: 1, unit_price: 200 },
    { description: 'Cleaning', accessory_id: null, qty: 1, unit_price: 0 },
  ])
})

test('another user’s changes to a repair’s bill aren’t overwritten, even by a second attempt to save', async () => {
  let job = aRecord(RepairJob, { id: 'job', party_id: 'zain' })
  const initialToken = job.parts_token
  const requests = await openJob(
    {},
    { 'GET /repairs/:id': () => job, 'PATCH /repairs/:id': refusal(409, 'preview_stale') },
  )
  await tap(button(/^It is fixed/))
  job = { ...job, parts_token: 'newer' }
  for (const _ of ['first', 'second']) await tap(button('Save'))
  screen.getByText('English preview_stale')
  expect(writes(requests).map(({ body }) => body.parts_token)).toEqual([initialToken, initialToken])
})

test.each([
  {
    kept: 'no JSON',
    asks: 'copies=1&fields=shop,no,barcode,customer,phone,device,fault,promised,imei&size=58x40',
  },
  { kept: '{"size":"a4","fields":["lock","no"]}', asks: 'copies=1&fields=no,imei&size=a4' },
])(
  'the sticker options start from the valid part of the stored value $kept, and are stored even if printing fails',
  async ({ kept, asks }) => {
    vi.spyOn(window, 'open').mockReturnValue(null)
    localStorage.setItem('veltora.repairStickerPrefs', kept)
    await openJob({}, { 'GET /labels/repairs': refusal(404, 'not_found') })
    await tap(button(/^Print sticker/))
    await tap(button('IMEI'))
    await tap(button('Print'))
    const { copies, fields, size } = JSON.parse(localStorage.getItem('veltora.repairStickerPrefs')!)
    expect(`copies=${copies}&fields=${fields}&size=${size}`).toBe(asks)
  },
)

test.each([true, false])(
  'the status link uses the public URL, and "Copied" appears only if copying worked: %s',
  async (works) => {
    document.execCommand = () => works
    await openJob({ status_token: 'abc', public_url: 'https://shop.example' })
    await tap(button(/^Send status link/))
    screen.getByText('https://shop.example/r/abc')
    await tap(button('Copy link'))
    expect(screen.queryByText('Copied') !== null).toBe(works)
  },
)

test.each([
  { when: 'the link is unknown', fails: refusal(404, 'not_found'), isGone: true },
  { when: 'there is no connection', fails: dropConnection, isGone: false },
  { when: 'the server fails with an internal error', fails: refusal(500, 'server_error'), isGone: false },
])('the repair status page says that the link is not valid if $when: $isGone', async ({ fails, isGone }) => {
  mockServer({ 'GET /public/repair/:token': fails })
  await openScreen(
    <Routes>
      <Route path="/r/:token" element={<RepairStatusPage />} />
    </Routes>,
    'owner',
    '/r/abc',
  )
  await screen.findByRole('alert')
  expect(screen.queryByText(/link is not valid/) !== null).toBe(isGone)
  if (isGone) return
  mockServer({ 'GET /public/repair/:token': aRecord(PublicRepairStatus, { device: 'Oppo A57' }) })
  await tap(within(screen.getByTestId('load-error')).getByRole('button'))
  await screen.findByText(/Oppo A57/)
  // The customer returns to the open page after the repair has become ready.
  mockServer({
    'GET /public/repair/:token': aRecord(PublicRepairStatus, { device: 'Oppo A57', status: 'repaired' }),
  })
  fireEvent(document, new Event('visibilitychange'))
  await screen.findByText('Ready')
})
