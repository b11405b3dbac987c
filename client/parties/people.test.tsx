import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { useState } from 'react'
import { Route, Routes } from 'react-router'
import { beforeEach, expect, test, vi } from 'vitest'
import { type Party, Statement, type StatementEntry } from '../../contract/parties.ts'
import type { Role } from '../../contract/users/users.ts'
import { queryCache } from '../foundation/connection/queryCache.ts'
import { aRecord } from '../testing/blank.ts'
import { mockPictures } from '../testing/pictures.ts'
import { aParty } from '../testing/records.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../testing/screen.tsx'
import { type MockAnswers, type MockRequest, mockServer, refusal } from '../testing/server.ts'
import { CnicPhotoReader } from './cnic/CnicPhotoReader.tsx'
import { PartiesPage } from './PartiesPage.tsx'
import { PartyDetailPage } from './PartyDetailPage.tsx'
import { PartyForm } from './PartyForm.tsx'
import { PartyPicker } from './PartyPicker.tsx'

const ali = aParty({ name_ur: 'علی', whatsapp: '03211234567', balance: 15_000 })
const entry: StatementEntry = {
  entry_id: '1',
  at: '2025-05-03T10:00:00.000Z',
  memo: 'PAY-1',
  memo_roman: 'PAY-1',
  memo_ur: 'PAY-1',
  document_type: 'payment',
  document_id: 'pay1',
  debit: 0,
  credit: 5_000,
  balance: 15_000,
  reversed: false,
}

let people: Party[]
let statement: StatementEntry[]
let canReadPhotos: boolean
let requests: MockRequest[]
let answers: MockAnswers

beforeEach(() => {
  people = [ali]
  statement = []
  canReadPhotos = false
  answers = {
    'GET /parties': () => people,
    'GET /parties/:id': () => people[0],
    'GET /ledger/parties/:id/statement': () => aRecord(Statement, { rows: statement }),
    'GET /ai/status': () => ({ configured: canReadPhotos, used_today: 0, limit: 9 }),
  }
  requests = mockServer(answers)
})

const show = (rootScreen: React.ReactNode, url = '/', role: Role = 'owner') =>
  openScreen(
    <>
      <Routes>
        <Route path="/parties" element={<PartiesPage />} />
        <Route path="/parties/:id" element={<PartyDetailPage />} />
        <Route path="/" element={rootScreen} />
      </Routes>
      <CurrentUrl />
    </>,
    role,
    url,
  )
const open = (url: string, role?: Role) => show(null, url, role)
const press = (name: string | RegExp) => tap(screen.getAllByRole('button', { name }).at(-1)!)
const write = (label: RegExp, value: string) => typeText(screen.getByLabelText(label), value)
const listRequests = (method: string) => requests.filter((request) => request.method === method)
const listPartyQueries = () =>
  listRequests('GET').flatMap(({ path }) => path.match(/parties(\?.*)?$/)?.[1] ?? [])

test.each([
  ['/parties', 'All', ''],
  ['/parties?kind=shop', 'Other shop', 'kind=shop'],
  ['/parties?kind=technician', 'All', ''],
])('the party list opened at %s starts with the filter "%s"', async (url, chosen, query) => {
  await open(url)
  await screen.findByText('Ali')
  expect(screen.getByRole('button', { name: chosen }).getAttribute('aria-pressed')).toBe('true')
  expect(listPartyQueries()).toEqual(query ? [`?${query}`] : [])

  await press('With balance')
  await waitFor(() => expect(listPartyQueries().at(-1)).toBe('?with_balance=true'))
})

test('the party search is debounced, and the old rows stay until the new ones arrive', async () => {
  await open('/parties')
  await screen.findByText('Ali')
  people = []
  for (const text of ['K', 'Ka', 'Kam']) write(/Name, phone or CNIC/, text)
  expect(screen.getByText('Ali')).toBeTruthy()
  await screen.findByText('Nothing found')
  expect(listPartyQueries()).toEqual(['?q=Kam'])
})

