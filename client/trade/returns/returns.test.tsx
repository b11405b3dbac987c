/*
 * Checks the money rules of returns as plain functions, then the screens that book, correct and
 * list returns. The first three tables need no server: they turn a draft or typed amounts into a
 * settlement, or a saved return back into a draft. The screen tests set up `mockServer` before
 * they open a screen, because it loads its data at once. They then operate it through its visible
 * texts, and compare what is shown or what was sent. Many expected amounts follow from the shared
 * phone and cable lines below.
 */
import { act, screen, waitFor } from '@testing-library/react'
import { expect, onTestFinished, test } from 'vitest'
import { CashAccount } from '../../../contract/money/accounts.ts'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { ReturnRecord, ReturnsReport, SoldGoods } from '../../../contract/trade/returns.ts'
import { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { installScanListener } from '../../foundation/scan/scanner.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { scan } from '../../testing/scan.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { dropConnection, type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { QuickReturnSheet } from '../bills/SaleSheets.tsx'
import {
  calculateReturn,
  emptyReturnDraft,
  type ReturnDraft,
  returnDraftFromSaved,
  toReturnRequest,
} from './customer/draft.ts'
import { ReturnWizard } from './customer/ReturnWizard.tsx'
import { calculateSellerReturnMoney } from './money.ts'
import { ReturnsPage } from './report/ReturnsPage.tsx'
import { SellerReturnSheet } from './SellerReturnSheet.tsx'

/**
 * The two prices differ, so a calculation with the wrong one fails: 11,000 before the discount,
 * 10,000 after it.
 */
const phone = aRecord(SaleLine, {
  id: 'phone',
  device_id: 'unit',
  device_label: 'Galaxy A15',
  line_total: 11_000,
  net_total: 10_000,
})
/**
 * `returned_at` marks the cable as already taken back, so a new return of this bill covers the
 * phone alone. The price contains paisa, which the case of an edited return relies on.
 */
const cable = aRecord(SaleLine, {
  id: 'cable',
  description: 'Cable',
  net_total: 354.1,
  returned_at: '2026-01-02T10:00:00.000Z',
})
/**
 * The changes are spread last and can replace any field, including `lines`. A `party_id` of null
 * makes it a sale to a walk-in.
 */
const aSale = (changes: Partial<Sale> = {}) =>
  aRecord(Sale, { id: 'bill', party_id: 'ali', lines: [phone, cable], ...changes })
/**
 * `galla` is the default account. A test that taps HBL therefore proves that the choice is sent,
 * and not the default.
 */
const accounts = [
  aRecord(CashAccount, { id: 'galla', name: 'Galla', is_default: true }),
  aRecord(CashAccount, { id: 'hbl', name: 'HBL' }),
]
/**
 * The earlier return of the cable. `due_without` is what the customer owes if this return is left
 * out: with 54 still owed of 354.10, he had paid 300.10.
 */
const cableReturn = aRecord(ReturnRecord, {
  id: 'old',
  no: 'SR-1',
  kind: 'sale',
  status: 'posted',
  document_id: 'bill',
  due_without: 54,
  lines: [{ invoice_line_id: 'cable' }],
  reason_code: 'fault',
  reason: 'Loose',
})
/**
 * This answer is the same whatever was booked, so the tests read the amounts from the request
 * instead.
 */
const savedReturn = { id: 'new', no: 'SR-2', refund_amount: 9000, kept_amount: 1000 }
/**
 * The address is compared as a whole and with the placeholder of the route, as in `POST
 * /returns/:id/replace`. A preview has an address of its own and is not counted as a booking.
 */
const requestsTo = (requests: MockRequest[], address: string) =>
  requests.filter((asked) => asked.address === address)

// `sent` lists the settlement, the refund and the amount kept. `balance` is what the customer owes
// afterwards, and is negative if the shop owes him. Example: of a price of 10,000, he still owes
// 4,000. The return cancels that debt, so the typed 99,999 is limited to the 6,000 he has paid,
// and the balance is 0.
test.each<{
  rule: string
  sale?: Partial<Sale>
  draft?: Partial<ReturnDraft>
  sent: unknown[]
  balance: number
}>([
  { rule: 'refunds the price after discount, not the list price', sent: ['refund', 10_000, 0], balance: 0 },
  {
    rule: 'refunds the price minus the cut',
    draft: { credit: '9000' },
    sent: ['refund', 9000, 1000],
    balance: 0,
  },
  {
    rule: 'refunds nothing if the customer still owes more than the price',
    sale: { balance_due: 12_000 },
    sent: ['credit'],
    balance: 2000,
  },
  {
    rule: 'leaves the cut as udhaar if the phone is still unpaid',
    sale: { balance_due: 10_000 },
    draft: { credit: '9000' },
    sent: ['income', 0, 1000],
    balance: 1000,
  },
  {
    rule: 'is credited in full if the user chooses the khata instead of a refund',
    draft: { source: 'khata', refund: '500' },
    sent: ['credit'],
    balance: -10_000,
  },
  {
    rule: 'adds an unrefunded remainder to the cut',
    draft: { credit: '9000', refund: '8000' },
    sent: ['refund', 8000, 2000],
    balance: 0,
  },
  {
    rule: 'credits an unrefunded remainder to the khata if the user chooses that',
    draft: { refund: '8000', remainderTo: 'khata' },
    sent: ['refund', 8000, 0],
    balance: -2000,
  },
  {
    rule: 'refunds no more than the customer has paid',
    sale: { balance_due: 4000 },
    draft: { refund: '99999' },
    sent: ['refund', 6000, 0],
    balance: 0,
  },
  {
    rule: 'uses no khata if the customer is a walk-in',
    sale: { party_id: null },
    draft: { source: 'khata', remainderTo: 'khata', credit: '1', refund: '9000' },
    sent: ['refund', 9000, 1000],
    balance: 0,
  },
  {
    rule: 'refunds whole rupees if the price with tax contains paisa, even if more is typed',
    sale: { lines: [{ ...phone, net_total: 1059.26 }] },
    draft: { refund: '1060' },
    sent: ['refund', 1059, 0.26],
    balance: 0,
  },
  {
    rule: 'that is edited is recalculated with the amount owed before the return',
    draft: { correctedReturn: cableReturn, selectedIds: ['cable'] },
    // The customer had paid 300.10 of the cable's price. Refunds are paid in whole rupees.
    sent: ['refund', 300, 0.1],
    balance: 0,
  },
])('a customer’s return $rule', ({ sale, draft: typed, sent, balance }) => {
  // Each row names just the fields that the user changed. The others keep the values of an empty
  // draft, in which no line has to be selected by hand.
  const draft = { ...emptyReturnDraft, ...typed }
  const calculatedReturn = calculateReturn(draft, aSale(sale), 'galla')
  const { settlement, refund_amount, kept_amount, cash_account_id } = toReturnRequest(draft, calculatedReturn)
  // Fields missing from the request are removed before the comparison. A row that expects `credit`
  // alone thus proves that no refund and no kept amount are sent, not even as 0.
  expect([settlement, refund_amount, kept_amount].filter((field) => field !== undefined)).toEqual(sent)
  // An account is sent only if money is handed out.
  expect(cash_account_id).toBe(settlement === 'refund' ? 'galla' : undefined)
  expect(calculatedReturn.money.balance).toBe(balance)
})

// In each row, the refund, the amount kept and the khata amount add up to the price of 10,000.
// `due` is the debt without this return. Example: with 7,000 owed, 7,000 goes to the khata; of the
// other 3,000, the customer gets 2,000 and the shop keeps 1,000.
test.each([
  { settled: 'in full from the bank', refund: 10_000, kept: 0, to_khata: 0, due: 0 },
  { settled: 'with a cut', refund: 9000, kept: 1000, to_khata: 0, due: 0 },
  { settled: 'with all of it kept', refund: 0, kept: 10_000, to_khata: 0, due: 0 },
  { settled: 'against udhaar', refund: 0, kept: 0, to_khata: 10_000, due: 30_000 },
  { settled: 'with a cut that stays owed', refund: 0, kept: 1000, to_khata: 9000, due: 10_000 },
  { settled: 'with a cut, the rest handed back', refund: 2000, kept: 1000, to_khata: 7000, due: 7000 },
  { settled: 'all on the khata', refund: 0, kept: 0, to_khata: 10_000, due: 0 },
  { settled: 'in part on the khata', refund: 4000, kept: 0, to_khata: 6000, due: 1000 },
  { settled: 'in part on the khata, with a cut', refund: 4000, kept: 1000, to_khata: 5000, due: 1000 },
  { settled: 'to a walk-in', refund: 9000, kept: 1000, to_khata: 0, due: 0, party_id: null },
])(
  'editing a return that was settled $settled starts with its saved amounts',
  ({ due, party_id = 'ali', ...money }) => {
    // The saved account is `bank`, while the calculation below gets `galla` as its default. The
    // saved one must win, or an edit would silently move the refund to another account.
    const saved = aRecord(ReturnRecord, {
      kind: 'sale',
      document_id: 'bill',
      lines: [{ invoice_line_id: 'phone' }],
      amount: 10_000,
      due_without: due,
      refund_account_id: money.refund ? 'bank' : null,
      ...money,
    })
    // The phone counts as returned because of the very return that is being edited. It must remain
    // selectable here, or the edit would have no goods to calculate with.
    const sale = aSale({ party_id, lines: [{ ...phone, returned_at: '2026-01-02T10:00:00.000Z' }] })
    // Nothing is typed between loading and sending, so the saved amounts must survive the way into
    // the draft and back.
    const sent = toReturnRequest(
      { ...emptyReturnDraft, ...returnDraftFromSaved(saved) },
      calculateReturn({ ...emptyReturnDraft, ...returnDraftFromSaved(saved) }, sale, 'galla'),
    )
    // A missing amount counts as 0, because a return settled on the khata alone sends neither.
    expect({
      refund: sent.refund_amount ?? 0,
      kept: sent.kept_amount ?? 0,
      account: sent.cash_account_id,
    }).toEqual({
      refund: money.refund,
      kept: money.kept,
      account: money.refund ? 'bank' : undefined,
    })
  },
)

// The price first cancels what the shop still owes, and the seller refunds the rest. With 40,000
// and a debt of 10,000, up to 30,000 can come back; if 10,000 is received, 20,000 remains. A cut
// is taken off first: with a debt of 60,000 and a cut of 5,000, 35,000 is cancelled and 25,000
// stays unpaid.
test.each([
  {
    rule: 'cancels the shop’s debt for the phone',
    due: 60_000,
    expected: { cancelledDebt: 40_000, unpaid: 20_000, maxRefund: 0 },
  },
  {
    rule: 'leaves the cut as the shop’s debt',
    due: 60_000,
    cut: '5000',
    expected: { cancelledDebt: 35_000, unpaid: 25_000, refund: 0 },
  },
  {
    rule: 'leaves an unpaid refund on his khata',
    due: 10_000,
    typedRefund: '10000',
    expected: { maxRefund: 30_000, refund: 10_000, remainder: 20_000 },
  },
  {
    rule: 'refunds no more than the shop paid',
    due: 10_000,
    typedRefund: '99999',
    expected: { refund: 30_000, remainder: 0 },
  },
  {
    rule: 'allows no cut above the price',
    due: 10_000,
    cut: '50000',
    expected: { cut: 40_000, cancelledDebt: 0, maxRefund: 0 },
  },
])(
  'returning a phone bought for 40,000 to its seller $rule',
  ({ due, cut = '', typedRefund = null, expected }) => {
    // `toMatchObject` compares the amounts that a row names and ignores the others.
    expect(calculateSellerReturnMoney({ linePrices: [40_000], due, cut, typedRefund })).toMatchObject(
      expected,
    )
  },
)

// After a lost answer, the client can't know whether the return was booked. The same key lets the
// server recognise the repeated request, where a new key could book the return twice.
test('a return keeps its idempotency key if the answer is lost or the preview is outdated', async () => {
  let previews = 0
  // Each attempt takes the next answer: no connection, an outdated preview, then success. A fourth
  // attempt would find the list empty and throw.
  const answers = [dropConnection, () => refusal(409, 'preview_stale'), () => savedReturn]
  const requests = mockServer({
    'GET /sales/:id': aSale(),
    'GET /ledger/accounts': accounts,
    'POST /returns/sale/preview': () => ({ ok: true, token: `token ${++previews}` }),
    'POST /returns/sale': () => answers.shift()!(),
  })
  await openScreen(<ReturnWizard />, 'salesman', '/return/new?replace=old&invoice=bill&corrects=undone')
  // The button is disabled until the money accounts are loaded.
  await screen.findByText('Give back from')
  await tap(screen.getByText('Take it back'))
  await screen.findByTestId('return-preview')
  await tap(screen.getByText('Confirm return'))
  await tap(screen.getByText('Confirm return'))
  await screen.findByTestId('pv-changed')
  await tap(screen.getByText('Confirm return'))
  await screen.findByText('Return done')

  // The token of the preview does change. The refusal leads to a second preview, so the third
  // attempt carries `token 2` under the old key. The id from `corrects` arrives as `replaces_id`.
  const tries = requestsTo(requests, 'POST /returns/sale')
  const [first, second, third] = tries.map(({ headers }) => headers['Idempotency-Key'])
  expect([second, third]).toEqual([first, first])
  expect(tries[2]!.body).toMatchObject({
    line_ids: ['phone'],
    item_condition: 'ok',
    replaces_id: 'undone',
    preview_token: 'token 2',
  })
})

test.each(['faulty', 'in_stock'])(
  'the final screen of a return shows the new status of the phone: %s',
  async (after) => {
    // The new status is in the `devices` of the preview. The answer to the booking has none, so
    // the final screen depends on what the preview said.
    mockServer({
      'GET /sales/:id': aSale(),
      'GET /ledger/accounts': accounts,
      'POST /returns/sale/preview': {
        ok: true,
        token: 'seen',
        devices: [{ device_id: 'unit', label: 'Galaxy A15', before: 'sold', after }],
      },
      'POST /returns/sale': savedReturn,
    })
    await openScreen(<ReturnWizard />, 'salesman', '/return/new?invoice=bill')
    await screen.findByText('Give back from')
    await tap(screen.getByText('Take it back'))
    await screen.findByTestId('return-preview')
    await tap(screen.getByText('Confirm return'))
    await screen.findByText('Return done')
    // Both texts are checked, so a screen that shows the two together fails as well.
    expect([/back in stock/, /keep it apart/].map((text) => screen.queryByText(text) !== null)).toEqual(
      after === 'faulty' ? [false, true] : [true, false],
    )
  },
)

test('a return of goods from a voided sale offers no refund', async () => {
  mockServer({
    'GET /sales/:id': aSale({ status: 'void', no: 'INV-000303' }),
    'GET /ledger/accounts': accounts,
  })
  await openScreen(<ReturnWizard />, 'salesman', '/return/new?invoice=bill')
  // The number of the sale is awaited first. Without this, the next check would also pass while
  // the sale is still loading.
  await screen.findByText(/INV-000303/)
  expect(screen.queryByText('Give back from')).toBeNull()
})

test('if the sale is edited during a return, the return can continue with the edited sale', async () => {
  const next = { id: 'next', no: 'INV-000304' }
  // The mock reads this flag at every request. The same address can thus give a valid sale at
  // first, and later a void one that names its successor.
  let isEdited = false
  mockServer({
    'GET /sales/:id': ({ params }) =>
      params.id === 'next' ? aSale(next) : aSale(isEdited ? { status: 'void', replaced_by: next } : {}),
    'GET /ledger/accounts': accounts,
    'POST /returns/sale/preview': refusal(409, 'already_replaced'),
  })
  await openScreen(<ReturnWizard />, 'salesman', '/return/new?invoice=bill')
  // The sale changes after the screen has opened, so the user works with an old copy. The preview
  // is refused with `already_replaced`, and "Open" then leads to the sale `next`.
  isEdited = true
  await tap(await screen.findByText('Take it back'))
  await tap(await screen.findByText('Open'))
  await screen.findByText('Give back from')
  expect(screen.getAllByText('INV-000304')).not.toEqual([])
})

test('a refund for a walk-in sale is rounded down to whole rupees, and paid from the selected account', async () => {
  const requests = mockServer({
    'GET /sales/:id': aSale({ party_id: null, lines: [{ ...phone, net_total: 1059.26 }] }),
    'GET /ledger/accounts': accounts,
    'GET /parties': [aParty(), aParty({ id: 'sana', name: 'Sana' })],
    'POST /returns/sale/preview': { ok: true, token: 'seen' },
    'POST /returns/sale': savedReturn,
  })
  await openScreen(<ReturnWizard />, 'salesman', '/return/new?invoice=bill')
  const field = await screen.findByLabelText<HTMLInputElement>('Give back to customer (Rs)')
  // The suggested refund is 1,059.26 without its paisa.
  expect(field.value).toBe('1,059')
  typeText(field, '1060')
  // 1,060 is above the limit. The message appears, and the request at the end still contains 1059.
  screen.getByText('Up to 1,059 only')
  // The remaining 0.26 comes from rounding and is not presented to the user as a cut.
  expect(screen.queryByTestId('return-cut')).toBeNull()
  await tap(screen.getByRole('button', { name: 'HBL' }))
  // The sale has no customer, so the `party_id` in the request can come only from this choice.
  await tap(screen.getByRole('button', { name: /^Sana/ }))
  await tap(screen.getByRole('button', { name: 'Take it back' }))
  await tap(await screen.findByText('Confirm return'))
  expect(requestsTo(requests, 'POST /returns/sale')).toMatchObject([
    { body: { party_id: 'sana', cash_account_id: 'hbl', refund_amount: 1059 } },
  ])
})

test('a manager must give a reason to correct a saved return', async () => {
  const requests = mockServer({
    'GET /returns/:id': cableReturn,
    'GET /sales/:id': aSale(),
    'GET /ledger/accounts': accounts,
    'POST /returns/:id/replace/preview': { ok: true, token: 'seen' },
    'POST /returns/:id/replace': savedReturn,
  })
  // The address names just the return. The wizard takes the sale from the return, and selects the
  // cable although it is marked as returned.
  await openScreen(<ReturnWizard />, 'manager', '/return/new?replace=old')
  const takeBack = await screen.findByRole<HTMLButtonElement>('button', { name: 'Take it back' })
  expect(isDisabled(takeBack)).toBe(true)
  // The button counts as disabled but still reacts to a tap, by moving the focus to the field that
  // is missing. A button that ignored taps would leave the user without a hint.
  await tap(takeBack)
  const why = screen.getByLabelText('Why is it being corrected?')
  expect(document.activeElement).toBe(why)
  typeText(why, ' Less ')
  await tap(takeBack)
  await screen.findByTestId('return-preview')
  await tap(screen.getByText('Confirm return'))
  const [{ body }] = requestsTo(requests, 'POST /returns/:id/replace') as [MockRequest]
  // There are two reasons. The outer one says why the record is corrected, and is sent without the
  // typed spaces. The inner one says why the goods came back, and is kept from the saved return.
  expect(body).toMatchObject({
    reason: 'Less',
    preview_token: 'seen',
    sale: { line_ids: ['cable'], reason: 'Loose', reason_code: 'fault' },
  })
  // The condition belongs to phones, and this return contains a cable alone.
  expect(body.sale.item_condition).toBeUndefined()
})

test('a shop that sells only accessories can search for sold items on the return page', async () => {
  // The mock finds goods only if a search text is sent, so the button below proves that the typed
  // name reached the server.
  mockServer({
    'GET /returns/sold': ({ query }) =>
      query.q ? [aRecord(SoldGoods, { bill_id: 'old', title: 'Cover' })] : [],
    'GET /sales': [],
  })
  await openScreen(<ReturnWizard />)
  // The plan is changed after the screen has opened, when `me` exists. `act` lets React render the
  // change before the test types.
  act(() =>
    useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', 'accessories'] } } })),
  )
  typeText(screen.getByPlaceholderText(/^Find the sold/), 'Ali')
  await screen.findByRole('button', { name: /^Cover/ })
})

test('a return to the seller starts with the preselected phone, and can’t be confirmed if the preview is blocked', async () => {
  const lines = ['a', 'b'].map((id) => aRecord(PurchaseLine, { id, device_label: id, net_cost: 30_000 }))
  // The first preview blocks the return, the second allows it.
  const previews = [{ ok: false }, { ok: true, token: 'seen' }]
  const requests = mockServer({
    'GET /purchases/:id': aRecord(Purchase, { id: 'bill', lines }),
    'GET /ledger/accounts': accounts,
    'POST /returns/purchase/preview': () => previews.shift(),
    'POST /returns/purchase': savedReturn,
  })
  await openScreen(
    <SellerReturnSheet
      open
      // This copy of the purchase is outdated: the bill has been paid in the meantime, so the seller refunds the full price.
      purchase={aRecord(Purchase, { id: 'bill', lines, balance_due: 60_000 })}
      preselectedIds={['b']}
      onClose={() => {}}
    />,
  )
  // The preselected phone is listed first: on a bill with a hundred phones, it would be out of sight otherwise.
  expect(screen.getAllByRole('button', { name: /^[ab]×/ })[0]!.textContent).toMatch(/^b/)
  // With the outdated debt of 60,000, the price of 30,000 would merely cancel debt and nothing
  // could be received. With the current bill, 10,000 is accepted and 20,000 remains.
  typeText(screen.getByLabelText('Received now'), '10000')
  // Selecting the other phone and deselecting it again must not erase the amount already typed.
  await tap(screen.getByRole('button', { name: /^a×/ }))
  await tap(screen.getByRole('button', { name: /^a×/ }))
  expect(screen.getByLabelText<HTMLInputElement>('Received now').value).toBe('10,000')
  typeText(screen.getByLabelText('Note (optional)'), 'No sound')
  screen.getByText(/The other 20,000 stays/)
  await tap(screen.getByRole('button', { name: 'HBL' }))
  await tap(screen.getByText('Return it'))
  await screen.findByTestId('pv-blocked')
  // A blocked preview offers no confirmation. The user has to go back, and the next attempt asks
  // for a new preview.
  expect(screen.queryByText('Confirm return')).toBeNull()
  await tap(screen.getByText('Go back / change'))
  await tap(screen.getByText('Return it'))
  await screen.findByTestId('return-preview')
  await tap(screen.getByText('Confirm return'))
  // `toEqual` also rejects additional fields. The chosen reason and the note are joined into one
  // text, while the code is sent separately.
  expect(requestsTo(requests, 'POST /returns/purchase')[0]!.body).toEqual({
    purchase_id: 'bill',
    line_ids: ['b'],
    refund_amount: 10_000,
    cut_amount: 0,
    cash_account_id: 'hbl',
    reason: 'Faulty — No sound',
    reason_code: 'fault',
    preview_token: 'seen',
  })
})

test('a return to the seller selects only phones that can be returned, and marks a sold phone', async () => {
  // The sold phone comes first in the data but last in the expected list, so the test also covers
  // the order of the rows.
  const lines = [
    aRecord(PurchaseLine, { id: 'sold', device_label: 'Sold phone', return_blocker: 'sold' }),
    aRecord(PurchaseLine, { id: 'here', device_label: 'Phone in stock' }),
  ]
  const purchase = aRecord(Purchase, { id: 'bill', lines })
  mockServer({ 'GET /purchases/:id': purchase, 'GET /ledger/accounts': accounts })
  await openScreen(<SellerReturnSheet open purchase={purchase} onClose={() => {}} />)
  // The rows are read anew at each call, because the selection changes between the checks.
  // `aria-pressed` tells whether a row is selected.
  const listRows = () =>
    screen
      .getAllByRole('button', { name: /phone/i })
      .map((row) => [row.textContent, row.getAttribute('aria-pressed')])
  const [phoneInStock, soldPhone] = [
    expect.stringMatching(/^Phone/),
    expect.stringMatching(/^Sold phone.*Sold/),
  ]
  expect(listRows()).toEqual([
    [phoneInStock, 'true'],
    [soldPhone, 'false'],
  ])
  await tap(screen.getByText('Untick all'))
  // "Select all" must skip the blocked phone too, not just the selection made at the start.
  await tap(screen.getByText('Select all'))
  expect(listRows()).toEqual([
    [phoneInStock, 'true'],
    [soldPhone, 'false'],
  ])
})

/**
 * The id matches the `device_id` of the line with index 7. Its IMEI ends in 107, which is the
 * number expected after the scan.
 */
const sticker = { id: 'unit 7', brand_name: '', model_name: '', imei1: '' }
/**
 * The IMEIs end in 100 to 149, so the last three digits identify a line.
 */
const fiftyLines = Array.from({ length: 50 }, (_, n) => ({
  id: `${n}`,
  device_id: `unit ${n}`,
  imei1: `3569000000${100 + n}`,
}))
const soldFifty = aSale({ lines: fiftyLines.map((line) => aRecord(SaleLine, line)) })
const boughtFifty = aRecord(Purchase, {
  id: 'lot',
  lines: fiftyLines.map((line) => aRecord(PurchaseLine, line)),
})

test.each([
  { where: 'the return page', screen: <ReturnWizard />, address: '/return/new?invoice=bill' },
  { where: 'the return sheet of a sale', screen: <QuickReturnSheet sale={soldFifty} onClose={() => {}} /> },
  {
    where: 'the return sheet of a purchase',
    screen: <SellerReturnSheet open purchase={boughtFifty} onClose={() => {}} />,
  },
])(
  'if a bill has fifty phones, scanning on $where selects only the scanned phones for the return',
  async ({ screen: page, address }) => {
    // `installScanListener` returns its own cleanup, which runs when the test ends. Otherwise the
    // listener would remain active in the following tests.
    onTestFinished(installScanListener())
    // Holds back the answer to the lookup until the test calls it, so that the state in between
    // can be checked.
    let arrive = () => {}
    mockServer({
      'GET /ledger/accounts': accounts,
      'GET /sales/:id': soldFifty,
      'GET /purchases/:id': boughtFifty,
      'GET /barcodes/lookup': ({ query }: MockRequest) => {
        // The mock knows the one sticker code. Any other code gives a null device.
        const found = aRecord(BarcodeLookup, { device: query.code === 'VQ000007' ? sticker : null })
        return new Promise((given) => (arrive = () => given(found)))
      },
    })
    await openScreen(page, 'owner', address)
    // The screens mark a selection in two ways, with pressed buttons or with checkboxes inside a
    // label. Both are reduced to the last three digits of the IMEI. The filter leaves out pressed
    // buttons without an IMEI.
    const listSelectedImeis = () => {
      const rows = screen
        .queryAllByRole('button', { pressed: true })
        .filter((row) => /35690/.test(row.textContent))
      const boxes = screen.queryAllByRole('checkbox', { checked: true })
      return [...rows, ...boxes.map((box) => box.closest('label')!)].map(
        (row) => /35690+(\d{3})/.exec(row.textContent)![1],
      )
    }
    expect(listSelectedImeis()).toHaveLength(50)
    // The code on the shop's own sticker needs a lookup. The button is disabled meanwhile: otherwise all fifty phones would be
    // returned.
    await scan('VQ000007')
    expect(isDisabled(screen.getByRole('button', { name: '…' }))).toBe(true)
    await act(async () => arrive())
    // The first scan replaces the selection of all fifty phones with the one scanned. Later scans
    // add to it.
    await waitFor(() => expect(listSelectedImeis()).toEqual(['107']))
    expect(screen.queryByRole('button', { name: '…' })).toBeNull()
    // This IMEI is on the bill itself, and the test releases no lookup for it. The result is in
    // the order of the bill, not of the scans.
    await scan('3569000000103')
    await waitFor(() => expect(listSelectedImeis()).toEqual(['103', '107']))
    // A phone that is not on the bill causes a message and leaves the selection as it was.
    await scan('3569000000999')
    await act(async () => arrive())
    expect((await screen.findByRole('alert')).textContent).toContain('Not on this bill')
    expect(listSelectedImeis()).toEqual(['103', '107'])
  },
)

test('"Return items" reloads the sale, and books the refund that is shown', async () => {
  // The copy passed to the sheet says 9,000 is owed, which would leave a refund of 1,000. The
  // server says nothing is owed, so the full 10,000 is due back. The test waits for that amount
  // before it confirms.
  const old = aSale({ balance_due: 9_000 })
  const requests = mockServer({
    'GET /sales/:id': aSale({ balance_due: 0 }),
    'POST /returns/sale': savedReturn,
  })
  await openScreen(<QuickReturnSheet sale={old} onClose={() => {}} />)
  await screen.findAllByText('Rs. 10,000')
  await tap(screen.getByRole('button', { name: 'Confirm' }))
  expect(requestsTo(requests, 'POST /returns/sale')[0]!.body).toMatchObject({
    refund_amount: 10_000,
    kept_amount: 0,
  })
})

test.each(['owner', 'salesman'] as const)(
  'the returns report shows profit and corrections to the owner, but not to a salesman: %s',
  async (role) => {
    // `show_cost` stands for what the server grants to the role. Deleting and correcting depend on
    // the role in the session.
    const report = aRecord(ReturnsReport, { show_cost: role === 'owner' })
    report.sale.rows = [cableReturn]
    const requests = mockServer({ 'GET /returns/report': report, 'PATCH /returns/:id': cableReturn })
    await openScreen(<ReturnsPage />, role, '/returns?from=2026-01-01&to=2026-01-31')
    expect(requestsTo(requests, 'GET /returns/report')[0]!.query).toEqual({
      date_from: '2026-01-01',
      date_to: '2026-01-31',
    })
    await tap(screen.getByText('SR-1'))
    // The list query takes the first match, because this text may appear more than once, where
    // `queryByText` would throw.
    const offered = [
      screen.queryByTestId('bill-delete'),
      screen.queryAllByText('Effect on profit')[0],
      screen.queryByText('Correct the reason'),
    ]
    expect(offered.map(Boolean)).toEqual(Array(3).fill(role === 'owner'))
    // The salesman has no correction to open, so the rest applies to the owner.
    if (role !== 'owner') return
    await tap(screen.getByText('Correct the reason'))
    // The saved reason is already `fault`, so this tap deselects it and the code becomes null. The
    // emptied note is likewise sent as null, which clears both fields.
    await tap(screen.getByRole('button', { name: 'Fault in the phone' }))
    typeText(screen.getByLabelText('Note'), '')
    await tap(screen.getByText('Save the reason'))
    expect(requestsTo(requests, 'PATCH /returns/:id')[0]!.body).toEqual({ reason: null, reason_code: null })
  },
)
