import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { presetDrafts } from '../../foundation/drafts.ts'
import { blankDeviceLine } from '../../stock/form/line.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { OpeningStockPage } from './OpeningStockPage.tsx'

test('saving stops at a refusal, and goes on from that unit under the same key', async () => {
  const lines = ['111', '222', '333'].map((imei) => ({ ...blankDeviceLine(imei), cost: '500' }))
  signIn()
  presetDrafts('opening.', { devices: lines })
  let refused = '222'
  const requests = mockServer({
    'POST /devices/opening-stock': ({ body }) =>
      body.imei1 === refused ? refusal(409, 'duplicate_imei') : undefined,
  })
  await openScreen(<OpeningStockPage />)

  await tap(screen.getByText('Save'))
  screen.getByText('English duplicate_imei')
  expect(screen.getAllByText(/^(\d)\1\1$/).map((imei) => imei.textContent)).toEqual(['222', '333'])
  screen.getByText('1')

  refused = ''
  await tap(screen.getByText('Save'))
  screen.getByText('2')
  screen.getByText('Stock')
  expect(screen.queryByText('Save')).toBeNull()
  const keys = requests
    .filter(({ method }) => method === 'POST')
    .map(({ headers }) => headers['Idempotency-Key'])
  expect(keys).toEqual([0, 1, 1, 2].map((place) => lines[place]!.key))
})