test.each([
  ['salesman', 0],
  ['manager', 1],
] as const)('a %s can edit a party in the list, and has %i delete buttons', async (role, deletes) => {
  await open('/parties', role)
  await screen.findByText('Ali')
  expect(screen.getAllByTestId('row-edit')).toHaveLength(1)
  expect(screen.queryAllByTestId('row-delete')).toHaveLength(deletes)
})

test('empty fields of a new party are saved as null, and an edit sends only the changed fields', async () => {
  const onDone = vi.fn()
  answers['POST /parties'] = ({ body }) => {
    people = [aParty({ name: body.name })]
    return { ...ali, ...body }
  }
  const { unmount } = await show(<PartyForm onDone={onDone} defaultKinds={['supplier']} />)
  write(/^Name/, 'Sana')
  await press('Dealer')
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Save' }).disabled).toBe(true)
  await press('Other shop')
  // Input is saved even if its section is collapsed again.
  fireEvent.click(screen.getByText('More details'))
  write(/^City/, 'Lahore')
  fireEvent.click(screen.getByText('More details'))
  await press('Save')
  const empty = { phone: null, cnic: null, city: null, address: null, notes: null }
  const sana = { ...empty, name: 'Sana', kinds: ['shop'], wholesale: false }
  expect(listRequests('POST')[0]?.body).toEqual({ ...sana, city: 'Lahore', name_ur: null, whatsapp: null })
  await waitFor(() => expect(onDone).toHaveBeenCalledWith(expect.objectContaining({ name: 'Sana' })))
  expect(screen.queryByText(/^Saved already/)).toBeNull()
  unmount()

  await show(<PartyForm party={ali} onDone={onDone} />)
  write(/^Name/, 'Ali Raza')
  await press('Save')
  expect(listRequests('PATCH')[0]?.body).toEqual({ name: 'Ali Raza' })
})

test('a double tap on "Save" doesn’t skip the warning about a party with the same name', async () => {
  await show(<PartyForm onDone={() => {}} />)
  write(/^Name/, 'Ali bhai')
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save' })
  await tap(save)
  await screen.findByText(/^Saved already/)
  await tap(save)
  expect(listRequests('POST')).toEqual([])
  await waitFor(() => expect(save.disabled).toBe(false))
  await tap(save)
  expect(listRequests('POST')).toHaveLength(1)
})

test('if a new party’s phone number is already saved, the form offers the party with that number', async () => {
  const onDone = vi.fn()
  answers['POST /parties'] = refusal(409, 'party_phone_exists')
  await show(<PartyForm onDone={onDone} />)
  write(/^Name/, 'Chand')
  write(/^Mobile number/, '0300 1234567')
  await press('Save')
  await screen.findByText('Use this person')
  await press(/Use this person/)
  expect(onDone).toHaveBeenCalledWith(ali)
  expect(listPartyQueries()).toContain('?q=3001234567')
})

const choosePhoto = () =>
  act(
    async () =>
      void fireEvent.change(screen.getByTestId('cnic-photo'), {
        target: { files: [new File(['x'], 'card.jpg')] },
      }),
  )

test('a photo of an identity card fills only empty fields, and its details are added to the notes only once', async () => {
  mockPictures()
  const card = {
    cnic: '35202-1234567-1',
    name: 'Ali Raza',
    father_name: 'Akram Raza',
    gender: 'M',
    dob: null,
    issue: null,
  }
  answers['POST /ai/read-photo'] = { ...card, expiry: '01.03.2020' }
  canReadPhotos = true
  await show(<PartyForm party={{ ...ali, notes: 'Old customer' }} onDone={() => {}} />)
  await waitFor(() => expect(queryCache.getQueryData(['shop', '/api/v1/ai/status'])).toBeTruthy())
  await choosePhoto()
  await choosePhoto()
  await screen.findByText(/This CNIC has expired/)
  const value = (label: RegExp) => screen.getByLabelText<HTMLInputElement>(label).value
  expect(value(/^Name/)).toBe('Ali')
  expect(value(/^CNIC/)).toBe('35202-1234567-1')
  expect(value(/^Note/)).toBe('Old customer · S/O Akram Raza · CNIC valid till 01.03.2020 (expired)')
})

