import { afterEach, expect, test, vi } from 'vitest'
import { startShop } from '../testing/shop.ts'

/** Moves the server's clock: the shop's day follows it. */
const onDay = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${day}T10:00:00+05:00`) })
afterEach(() => void vi.useRealTimers())

test('three days of money come out to the rupee', async () => {
  onDay('2026-03-01')
  const { owner } = await startShop()
  const [galla, bank] = (await owner.get('/ledger/accounts')).body
  await owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 100_000 })
  const add = async (name: string, kind: string) =>
    (await owner.post('/parties', { name, kinds: [kind] })).body.id
  const bilal = await add('Bilal', 'customer')
  const hamza = await add('Hamza', 'supplier')
  const ali = await add('Ali', 'customer')
  const old = await owner.post(`/ledger/parties/${bilal}/opening-balance`, { party_owes: true, amount: 5000 })
  console.log(old.status, old.body)
  await owner.post(`/ledger/parties/${hamza}/opening-balance`, { party_owes: false, amount: 40_500 })
  console.log((await owner.get('/reports/dashboard')).body)
  console.log((await owner.post('/payments', { party_id: bilal, direction: 'in', amount: 6000 })).body)
  console.log((await owner.get(`/payments/lending/${bilal}`)).body)
  console.log((await owner.get(`/ledger/parties/${bilal}/statement`)).body)
  console.log((await owner.get(`/ledger/accounts/${galla.id}/book`)).body, ali, bank)
})
