import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { BalanceGroup, BalanceItem } from '../../../contract/reports/parties.ts'
import { Sale } from '../../../contract/trade/sales.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { BalancesPage } from './BalancesPage.tsx'

const ali = aParty({ balance: 12_000 })
const bill = crypto.randomUUID()
const press = (name: RegExp) => tap(screen.getAllByRole('button', { name }).at(-1)!)

async function openItem(changes: Partial<BalanceItem>, party: () => unknown = () => ali) {
  const item = aRecord(BalanceItem, {
    party_id: ali.id,
    source_id: bill,
    direction: 'get',
    amount: 12_000,
    ...changes,
  })
  const another = aRecord(BalanceItem, {
    party_id: 'bilal',
    source_id: 'another',
    direction: 'get',
    amount: 700,
  })
  const groups = [
    aRecord(BalanceGroup, { key: 'phone', label: 'Vivo Y21', get: 700, items: [another] }),
    aRecord(BalanceGroup, { key: 'unallocated', get: 12_700, items: [another, item] }),
  ]
  const requests = mockServer({
    'GET /balances': { totals: { get: 12_000, give: 0 }, groups },
    'GET /parties/:id': ({ params }) => (params.id === ali.id ? (party() as typeof ali) : undefined),
    'GET /sales/:id': aRecord(Sale, { held: 2_000 }),
  })
  await openScreen(<BalancesPage />)
  await press(/Unallocated by IMEI/)
  await press(/Receive payment|Make payment/)
  return requests
}

test.each<[string, Partial<BalanceItem>, object]>([
  [
    'a sale bill that is partly covered by free money',
    { source: 'invoice' },
    { amount: 10_000, allocations: [{ document_type: 'invoice', document_id: bill, amount: 10_000 }] },
  ],
  [
    'a customer’s credit on a sale bill',
    { source: 'invoice', direction: 'give' },
    { direction: 'out', allocations: [{ document_type: 'invoice', document_id: bill, amount: 12_000 }] },
  ],
  [
    'a repair',
    { source: 'repair' },
    { allocations: [{ document_type: 'repair', document_id: bill, amount: 12_000 }] },
  ],
  ['an old balance', { source: 'other', other_kind: 'old_balance' }, {}],
  ['an advance', { source: 'other', other_kind: 'advance' }, { allocations: [] }],
  ['len-den', { source: 'other', other_kind: 'lending' }, { purpose: 'lending' }],
])('a payment for %s is sent with the matching amount and allocations', async (_, item, sent) => {
  const requests = await openItem(item, () => ({
    ...ali,
    balance: item.direction === 'give' ? -12_000 : 12_000,
  }))
  await press(/Receive money|Pay money|Save — I took/)
  const { body } = requests.find(({ method }) => method === 'POST')!
  expect(body).toEqual({ party_id: ali.id, direction: 'in', amount: 12_000, ...sent })
})

test('with a filter, an empty balance list says "Nothing found", not that nothing is owed', async () => {
  mockServer({ 'GET /balances': { totals: { get: 0, give: 0 }, groups: [] } })
  await openScreen(<BalancesPage />)
  screen.getByText('Nothing is owed either way')
  await press(/^To give/)
  screen.getByText('Nothing found')
  await press(/^To give/)
  await press(/^Technician/)
  screen.getByText('Nothing found')
})

test('if the party of a balance can’t be loaded, an error is shown and the group stays open', async () => {
  await openItem({}, () => refusal(404))
  expect(screen.getByRole('alert').textContent).toBe('Something went wrong')
  screen.getAllByRole('button', { name: /Receive payment/ })
})
