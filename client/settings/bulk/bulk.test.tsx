/*
 * Tests the import page against a mock server, from choosing a file to the result. A shared helper
 * brings the page to the point where a sales file has been sent for checking, and each test
 * supplies the server's answers. The cases cover a lost answer, a file replaced during its check,
 * a refusal because of wrong rows, and sheets without a valid row.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { BulkImportResult, BulkPreview } from '../../../contract/bulk.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { dropConnection, type MockAnswers, mockServer, refusal } from '../../testing/server.ts'
import { BulkPage } from './BulkPage.tsx'

/**
 * Four different numbers, so that a mixed-up sum would show. Saved rows are ok plus warn, 3 + 2 =
 * 5, and rows left out are error plus skip, 1 + 4 = 5.
 */
const counts = { ok: 3, warn: 2, error: 1, skip: 4 }
const validPreview = aRecord(BulkPreview, { file_name: 'a.csv', counts, can_import: true })
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
/**
 * Fires the change event directly on the hidden input, without the system's file dialog. The files
 * differ only in name.
 */
const choose = (name: string) =>
  fireEvent.change(screen.getByTestId('bulk-file'), { target: { files: [new File(['a'], name)] } })

/**
 * Returns a function instead of a list, so that each call filters the requests recorded up to that
 * moment, including imports sent after this helper has finished.
 */
async function check(answers: MockAnswers) {
  const requests = mockServer(answers)
  await openScreen(<BulkPage />)
  await tap(button('Sales'))
  choose('a.csv')
  await tap(button('Check the file'))
  return () => requests.filter(({ address }) => address === 'POST /bulk/import/:kind')
}

test('an import retried after a lost answer keeps its idempotency key, and another file gets a new key', async () => {
  const answers: MockAnswers = {
    'POST /bulk/preview/:kind': validPreview,
    'POST /bulk/import/:kind': dropConnection,
  }
  const sent = await check(answers)
  const importing = await screen.findByRole('button', { name: 'Import' })
  screen.getByText(/Nothing has been saved yet/)
  // The connection drops during this import, so the page can't know whether the rows were saved.
  // The note that nothing has been saved must therefore disappear.
  await tap(importing)
  await screen.findByText(/may have been saved already/)
  expect(screen.queryByText(/Nothing has been saved yet/)).toBeNull()
  const created = {
    devices: 12,
    purchases: 1,
    parties: 0,
    brands: 0,
    models: 0,
    items: 0,
    invoices: 0,
    expenses: 0,
    opening_balances: 0,
  }
  // Replaces the answer in the object that the mock server already uses, so the retry succeeds
  // without opening the page again.
  answers['POST /bulk/import/:kind'] = aRecord(BulkImportResult, { counts, created })
  await tap(button('Import'))
  await screen.findByText('12 phones · 1 purchase bill')
  screen.getByText('5 rows saved · 5 left out')
  expect(screen.queryByTestId('bulk-check')).toBeNull()

  choose('b.csv')
  await tap(button('Check the file'))
  await tap(await screen.findByRole('button', { name: 'Import' }))
  // Three imports were sent: the lost one, its retry and the one for b.csv. A key is renewed only
  // by a new file or a successful import, so the first two must match.
  const [first, again, other] = sent().map(({ headers }) => headers['Idempotency-Key'])
  expect(again).toBe(first)
  expect(other).not.toBe(first)
  // Form data carries text, hence 'true' instead of true. All options are sent, even
  // `create_catalogue`, whose switch appears only for stock.
  expect(Object.fromEntries(sent()[0]!.body)).toMatchObject({
    create_catalogue: 'true',
    skip_errors: 'false',
    allow_below_cost: 'false',
  })
})

test('the check of a file is ignored if the user has chosen another file in the meantime', async () => {
  // Will hold the resolver of the pending check, so the test decides when the server answers.
  let answer = (_: BulkPreview) => {}
  await check({ 'POST /bulk/preview/:kind': () => new Promise<BulkPreview>((resolve) => (answer = resolve)) })
  screen.getByText('Checking every row…')
  choose('b.csv')
  // Delivers the late answer and gives it 20 ms to reach the page. Without the wait, the
  // assertions below could pass simply because nothing had arrived yet.
  await act(async () => {
    answer(validPreview)
    await new Promise((arrived) => setTimeout(arrived, 20))
  })
  expect(screen.queryByTestId('bulk-check')).toBeNull()
  expect(button('Check the file').disabled).toBe(false)
})

test('an import rejected because of errors shows the rows with errors, and offers to skip them', async () => {
  // Three messages for one row: the list shows the first and the number of the others, "First
  // (+2)". A tap on the line reveals the rest.
  const row = { row: 7, status: 'error' as const, values: {}, messages: ['First', 'Second', 'Third'] }
  await check({
    'POST /bulk/preview/:kind': validPreview,
    'POST /bulk/import/:kind': refusal(422, 'bulk_has_errors', {
      ...validPreview,
      can_import: false,
      rows: [row],
    }),
  })
  await tap(await screen.findByRole('button', { name: 'Import' }))
  const line = await screen.findByText('First (+2)')
  screen.getByText(/^Fix the rows/)
  // The preview inside the refusal has replaced the earlier check, and its `can_import` is false.
  expect(button('Import').disabled).toBe(true)
  await tap(line)
  await screen.findByText('Third')
  await tap(button('Close'))

  // The message suggests this switch as the alternative to fixing the rows.
  await tap(screen.getByRole('switch', { name: /^Skip rows with errors/ }))
  expect(screen.queryByText(/^Fix the rows/)).toBeNull()
  expect(button('Import').disabled).toBe(false)
})

test.each([
  ['This sheet has no row to import', { error: 0, skip: 3 }],
  ['Fix the rows with errors in Excel', { error: 2, skip: 0 }],
])('a sheet without a valid row shows the message "%s"', async (says, wrong) => {
  // Neither sheet has a row to save, so only the error and skip counts decide the message: skipped
  // rows alone mean nothing to import, while errors ask for a correction.
  const counts = { ok: 0, warn: 0, ...wrong }
  await check({ 'POST /bulk/preview/:kind': { ...validPreview, counts, can_import: false } })
  await screen.findByText(new RegExp(`^${says}`))
})
