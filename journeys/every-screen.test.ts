import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { beforeAll, expect, inject, test } from 'vitest'
import { controlScreens, listScreens, publicScreens, shopScreens, signInScreens } from '../client/screens.ts'
import { landingPaths } from '../contract/site/pages.ts'
import { splitLongWord } from '../contract/words/urdu.ts'
import { fillShop } from '../scripts/demo/fill-shop.ts'
import type { Staff } from '../scripts/demo/staff.ts'
import { buildApp } from '../server/app.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { readEnvironment } from '../server/core/environment.ts'
import { findA11yProblems } from './accessibility.ts'
import { createTempFolder, openPage, signIn, startServer, type Visit, waitUntilSettled } from './harness.ts'

// Read all screens from the route tables, so that a new screen is tested automatically.
const tables = [shopScreens, signInScreens, controlScreens, publicScreens]
const routes = [...tables.flatMap(listScreens).map(({ path }) => path), '/admin', '/admin/business']
const beforeSignIn = ['/login', '/signup', ...landingPaths]

/** The API's list that has the records of a screen, if its path differs from the screen's. */
const listPaths: Record<string, string> = { '/stock': '/devices' }

const pathByRoute = new Map<string, string>()
let ownerVisits: Visit[]
/** Small phones: the owner's in English and Roman Urdu, and a salesman's in all three languages. */
let narrowVisits: Visit[]
let signedOutVisits: Visit[]

beforeAll(async () => {
  const settings = { DATA_DIR: join(await createTempFolder(), 'data') }
  await cp(inject('emptyData'), settings.DATA_DIR, { recursive: true })
  const environment = readEnvironment(settings)
  let close = async () => {}
  const { staff, credentials: secrets } = await fillShop({
    days: 3,
    async openApp() {
      const database = await openDatabase(environment)
      const app = await buildApp(database, environment)
      close = () => app.close().then(() => database.close())
      return app
    },
  })
  for (const route of routes) pathByRoute.set(route, await resolvePath(route, staff))
  await close()

  const server = await startServer(settings)
  const openBoth = () => Promise.all([openPage(server, { language: 'ur', width: 360 }), openPage(server)])
  signedOutVisits = await openBoth()
  ownerVisits = await openBoth()
  const enter = async (visit: Visit, { phone }: { phone: string }) => {
    await signIn(visit, { phone, password: secrets.password })
    return visit
  }
  for (const visit of ownerVisits) await enter(visit, staff.owner)
  const phones = [
    ...(['en', 'roman'] as const).map((language) => ({ language, who: staff.owner })),
    ...(['en', 'roman', 'ur'] as const).map((language) => ({ language, who: staff.salesmen[0]! })),
  ]
  narrowVisits = []
  for (const { language, who } of phones)
    narrowVisits.push(await enter(await openPage(server, { language, width: 360 }), who))
}, 300_000)

/** Replaces the id in a route by the id of the first record. If there is no record, the screen must show that it wasn't found. */
async function resolvePath(route: string, { owner }: Staff) {
  const [list, rest] = route.split('/:')
  if (!rest) return route
  const rows = await owner
    .get<{ id?: string; party_id?: string }[]>(listPaths[list!] ?? list!)
    .catch(() => [])
  return route.replace(/:\w+/g, rows[0]?.id ?? rows[0]?.party_id ?? crypto.randomUUID())
}

test.each(routes)(
  '%s fits the screen and has no accessibility problems, light and dark, on a phone and at a desk',
  async (route) => {
    const findOverflow = async ({ page }: Visit) => {
      if (!(await isTooWide(page))) return []
      const who = await page.evaluate(
        () => `${localStorage.locale} ${localStorage['veltora.auth']?.match(/"role":"(\w+)"/)?.[1]}`,
      )
      return [`${route} is wider than ${page.viewportSize()!.width} px (${who})`]
    }
    const path = pathByRoute.get(route)!
    const findVisualProblems = async (visit: Visit) => {
      const found = await findOverflow(visit)
      for (const theme of ['light', 'dark']) {
        await visit.page.evaluate(
          (theme) => Object.assign(document.documentElement.dataset, { theme }),
          theme,
        )
        found.push(...(await findA11yProblems(visit.page)))
      }
      return found
    }
    const [first, ...others] = narrowVisits
    const found = beforeSignIn.includes(route)
      ? signedOutVisits.map((visit) => open(visit, path).then(findVisualProblems))
      : [
          open(first!, path).then(findOverflow),
          ...others.map((visit) => openWithinApp(visit, path).then(findOverflow)),
          ...ownerVisits.map(async (visit) => {
            await openWithinApp(visit, path)
            return [
              ...(await findTitleProblems(visit, route)),
              ...(await findShiftedPage(visit)),
              ...(await findVisualProblems(visit)),
            ]
          }),
        ]
    expect((await Promise.all(found)).flat()).toEqual([])
  },
)

