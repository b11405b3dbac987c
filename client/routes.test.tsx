/*
 * Renders the app's routes in a memory router against a mocked server, and checks which address a
 * visitor or a signed-in user ends up at. Address, rendered beside the screens, exposes the
 * current path and a step back to the tests. The session and the outdated flag live outside React
 * and outlast a render, so they are reset after the tests that change them.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, render, screen, waitFor } from '@testing-library/react'
import { MemoryRouter, useLocation, useNavigate } from 'react-router'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { StockStatus } from '../contract/stock/devices.ts'
import { useIsAppOutdated } from './foundation/connection/newRelease.ts'
import { queryCache } from './foundation/connection/queryCache.ts'
import { useSession } from './foundation/connection/session.ts'
import { Screens } from './routes.tsx'
import { aRecord } from './testing/blank.ts'
import { mockServer, refusal, signIn } from './testing/server.ts'

let goBack: () => void
function Address() {
  const navigate = useNavigate()
  goBack = () => void navigate(-1)
  return <output data-testid="address">{useLocation().pathname}</output>
}
/**
 * MemoryRouter starts at the last address. The earlier ones are the history behind it.
 */
const open = (...addresses: string[]) =>
  render(
    <QueryClientProvider client={queryCache}>
      <MemoryRouter initialEntries={addresses}>
        <Screens />
        <Address />
      </MemoryRouter>
    </QueryClientProvider>,
  )
const waitForUrl = (address: string) =>
  waitFor(() => expect(screen.getByTestId('address').textContent).toBe(address))

beforeEach(() => {
  // The scroll hook in Screens calls `window.scrollTo` when a page opens, so it is replaced with a
  // function that does nothing.
  vi.stubGlobal('scrollTo', () => {})
  mockServer()
})
afterEach(() => useSession.getState().logout())

test.each([
  { who: 'a visitor', address: '/stock/7', opens: '/login' },
  { who: 'a visitor', address: '/signup', opens: '/signup' },
  { who: 'a visitor', address: '/no/such/page', opens: '/welcome' },
  { who: 'a visitor', address: '/', opens: '/welcome' },
  { who: 'a user', address: '/welcome', opens: '/welcome' },
  { who: 'a user', address: '/login', opens: '/' },
  { who: 'a user', address: '/no/such/page', opens: '/' },
])('$who who opens $address is taken to $opens', async ({ who, address, opens }) => {
  // The guards read the session in their first render, so the user must be signed in before the
  // page opens.
  if (who === 'a user') signIn()
  open(address)
  await waitForUrl(opens)
})

// Address shows only the pathname, so `/accessories/reports?kind=value` is compared as
// `/accessories/reports`.
test.each([
  ['/stock', '/accessories'],
  ['/stock/summary', '/accessories/reports'],
  ['/stock/opening', '/accessories'],
  ['/loans', '/accessories'],
  ['/audit/stock', '/accessories/reports'],
])('in a shop that sells only accessories, %s redirects to %s', async (address, opens) => {
  signIn()
  useSession.setState(({ me }) => ({
    me: { ...me!, plan: { ...me!.plan, modules: ['no_mobiles', 'accessories'] } },
  }))
  open(address)
  await waitForUrl(opens)
})

test('a shop that sells only accessories can open the stock page while it still has phones', async () => {
  const status = aRecord(StockStatus)
  mockServer({ 'GET /devices/stock-status': { ...status, units: { ...status.units, on_hand: 2 } } })
  signIn()
  useSession.setState(({ me }) => ({
    me: { ...me!, plan: { ...me!.plan, modules: ['no_mobiles', 'accessories'] } },
  }))
  open('/stock')
  // The address is `/stock` from the start, even while the guard still waits for its answer.
  // Finding the cards first proves that the page has opened.
  await screen.findByTestId('status-cards')
  await waitForUrl('/stock')
})

test('a page that crashes on the answer of a newer server offers to load the new version', async () => {
  const answer = JSON.stringify({ shop: { locale: 'en' } })
  // `/` answers with HTML that names `/new.js`, while the document below has `/old.js`. Other URLs
  // answer with nothing but the shop's locale, on which the bill page crashes.
  vi.stubGlobal('fetch', async (url: string) => new Response(url === '/' ? '<script src="/new.js">' : answer))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const script = document.head.appendChild(document.createElement('script'))
  Object.assign(script, { type: 'module' }).setAttribute('src', '/old.js')
  onTestFinished(() => {
    script.remove()
    useIsAppOutdated.setState(false)
  })
  open('/b/7')
  await screen.findByText('Load the new version')
})

test('a page refused by the server as outdated offers to load the new version', async () => {
  onTestFinished(() => useIsAppOutdated.setState(false))
  mockServer({ 'GET /reports/dashboard': refusal(409, 'older_screen') })
  signIn()
  open('/')
  await screen.findByRole('button', { name: /^There is a new version/ })
})

test('signing out opens the sign-in page immediately, and Back doesn’t return to the signed-in page', async () => {
  signIn()
  open('/signup', '/more')
  await screen.findByRole('main')
  act(() => useSession.getState().logout())
  await waitForUrl('/login')
  // The redirect after signing out replaced `/more` with `/login`, so one step back is `/signup`,
  // where a visitor may stay.
  act(goBack)
  await waitForUrl('/signup')
})
