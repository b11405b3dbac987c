import { screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import type { ChangePreview, DeleteBlocker } from '../../../contract/corrections.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { currentTranslator } from '../text/translator.ts'
import {
  BillActions,
  blockerText,
  ChangePreviewPanel,
  ConfirmDelete,
  DeleteBlockers,
  PaymentEditSheet,
  RowActions,
} from './index.ts'

const show = (content: ReactNode) =>
  openScreen(
    <>
      {content}
      <CurrentUrl />
    </>,
  )
const isDisabled = (button: HTMLElement) => (button as HTMLButtonElement).disabled
const address = () => screen.getByTestId('address').textContent

test('a deletion requires a reason, and keeps the typed reason if the server refuses', async () => {
  const onConfirm = vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValue(undefined)
  await show(<RowActions name="Tea" warn="expense" canDelete reason onDelete={onConfirm} />)
  await tap(screen.getByTestId('row-delete'))
  const button = () => screen.getAllByRole('button', { name: 'Delete' }).at(-1)!

  typeText(screen.getByLabelText('Why?'), ' ab  ')
  expect(isDisabled(button())).toBe(true)
  typeText(screen.getByLabelText('Why?'), ' twice ')
  await tap(button())
  expect(onConfirm).toHaveBeenCalledWith('twice')
  expect(screen.getByRole('alert').textContent).toBe('Something went wrong')
  expect(screen.getByLabelText<HTMLInputElement>('Why?').value).toBe(' twice ')

  await tap(button())
  expect(screen.queryByRole('dialog')).toBeNull()
  await tap(screen.getByTestId('row-delete'))
  expect(screen.getByLabelText<HTMLInputElement>('Why?').value).toBe('')
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a deletion dialog without a reason field sends an empty reason', async () => {
  const onConfirm = vi.fn().mockResolvedValue(undefined)
  await show(<ConfirmDelete open onClose={() => {}} name="Ali" onConfirm={onConfirm} />)
  await tap(screen.getByRole('button', { name: 'Delete' }))
  expect(onConfirm).toHaveBeenCalledWith('')
})

test.each<[string, DeleteBlocker]>([
  [
    'Payment PAY-7 of Rs. 12,500 was made against this bill later. Delete that payment first.',
    { code: 'later_payment', ref: 'PAY-7', amount: 12_500 },
  ],
  ['— is reserved for Ali. Remove the reservation first.', { code: 'reserved', who: 'Ali' }],
  [
    "Cable is in the phone of repair REP-7. If it is not, take it off that repair's bill first.",
    { code: 'fitted', phone: 'Cable', ref: 'REP-7' },
  ],
  ['Galaxy A54 is not in the shop any more.', { code: 'eaten_by_goat' as 'sold', phone: 'Galaxy A54' }],
])('a blocker of a deletion is shown as: %s', (text, blocker) => expect(blockerText(blocker)).toBe(text))

test('the blocker for a phone on amanat says to take the phone back, but for a deletion, to cancel its loan', () => {
  const lent: DeleteBlocker = { code: 'on_loan', phone: 'Galaxy A54', who: 'Ali' }
  expect(blockerText(lent)).toContain('Take it back first.')
  expect(blockerText(lent, ['undo'])).toContain('Cancel that loan first')
})

test('the blocker for one bill of an exchange names the button that deletes the whole exchange', () => {
  const blocker: DeleteBlocker = { code: 'in_exchange', ref: 'EX-1' }
  expect(blockerText(blocker, ['undo'])).toContain(currentTranslator()('del.deleteExchange'))
})

test('the blocker for returning a phone to its seller points to the latest purchase if it was bought again', async () => {
  const blockers: DeleteBlocker[] = [{ code: 'went_out_and_back', phone: 'Galaxy A54' }]
  await show(<ChangePreviewPanel pv={{ ok: false, kind: 'purchase', blockers }} />)
  expect(screen.getByTestId('pv-blocker-went_out_and_back').textContent).toContain(
    'bought again since. Send it back from its latest purchase',
  )
})

test('a blocker’s link closes the deletion dialog and opens the screen where the blocker can be removed', async () => {
  const blockers: DeleteBlocker[] = [{ code: 'later_payment', to: '/payments' }, { code: 'moved_after_sale' }]
  mockServer({ 'GET /delete-check/saleReturn/:id': { ok: false, blockers } })
  await show(<BillActions kind="saleReturn" id="7" no="SR-7" canDelete />)
  await tap(screen.getByTestId('bill-delete'))
  await tap(screen.getByTestId('blocker-open'))
  expect(address()).toBe('/payments')
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('a blocker that can’t be undone is shown without the request to undo it first', async () => {
  mockServer({ 'GET /delete-check/purchase/:id': { ok: false, blockers: [{ code: 'went_out_and_back' }] } })
  await show(<DeleteBlockers kind="purchase" id="p" />)
  expect((await screen.findByTestId('delete-blockers')).textContent).not.toMatch(/First do this|Undo what/)
})

test('a deletion with an outdated preview shows the new preview and asks for confirmation again', async () => {
  let token = 'first'
  const onDone = vi.fn()
  const isVoid = ({ path }: MockRequest) => path.includes('/void?')
  const requests = mockServer({
    'GET /returns/:id/void-preview': () => ({ ok: true, undo: true, token, original: { no: 'SR-7' } }),
    'POST /returns/:id/void': ({ query }) => {
      token = 'second'
      return query.preview_token === token ? undefined : refusal(409, 'preview_stale')
    },
  })
  await show(
    <BillActions
      kind="saleReturn"
      id="7"
      no="SR-7"
      canDelete
      previewUrl="/api/v1/returns/7/void-preview"
      onDone={onDone}
    />,
  )
  await tap(screen.getByTestId('bill-delete'))
  typeText(screen.getByLabelText('Reason'), ' wrong phone ')
  await tap(screen.getByTestId('bill-delete-confirm'))
  expect(screen.getByTestId('pv-changed')).toBeTruthy()
  expect(screen.queryByText('English preview_stale')).toBeNull()

  await tap(screen.getByTestId('bill-delete-confirm'))
  expect(requests.filter(isVoid).map(({ path, body }) => [path, body])).toEqual([
    ['/api/v1/returns/7/void?preview_token=first', { reason: 'wrong phone' }],
    ['/api/v1/returns/7/void?preview_token=second', { reason: 'wrong phone' }],
  ])
  expect(onDone).toHaveBeenCalledOnce()
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('the edit button opens the bill, calls the screen’s own handler, or is hidden', async () => {
  const onEdit = vi.fn()
  await show(
    <>
      <BillActions kind="sale" id="7" no="1" />
      <BillActions kind="sale" id="7" no="2" editTo={null} />
      <BillActions kind="expense" id="7" no="3" />
      <BillActions kind="expense" id="7" no="4" onEdit={onEdit} />
    </>,
  )
  const [toBill, own, ...more] = screen.getAllByTestId('bill-edit')
  expect(more).toEqual([])
  await tap(toBill!)
  expect(address()).toBe('/sales/7')
  await tap(own!)
  expect(onEdit).toHaveBeenCalledOnce()
})

const preview: ChangePreview = {
  ok: true,
  kind: 'sale',
  devices: [
    { device_id: '1', label: 'A54', before: 'in_stock', after: 'sold' },
    { device_id: '2', label: 'A34', before: 'in_stock', after: 'faulty' },
  ],
  kept: 500,
  khata: [
    { party_id: '1', name: 'Ali', before: 0, after: 0 },
    { party_id: '2', name: 'Bilal', before: 5000, after: 0 },
  ],
}
const impact = () => [...screen.getByTestId('pv-impact').children].map((line) => line.textContent)

test('a deletion preview without `ok` and `kind` still lists the affected phones', async () => {
  await show(<ChangePreviewPanel pv={{ undo: true, devices: preview.devices }} />)
  expect(screen.queryByTestId('pv-blocked')).toBeNull()
  expect(screen.getByTestId('pv-original').textContent).toContain('A54')
})

test('a preview shows the changes of stock, cash and khata, and the journal only if the server sends it', async () => {
  const { unmount } = await show(<ChangePreviewPanel pv={preview} />)
  expect(impact()).toEqual([
    '1 phone(s) go back to the customer as sold',
    'No cash moves now',
    'Rs. 500 is kept by the shop',
    "Bilal's khata owes Rs. 5,000 → nothing owed",
  ])
  expect(screen.queryByTestId('pv-books')).toBeNull()
  unmount()

  const account = 'Khata: 7c3a8a52-9a6c-4f0e-8d1e-3c5d2f9a1b77'.replace(' ', '')
  await show(
    <ChangePreviewPanel
      pv={{
        ...preview,
        devices: [],
        stock_count: -2,
        undo: true,
        cash: [
          { change: 900, account: 'Galla' },
          { change: -400, account: 'Bank' },
        ],
        profit: -700,
        stock_value: 0,
        journal: [
          { account, debit: 900, credit: 0 },
          { account: 'cogs', debit: 0, credit: 700 },
        ],
      }}
    />,
  )
  expect(impact().slice(0, 3)).toEqual([
    '2 phone(s) leave stock',
    'Rs. 900 comes into Galla',
    'Rs. 400 goes out of Bank',
  ])
  expect(screen.getByTestId('pv-cash-1').textContent).toContain('Bank')
  expect(screen.getByTestId('pv-profit').textContent).toContain('− Rs. 700')
  expect(screen.queryByTestId('pv-stock-value')).toBeNull()
  expect(screen.getByTestId('pv-journal').textContent).toBe('Khata900Cost of goods sold700')
})

const lent = {
  id: '7',
  no: 'PAY-7',
  amount: 500,
  date: '2025-05-03',
  due_date: '2025-05-30',
  payment_token: 'seen',
  purpose: 'lending' as const,
}

test.each([
  { purpose: 'lending' as const, due: '', body: {} },
  { purpose: 'lending' as const, due: '2025-06-01', body: { due_date: '2025-06-01' } },
  { purpose: null, due: undefined, body: {} },
])(
  'an edited payment is sent with the fields of its purpose: $purpose, return date $due',
  async ({ purpose, due, body }) => {
    const requests = mockServer()
    const p = { ...lent, purpose }
    const onClose = vi.fn()
    await show(<PaymentEditSheet p={p} onClose={onClose} />)
    const save = screen.getByTestId('pedit-save')
    typeText(screen.getByTestId('pedit-reason'), 'typed wrong')
    typeText(screen.getByTestId('pedit-amount'), '0')
    expect(isDisabled(save)).toBe(true)
    typeText(screen.getByTestId('pedit-amount'), '۶۷۸.۲۴')
    if (due !== undefined) typeText(screen.getByLabelText('Return date (optional)'), due)
    await tap(save)
    expect(requests[0]).toMatchObject({ method: 'PUT', path: '/api/v1/payments/7' })
    expect(requests[0]!.body).toEqual({
      amount: 678.24,
      date: '2025-05-03',
      notes: '',
      reason: 'typed wrong',
      payment_token: 'seen',
      ...body,
    })
    expect(onClose).toHaveBeenCalledOnce()
  },
)

test('a payment that another user has edited meanwhile is not overwritten, even by a retry', async () => {
  const requests = mockServer({ 'PUT /payments/:id': refusal(409, 'preview_stale') })
  await show(<PaymentEditSheet p={lent} onClose={() => {}} />)
  typeText(screen.getByTestId('pedit-reason'), 'typed wrong')
  typeText(screen.getByTestId('pedit-amount'), '678')
  for (const _ of ['first', 'second']) await tap(screen.getByTestId('pedit-save'))
  screen.getByText('English preview_stale')
  expect(screen.getByTestId<HTMLInputElement>('pedit-amount').value).toBe('678')
  const tokens = requests.filter(({ method }) => method === 'PUT').map(({ body }) => body.payment_token)
  expect(tokens).toEqual([lent.payment_token, lent.payment_token])
})
