/*
 * Tests the accounts page together with its sheets, against a mock server that records the
 * requests. Before each test the accounts and the request list are set up anew, and a test may
 * replace `accounts` before it opens the screen. The tests act through visible labels and roles,
 * then check either what is on the screen or the first request that would change data.
 */
import { screen, within } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { AccountTransfer, CashAccount } from '../../../contract/money/accounts.ts'
import { switchLanguage } from '../../foundation/text/translator.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer } from '../../testing/server.ts'
import { CashAccountsPage } from './CashAccountsPage.tsx'

/**
 * Makes a bank account with a balance of 0 whose name is also its id, so a request body can be
 * checked against the name on the screen.
 */
const account = (id: string, changes: Partial<CashAccount>): CashAccount => ({
  id,
  name: id,
  name_ur: null,
  kind: 'bank',
  balance: 0,
  opening_balance: 0,
  is_default: false,
  account_no: null,
  ...changes,
})
const galla = account('Galla', { kind: 'cash', is_default: true, balance: 500 })
const move: AccountTransfer = {
  id: 'move',
  from_name: 'Galla',
  from_name_ur: null,
  to_name: 'HBL',
  to_name_ur: null,
  at: '2026-03-03T10:00:00.000Z',
  posted_by_name: 'Imran',
  memo: null,
  amount: 40_000,
  reversed: false,
}

/**
 * The mock server reads this variable at each request, because its handler is a function. That is
 * why assigning it inside a test takes effect.
 */
let accounts: CashAccount[]
let requests: MockRequest[]
beforeEach(() => {
  // One account for each case: a default one that is positive, a bank account that is wrongly
  // negative, and a cheque account that may be negative.
  accounts = [
    galla,
    account('HBL', { balance: -3000, account_no: '0112-0104567890' }),
    account('Cheques', { kind: 'cheque', balance: -3000 }),
  ]
  requests = mockServer({
    'GET /ledger/accounts': () => accounts,
    'GET /ledger/transfers': [move, { ...move, id: 'undone', reversed: true }],
  })
})
/**
 * Finds the first request that isn't a GET, so a test that checks it must not write anything
 * earlier.
 */
const findWriteRequest = () => requests.find(({ method }) => method !== 'GET')
/**
 * A function, because each call has to look up the dialog that is open at that moment. It throws
 * if there is none.
 */
const sheet = () => within(screen.getByRole('dialog'))

// `undo` is 1 although two transfers are listed, because the reversed one has no actions. `books`
// counts the three account rows, which are buttons only for those who may open them.
test.each([
  ['owner', { add: 1, opening: 1, move: 1, undo: 1, books: 3 }],
  ['manager', { add: 0, opening: 0, move: 1, undo: 1, books: 3 }],
  ['salesman', { add: 0, opening: 0, move: 0, undo: 0, books: 0 }],
] as const)('the accounts page shows the %s the actions that his role allows', async (role, buttonCounts) => {
  await openScreen(<CashAccountsPage />, role)
  // The pattern for `books` looks for an amount in the button's name. It leaves out names that
  // begin with Delete, since a transfer's delete button is labelled with its amount, too.
  const count = (name: string | RegExp) => screen.queryAllByRole('button', { name }).length
  expect({
    add: count('Add account'),
    opening: count('Set the opening balance'),
    move: count('Move money between accounts'),
    undo: count(/^Delete/),
    books: count(/^(?!Delete).*Rs\./),
  }).toEqual(buttonCounts)
  // Only the bank account gets this warning: a cheque account is negative until the paid-out cheques are cashed.
  expect(screen.getAllByText(/shows less than zero/)).toHaveLength(1)
  // The account number is shown, so that it can be read out to a payer.
  screen.getByText('0112-0104567890')
  expect(screen.queryAllByText('Only the owner can set it.')).toHaveLength(role === 'owner' ? 0 : 1)
})

