import { screen, waitFor, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Device } from '../../../contract/stock/devices.ts'
import { newPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { toPurchaseDrafts, toSaleDrafts } from './formDrafts.ts'
import { filterUnitsInStock, findOnlyMatch } from './lookups.ts'
import { parseEntryMessage } from './parse.ts'
import { WhatsAppPage } from './WhatsAppPage.tsx'

const unit = (id: string, more: Partial<Device> = {}) =>
  aRecord(Device, { id, status: 'in_stock', asking_price: 45_000, ...more })
const sale = parseEntryMessage('*SALE*\nPrice: 50,000')
const payment = newPaymentDraft()

test.each([
  [
    'only the phone in stock is added to the bill, at the price in the message',
    [unit('a'), unit('b', { status: 'sold' }), null],
    ['50000'],
  ],
  ['a phone is added once if the message contains both its IMEIs', [unit('a'), unit('a')], ['50000']],
  [
    'two phones in stock keep their asking prices',
    [unit('a'), unit('b', { status: 'faulty' })],
    ['45000', '45000'],
  ],
])('of the phones in a WhatsApp sale message, %s', (_, units, prices) => {
  const { lines } = toSaleDrafts(sale, filterUnitsInStock(units), null, { payment })
  expect(lines?.map(({ price }) => price)).toEqual(prices)
})

test('a purchase message opens a purchase from a dealer only if the seller is a dealer', () => {
  const entry = parseEntryMessage('*PURCHASE*\nCost: 30k')
  const draftFrom = (...kinds: ('customer' | 'supplier')[]) =>
    toPurchaseDrafts(entry, aParty({ kinds }), {}, { payment })
  expect(draftFrom('customer', 'supplier')).toMatchObject({ kind: 'supplier' })
  expect(draftFrom('customer')).toMatchObject({
    kind: 'walk_in',
    editing: { cost: '30000', condition: 'used' },
  })
})

const [ali, namesake] = [aParty({ id: 'ali', name: 'Muhammad Ali' }), aParty({ id: 'other', name: 'M. Ali' })]
test.each([
  [
    'the party’s name and a different phone number selects nobody',
    [{ ...ali, phone: '03001234567' }],
    '03009999999',
    null,
  ],
  [
    'the party’s name and his phone number in another format selects him',
    [{ ...ali, phone: '+92 300-1234567' }],
    '03001234567',
    'ali',
  ],
  [
    'the party’s name and a phone number selects him if he has no saved number',
    [{ ...ali, phone: null }],
    '03009999999',
    'ali',
  ],
  ['a name that two parties have selects nobody', [ali, { ...ali, id: 'twin' }], undefined, null],
  [
    'a name that another party has in Urdu selects nobody',
    [ali, { ...ali, id: 'urdu', name: 'محمد علی' }],
    undefined,
    null,
  ],
  [
    'a name that is saved with another spelling selects nobody',
    [{ ...ali, name: 'Mohammad Ali' }],
    undefined,
    null,
  ],
  ['a name that only one party has in full selects this party', [ali, namesake], undefined, 'ali'],
])('a WhatsApp message with %s', (_, people, phone, meant) => {
  expect(findOnlyMatch(people, 'muhammad ali.', phone)?.id ?? null).toBe(meant)
})

test('a party is found by his exact name in Urdu, and a manual choice stays until the name or number changes', async () => {
  const people = [aParty({ id: 'khan', name: 'علی خان' }), aParty({ id: 'ali', name: 'علی' })]
  mockServer({
    'GET /parties/by-phone/:phone': () => refusal(404),
    'GET /parties': people,
    'GET /parties/:id': people[0],
  })
  await openScreen(<WhatsAppPage />)
  const paste = (text: string) => typeText(screen.getAllByRole('textbox')[0]!, `*PAYMENT RECEIVED*\n${text}`)
  const chosen = async () =>
    (await screen.findByRole('button', { name: 'Change' })).previousSibling?.textContent

  paste('Name: علی\nPhone: 03001234567')
  expect(await chosen()).toBe('علی')
  await tap(screen.getByRole('button', { name: 'Change' }))
  expect(isDisabled(screen.getByRole('button', { name: 'Enter the payment' }))).toBe(true)
  await tap(await screen.findByRole('button', { name: /علی خان/ }))
  paste('Name: علی\nPhone: 03001234567\nAmount: 500')
  expect(await chosen()).toBe('علی خان')
  paste('Name: علی')
  expect(await chosen()).toBe('علی')
})

test.each([
  ['its owner’s name selects him', 'Sohail', 'Sohail Butt'],
  ['its owner’s name in Urdu selects him', 'سہیل بٹ', 'Sohail Butt'],
  ['its owner’s first name with "bhai" (brother) selects him', 'Sohail bhai', 'Sohail Butt'],
  ['the name of another party selects nobody', 'Sohaib Butt', undefined],
  ['an unknown name selects nobody', 'Waleed', undefined],
])('a WhatsApp message with a saved phone number and %s', async (_, name, meant) => {
  const [owner, brother] = [aParty({ name: 'Sohail Butt' }), aParty({ id: 'b', name: 'Sohaib Butt' })]
  mockServer({ 'GET /parties/by-phone/:phone': owner, 'GET /parties': [brother] })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, `*PAYMENT RECEIVED*\nName: ${name}\nPhone: 03001234567`)
  const shown = await screen.findByText(meant ?? /^It is not clear who this is/)
  expect(Boolean(shown.parentElement!.querySelector('button'))).toBe(Boolean(meant))
})