test('if neither server nor device can read an identity card, an error is shown and nothing is filled in', async () => {
  const onRead = vi.fn()
  canReadPhotos = true
  answers['POST /ai/read-photo'] = refusal(502, 'ai_failed')
  await show(<CnicPhotoReader onRead={onRead} />)
  await waitFor(() => expect(queryCache.getQueryData(['shop', '/api/v1/ai/status'])).toBeTruthy())
  await choosePhoto()
  await screen.findByText(/could not be read here/)
  expect(onRead).not.toHaveBeenCalled()
})

function Picker() {
  const [party, setParty] = useState<Party | null>(null)
  return <PartyPicker label="party.name" kind="supplier" value={party} onChange={setParty} />
}

test('a new party is saved only after the search for its name has ended without a match', async () => {
  await show(<PartyForm onDone={() => {}} />)
  people = [{ ...ali, name: 'Sajid Butt' }]
  for (const name of ['Sajid Butt', 'Zubair']) {
    let sendAnswer: (() => void) | undefined
    answers['GET /parties'] = () => new Promise((resolve) => (sendAnswer = () => resolve(people)))
    write(/^Name/, name)
    await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Save' })))
    await waitFor(() => expect(sendAnswer).toBeDefined())
    expect(listRequests('POST')).toEqual([])
    answers['GET /parties'] = () => people
    await act(async () => sendAnswer!())
    if (name === 'Sajid Butt') await screen.findByText('Use this person')
  }
  await waitFor(() => expect(listRequests('POST')).toMatchObject([{ body: { name: 'Zubair' } }]))
})

test('the party picker keeps its search text after "Change", and a new party gets its kind', async () => {
  let reachEnd = (_: object[]) => {}
  vi.stubGlobal(
    'IntersectionObserver',
    vi.fn(function (this: object, tell: typeof reachEnd) {
      reachEnd = tell
      Object.assign(this, { observe() {}, disconnect() {} })
    }),
  )
  people = Array.from({ length: 9 }, (_, i) => ({ ...ali, id: `${i}`, name: `Ali ${i}` }))
  await show(<Picker />)
  await screen.findByText('Ali 7')
  expect(screen.queryByText('Ali 8')).toBeNull()
  act(() => reachEnd([{ isIntersecting: true }]))
  screen.getByText('Ali 8')
  write(/Name, phone or CNIC/, 'Ali')
  // The search covers all parties and lists dealers first, because customers can sell to the shop, too.
  await waitFor(() => expect(listPartyQueries()).toEqual(['?kind=supplier', '?q=Ali&first=supplier']))
  await press(/Ali 2/)
  expect(screen.queryByText('Ali 7')).toBeNull()
  screen.getByText('Ali 2')
  await press('Change')
  expect(screen.getByLabelText<HTMLInputElement>(/Name, phone or CNIC/).value).toBe('Ali')

  await press('New person')
  const sheet = within(screen.getByRole('dialog'))
  const pressed = sheet.getAllByRole('button', { pressed: true })
  expect(pressed.map(({ textContent }) => textContent)).toEqual(['Dealer'])
  expect(sheet.getByLabelText<HTMLInputElement>(/^Name/).value).toBe('')
})

