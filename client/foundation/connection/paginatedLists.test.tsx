import { act, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { Payment } from '../../../contract/money/payments.ts'
import { pageSize } from '../../../contract/pagination.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { VirtualRows } from '../kit/index.ts'
import { usePaginatedList } from './paginatedLists.ts'

function Payments() {
  const list = usePaginatedList('/api/v1/payments')
  return (
    <>
      <p>{list.rows?.length} rows</p>
      <VirtualRows {...list} keyOf={({ id }) => id}>
        {({ no }) => no}
      </VirtualRows>
    </>
  )
}

test('a paginated list loads more rows at its end, shows a failed load, and stops after the last page', async () => {
  const watching = new Set<(seen: object[]) => void>()
  vi.stubGlobal(
    'IntersectionObserver',
    vi.fn(function (this: object, tell: (seen: object[]) => void) {
      Object.assign(this, { observe: () => watching.add(tell), disconnect: () => watching.delete(tell) })
    }),
  )
  const reachEnd = async () => {
    await waitFor(() => expect(watching.size).toBe(1))
    act(() => void [...watching][0]!([{ isIntersecting: true }]))
  }
  const all = Array.from({ length: pageSize + 1 }, (_, at) => aRecord(Payment, { id: `p${at}` }))
  let isDown = true
  const requests = mockServer({
    'GET /payments': ({ query }) => {
      if (!query.before) return all.slice(0, pageSize)
      return isDown ? refusal(503, 'busy') : all.slice(all.findIndex(({ id }) => id === query.before) + 1)
    },
  })
  await openScreen(<Payments />)
  await screen.findByText(`${pageSize} rows`)
  expect(requests.filter(({ query }) => query.before)).toEqual([])

  await reachEnd()
  await screen.findByText('English busy')
  expect(watching.size).toBe(0)
  isDown = false
  await tap(screen.getByTestId('load-error').querySelector('button')!)
  await reachEnd()
  await screen.findByText(`${pageSize + 1} rows`)
  expect(watching.size).toBe(0)
})
