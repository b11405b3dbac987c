import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { openPage, type Server, startServer } from './harness.ts'

let server: Server
beforeAll(async () => {
  server = await startServer({ PROVIDER_WHATSAPP: '0300 1234567' })
})

const headOf = (page: Page) =>
  page.evaluate(() => [
    document.title,
    ...[...document.querySelectorAll('meta, link[rel=canonical]')].map((entry) => entry.outerHTML),
  ])

test.each([
  { language: 'ur', width: 390 },
  { language: 'roman', width: 390 },
  { language: 'en', width: 1440 },
] as const)(
  'the website has no missing images, layout shifts or overflow, and does not preload its video ($language, $width)',
  async (look) => {
    const { page } = await openPage(server, { ...look, path: '/' })
    const asked: string[] = []
    page.on('request', (request) => asked.push(request.url()))
    await page.waitForURL('**/welcome')
    await page.getByTestId('landing-faq').waitFor()
    await page.waitForLoadState('networkidle')
    expect(await page.locator('a[href="/login"]:visible').count()).toBe(1)

    const seen = await page.evaluate(async () => {
      const { documentElement: root } = document
      for (const fold of document.querySelectorAll('details')) fold.open = true
      root.getBoundingClientRect()
      await document.fonts.ready
      const before = root.scrollHeight
      const pictures = [...document.images]
      for (const picture of pictures) picture.loading = 'eager'
      await Promise.all(
        pictures.map(
          (picture) => picture.complete || new Promise((done) => (picture.onload = picture.onerror = done)),
        ),
      )
      return {
        missing: pictures.filter((picture) => !picture.naturalWidth).map(({ src }) => src),
        jumped: root.scrollHeight - before,
        tooWide: root.scrollWidth - root.clientWidth,
      }
    })
    expect(seen).toEqual({ missing: [], jumped: 0, tooWide: 0 })
    expect(asked.filter((address) => address.endsWith('.webm'))).toEqual([])
  },
)

test('the website’s video plays, and its preview image and touch icon exist', async () => {
  const { page } = await openPage(server, { path: '/welcome' })
  await page.locator('video').evaluate((video: HTMLVideoElement) => video.play())
  expect(
    await page.locator('video').evaluate((video: HTMLVideoElement) => Math.round(video.duration / 60)),
  ).toBe(2)
  for (const path of ['/landing/og-home.jpg', '/apple-touch-icon.png'])
    expect((await fetch(server.baseUrl + path)).headers.get('content-type')).toMatch(/^image\//)
})

test('a topic page has its own title and meta tags, and keeps the unsaved input of the request form', async () => {
  const { page, say } = await openPage(server)
  const about = page.getByRole('link', { name: say('landing.about') })
  await about.waitFor()
  const ownHead = await headOf(page)
  await about.click()
  await page.getByLabel(say('landing.yourName')).fill('Rashid')
  await page.getByTestId('for-laptops').click()
  await page.getByTestId('landing-topic').waitFor()
  await expect.poll(() => page.title()).toBe(say('landing.topic.laptops.metaTitle'))
  expect(await page.locator('link[rel=canonical]').getAttribute('href')).toBe(
    `${server.baseUrl}/laptop-shop-software`,
  )
  expect([await page.evaluate(() => scrollY), await page.getByTestId('for-laptops').count()]).toEqual([0, 0])

  // This server has no provider, so nobody would read the request.
  await page.getByTestId('hero-cta').click()
  await page.getByLabel(say('auth.shopName')).fill('Madina Covers')
  await page.getByLabel(say('auth.phone')).fill('3001234567')
  const [answer] = await Promise.all([page.waitForResponse('**/shop-requests'), page.keyboard.press('Enter')])
  const { error } = await answer.json()
  expect(error.code).toBe('nobody_reads_requests')
  await page.getByRole('alert').getByText(error.message_en).waitFor()
  expect(await page.getByLabel(say('landing.yourName')).inputValue()).toBe('Rashid')

  await page.locator('a[href="/login"]:visible').click()
  await expect.poll(() => headOf(page)).toEqual(ownHead)
})

test.each([
  { lacks: 'CSS layers', prepare: () => Reflect.deleteProperty(window, 'CSSLayerBlockRule') },
  { lacks: 'support for the first script’s syntax', file: /assets\/index-.*js$/ },
  { lacks: 'support for the main script’s syntax', file: /assets\/main-.*js$/ },
])(
  'a browser that lacks $lacks shows a message that it is too old, instead of an empty page',
  async ({ prepare, file }) => {
    const { page } = await openPage(server)
    const old = await page.context().newPage()
    if (prepare) await old.addInitScript(prepare)
    if (file)
      await old.route(file, (asked) =>
        asked.fulfill({ contentType: 'text/javascript', body: 'import.meta.unreadable = ' }),
      )
    await old.goto(server.baseUrl)
    const note = old.getByText('This browser is too old for Veltora.')
    await note.waitFor()
    await old.getByText('یہ براؤزر Veltora کے لیے بہت پرانا ہے۔').waitFor()
    await old.close()
  },
)

test.each([
  { gone: 'the main script', file: /assets\/main-.*js$/, seconds: 5 },
  { gone: 'the English texts', file: /assets\/en-.*js$/, seconds: 5 },
  // This happens after an update, if the browser has cached the old page.
  { gone: 'the first script', file: /assets\/index-.*js$/, seconds: 1 },
])(
  'a page that loses its connection before loading $gone opens later, without the message for old browsers',
  async ({ file, seconds }) => {
    const { page, say } = await openPage(server)
    const late = await page.context().newPage()
    const back = Date.now() + seconds * 1000
    await late.route(file, (asked) => (Date.now() < back ? asked.abort() : asked.continue()))
    await late.goto(`${server.baseUrl}/login`)
    const note = late.getByText('This browser is too old for Veltora.')
    while (Date.now() < back) {
      expect(await note.isVisible()).toBe(false)
      await late.waitForTimeout(200)
    }
    await late.getByLabel(say('auth.phone')).waitFor()
    await late.close()
  },
)