test('money can only be moved between two different accounts', async () => {
  await openScreen(<CashAccountsPage />)
  await tap(screen.getByRole('button', { name: 'Move money between accounts' }))
  const from = within(sheet().getByRole('group', { name: 'From' }))
  const to = within(sheet().getByRole('group', { name: 'To' }))
  // Galla is the default and therefore the source, which leaves HBL as the first possible target.
  expect(to.getByRole('button', { name: 'HBL' }).ariaPressed).toBe('true')
  // Making HBL the source clears the target, so Move stays disabled below even with a valid
  // amount, until Galla is chosen.
  await tap(from.getByRole('button', { name: 'HBL' }))
  expect(to.queryByRole('button', { name: 'HBL' })).toBeNull()
  typeText(sheet().getByLabelText('Amount'), '250.50')
  expect(sheet().getByRole('button', { name: 'Move' })).toHaveProperty('disabled', true)
  await tap(to.getByRole('button', { name: 'Galla' }))
  await tap(sheet().getByRole('button', { name: 'Move' }))
  expect(findWriteRequest()).toMatchObject({
    path: '/api/v1/ledger/transfers',
    headers: { 'Idempotency-Key': expect.any(String) },
    body: { from_account_id: 'HBL', to_account_id: 'Galla', amount: 250.5, note: null },
  })
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('with a single account, there is no button to move money', async () => {
  accounts = [galla]
  await openScreen(<CashAccountsPage />)
  expect(screen.queryByRole('button', { name: 'Move money between accounts' })).toBeNull()
})

test('in Urdu, a transfer’s arrow points from the source to the target account, even if their names are Latin', async () => {
  switchLanguage('ur')
  // Registered before the first assertion, so that the language is restored even if the test
  // fails. The other tests look for English labels.
  onTestFinished(() => switchLanguage('en'))
  await openScreen(<CashAccountsPage />)
  // The names are in `bdi` elements of their own, so the arrow is the only direct text of the span
  // around them, and the search finds that span. Both transfers match; the first is enough.
  const [names] = screen.getAllByText('←')
  expect([names!.textContent, names!.dir]).toEqual(['Galla ← HBL', 'rtl'])
})

test('a transfer between accounts can only be undone with a reason', async () => {
  await openScreen(<CashAccountsPage />)
  // Finds exactly one button, because the transfer that is already reversed offers none.
  await tap(screen.getByRole('button', { name: /^Delete/ }))
  const undo = sheet().getByRole('button', { name: 'Undo this move' })
  // Three characters, but only two without the space at the end, which isn't enough for a reason.
  typeText(sheet().getByRole('textbox'), 'ab ')
  expect(undo).toHaveProperty('disabled', true)
  typeText(sheet().getByRole('textbox'), 'typed twice')
  await tap(undo)
  expect(findWriteRequest()).toMatchObject({
    path: '/api/v1/ledger/groups/move/reverse',
    body: { reason: 'typed twice' },
  })
})

test('the owner can add accounts, and delete every account except the main galla', async () => {
  await openScreen(<CashAccountsPage />)
  await tap(screen.getByRole('button', { name: /^Galla/ }))
  expect(sheet().getByRole('button', { name: 'Edit account' })).toBeTruthy()
  expect(sheet().queryByRole('button', { name: 'Delete' })).toBeNull()
  await tap(sheet().getByRole('button', { name: 'Close' }))
  await tap(screen.getByRole('button', { name: /^HBL/ }))
  expect(sheet().getByRole('button', { name: 'Delete' })).toBeTruthy()
  await tap(sheet().getByRole('button', { name: 'Close' }))

  // Only HBL is wrongly negative, so there is a single such button, and it must open the edit form
  // for HBL.
  await tap(screen.getByRole('button', { name: 'Set the opening balance' }))
  // Serves as a check, since it throws if no field holds this value.
  sheet().getByDisplayValue('HBL')
  await tap(sheet().getByRole('button', { name: 'Close' }))

  await tap(screen.getByRole('button', { name: 'Add account' }))
  typeText(sheet().getByLabelText('Account name'), ' JazzCash 0300 ')
  await tap(sheet().getByRole('button', { name: 'JazzCash' }))
  await tap(sheet().getByRole('button', { name: 'Save' }))
  // Covers the clean-up on saving: the name loses its outer spaces, the blank account number
  // becomes null and the blank opening balance 0. As this is the first write, it also shows that
  // opening and closing the sheets above sent none.
  expect(findWriteRequest()!.body).toEqual({
    kind: 'jazzcash',
    name: 'JazzCash 0300',
    name_ur: null,
    account_no: null,
    opening_balance: 0,
  })
})
