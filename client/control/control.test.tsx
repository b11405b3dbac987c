/*
 * Tests the control pages against a mocked server: denied access, passwords, trade lines, entering
 * a shop, deleted shops and refused requests. The page tests set the server's answers with
 * `mockServer`, open a screen and act on it through its texts and roles. The array that
 * `mockServer` returns records the requests, so a test can check what was sent, or that nothing
 * was. A text such as `English forbidden` is the message for the refusal with that code.
 */
import { render, screen, within } from '@testing-library/react'
import { useState } from 'react'
import { Route, Routes } from 'react-router'
import { expect, test } from 'vitest'
import { CustomerShop, PasswordRequest, UsageShop } from '../../contract/control.ts'
import { useSession } from '../foundation/connection/session.ts'
import { aRecord } from '../testing/blank.ts'
import { openScreen, tap, typeText } from '../testing/screen.tsx'
import { mockServer, refusal } from '../testing/server.ts'
import { AdminPage } from './AdminPage.tsx'
import { ControlShell } from './ControlShell.tsx'
import { makeShopPassword } from './handover.ts'
import { ProviderPage } from './ProviderPage.tsx'
import { TradeLinePicker } from './TradeLinePicker.tsx'

const madina = aRecord(CustomerShop, { id: 'madina', name: 'Madina Mobiles', owner_phone: '03001112223' })
const passwordRequest = aRecord(PasswordRequest, {
  id: 'asked',
  name: 'Rashid',
  shop_id: 'madina',
  user_id: 'rashid',
})
const button = (name: string | RegExp) => screen.getByRole('button', { name })

test('a shop’s owner is denied access to the control room, and no request is sent', async () => {
  const requests = mockServer()
  await openScreen(
    <Routes>
      <Route element={<ControlShell />}>
        <Route index element={<AdminPage />} />
      </Route>
    </Routes>,
  )
  screen.getByTestId('control-denied')
  // `AdminPage` is a child route here and would load the shops if the shell drew it, so an empty
  // list proves that the denial comes first.
  expect(requests).toEqual([])
})

test('a generated password is vq and seven digits', () => {
  const made = Array.from({ length: 200 }, makeShopPassword)
  // The two random parts are 1000 to 9999 and 100 to 999, so neither starts with 0. Comparing the
  // mismatches with an empty list shows the wrong passwords when the test fails.
  expect(made.filter((password) => !/^vq[1-9]\d{3}[1-9]\d\d$/.test(password))).toEqual([])
  // There are 9000 × 900 = 8,100,000 possible passwords, so a repeat among 200 is rare. The limit
  // still allows nine repeats, so that chance alone doesn't fail the test.
  expect(new Set(made).size).toBeGreaterThan(190)
})

function Picker() {
  const [list, setList] = useState<string[] | null>(['laptops', 'tablets', 'accessories'])
  return (
    <>
      <TradeLinePicker value={list} onChange={setList} />
      <output>{list?.join()}</output>
    </>
  )
}

test('the last active trade line can’t be switched off, and unknown modules are kept', async () => {
  render(<Picker />)
  await tap(screen.getByTestId('trade-laptops'))
  await tap(screen.getByTestId('trade-mobiles'))
  // Tapping laptops removes `laptops`, and tapping phones adds `no_mobiles`, because phones are
  // stored the other way round. The picker has no line for `tablets`, so it stays in the list but
  // doesn't count as sold. That leaves accessories as the last line, and its checkbox is disabled.
  expect(screen.getByRole('status').textContent).toBe('tablets,accessories,no_mobiles')
  expect(screen.getByTestId('trade-accessories')).toHaveProperty('disabled', true)
})

test('a new password is set for the user who requested it, even if the search hides his shop', async () => {
  // The list of shops becomes empty as soon as a search is sent, so the password form can't depend
  // on the filtered list.
  const requests = mockServer({
    'GET /admin/shops': ({ query }) => (query.q || query.deleted ? [] : [madina]),
    'GET /admin/password-requests': [passwordRequest],
    'POST /admin/shops/:id/owner-password': { phone: '03001112223' },
  })
  await openScreen(<AdminPage />)
  typeText(screen.getByPlaceholderText('Search'), 'another')
  await tap(button('Set password'))
  const field = screen.getByLabelText('Password for the owner')
  typeText(field, 'new word')
  await tap(within(field.closest('form')!).getByRole('button', { name: 'Save' }))
  expect(requests.find(({ method }) => method === 'POST')?.body).toEqual({
    password: 'new word',
    user_id: 'rashid',
  })
  expect(screen.getByRole('link', { name: 'Send on WhatsApp' }).getAttribute('href')).toMatch(
    /^https:\/\/wa.me\/923001112223\?text=.*new%20word/,
  )
})

test('the shop in the URL doesn’t reopen after it is closed, and the user stays in his own shop if entering it is refused', async () => {
  mockServer({ 'GET /admin/shops': [madina], 'GET /me': refusal(403, 'forbidden') })
  await openScreen(<AdminPage />, 'owner', '/control?shop=madina')
  await tap(button('Open this shop'))
  screen.getByText('English forbidden')
  // `shop` is the active shop of the test session. It would be `madina` if the session were
  // switched before the rights had loaded.
  expect(useSession.getState().activeShopId).toBe('shop')
  await tap(button('Close'))
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('a tap on a deleted shop opens it, even if the URL contains its id', async () => {
  const deleted = { ...madina, deleted_at: '2025-03-07T09:00:00.000Z' }
  // The shop is only among the deleted ones, so the list that opens first doesn't contain the shop
  // named in the URL.
  mockServer({ 'GET /admin/shops': ({ query }) => (query.deleted ? [deleted] : []) })
  await openScreen(<AdminPage />, 'owner', '/control?shop=madina')
  await tap(screen.getByText('Deleted'))
  await tap(button(/Madina Mobiles/))
  screen.getByText('This shop is deleted')
})

test('the control room shows the server’s error if shops can’t be loaded or a change can’t be saved', async () => {
  mockServer({
    'GET /admin/business/shops': [
      aRecord(UsageShop, { name: 'Madina Mobiles', shop_id: 'madina', deployment: 'cloud' }),
    ],
    'PATCH /admin/shops/:id/deployment': refusal(409, 'customer_in_bin'),
    'GET /admin/shops': refusal(403, 'provider_only'),
  })
  const usage = await openScreen(<ProviderPage />, 'owner', '/?tab=shops')
  await tap(button(/Madina Mobiles/))
  await tap(within(screen.getByTestId('prov-shop-sheet')).getByText('Offline (one-PC install)'))
  screen.getByText('English customer_in_bin')
  usage.unmount()

  await openScreen(<AdminPage />)
  await screen.findByText('English provider_only')
  // A failed request must not look like an empty list.
  expect(screen.queryByText('No shops yet')).toBeNull()
})
