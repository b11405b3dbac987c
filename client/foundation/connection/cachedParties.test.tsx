import { QueryClientProvider } from '@tanstack/react-query'
import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { Party, PartyFilter } from '../../../contract/parties.ts'
import { aParty } from '../../testing/records.ts'
import { signIn } from '../../testing/server.ts'
import { setOnline } from './online.ts'
import { queryCache } from './queryCache.ts'
import { arePartiesLoaded, usePartiesQuery } from './reads.ts'

const asif = aParty({ name: 'M. Asif Ali', city: 'Multan', name_ur: 'آصف', phone: '0300-1234567' })
const nadeem = aParty({ id: 'nadeem', name: 'Nadeem Traders', phone: null, kinds: ['supplier'] })
const asef = aParty({ id: 'asef', name: 'Asef Ali', phone: null })

test.each<{ asked: PartyFilter; found: Party[] }>([
  { asked: {}, found: [asif, asef, nadeem] },
  { asked: { q: 'asif' }, found: [asif] },
  { asked: { q: 'آصف' }, found: [asif] },
  { asked: { q: '0300 123' }, found: [asif] },
  { asked: { q: 'ali asif. ۰۳۰۰' }, found: [asif] },
  { asked: { q: 'a', first: 'supplier' }, found: [nadeem, asif, asef] },
  { asked: { q: 'a', kind: 'supplier' }, found: [nadeem] },
])('without a connection $asked finds people in the lists on the device', ({ asked, found }) => {
  signIn()
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], [asif, asef])
  queryCache.setQueryData(['shop', '/api/v1/parties?with_balance=true'], [nadeem, asif])
  setOnline(false)
  const { result } = renderHook(() => usePartiesQuery(asked), {
    wrapper: ({ children }) => <QueryClientProvider client={queryCache}>{children}</QueryClientProvider>,
  })
  expect(result.current.data).toEqual(found)
  // Or Enter would wait for the connection.
  expect(arePartiesLoaded(result.current)).toBe(true)
})
