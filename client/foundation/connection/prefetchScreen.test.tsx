import { act } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { openScreen } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { localDate } from '../format/dates.ts'
import { prefetchScreen, rememberScreenReads } from './prefetchScreen.ts'
import { useShopQuery } from './queries.ts'
import { queryCache } from './queryCache.ts'

function Screen() {
  useShopQuery(`/api/v1/reports/day?date_from=${localDate()}&date_to=${localDate()}`)
  useShopQuery('/api/v1/parties')
  useShopQuery('/api/v1/sales/held', { staleTime: 0 })
  useShopQuery('/api/v1/security', { nullIfMissing: true })
  return null
}

test('a page that opens asks at once for what its address showed the last time, as of today', async () => {
  const requests = mockServer()
  await openScreen(<Screen />)
  rememberScreenReads('/hisaab')

  vi.useFakeTimers({ now: Date.now() + 24 * 60 * 60_000, toFake: ['Date'] })
  queryCache.clear()
  requests.length = 0
  prefetchScreen('/elsewhere')
  await act(async () => prefetchScreen('/hisaab'))
  vi.useRealTimers()
  const tomorrow = localDate(1)
  expect(requests.map(({ path }) => path).sort()).toEqual([
    '/api/v1/parties',
    `/api/v1/reports/day?date_from=${tomorrow}&date_to=${tomorrow}`,
  ])
})