test('a len-den message presets the method and return date, and is marked as entered after saving', async () => {
  const requests = mockServer({ 'GET /parties': [aParty()], 'GET /parties/:id': aParty() })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, 'Name: Ali\nLiya: 5,000\nMethod: cheque\nWapsi: 2027-04-01')
  await tap(screen.getByRole('button', { name: 'Len-den' }))
  await tap(await screen.findByRole('button', { name: 'Enter the len-den' }))
  const sheet = within(screen.getByRole('dialog'))
  sheet.getByText(/^Took money, no bill/)
  expect(sheet.getByRole('button', { name: /^Cheque/, pressed: true })).toBeTruthy()
  expect(sheet.getByDisplayValue('2027-04-01')).toBeTruthy()

  await tap(sheet.getByRole('button', { name: /^Cash/ }))
  await tap(sheet.getByRole('button', { name: /^Save/ }))
  expect(requests.filter(({ address }) => address === 'POST /payments')).toMatchObject([
    { body: { direction: 'in', amount: 5000, purpose: 'lending', due_date: '2027-04-01' } },
  ])
  await tap(screen.getByRole('button', { name: 'Close' }))
  screen.getByText('Saved. Paste the next message.')
})

test.each([
  ['*SALE*', /^Sale price: Rs. 70,000$/],
  ['*PURCHASE*', /^490154203237518$/],
])(
  'a %s message about two phones lists the values that the form can’t take over',
  async (heading, unplaced) => {
    const imeis = ['356938035643809', '490154203237518']
    mockServer({ 'GET /devices': ({ query }: MockRequest) => [unit(query.q!, { imei1: query.q! })] })
    await openScreen(<WhatsAppPage />)
    typeText(screen.getAllByRole('textbox')[0]!, `${heading}\nIMEI: ${imeis.join(' ')}\nPrice: 70,000`)
    const notice = await screen.findByText('Not read:')
    await waitFor(() => expect(notice.parentElement!.querySelector('bdi')!.textContent).toMatch(unplaced))
  },
)

test('a customer is found if the message adds his city to his name', async () => {
  mockServer({
    'GET /parties': ({ query }: MockRequest) =>
      query.q === 'Ali Raza' ? [aParty({ name: 'Ali Raza' })] : [],
  })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, '*SALE*\nCustomer: Ali Raza, Lahore')
  await screen.findByRole('button', { name: /^Ali Raza/ })
})

test('a customer is found if the message adds "bhai" (brother) to his name', async () => {
  mockServer({
    'GET /parties': ({ query }: MockRequest) => (query.q === 'Hamza' ? [aParty({ name: 'Hamza' })] : []),
  })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, '*PAYMENT RECEIVED*\nName: Hamza bhai')
  await screen.findByRole('button', { name: 'Change' })
})

test('if a line of a sale message can’t be read, the user must choose how the bill was paid, for each message', async () => {
  const imei1 = '356938035643809'
  mockServer({ 'GET /devices': [unit('a', { imei1 })] })
  await openScreen(<WhatsAppPage />)
  const paste = (line: string) =>
    typeText(screen.getAllByRole('textbox')[0]!, `*SALE*\nIMEI: ${imei1}\nPrice: 50,000\n${line}`)
  const button = () => screen.findByRole('button', { name: 'Open the sale, filled' })
  paste('abhi nahi diye')
  await screen.findByText('In stock')
  screen.getByText('abhi nahi diye', { selector: 'bdi' })
  expect(isDisabled(await button())).toBe(true)
  await tap(screen.getByRole('button', { name: 'On udhaar' }))
  expect(isDisabled(await button())).toBe(false)
  paste('kal dega')
  expect(isDisabled(await button())).toBe(true)
  paste('Paid: 50,000')
  expect(isDisabled(await button())).toBe(false)
  expect(screen.queryByRole('button', { name: 'On udhaar' })).toBeNull()
})

test('a sale message about a sold phone opens no sale, so it doesn’t ask how the bill was paid', async () => {
  const imei1 = '356938035643809'
  mockServer({ 'GET /devices': [unit('a', { imei1, status: 'sold' })] })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, `*SALE*\nIMEI: ${imei1}\nPrice: 50,000\nkal dega`)
  await screen.findByText('A sale needs a phone that is in stock.')
  expect(screen.queryByRole('button', { name: 'On udhaar' })).toBeNull()
})

test('if a line of a len-den message can’t be read, the user must choose who gave the money, for each message', async () => {
  mockServer({ 'GET /parties': [aParty()], 'GET /parties/:id': aParty() })
  await openScreen(<WhatsAppPage />)
  const paste = (amount: string) =>
    typeText(screen.getAllByRole('textbox')[0]!, `*LEN DEN*\nName: Ali\nAmount: ${amount}\nAli ne diye`)
  const button = () => screen.findByRole('button', { name: 'Enter the len-den' })
  paste('5,000')
  expect(isDisabled(await button())).toBe(true)
  await tap(screen.getByRole('button', { name: 'Shop took' }))
  expect(isDisabled(await button())).toBe(false)
  paste('6,000')
  expect(isDisabled(await button())).toBe(true)
})

test.each([
  ['sold', 'New phone'],
  ['returned_to_supplier', 'New phone'],
  ['in_repair', 'Already in the shop'],
] as const)('in a purchase message, a phone with the status %s is marked as "%s"', async (status, text) => {
  const imei1 = '356789104512346'
  mockServer({ 'GET /devices': [unit('a', { imei1, status })] })
  await openScreen(<WhatsAppPage />)
  typeText(screen.getAllByRole('textbox')[0]!, `*PURCHASE*\nIMEI: ${imei1}`)
  await screen.findByText(text)
})
