/*
 * Renders the balance sheet and the general ledger against a mock server, and checks what the user
 * reads on the screen. The first test fixes the server's answer, and the second computes it from
 * the `limit` in the request, so that paging can be followed over several requests.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { BalanceSheet, LedgerPage, LedgerRow } from '../../../contract/reports/books.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { BooksView } from './BooksView.tsx'
import { GeneralLedgerPage } from './GeneralLedgerPage.tsx'

test('a balance sheet that doesn’t balance shows a warning and the server’s figures', async () => {
  // The total and the flag are set independently here: the warning has to come from `balanced`,
  // and the negative total must still be shown.
  mockServer({
    'GET /reports/balance-sheet': aRecord(BalanceSheet, { total_owner: -1_250, balanced: false }),
  })
  await openScreen(<BooksView />)
  expect(screen.getByText('Not balanced — please tell support')).toBeTruthy()
  expect(screen.getByText('Rs. − 1,250')).toBeTruthy()
})

test('"Show more" loads 100 more ledger entries, and another period starts with 100 again', async () => {
  // Collects the `limit` of every ledger request in order, so that the last line can check the
  // whole sequence at once.
  const limits: number[] = []
  mockServer({
    'GET /reports/general-ledger': ({ query }) => {
      limits.push(Number(query.limit))
      // The mock ledger has 250 entries: limits of 100 and 200 are filled completely, while 300
      // gets 250 rows. A larger limit fetches the list again from its start, not just the next 100
      // rows.
      const rows = Array.from({ length: Math.min(250, Number(query.limit)) }, () => aRecord(LedgerRow))
      return aRecord(LedgerPage, { account: { key: 'receivable' }, count: 250, rows })
    },
  })
  await openScreen(<GeneralLedgerPage />, 'owner', '/reports/ledger?account=receivable')
  expect(screen.getByText("People's khatas (everyone)")).toBeTruthy()
  await tap(screen.getByRole('button', { name: 'Show more' }))
  // The button is awaited here because the second page may still be loading after the first tap.
  await tap(await screen.findByRole('button', { name: 'Show more' }))
  expect(await screen.findByText('250 of 250 entries')).toBeTruthy()
  // With 250 of 250 entries loaded there is nothing more to ask for, so the button must be gone.
  expect(screen.queryByRole('button', { name: 'Show more' })).toBeNull()
  await tap(screen.getByRole('button', { name: 'Yesterday' }))
  // The final 100 belongs to "Yesterday": a limit of 300 reached in one period must not carry over
  // to the next.
  expect(limits).toEqual([100, 200, 300, 100])
})
