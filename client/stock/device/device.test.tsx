/*
 * Tests a unit's page by what a user sees on it and by what it sends to the server. Most tests go
 * through `openPage`, which sets up the mocked answers, renders the page at `/stock/u` and returns
 * a function that reads the write requests. They then tap and type by visible label and compare
 * the sent bodies. Two tests skip rendering and call `listDeviceActions` with a small hand-made
 * page object, because they only need the keys of the actions or the addresses these open.
 */
import { act, screen, waitFor, within } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test, vi } from 'vitest'
import { Device, DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import { UnitDealSide, UnitMoney, UnitTimelineEntry } from '../../../contract/stock/unit-page.ts'
import type { Role } from '../../../contract/users/users.ts'
import { setOnline } from '../../foundation/connection/online.ts'
import { queryCache } from '../../foundation/connection/queryCache.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, mockServer, refusal } from '../../testing/server.ts'
import { listDeviceActions } from './actions.ts'
import { DeviceDetailPage } from './DeviceDetailPage.tsx'

/**
 * Both have 15 digits and a correct Luhn check digit, so they are well-formed IMEIs.
 */
const [imei1, imei2] = ['356938035643809', '490154203237518']
/**
 * A used phone in stock with a clear ID check, bought for 40,000 and offered at 45,000. `more` is
 * spread last, so a test names only the fields that it is about. The price tests below count on
 * the 40,000.
 */
const aUnit = (more: Partial<Device> = {}) =>
  aRecord(Device, {
    id: 'u',
    brand_id: 'b',
    brand_name: 'Samsung',
    model_id: 'm',
    model_name: 'A15',
    imei1,
    status: 'in_stock',
    condition: 'used',
    verification_status: 'clear',
    asking_price: 45_000,
    cost_price: 40_000,
    source_party_name: 'Hamza',
    ...more,
  })

/**
 * The document ids `p` and `s` come back in the expected addresses, such as
 * `/purchases/p?change=1` and `/sales/s?delete=1`. The two old-stock entries have no document id,
 * so there is no bill to open for them.
 */
const entries = {
  bought: { type: 'purchased', document_type: 'purchase', document_id: 'p', amount: 40_000 },
  old: { type: 'purchased', document_type: 'opening_stock' },
  removed: { type: 'note', document_type: 'opening_stock' },
  sold: { type: 'sold', document_type: 'invoice', document_id: 's' },
} as const
/**
 * Written in the order in which things happened, and a name may occur twice, as in `old`,
 * `removed`, `old`.
 */
type Past = (keyof typeof entries)[]
/**
 * The position in the list becomes `seq`: `bought`, `sold` gives the purchase 0 and the sale 1.
 */
const historyOf = (past: Past) =>
  past.map((name, seq) => aRecord(DeviceHistoryEntry, { seq, ...entries[name] }))

/**
 * Each field is optional. With none of them, the owner opens an unsold phone that was bought on
 * the bill `p`.
 */
interface Page {
  unit?: Partial<Device>
  past?: Past
  money?: Partial<UnitMoney>
  role?: Role
  /**
   * Appended to the address as it is, so it must start with `?`.
   */
  query?: string
  /**
   * Spread after the default answers, so an entry with the same key replaces the default. This is
   * how a test makes `GET /devices/:id` fail.
   */
  answers?: MockAnswers
}

/** Returns a function that lists the bodies of all write requests so far. */
async function openPage({ unit, past = ['bought'], money, role = 'owner', query = '', answers }: Page = {}) {
  // Has to be set up before the page is rendered, because the page asks for the unit, its history
  // and its money as it opens.
  const requests = mockServer({
    'GET /devices/:id': aUnit(unit),
    'GET /devices/:id/history': historyOf(past),
    'GET /devices/:id/money': aRecord(UnitMoney, money),
    ...answers,
  })
  // The second route catches each address other than a unit's page, so a test can read where an
  // action has led.
  await openScreen(
    <Routes>
      <Route path="/stock/:id" element={<DeviceDetailPage />} />
      <Route path="*" element={<CurrentUrl />} />
    </Routes>,
    role,
    `/stock/u${query}`,
  )
  // The filter runs at each call, so a test can take this function first and call it after its
  // taps. Reads are left out, and the bodies stay in the order in which they were sent, so
  // comparing the whole list also proves that nothing else was written.
  return () => requests.filter(({ address }) => !address.startsWith('GET')).map(({ body }) => body)
}

/**
 * A string has to match the whole accessible name, a regular expression only a part of it. The
 * lookup throws if no button or more than one button matches, so a bare call also works as a
 * check.
 */
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
/**
 * Several rows can have a button with the same word on it. The button's accessible name therefore
 * includes the row's label, as in "Change Asking price", and the search stays inside that row.
 */
const findButtonInRow = (label: string, name: string) =>
  within(screen.getByRole('rowheader', { name: label }).parentElement!).getByRole('button', {
    name: `${name} ${label}`,
  })
/**
 * Searches the open sheet only, because the page behind it can show the same label, for example
 * "Asking price".
 */
const field = (label: string) => within(screen.getByRole('dialog')).getByLabelText(label)

/**
 * These fragments are pasted into the expected strings below. Their order counts, because the test
 * compares all keys as one string.
 */
const commonActions = 'sticker price note edit'
/**
 * Expected where the history has a purchase and the user may manage. The salesman's row has a
 * purchase as well, but gets only `commonActions`.
 */
const purchasedUnitActions = `${commonActions} changeSeller changePaid`
const corrections = 'balances fixImei lock retype'

// Each row gives a description, the changed fields, the history, whether the user may manage, and
// the expected keys in order. Neighbouring rows show what one condition does. A sale in the
// history takes away `fixCost` and `deletePurchase`, even when the phone is back in stock. A
// flagged ID check on a box-packed phone takes away `sell` and leaves `verify`; a clear one does
// the opposite. Old stock that was removed and entered again can be removed once more.
test.each<[string, Partial<Device>, Past, boolean, string]>([
  ['a salesman', {}, ['bought'], false, `sell verify loan faulty repair ${commonActions} lock`],
  [
    'a bought phone',
    {},
    ['bought'],
    true,
    `sell verify loan faulty repair ${purchasedUnitActions} returnSeller fixCost ${corrections} writeOff deletePurchase`,
  ],
  [
    'a phone that is back in stock after a sale',
    {},
    ['bought', 'sold'],
    true,
    `sell verify loan faulty repair ${purchasedUnitActions} returnSeller ${corrections} writeOff`,
  ],
  [
    'a faulty phone',
    { status: 'faulty' },
    ['bought'],
    true,
    `sell verify faultEdit faultyCleared repair ${purchasedUnitActions} returnSeller fixCost ${corrections} writeOff deletePurchase`,
  ],
  [
    'a phone in repair',
    { status: 'in_repair' },
    ['bought'],
    true,
    `verify repairBack ${purchasedUnitActions} fixCost ${corrections}`,
  ],
  [
    'a sold phone',
    { status: 'sold' },
    ['bought', 'sold'],
    true,
    `verify return ${purchasedUnitActions} changeBuyer ${corrections} deleteSale`,
  ],
  [
    'a box-packed phone with a flagged ID check',
    { condition: 'box_pack', verification_status: 'flagged' },
    [],
    false,
    `verify loan faulty repair ${commonActions}`,
  ],
  [
    'a box-packed phone with a clear ID check',
    { condition: 'box_pack', verification_status: 'clear' },
    [],
    false,
    `sell loan faulty repair ${commonActions}`,
  ],
  [
    'a laptop that was removed from old stock and entered again',
    { category: 'laptop', condition: 'box_pack', verification_status: 'not_required' },
    ['old', 'removed', 'old'],
    true,
    `sell loan faulty repair ${commonActions} balances removeOld writeOff`,
  ],
])('the actions available for %s', (_, unit, past, mayManage, keys) => {
  // The callbacks can be empty, because this test reads the keys and runs no action.
  const page = {
    history: historyOf(past),
    mayManage,
    hasBranches: false,
    navigateTo() {},
    openSheet() {},
    postEvent() {},
  }
  // One joined string checks the order as well as the presence of the keys, and an unexpected
  // extra key fails, too.
  expect(
    listDeviceActions(aUnit(unit), page)
      .map(({ key }) => key)
      .join(' '),
  ).toBe(keys)
})

// The labels stand in the order on the page, so the first one must be the main button of that
// status.
test.each<[Partial<Device>, string[]]>([
  [{}, ['Sell', 'Give on loan (amanat)', 'Send to repair']],
  [{ status: 'faulty' }, ['Sell', 'Send to repair', 'Faulty cleared']],
  [{ status: 'sold' }, ['Return']],
  [{ status: 'used_for_parts' }, ['It has turned up']],
])('a unit with %j has the large buttons %j, the main one first', async (unit, labels) => {
  await openPage({ unit })
  // Finds the main bar through its first button and takes the element right after it as the group
  // of the other large buttons. Both elements must exist, even for a sold unit, which has "Return"
  // as its only button.
  const mainBar = button(labels[0]!).parentElement!
  // Takes all children of both groups, so a button that is not in `labels` makes the comparison
  // fail.
  const buttons = [mainBar, mainBar.nextElementSibling!].flatMap((group) => [...group.children])
  expect(buttons.map(({ textContent }) => textContent)).toEqual(labels)
})

test('actions that change, return or delete a purchase or sale open the page for it', () => {
  // Shared by both units, so the addresses of the sold one come first.
  const openedUrls: string[] = []
  const unit = (status: Device['status'], past: Past) => {
    const page = {
      history: historyOf(past),
      mayManage: true,
      hasBranches: false,
      openSheet() {},
      postEvent() {},
    }
    // `navigateTo` records the address instead of opening it. `openSheet` and `postEvent` do
    // nothing, so an action that used one of them would leave a gap in the list.
    return listDeviceActions(aUnit({ status }), {
      ...page,
      navigateTo: (address) => openedUrls.push(address),
    })
  }
  // Runs the actions in list order, but only those whose key starts with one of the three words.
  // The sold phone gives five addresses (return, seller, paid amount, buyer, delete sale) and the
  // phone in stock gives four (seller, paid amount, return to seller, delete purchase).
  for (const { key, run } of [...unit('sold', ['bought', 'sold']), ...unit('in_stock', ['bought'])])
    if (/^(change|return|delete)/.test(key)) run()
  expect(openedUrls).toEqual([
    '/return/new?device=u',
    '/purchases/p?change=1',
    '/purchases/p?paid=1',
    '/sales/s?change=1',
    '/sales/s?delete=1',
    '/purchases/p?change=1',
    '/purchases/p?paid=1',
    '/purchases/p?return=u',
    '/purchases/p?delete=1',
  ])
})

// The second value is either the address that the page has moved to or a part of the message that
// it shows. A sold phone leads to its sale, not to its purchase, because the sale has to be
// deleted first.
test.each<[Page, string]>([
  [{}, '/purchases/p?delete=1'],
  [{ unit: { status: 'sold' }, past: ['bought', 'sold'] }, '/sales/s?delete=1'],
  [{ unit: { status: 'on_loan' } }, 'cannot be deleted from here'],
  [{ past: ['old', 'sold'] }, 'only while nothing was done with it'],
  [{ role: 'salesman' }, 'cannot be deleted from here'],
])(
  'a link with ?delete=1 opens the bill to delete, or says why the unit can’t be deleted: %j',
  async (page, shown) => {
    await openPage({ ...page, query: '?delete=1' })
    // Both kinds of result appear only after the unit and its history have loaded, hence the wait.
    // One check of the page's text covers both, as the address is rendered as text, too.
    await waitFor(() => expect(document.body.textContent).toContain(shown))
  },
)

test('a reserved phone shows its customer, and the reservation can be released', async () => {
  const listSentBodies = await openPage({
    unit: { reserved_party_id: 'ali', reserved_party_name: 'Ali', reserved_note: 'Advance' },
    answers: { 'POST /devices/:id/release': undefined },
  })
  // The gap of at most 20 characters ties the name to its label, so "Ali" somewhere else on the
  // page is not enough.
  expect(document.body.textContent).toMatch(/Reserved for.{0,20}Ali.*Advance/)
  await tap(button('Release'))
  // Exactly one write with an empty body: the address alone says which unit is released.
  expect(listSentBodies()).toEqual([{}])
})

test('after an old-stock entry is removed with a reason, the stock page opens', async () => {
  const listSentBodies = await openPage({ past: ['old'], query: '?delete=1' })
  // The typed reason ends in a space and the expected body has none, so the form has to trim it.
  // The text box is awaited because `?delete=1` opens its sheet only after loading.
  typeText(await screen.findByRole('textbox'), 'Twice ')
  await tap(button('Remove old-stock entry'))
  expect([listSentBodies(), screen.getByTestId('address').textContent]).toEqual([
    [{ reason: 'Twice' }],
    '/stock',
  ])
})

// One of the three reads fails at a time while the other two succeed, so the page may not ignore
// any of them.
test.each(['GET /devices/:id', 'GET /devices/:id/history', 'GET /devices/:id/money'])(
  'if %s fails, the unit’s page offers a retry',
  async (address) => {
    await openPage({ answers: { [address]: refusal(404, 'not_found') } })
    expect(within(await screen.findByTestId('load-error')).getByRole('button')).toBeTruthy()
  },
)

// In both rows `imei1` holds an identifier that is not a 15-digit number. It must neither block
// saving nor be sent along when only the shelf was changed.
test.each<Partial<Device>>([
  { lock_type: 'icloud', imei1: 'VQ000007', pta_status: 'unknown' },
  { category: 'tablet', cellular: false, imei1: 'DMPX1234', serial: 'DMPX1234' },
])('editing a unit without IMEI sends only the changed field: %j', async (unit) => {
  const listSentBodies = await openPage({ unit, query: '?edit=1' })
  typeText(field('Shelf / place'), 'Rack 2')
  await tap(button('Save'))
  expect(listSentBodies()).toEqual([{ location: 'Rack 2' }])
})

test('the owner can’t set an asking price below the cost', async () => {
  await openPage()
  await tap(findButtonInRow('Asking price', 'Change'))
  // The cost is 40,000. One rupee less blocks saving, exactly the cost is allowed, and so is an
  // empty field.
  const saveDisabled = ['39999', '40000', ''].map((price) => {
    typeText(field('Asking price'), price)
    return button('Save').disabled
  })
  expect(saveDisabled).toEqual([true, false, false])
})

test('a salesman who changes an asking price is asked for the owner’s PIN until the PIN is right', async () => {
  // The mocked server decides by the PIN in the body: none is answered with `pin_required`, a
  // wrong one with `pin_wrong`, and only 4821 saves the price.
  const listSentBodies = await openPage({
    role: 'salesman',
    answers: {
      'PATCH /devices/:id': ({ body }) =>
        body.approval_pin === '4821'
          ? aUnit()
          : refusal(403, body.approval_pin ? 'pin_wrong' : 'pin_required'),
    },
  })
  await tap(findButtonInRow('Asking price', 'Change'))
  typeText(field('Asking price'), '44000')
  await tap(button('Save'))
  // The letter is dropped from the input, so the request carries "1111".
  typeText(field('Owner PIN'), '11x11')
  await tap(button('Save'))
  screen.getByText('Wrong PIN. Try again.')
  typeText(field('Owner PIN'), '4821')
  await tap(button('Save'))
  // Each of the three saves sends the price again. `toEqual` treats an undefined property like a
  // missing one, so the first body may leave out `approval_pin`.
  expect(listSentBodies()).toEqual(
    [undefined, '1111', '4821'].map((approval_pin) => ({ asking_price: 44_000, approval_pin })),
  )
  // The sheet stays open through both refusals and closes after the accepted save.
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('correcting a purchase price shows its effect on the khata or galla before it is saved', async () => {
  const listSentBodies = await openPage()
  await tap(findButtonInRow('Cost', 'Correct'))
  // 40,500 against the old 40,000 makes a difference of 500, which is the amount in both texts
  // below.
  typeText(field('Correct purchase price'), '40500')
  await tap(button(/The price really changed/))
  screen.getByText("Hamza's khata: Rs. 500 more to give")
  // Changing the answer replaces the khata text with the one about cash. The request below
  // contains only this last choice.
  await tap(button(/Typing mistake/))
  screen.getByText(/^Rs\. 500 more goes out of the galla/)
  // A new price and a chosen mode are not enough to save; a reason is needed as well.
  expect(button('Save').disabled).toBe(true)
  typeText(field('Reason'), 'Typo')
  await tap(button('Save'))
  expect(listSentBodies()).toEqual([{ device_id: 'u', cost: 40_500, mode: 'paid', reason: 'Typo' }])
})

test('removing the second IMEI sends neither IMEI, and a rejection is shown in the open sheet', async () => {
  const listSentBodies = await openPage({
    unit: { imei2 },
    answers: { 'POST /devices/:id/correct-imei': refusal(403, 'forbidden') },
  })
  await tap(button(/^Correct IMEI/))
  await tap(screen.getByRole('checkbox', { name: /no IMEI 2/ }))
  typeText(field('Reason'), 'No')
  await tap(button('Save'))
  // The flag alone asks for the removal. Neither `imei1` nor `imei2` is in the body, although the
  // unit has both.
  expect(listSentBodies()).toEqual([{ clear_imei2: true, reason: 'No' }])
  // Throws if the refusal has closed the sheet or if the message appears outside it.
  within(screen.getByRole('dialog')).getByRole('alert')
})

// The mocked check finds a problem only for `tablet`, so one test covers a blocked and a permitted
// change.
test('a unit’s type can be changed only after a check without problems', async () => {
  await openPage({
    answers: {
      'POST /devices/reclassify/preview': ({ body }) => [
        { id: 'u', imei1, problems: body.to_category === 'tablet' ? ['model_is_phone'] : [] },
      ],
    },
  })
  await tap(button(/More actions/))
  await tap(button('Change type'))
  const check = () => tap(within(screen.getByRole('dialog')).getByRole('button', { name: 'Check' }))
  // Sent with the type that is preselected when the sheet opens.
  await check()
  expect([screen.getByRole('alert').textContent, button('Apply').disabled]).toEqual([
    'its model is a mobile model',
    true,
  ])
  // Choosing another type discards the earlier result, so the button reads "Check" again. If it
  // still read "Apply", the next `check()` would find no button.
  await tap(button(/watch/i))
  await check()
  expect(button('Apply').disabled).toBe(false)
})

test.each<[Partial<Device>, boolean]>([
  [{ status: 'faulty' }, true],
  [{ status: 'sold' }, false],
])('a locked phone is labelled "Kept apart in stock" only until it is sold: %j', async (unit, isSaid) => {
  await openPage({ unit: { ...unit, lock_type: 'icloud' } })
  // Compares presence with `isSaid`, so one line checks that the label is there for the faulty
  // phone and gone for the sold one.
  expect(document.body.textContent!.includes('Kept apart in stock')).toBe(isSaid)
})

test('taking a phone apart sends only the parts that are still ticked', async () => {
  const listSentBodies = await openPage({ unit: { lock_type: 'google' } })
  await tap(button('Use for parts'))
  // "Camera" is tapped twice, which ticks and unticks it again. The last tap sends the form.
  for (const part of ['Screen / LCD', 'Camera', 'Battery', 'Camera', 'Take it apart']) await tap(button(part))
  // An empty note is sent as null, not as an empty string.
  expect(listSentBodies()).toEqual([{ parts: ['Screen / LCD', 'Battery'], note: null }])
})

/**
 * By default a sale to Ali with 9,000 still to be received. `more` replaces single fields.
 */
const aSide = (more: Partial<UnitDealSide>) =>
  aRecord(UnitDealSide, {
    doc_type: 'invoice',
    doc_id: 's',
    no: 'INV-1',
    party_id: 'ali',
    party_name: 'Ali',
    remaining: 9_000,
    ...more,
  })

/**
 * Turns `aSide` into the purchase from Hamza. It sets no amount, so `remaining` stays at 9,000
 * unless a test gives another one.
 */
const purchaseSide = {
  doc_type: 'purchase',
  doc_id: 'p',
  no: 'PUR-1',
  party_id: 'hamza',
  party_name: 'Hamza',
} as const

test('a payment for one phone is allocated to that phone, and shows the party’s latest balance', async () => {
  // Both sides are unpaid and the two parties have different balances, so mixing up the parties
  // would show in the sheet or in the request.
  const listSentBodies = await openPage({
    money: { sale: aSide({ held: 1_000 }), purchase: aSide({ ...purchaseSide, remaining: 7_000 }) },
    answers: {
      'GET /parties/:id': ({ params: { id } }) =>
        id === 'ali'
          ? aParty({ id, balance: 23_456 })
          : aParty({ id: 'hamza', name: 'Hamza', balance: -34_567 }),
    },
  })
  // The cached balance is outdated, because another till has sold to this customer since.
  queryCache.setQueryData(['shop', '/api/v1/parties/ali'], aParty({ id: 'ali', balance: 2_000 }))
  await tap(button('Receive for this phone'))
  const sheet = screen.getByRole('dialog')
  // The fresh balance has to win over the cached 2,000 before the payment is sent.
  expect(sheet.textContent).toContain('23,456')
  // A button without a `type` submits its form in HTML, so the selector accepts that as well as an
  // explicit `submit`.
  await tap(sheet.querySelector('form button[type=submit], form button:not([type])')!)
  // 9,000 remain and 1,000 are already held, so 8,000 are allocated. `toMatchObject` leaves other
  // fields of the body unchecked.
  expect(listSentBodies()).toMatchObject([
    { party_id: 'ali', direction: 'in', allocations: [{ document_id: 's', device_id: 'u', amount: 8_000 }] },
  ])
})

test('"Pay for this phone" pays the seller of the phone, not its buyer', async () => {
  const listSentBodies = await openPage({
    money: { sale: aSide({}), purchase: aSide({ ...purchaseSide, remaining: 7_000 }) },
    answers: { 'GET /parties/:id': ({ params: { id } }) => aParty({ id: id!, balance: -7_000 }) },
  })
  await tap(button('Pay for this phone'))
  const sheet = screen.getByRole('dialog')
  await tap(sheet.querySelector('form button[type=submit], form button:not([type])')!)
  // The sale has an unpaid amount, too, so the party, the direction and the document show that the
  // button used the purchase side.
  expect(listSentBodies()).toMatchObject([
    {
      party_id: 'hamza',
      direction: 'out',
      allocations: [{ document_id: 'p', device_id: 'u', amount: 7_000 }],
    },
  ])
})

test('a payment that was saved offline is still shown as saved when the connection returns', async () => {
  await openPage({ money: { sale: aSide({}) }, answers: { 'GET /parties/:id': aParty({ id: 'ali' }) } })
  // Puts the party in the cache, so that the form can open without a connection.
  queryCache.setQueryData(['shop', '/api/v1/parties/ali'], aParty({ id: 'ali', balance: 9_000 }))
  act(() => setOnline(false))
  // `fetch` rejects with a `TypeError` when the network fails, so the payment meets the same error
  // here.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError()))
  await tap(button('Receive for this phone'))
  const sheet = screen.getByRole('dialog')
  await tap(sheet.querySelector('form button[type=submit], form button:not([type])')!)
  within(sheet).getByText(/^Saved on this/)
  // The party's answer never arrives, so a new read stays pending while the text is checked once
  // more.
  mockServer({ 'GET /parties/:id': () => new Promise(() => {}) })
  // Lets waiting promises and effects finish, so that a re-render which removed the text would
  // have happened by now.
  await act(async () => {})
  within(sheet).getByText(/^Saved on this/)
})

test('a returned sale offers no payment, and a salesman doesn’t see whether the purchase is paid', async () => {
  const timeline = [
    aRecord(UnitTimelineEntry, {
      kind: 'event',
      event: 'price_changed',
      data: { from: 45_000, to: 44_000, source: 'checkout', reason: 'Friend', approved_by: 'Bilal' },
    }),
  ]
  // `remaining` is null on the purchase, as the salesman gets no figure for it. The sale still has
  // 9,000 open, so only `returned_at` can keep its payment button away.
  await openPage({
    role: 'salesman',
    money: {
      purchase: aSide({ doc_type: 'purchase', remaining: null }),
      sale: aSide({ returned_at: '2026-01-02' }),
      timeline,
    },
  })
  const page = document.body.textContent
  // The stored codes come out as words: `checkout` reads "at the sale", and the approver appears
  // as "owner" instead of by name.
  expect(page).toContain('45,000 → 44,000 · at the sale · Friend · approved by owner')
  expect(page).toContain('Buying figures are for the owner and manager.')
  // Three things in one pattern: the paid badge, both payment buttons, which end in "for this
  // phone", and the cost row.
  expect(page).not.toMatch(/Settled|for this phone|Cost/)
})

test('each format of a unit’s printout remembers its lines, and ignores lines that the server doesn’t offer', async () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  localStorage.setItem('device.style', 'thermal')
  // Of the saved lines, `cost` is not offered by the server and 7 is no name of a line, so only
  // `imei` may be ticked.
  localStorage.setItem('veltora.deviceSheet.thermal', '["cost","imei",7]')
  await openPage({
    answers: {
      'GET /devices/sheet-options': { fields: ['shop', 'imei', 'colour'], default_fields: ['shop'] },
    },
  })
  // `queryAllByRole` gives an empty list when nothing is ticked, where `getAllByRole` would throw.
  const ticked = () =>
    within(screen.getByRole('group', { name: /What goes on it/ }))
      .queryAllByRole('button', { pressed: true })
      .map((chip) => chip.textContent)
  // The lines are known only after the server has sent its options.
  await waitFor(() => expect(ticked()).toEqual(['IMEI']))
  await tap(button('IMEI'))
  screen.getByText('Tick at least one line.')
  expect(button('Print').disabled).toBe(true)
  // Ticks two lines for the thermal format and then switches to A4, which has its own selection.
  for (const line of ['Colour', 'IMEI', 'A4 page']) await tap(button(line))
  // A4 has nothing saved and starts with the server's default, the shop name. The thermal lines
  // stay saved, in the server's order (`imei`, `colour`) although "Colour" was tapped first.
  expect([ticked(), localStorage.getItem('veltora.deviceSheet.thermal')]).toEqual([
    ['Shop name'],
    '["imei","colour"]',
  ])
})
