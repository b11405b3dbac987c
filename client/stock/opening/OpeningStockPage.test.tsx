import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { Link, Route, Routes } from 'react-router'
import { expect, test } from 'vitest'
import { useSession } from '../../foundation/connection/session.ts'
import { LoginPage } from '../../foundation/signin/LoginPage.tsx'
import { openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { blankDeviceLine } from '../form/line.ts'
import { OpeningStockPage } from './OpeningStockPage.tsx'

/** Signs in a user and stores his draft of old stock with these IMEIs. */
function presetOldStockDraft(imeis: string[]) {
  signIn()
  const { me, activeShopId } = useSession.getState()
  const lines = imeis.map((imei) => ({ ...blankDeviceLine(imei), cost: '41500' }))
  const key = `draft:${me!.user.id}/${activeShopId}/opening-stock/opening.devices`
  localStorage.setItem(key, JSON.stringify(lines))
  return lines
}
const shownImeis = () => screen.queryAllByText(/^(\d)\1\1$/).map((imei) => imei.textContent)

test('saving old stock stops at a rejected phone, and a retry continues there with the same idempotency key', async () => {
  const lines = presetOldStockDraft(['111', '222', '333'])
  let refused = '222'
  const requests = mockServer({
    'POST /devices/opening-stock': ({ body }) =>
      body.imei1 === refused ? refusal(409, 'duplicate_imei') : undefined,
  })
  await openScreen(<OpeningStockPage />)

  await tap(screen.getByText('Save'))
  screen.getByText('English duplicate_imei')
  expect(shownImeis()).toEqual(['222', '333'])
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

test('unsaved old stock is still there when the user leaves the page and returns, even during saving', async () => {
  presetOldStockDraft(['111', '222'])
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
    expect(shownImeis()).toEqual([])
    meanwhile()
    await tap(screen.getByText('Back by the menu'))
    return shownImeis()
  }
  expect(await leaveAndReturn()).toEqual(['111', '222'])
  await act(async () => void fireEvent.click(screen.getByText('Save')))
  expect(await leaveAndReturn(() => answer())).toEqual(['222'])
})

test('the draft of old stock survives closing the tab, and is deleted when another user signs in', async () => {
  presetOldStockDraft(['111'])
  mockServer({})
  const reopen = async () => {
    cleanup()
    sessionStorage.clear()
    await openScreen(<OpeningStockPage />)
    return shownImeis()
  }
  expect(await reopen()).toEqual(['111'])
  await openScreen(<LoginPage />)
  screen.getByText(/typed and not saved: 1/)
  signIn({ id: 'ali' })
  expect(Object.keys(localStorage).filter((key) => key.startsWith('draft:'))).toEqual([])
})