/**
 * Routes that show the same screen as another route. A shop's owner can't enter the control room, so all its routes show him the
 * same screen.
 */
const screenOfRoute: Record<string, string> = {
  '/sale': '/sales',
  '/control/business': '/control',
  '/admin': '/control',
  '/admin/business': '/control',
}
/** The screen on which each title was found first. Two screens must not have the same title. */
const screenByTitle = new Map<string, string>()

/**
 * Users of a screen reader recognise a screen by its title, which must contain the heading. The focus must not be lost when a
 * screen opens.
 */
async function findTitleProblems({ page }: Visit, route: string) {
  const { title, heading, isLost } = await page.evaluate(() => ({
    title: document.title,
    heading: document.querySelector('h1')?.textContent ?? '',
    isLost: document.activeElement === document.body,
  }))
  const screen = screenOfRoute[route] ?? route
  if (!screenByTitle.has(title)) screenByTitle.set(title, screen)
  // The heading of the home screen is a greeting, not a name.
  const isNamed = route === '/' || (heading && splitLongWord(title).includes(heading))
  if (screenByTitle.get(title) === screen && isNamed && !isLost) return []
  const first = screenByTitle.get(title)
  return [`${route}: title "${title}" (first found on ${first}), heading "${heading}", focus lost: ${isLost}`]
}

async function open(visit: Visit, path: string) {
  await visit.page.goto(visit.server.baseUrl + path)
  await waitUntilSettled(visit.page)
  return visit
}

/** Navigates inside the app, as a link does. Loading the whole app for each screen would take most of the time. */
async function openWithinApp(visit: Visit, path: string) {
  await visit.page.evaluate((path) => {
    history.pushState(null, '', path)
    dispatchEvent(new PopStateEvent('popstate'))
  }, path)
  await waitUntilSettled(visit.page)
  return visit
}

/**
 * Beside the side panel, all pages must begin at the same edge, so that the title doesn't move when the user changes the page.
 */
const findShiftedPage = ({ page }: Visit) =>
  page.evaluate(() => {
    const main = document.querySelector('[data-testid=side-panel] + main')
    const shift = main && main.firstElementChild!.getBoundingClientRect().x - main.getBoundingClientRect().x
    return shift && innerWidth > 1000 && Math.abs(shift) > 1
      ? [`${location.pathname} begins ${shift} px too far in`]
      : []
  })

const isTooWide = (page: Page) =>
  page.evaluate(() => document.documentElement.scrollWidth > document.documentElement.clientWidth)

test('rows that scroll sideways fade from right to left in Urdu, and from left to right in English and Roman Urdu', async () => {
  const fades = [ownerVisits[0]!, narrowVisits[0]!, narrowVisits[1]!].map(async (visit) => {
    await open(visit, '/hisaab')
    return visit.page
      .locator('.sideways')
      .first()
      .evaluate((line) => getComputedStyle(line).getPropertyValue('--towards'))
  })
  expect(await Promise.all(fades)).toEqual(['to left', 'to right', 'to right'])
})

test.each([
  { language: 'en', text: '', swipes: 1, rows: 4 },
  { language: 'ur', text: '', swipes: 1, rows: 4 },
  { language: 'en', text: 'xl', swipes: 2, rows: 2 },
])(
  'after one or two swipes, a small phone shows several whole rows of each main list ($language $text)',
  async ({ language, text, swipes, rows }) => {
    const visit = language === 'ur' ? ownerVisits[0]! : narrowVisits[0]!
    const { page } = visit
    await page.evaluate(() => localStorage.setItem('stock.view', 'list'))
    const seen: Record<string, number> = {}
    for (const path of ['/sale/new', '/khata', '/stock', '/invoices']) {
      await open(visit, path)
      await page.evaluate((text) => Object.assign(document.documentElement.dataset, { text }), text)
      await page.locator('[data-opens]').first().waitFor()
      const countWhole = () =>
        page.locator('[data-opens]').evaluateAll(
          (found) =>
            found.filter((row) => {
              const { x, width, top, bottom } = row.getBoundingClientRect()
              const ends = [top + 2, bottom - 2].map((y) => document.elementFromPoint(x + width / 2, y))
              return ends.every((end) => row.contains(end))
            }).length,
        )
      seen[path] = 0
      for (let i = 1; i <= swipes * 10; i++) {
        await page.evaluate(() => window.scrollBy(0, 30))
        await page.waitForTimeout(20)
        // A swipe can end anywhere. So count at each of the last steps, which together are longer than the tallest row.
        if (i > swipes * 10 - 8) seen[path] = Math.max(seen[path], await countWhole())
      }
      await page.waitForTimeout(400)
      seen[path] = Math.max(seen[path], await countWhole())
    }
    expect(Object.entries(seen).filter(([, whole]) => whole < rows)).toEqual([])
  },
)

