import { act, fireEvent, screen } from '@testing-library/react'
import { Link, Route, Routes } from 'react-router'
import { expect, test } from 'vitest'
import { useSession } from '../../foundation/connection/session.ts'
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

test('the menu leads back to what was entered and is not saved yet, also when the page was left while saving', async () => {
  const lines = ['111', '222'].map((imei) => ({ ...blankDeviceLine(imei), cost: '41500' }))
  signIn()
  presetDrafts('opening.', { devices: lines })
  let answer = () => {}
  mockServer({
    'POST /devices/opening-stock': ({ body }) =>
      body.imei1 === '111'
        ? new Promise((saved) => (answer = () => saved(undefined)))
        : refusal(409, 'duplicate_imei'),
  })
  await openScreen(
    <>
      <Link to="/stock">Away</Link>
      <Link to="/">Back by the menu</Link>
      <Routes>
        <Route path="/" element={<OpeningStockPage />} />
        <Route path="*" element={null} />
      </Routes>
    </>,
  )
  const leaveAndReturn = async (meanwhile = () => {}) => {
    fireEvent.click(screen.getByText('Away'))
    expect(screen.queryByText(/^(\d)\1\1$/)).toBeNull()
    meanwhile()
    await tap(screen.getByText('Back by the menu'))
    return screen.getAllByText(/^(\d)\1\1$/).map((imei) => imei.textContent)
  }
  expect(await leaveAndReturn()).toEqual(['111', '222'])
  await act(async () => void fireEvent.click(screen.getByText('Save')))
  expect(await leaveAndReturn(() => answer())).toEqual(['222'])
  // A reload, after which only the draft is left, doesn't offer the saved phone again.
  expect(Object.values(sessionStorage).filter((draft) => draft.includes('"111"'))).toEqual([])
})

test('old stock that was typed two days ago is still there', async () => {
  signIn()
  mockServer({})
  const { me, activeShopId } = useSession.getState()
  const prefix = `draft:${me!.user.id}/${activeShopId}/opening-stock/`
  const stored = {
    [prefix]: Date.now() - 2 * 24 * 3_600_000,
    [`${prefix}opening.devices`]: [blankDeviceLine('111')],
  }
  for (const [key, value] of Object.entries(stored)) sessionStorage.setItem(key, JSON.stringify(value))
  await openScreen(<OpeningStockPage />)
  screen.getByText('111')
})
