import { act, fireEvent, screen, within } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { topicPaths } from '../../contract/site/pages.ts'
import { useSession } from '../foundation/connection/session.ts'
import { switchLanguage } from '../foundation/text/translator.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../testing/screen.tsx'
import { mockServer, refusal } from '../testing/server.ts'
import { FbrGuidePage, PrinterGuidePage } from './guides/pages.ts'
import { LandingPage } from './landing/LandingPage.tsx'
import { ShopRequestForm } from './landing/ShopRequestForm.tsx'

afterEach(() => act(() => switchLanguage('en')))
const links = (start: string) =>
  [...document.querySelectorAll(`a[href^="${start}"]`)].map((link) => link.getAttribute('href'))

test.each([
  ['/welcome', <LandingPage key="home" />],
  [topicPaths.used, <LandingPage key="used" />],
  ['/printer-guide', <PrinterGuidePage key="printers" />],
  ['/fbr-guide', <FbrGuidePage key="fbr" />],
])('the page %s has no missing texts or unfilled placeholders', async (address, page) => {
  mockServer()
  const { container } = await openScreen(page, 'owner', address)
  expect(container.querySelectorAll('h2').length).toBeGreaterThan(7)
  expect(container.textContent).not.toMatch(/(landing|pguide|fguide|modules)\.[a-z]\w*(\.|_)|\{\{/)
})

test.each([
  { whatsapp: null, android_app: false, chats: [], apps: [] },
  {
    whatsapp: '0300 1234567',
    android_app: true,
    chats: ['923001234567', '923001234567'],
    apps: ['/app.apk'],
  },
])(
  'the landing page offers only what the provider has: WhatsApp $whatsapp, app $android_app',
  async ({ chats, apps, ...info }) => {
    mockServer({ 'GET /public/info': info })
    await openScreen(<LandingPage />)
    expect(links('https://wa.me/').map((link) => /\d+/.exec(link!)?.[0])).toEqual(chats)
    expect(links('/app.apk')).toEqual(apps)
    expect(screen.queryAllByText('Android app')).toHaveLength(apps.length)
    expect(links('tel:')).toEqual([])
  },
)

test('an enlarged screenshot closes by Escape or a tap beside the picture, and doesn’t open its card', async () => {
  mockServer()
  await openScreen(<LandingPage />)
  const guide = screen.getByTestId('landing-guide')
  for (const close of [fireEvent.click, () => fireEvent.keyDown(document, { key: 'Escape' })]) {
    fireEvent.click(within(guide).getAllByTestId('landing-thumb')[0]!)
    const zoom = screen.getByTestId('landing-zoom')
    fireEvent.click(zoom.querySelector('img[src="/landing/sale-en.webp"]')!)
    expect([zoom.isConnected, document.body.style.overflow]).toEqual([true, 'hidden'])
    close(zoom)
    expect([zoom.isConnected, document.body.style.overflow]).toEqual([false, ''])
  }
  expect(guide.querySelector('details[open]')).toBeNull()
})

test('a rejected shop request keeps its input and can be sent again', async () => {
  const sent: unknown[] = []
  mockServer({
    'POST /public/shop-requests': ({ body }) =>
      sent.push(body) === 1 ? refusal(409, 'nobody_reads_requests') : undefined,
  })
  await openScreen(<ShopRequestForm />)
  const name = screen.getByLabelText('Your name')
  const send = screen.getByText('Send request').closest('button')!
  typeText(screen.getByLabelText('Shop name'), 'Ali Mobiles')
  typeText(screen.getByLabelText('Mobile number'), '300 1234567')
  typeText(name, '  A')
  fireEvent.blur(name)
  screen.getByText('At least 2 characters')
  expect(send.disabled).toBe(true)

  typeText(name, ' Ali ')
  await tap(send)
  await screen.findByRole('alert')
  await tap(send)
  await screen.findByText(/^Thank you/)
  const request = { name: ' Ali ', shop_name: 'Ali Mobiles', city: null, phone: '03001234567', note: null }
  expect(sent).toEqual([request, request])
})

test.each(['en', 'roman', 'ur'] as const)(
  'each step of the FBR guide is assigned to the same people in %s',
  async (language) => {
    switchLanguage(language)
    await openScreen(<FbrGuidePage />)
    const steps = [...document.querySelectorAll<HTMLElement>('[data-who]')]
    expect(steps.map((step) => step.dataset.who).join(' ')).toBe('both you we we both you both you')
  },
)

test.each([
  { isSignedIn: true, back: '/more/settings' },
  { isSignedIn: false, back: '/welcome' },
])('the Back button of a guide opened in a new tab leads to $back', async ({ isSignedIn, back }) => {
  await openScreen(
    <>
      <PrinterGuidePage />
      <CurrentUrl />
    </>,
  )
  if (!isSignedIn) act(() => useSession.getState().logout())
  expect(screen.queryByTestId('pg-to-settings') !== null).toBe(isSignedIn)
  await tap(screen.getByTestId('pg-back'))
  expect(screen.getByTestId('address').textContent).toBe(back)
})

test('the printer guide shows a salesman no link to the settings', async () => {
  await openScreen(<PrinterGuidePage />, 'salesman')
  expect(screen.queryByTestId('pg-to-settings')).toBeNull()
})
