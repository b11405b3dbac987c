import { QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, render, screen, within } from '@testing-library/react'
import { MemoryRouter, Route, Routes, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Role } from '../../../contract/users/users.ts'
import { mockServer, signIn } from '../../testing/server.ts'
import { queryCache } from '../connection/queryCache.ts'
import { useSession } from '../connection/session.ts'
import { switchLanguage } from '../text/translator.ts'
import { initialsOf } from './ProfileMenu.tsx'
import { Shell } from './Shell.tsx'

const Page = () => (
  <>
    <output data-testid="address">{useLocation().pathname}</output>
    <input aria-label="note" />
  </>
)
function open(address = '/') {
  mockServer()
  render(
    <QueryClientProvider client={queryCache}>
      <MemoryRouter initialEntries={[address]}>
        <Routes>
          <Route element={<Shell />}>
            <Route path="*" element={<Page />} />
          </Route>
        </Routes>
      </MemoryRouter>
    </QueryClientProvider>,
  )
}
const sellsOnlyAccessories = () => {
  const { me, setMe } = useSession.getState()
  setMe({ ...me!, plan: { modules: ['no_mobiles', 'accessories'] } })
}
const panel = () => screen.getByTestId('side-panel')
const highlightedLinks = () =>
  within(panel())
    .getAllByRole('link', { current: 'page' })
    .map((link) => link.getAttribute('href'))

beforeEach(() => act(() => switchLanguage('en')))
afterEach(() => act(() => useSession.getState().logout()))

test('function keys open the main screens, even from a text field, but not while a sheet is open', () => {
  signIn()
  open()
  const press = (key: string) => fireEvent.keyDown(screen.getByLabelText('note'), { key })
  const address = () => screen.getByTestId('address').textContent
  expect(press('F5')).toBe(true)
  expect(press('F2')).toBe(false)
  expect(address()).toBe('/sale/new')
  press('F6')
  expect(address()).toBe('/stock/summary')

  fireEvent.click(screen.getByRole('button', { name: 'Language · English' }))
  press('F4')
  expect(address()).toBe('/stock/summary')
  fireEvent.keyDown(window, { key: 'Escape' })
  press('F4')
  expect(address()).toBe('/khata')

  act(sellsOnlyAccessories)
  press('F6')
  expect(address()).toBe('/accessories')
})

test.each<{ role: Role; sees: string[] }>([
  { role: 'salesman', sees: ['/parties', '/hisaab', '/reports', '/purchases'] },
  { role: 'technician', sees: ['/parties', '/hisaab', '/reports', '/purchases'] },
  { role: 'manager', sees: ['/parties', '/audit', '/hisaab', '/reports', '/more/cash', '/purchases'] },
  {
    role: 'owner',
    sees: [
      '/parties',
      '/audit',
      '/hisaab',
      '/reports',
      '/more/cash',
      '/purchases',
      '/more/staff',
      '/more/settings',
    ],
  },
])('the side panel’s shop section has the links for the $role', ({ role, sees }) => {
  signIn({ role })
  open()
  const links = within(screen.getByTestId('side-shop')).getAllByRole('link')
  expect(links.map((link) => link.getAttribute('href'))).toEqual([...sees, '/more'])
})

test.each([
  { address: '/khata/reminders', marks: ['/khata'] },
  { address: '/more/settings', marks: ['/more/settings'] },
  { address: '/more', marks: ['/more'] },
  { address: '/', marks: ['/'] },
])('on $address, the side panel highlights $marks', ({ address, marks }) => {
  signIn()
  open(address)
  expect(highlightedLinks()).toEqual(marks)
})

test('the top bar shows the shop’s name, or the app’s name without a shop, and the profile menu signs out', () => {
  signIn()
  open()
  const title = () => screen.getAllByRole('link')[0]?.textContent
  expect(title()).toBe('shop')
  act(() => switchLanguage('ur'))
  expect(title()).toBe('shop')
  act(() => useSession.getState().setActiveShop(null))
  expect(title()).toBe('ویلٹورا')

  fireEvent.click(screen.getByTestId('profile-button'))
  fireEvent.keyDown(document, { key: 'Escape' })
  expect(screen.queryByTestId('profile-menu')).toBeNull()
  fireEvent.click(screen.getByTestId('profile-button'))
  fireEvent.click(screen.getByTestId('profile-logout'))
  expect(useSession.getState().accessToken).toBeNull()
})

test.each([
  ['muhammad bilal ahmed', 'MB'],
  ['03001234567', '0'],
  ['  ', '?'],
])('the initials of "%s" are %s', (name, initials) => {
  expect(initialsOf(name)).toBe(initials)
})