test('a small phone shows a repair’s next step without scrolling', async () => {
  const [visit] = narrowVisits as [Visit]
  const { page } = visit
  await page.setViewportSize({ width: 360, height: 740 })
  // `elementFromPoint` finds something else if the element is off the screen or under a bar. For a moment after a tap, all
  // elements ignore taps, and aren't found either.
  const expectInSight = (element: Locator) =>
    expect
      .poll(() =>
        element.evaluate((one) => {
          const { x, y, width, height } = one.getBoundingClientRect()
          return one.contains(document.elementFromPoint(x + width / 2, y + height / 2))
        }),
      )
      .toBe(true)

  await open(visit, '/repairs')
  const jobs = await page.locator('[data-opens]').count()
  expect(jobs).toBeGreaterThan(0)
  for (let at = 0; at < Math.min(jobs, 4); at++) {
    await page.locator('[data-opens]').nth(at).click()
    await waitUntilSettled(page)
    await expectInSight(page.locator('main button.bg-emerald').first())
    await open(visit, '/repairs')
  }
})

/**
 * The audit pages that begin with a main figure: all except those that list documents or build a report, and the overview, whose
 * card for the printed report comes first.
 */
const auditPaths = routes.filter((route) => /^\/audit\//.test(route) && !/security|reports/.test(route))

test('the main figure of each audit page is visible without scrolling on a small phone, in English and Urdu', async () => {
  const findFiguresBelowFold = async (visit: Visit) => {
    const { page } = visit
    const below: string[] = []
    for (const path of auditPaths) {
      await open(visit, path)
      await page.locator('main :is(.card, .rounded-card) .number').first().waitFor()
      const isBelowFold = await page.locator('main').evaluate((main) => {
        const isLarge = (number: Element) => Number.parseFloat(getComputedStyle(number).fontSize) >= 20
        const figure = [...main.querySelectorAll(':is(.card, .rounded-card) .number')].find(isLarge)
        const bottomBar = document.querySelector('nav.fixed')!
        return figure!.getBoundingClientRect().bottom > bottomBar.getBoundingClientRect().top
      })
      if (isBelowFold) below.push(path)
    }
    return below
  }
  expect((await Promise.all([narrowVisits[0]!, ownerVisits[0]!].map(findFiguresBelowFold))).flat()).toEqual(
    [],
  )
})

test('text and borders have enough contrast in every theme, palette and accent colour', async () => {
  const tinted = ['receivable', 'payable', 'sell', 'buy', 'khata', 'stock', 'repair', 'return', 'expense']
  const pairs: [front: string, back: string, least: number][] = [
    ...['ink', 'muted', 'accent-deep', 'gold-deep', ...tinted].flatMap((text) =>
      ['surface', 'ground'].map((back): [string, string, number] => [text, back, 4.5]),
    ),
    ...['accent', 'gold', ...tinted].flatMap((role) =>
      ['muted', tinted.includes(role) ? role : `${role}-deep`].map((text): [string, string, number] => [
        text,
        `${role}-tint`,
        4.5,
      ]),
    ),
    ['white', 'accent', 4.5],
    ['white', 'solid', 4.5],
    ['solid', 'surface', 3],
    ['edge', 'surface', 3],
  ]
  const faint = await signedOutVisits[1]!.page.evaluate((pairs) => {
    const probe = document.body.appendChild(document.createElement('i'))
    const paint = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!
    const brightness = (role: string) => {
      probe.style.color = role === 'white' ? role : `var(--${role})`
      paint.fillStyle = getComputedStyle(probe).color
      paint.fillRect(0, 0, 1, 1)
      const [r, g, b] = [...paint.getImageData(0, 0, 1, 1).data].map((part) =>
        part <= 10 ? part / 3294.6 : ((part / 255 + 0.055) / 1.055) ** 2.4,
      )
      return 0.2126 * r! + 0.7152 * g! + 0.0722 * b! + 0.05
    }
    const found = []
    for (const theme of ['light', 'dark'])
      for (const palette of ['modern', 'pro', 'navy', 'colorful'])
        for (const accent of ['auto', 'emerald', 'blue', 'violet', 'rose', 'orange', 'teal']) {
          Object.assign(document.documentElement.dataset, { theme, palette, accent })
          for (const [front, back, least] of pairs) {
            const ratio = brightness(front) / brightness(back)
            if (Math.max(ratio, 1 / ratio) < least)
              found.push(`${theme} ${palette} ${accent}: ${front} on ${back}`)
          }
        }
    return found
  }, pairs)
  expect(faint).toEqual([])
})