test('in the party picker, parties with the same name are shown with the details that distinguish them', async () => {
  const place = { city: 'Lahore', address: 'Gali 7, Ichhra' }
  const known: Partial<Party>[] = [
    place,
    { city: 'Lahore' },
    { phone: '03001234567', ...place },
    { cnic: '35202-1234567-1' },
  ]
  people = known.map((partyDetails, i) => ({ ...ali, id: `${i}`, phone: null, ...partyDetails }))
  await show(<Picker />)
  const rows = await screen.findAllByRole('button', { name: /^Ali/ })
  const facts = ['Gali 7, Ichhra·Lahore', 'Lahore', '03001234567·Lahore', '35202-1234567-1']
  expect(rows.map((row) => row.textContent!.replace(/\s*·\s*/g, '·'))).toEqual(
    facts.map((partyDetails) => expect.stringContaining(`Ali${partyDetails}Rs.`)),
  )
})

test('the form for a new party offers existing parties whose names sound the same, also in Urdu', async () => {
  people = [
    { ...ali, name: 'Rana Mobile.', phone: null, city: 'Multan' },
    { ...ali, id: 'other', name: 'Rana' },
    { ...ali, id: 'urdu', name: 'رانا موبائل' },
  ]
  const onDone = vi.fn()
  await show(<PartyForm onDone={onDone} initialValues={{ name: 'rana  mobile' }} />)
  const existingParties = await screen.findByTestId('saved-before')
  expect(within(existingParties).getAllByRole('button')).toHaveLength(2)
  await press(/Multan/)
  expect(onDone).toHaveBeenCalledWith(people[0])
})

test('a party’s page shows the balance, and the khata with the latest entry first', async () => {
  const sale = {
    ...entry,
    balance: 20_000,
    entry_id: '0',
    memo: 'INV-1',
    document_type: 'invoice' as const,
    debit: 20_000,
    credit: 0,
  }
  statement = [sale, entry]
  await open('/parties/ali')
  await screen.findByText('PAY-1')
  expect(screen.getByRole('heading', { level: 1 }).textContent).toBe('Ali')
  expect(screen.getByText('Rs. 15,000')).toBeTruthy()
  screen.getByText('03211234567')
  expect(screen.getAllByText(/^(PAY|INV)-1$/).map(({ textContent }) => textContent)).toEqual([
    'PAY-1',
    'INV-1',
  ])
  expect(screen.getAllByText(/^= /).map(({ textContent }) => textContent)).toEqual(['= 15,000', '= 20,000'])
  expect(screen.getAllByRole('button', { name: /^Print receipt/ })).toHaveLength(1)
})

test('a salesman can print the receipt of a payment from the khata', async () => {
  statement = [entry]
  vi.stubGlobal('open', () => null)
  await open('/parties/ali', 'salesman')
  await screen.findByRole('button', { name: /^Print receipt/ })
  await press(/^Print receipt/)
  expect(listRequests('GET').at(-1)!.path).toContain('/payments/pay1/receipt')
})

test('a khata that fails to load shows an error instead of "Nothing found"', async () => {
  answers['GET /ledger/parties/:id/statement'] = refusal(500, 'broken')
  await open('/parties/ali')
  await screen.findByText('English broken')
  expect(screen.queryByText('Nothing found')).toBeNull()
})

test('after a party is deleted, the party list opens; if the deletion is rejected, an error is shown', async () => {
  answers['DELETE /parties/:id'] = refusal(409, 'party_balance_open')
  await open('/parties/ali')
  await screen.findByRole('heading', { level: 1 })
  await press('Delete')
  await press('Delete')
  expect(screen.getByRole('alert').textContent).toBe('English party_balance_open')
  answers['DELETE /parties/:id'] = undefined
  await press('Delete')
  expect(screen.getByTestId('address').textContent).toBe('/parties')
})

test('"No parties yet" is shown only without a filter', async () => {
  people = []
  await show(null, '/parties')
  expect(screen.getAllByText(/^No parties yet/)).not.toEqual([])
  await tap(screen.getByRole('button', { name: 'Other shop' }))
  expect(screen.queryByText(/^No parties yet/)).toBeNull()
})
