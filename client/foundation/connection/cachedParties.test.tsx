import { QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import type { Party, PartyFilter } from '../../../contract/parties.ts'
import { aParty } from '../../testing/records.ts'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { setOnline } from './online.ts'
import { queryCache } from './queryCache.ts'
import { usePartiesQuery } from './reads.ts'

const asif = aParty({ name: 'M. Asif Ali', city: 'Multan', name_ur: 'آصف', phone: '0300-1234567' })
const nadeem = aParty({ id: 'nadeem', name: 'Nadeem Traders', phone: null, kinds: ['supplier'] })
const asef = aParty({ id: 'asef', name: 'Asef Ali', phone: null })

const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={queryCache}>{children}</QueryClientProvider>
)

test.each<{ asked: PartyFilter; found: Party[] }>([
  { asked: {}, found: [asif, asef, nadeem] },
  { asked: { q: 'asif' }, found: [asif] },
  { asked: { q: 'آصف' }, found: [asif] },
  { asked: { q: '0300 123' }, found: [asif] },
  { asked: { q: 'ali asif. ۰۳۰۰' }, found: [asif] },
  { asked: { q: 'a', first: 'supplier' }, found: [nadeem, asif, asef] },
  { asked: { q: 'a', kind: 'supplier' }, found: [nadeem] },
])('offline, the filter $asked finds parties in the lists cached on the device', ({ asked, found }) => {
  signIn()
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], [asif, asef])
  queryCache.setQueryData(['shop', '/api/v1/parties?with_balance=true'], [nadeem, asif])
  setOnline(false)
  const { result } = renderHook(() => usePartiesQuery(asked), { wrapper })
  expect(result.current.data).toEqual(found)
  // Cached parties count as loaded. Otherwise Enter would wait for the connection.
})

test('parties found offline stay visible while the request to the server fails and is retried', async () => {
  signIn()
  const cuts: (() => void)[] = []
  mockServer({
    'GET /parties': () =>
      new Promise((_, reject) => cuts.push(() => reject(new TypeError('Failed to fetch')))),
  })
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], [asif])
  setOnline(false)
  const { result } = renderHook(() => usePartiesQuery({ q: 'asif ali' }), { wrapper })
  for (const tries of [1, 2]) {
    await vi.waitFor(() => expect(cuts).toHaveLength(tries), 5_000)
    expect(result.current.data).toEqual([asif])
    await act(async () => cuts.at(-1)!())
  }
  await vi.waitFor(() => expect(result.current.isLoadingError).toBe(true), 5_000)
  expect(result.current).toMatchObject({ data: [asif], error: null })
})

test('cached parties are shown if the server is down and its proxy answers with an error', async () => {
  signIn()
  setOnline(true)
  mockServer({}, () => refusal(502))
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], [asif])
  const { result } = renderHook(() => usePartiesQuery({}), { wrapper })
  await vi.waitFor(() => expect(result.current.data).toContainEqual(asif), 5_000)
})

test('a refusal is shown instead of cached parties', async () => {
  signIn()
  mockServer({ 'GET /parties': refusal(403, 'forbidden') })
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], [asif])
  const { result } = renderHook(() => usePartiesQuery({ q: 'asif' }), { wrapper })
  await vi.waitFor(() => expect(result.current.error).toMatchObject({ code: 'forbidden' }), 5_000)
  expect(result.current.data).toBeUndefined()
})
