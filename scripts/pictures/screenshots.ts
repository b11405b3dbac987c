/*
 * Takes the website's screenshots of the demo shop in two languages, on a phone and on a laptop.
 * Two tables give each shot a scene, which is a path or a function that brings the page into
 * position. `takeAll` signs in once per language and device, then plays the wanted scenes in the
 * order of the table and saves each picture. The four browsers work at the same time on one shop,
 * so a scene that changed its records could alter the pictures of the others.
 */
import type { Browser } from 'playwright-core'
import {
  type PhoneShot,
  phoneShotSize,
  shotPath,
  type WebShot,
  webShotSize,
} from '../../client/site/landing/shots.ts'
import { addDays, shopDay } from '../../contract/days.ts'
import type { DemoShop } from './shop.ts'
import { laptopScreen, type OwnerBrowser, openOwnerBrowser, phoneScreen, savePicture } from './visit.ts'

/** The URL of a screen, or a function that opens it. */
type Scene = string | ((ownerBrowser: OwnerBrowser) => Promise<unknown>)

const today = shopDay(new Date())
/**
 * The range has 30 days if both ends are counted: on 30 June it starts on 1 June. The video opens
 * its audit screens with the same range.
 */
export const lastMonthQuery = `?from=${addDays(today, -29)}&to=${today}`
/**
 * Takes at most three ids. In a template string, the array becomes a list with commas, as in
 * `ids=a,b,c`.
 */
const firstIds = (records: { id: string }[]) => records.slice(0, 3).map(({ id }) => id)

/** Opens a page of the shop audit, and scrolls down to its figures. */
const auditScene =
  (path: string): Scene =>
  async ({ go, page, scrollTo }) => {
    await go(path + lastMonthQuery)
    // The selector finds the element that follows the parent of the period's element. The picture
    // therefore starts with the figures, and the period is scrolled out of view.
    await scrollTo(page.locator(':has(> [data-testid=audit-period]) + *'))
  }

/**
 * `satisfies` checks the scenes but keeps the exact keys. So the compiler still notices if one of
 * the tables below lacks a shot.
 */
const sharedScenes = {
  appearance: '/more/appearance',
  audit: auditScene('/audit'),
  finance: auditScene('/audit/finance'),
  home: '/',
  invoice: '/invoices',
  items: ({ go, item }) => go(`/accessories/${item.id}`),
  repairlab: ({ go, lab }) => go(`/repairs/labs/${lab.party_id}`),
  stock: '/stock',
  trade: auditScene('/audit/sales'),
} satisfies Record<string, Scene>

const phoneScenes: Record<PhoneShot, Scene> = {
  ...sharedScenes,
  auditrepairs: auditScene('/audit/repairs'),
  bill: (ownerBrowser) => showPaper(ownerBrowser, `/sales/${ownerBrowser.bill.id}/receipt?format=thermal`),
  billcheck: ({ go, bill }) => go(`/b/${bill.public_token}`),
  async books({ go, page, scrollTo }) {
    await go('/reports?tab=books')
    await scrollTo(page.locator('input[type=date]'), 172)
  },
  bulk: '/more/bulk',
  count: '/stock/count',
  expenses: '/expenses',
  async help({ go, page }) {
    await go('/khata')
    await page.locator('main [data-help]').first().click()
    await page.getByRole('dialog').waitFor()
    await page.waitForLoadState('networkidle')
  },
  hisaab: '/hisaab',
  async history({ go, soldPhone, scrollTo, page, translate }) {
    await go(`/stock/${soldPhone.id}`)
    await scrollTo(page.getByRole('heading', { name: translate('stock.history') }))
  },
  // Replaces the shared scene of the same name, which doesn't scroll. The name must match exactly,
  // or a button that merely contains this word could be found.
  async invoice({ go, scrollTo, page, translate }) {
    await go('/invoices')
    await scrollTo(page.getByRole('button', { name: translate('common.all'), exact: true }))
  },
  itemreports: '/accessories/reports',
  khata: '/khata',
  label: (ownerBrowser) =>
    showPaper(ownerBrowser, `/labels/devices?size=60x40&ids=${firstIds(ownerBrowser.phones)}`),
  async lending({ go, borrower, scrollTo, page, translate }) {
    await go(`/parties/${borrower.party_id}`)
    await scrollTo(page.getByText(translate('lending.title'), { exact: true }), 100)
  },
  payments: '/payments',
  purchases: '/purchases',
  repairjob: ({ go, repair }) => go(`/repairs/${repair.id}`),
  repairlink: ({ go, repair }) => go(`/r/${repair.status_token}`),
  reports: '/reports',
  sale: '/sale/new',
  staff: '/more/staff',
  sticker: (ownerBrowser) =>
    showPaper(ownerBrowser, `/labels/repairs?size=60x40&ids=${firstIds(ownerBrowser.openRepairs)}`),
  tablet: ({ go, tablet }) => go(`/stock/${tablet.id}`),
  verify: ({ go, uncheckedPhone }) => go(`/stock/${uncheckedPhone.id}/verify`),
}

