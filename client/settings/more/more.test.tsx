import { act, screen } from '@testing-library/react'
import { expect, onTestFinished, test } from 'vitest'
import type { Role } from '../../../contract/users/users.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { switchLanguage } from '../../foundation/text/translator.ts'
import { CurrentUrl, openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, signIn } from '../../testing/server.ts'
import { MorePage } from './MorePage.tsx'
import { visibleMenuGroups } from './moreMenu.ts'

function menu(role: Role | null, { shops = ['shop'], modules = null as string[] | null } = {}) {
  signIn({ role: role ?? 'owner' }, shops)
  const { me, setMe } = useSession.getState()
  setMe({ ...me!, plan: { modules } })
  return visibleMenuGroups(role && useSession.getState().me)
}

test.each<[Role | null, number[]]>([
  ['owner', [13, 8, 6, 6, 8]],
  ['manager', [13, 8, 6, 6, 3]],
  ['salesman', [11, 4, 6, 1, 3]],
  ['technician', [11, 4, 6, 1, 3]],
  [null, [11, 4, 6, 1, 3]],
])('the menu for the role %s has %j tiles in its groups', (role, counts) => {
  expect(menu(role).map(({ tiles }) => tiles.length)).toEqual(counts)
})

test.each([
  { shop: 'without branches', has: { shops: ['shop'] }, lacks: ['transfer.title'] },
  { shop: 'without accessories', has: { modules: [] }, lacks: ['more.accessories'] },
  {
    shop: 'that sells only accessories',
    has: { modules: ['no_mobiles', 'accessories'] },
    lacks: [
      'more.exchange',
      'more.loans',
      'more.stock',
      'dashboard.imeiSearch',
      'more.openingStock',
      'more.catalogue',
    ],
  },
])('the menu of a shop $shop hides $lacks', ({ has, lacks }) => {
  const labels = (shop = {}) =>
    menu('owner', { shops: ['shop', 'other'], ...shop }).flatMap(({ tiles }) =>
      tiles.map(({ label }) => label),
    )
  expect(labels().filter((label) => !labels(has).includes(label))).toEqual(lacks)
})

async function open() {
  mockServer()
  await openScreen(
    <>
      <MorePage />
      <CurrentUrl />
    </>,
    'owner',
    '/more',
  )
}
const press = (name: string | RegExp) => tap(screen.getByRole('button', { name }))
const address = () => document.querySelector('output')!.textContent

test('other shops and the control room are shown only to users with access, and a chosen shop opens at its home page', async () => {
  await open()
  expect([screen.queryByText('My shops'), screen.queryByText('Super admin')]).toEqual([null, null])
  act(() => signIn({ is_superuser: true }, ['shop', 'saddar']))
  expect(screen.getByRole('link', { name: /^Super admin/ }).getAttribute('href')).toBe('/control')
  await press('saddar')
  expect([useSession.getState().activeShopId, address()]).toEqual(['saddar', '/'])
  expect(screen.getByRole('button', { name: 'saddar' }).ariaPressed).toBe('true')
})

test('a menu tile opens its page, but its "?" only a help note; language and sign-out take effect immediately', async () => {
  onTestFinished(() => switchLanguage('en'))
  await open()
  await tap(document.querySelector('[data-help="more.tile.parties"]')!)
  await press('Close')
  expect(address()).toBe('/more')
  await press('People & khata')
  expect(address()).toBe('/parties')
  await press('Logout')
  expect(useSession.getState().accessToken).toBeNull()
  await press('Urdu')
  expect(screen.getByRole('button', { name: 'اردو' }).ariaPressed).toBe('true')
})

test('signing out warns first how many entered phones of old stock aren’t saved', async () => {
  await open()
  const { me, activeShopId } = useSession.getState()
  localStorage.setItem(`draft:${me!.user.id}/${activeShopId}/opening-stock/opening.devices`, '[{}, {}]')
  await tap(screen.getByText('Logout'))
  screen.getByText(/typed and not saved: 2/)
  expect(useSession.getState().me).not.toBeNull()
  await tap(screen.getAllByText('Logout').at(-1)!)
  expect(useSession.getState().me).toBeNull()
})
