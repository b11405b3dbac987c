import { screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { StockWorth, TallyAccess } from '../../../contract/stock/shelf.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { StockSummaryPage } from './StockSummaryPage.tsx'

test('stock worth is shown per brand and model, and "Allow" approves the request that was tapped', async () => {
  const requests = mockServer({
    'GET /reports/stock-summary': aRecord(StockWorth, {
      ...{ count: 5, value: 215_000 },
      brands: [
        { brand_id: 'samsung', name: 'Samsung', count: 3, value: 95_000, models: [] },
        {
          ...{ brand_id: 'apple', name: 'Apple', count: 2, value: 120_000 },
          models: [{ model_id: '13', name: 'iPhone 13', count: 2, value: 120_000 }],
        },
      ],
    }),
    'GET /staff-access/stock_tally': aRecord(TallyAccess, {
      allowed: true,
      requests: ['Usman', 'Sana'].map((name) => ({
        ...{ id: name, name, status: 'pending', requested_at: '2026-01-01T10:00:00.000Z', decided_at: null },
      })),
    }),
    'POST /staff-access/requests/:id/approve': undefined,
  })
  await openScreen(<StockSummaryPage />)
  expect(screen.getByTestId('stock-worth').textContent).toContain('215,000')
  await tap(screen.getByRole('button', { name: /^Apple/ }))
  const rows = screen
    .getAllByText(/^(Samsung|Apple|iPhone 13)$/)
    .map((name) => name.closest('button, a')!.textContent)
  expect(rows.join('|')).toMatch(/3 phones95,000\|.*2 phones120,000\|.*2 phones120,000$/)
  await tap(within(screen.getByTestId('tally-card')).getAllByRole('button', { name: /^Allow/ })[1]!)
  expect(requests.find(({ method }) => method === 'POST')?.params).toEqual({ id: 'Sana' })
})