const laptopScenes: Record<WebShot, Scene> = {
  ...sharedScenes,
  books: '/reports?tab=books',
  repairs: auditScene('/audit/repairs'),
  // This must be the last screenshot, because the design stays saved in the browser.
  async bold({ go, page }) {
    // The page is already on the shop's address here, so this writes to the shop's own storage.
    // Opening the home screen afterwards loads the app again with this setting.
    await page.evaluate(() => localStorage.setItem('veltora.look', '{"dashboardLayout":"bold"}'))
    await go('/')
  },
}

export async function takeScreenshots(browser: Browser, shop: DemoShop, isWanted: (name: string) => boolean) {
  async function takeAll(language: 'en' | 'ur', isLaptop: boolean) {
    // A laptop shot is asked for as `web-home`, a phone shot as `home`. Either name selects the
    // shot in both languages.
    const scenes = Object.entries(isLaptop ? laptopScenes : phoneScenes).filter(([shot]) =>
      isWanted(isLaptop ? `web-${shot}` : shot),
    )
    if (!scenes.length) return
    const ownerBrowser = await openOwnerBrowser(
      browser,
      shop,
      language,
      isLaptop ? laptopScreen : phoneScreen,
    )
    for (const [shot, scene] of scenes) {
      const path = shotPath(shot as PhoneShot, language, isLaptop)
      try {
        await (typeof scene === 'string' ? ownerBrowser.go(scene) : scene(ownerBrowser))
        await ownerBrowser.page.evaluate(() => document.fonts.ready)
        await ownerBrowser.page.waitForTimeout(500)
        const png = await ownerBrowser.page.screenshot({ animations: 'disabled' })
        await savePicture(browser, png, path, isLaptop ? webShotSize : phoneShotSize)
      } catch (error) {
        // A failed scene costs only its own picture: the loop goes on, and the exit code reports
        // the failure at the end.
        console.error(`${path} was not taken: ${error}`)
        process.exitCode = 1
      }
    }
    await ownerBrowser.page.context().close()
  }
  await Promise.all(
    (['en', 'ur'] as const).flatMap((language) => [takeAll(language, false), takeAll(language, true)]),
  )
}

/** Shows a whole printed page on the phone's screen, reduced to fit. */
async function showPaper({ page, go, ask, language }: OwnerBrowser, path: string) {
  // Open a page of the shop first: the fonts can be loaded only from its server.
  await go('/printer-guide')
  // `ask` sends the owner's sign-in headers and returns the paper's HTML as text, because the
  // answer isn't JSON.
  await page.setContent(await ask(`${path}&lang=${language}`), { waitUntil: 'networkidle' })
  await page.evaluate(({ width }) => {
    document.head.insertAdjacentHTML('afterbegin', '<meta name="viewport" content="width=device-width">')
    const { body, documentElement } = document
    documentElement.style.background = '#e2e0d8'
    Object.assign(body.style, {
      width: 'max-content',
      maxWidth: '80mm',
      minHeight: 0,
      margin: '4mm auto',
      padding: '3mm',
      boxSizing: 'content-box',
      background: '#fff',
    })
    // Takes the smaller of two factors, so that the paper fits in both directions. The limits are
    // 360 pixels of width and about 663 of height. A paper of 300 by 1000 pixels gets min(1.2,
    // 0.663) = 0.663, while a small label is enlarged.
    body.style.zoom = String(
      Math.min((width - 30) / body.offsetWidth, ((width * 16) / 9 - 30) / body.offsetHeight),
    )
  }, phoneScreen)
}
