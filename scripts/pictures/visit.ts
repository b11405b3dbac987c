import { readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Browser, Locator } from 'playwright-core'
import type { ShotLanguage } from '../../client/site/landing/shots.ts'
import type { TextKey } from '../../client/texts/index.ts'
import type { DemoShop } from './shop.ts'

export const phoneScreen = { width: 390, height: 844 }
export const laptopScreen = { width: 1280, height: 800 }

export type OwnerBrowser = Awaited<ReturnType<typeof openOwnerBrowser>>

/** Opens a browser in which the owner is signed in. */
export async function openOwnerBrowser(
  browser: Browser,
  shop: DemoShop,
  language: ShotLanguage,
  viewport = phoneScreen,
) {
  const isPhone = viewport === phoneScreen
  const browserContext = await browser.newContext({
    viewport,
    deviceScaleFactor: 2,
    hasTouch: isPhone,
    isMobile: isPhone,
    timezoneId: 'Asia/Karachi',
  })
  await browserContext.addInitScript(`localStorage.setItem('locale', '${language}')`)
  const page = await browserContext.newPage()
  /** Returns the text for a key in this browser's language. */
  const translate = (key: TextKey): string => {
    const [namespace, ...path] = key.split('.')
    const texts = JSON.parse(readFileSync(`client/texts/${namespace}.json`, 'utf8'))
    return path.reduce((node, step) => node[step], texts)[language === 'ur' ? 2 : 0]
  }
  await page.goto(`${shop.address}/login`)
  await page.getByLabel(translate('auth.phone')).fill(shop.owner.phone)
  await page.getByLabel(translate('auth.password')).fill(shop.owner.password)
  await page.keyboard.press('Enter')
  await page.getByTestId('profile-button').waitFor()

  return {
    ...shop.records,
    page,
    language,
    translate,
    ask: shop.ask,
    button: (key: TextKey) => page.getByRole('button', { name: translate(key), exact: true }).last(),
    async go(path: string) {
      await page.goto(shop.address + path, { waitUntil: 'networkidle' })
      // Wait until the screen is complete: a busy machine still draws it long after the last network request.
      await page.waitForFunction(
        () =>
          document.body.textContent?.trim() &&
          !document.querySelector('[aria-busy=true], [class*=animate-spin], [class*=animate-pulse]'),
      )
      // If the path is unknown, the app shows the home screen instead. Report that as an error.
      if (!page.url().includes(path.split('?')[0]!)) throw new Error(`There is no screen at ${path}.`)
    },
    /** Scrolls until the element is `top` pixels below the top. Default: just below the page's header. */
    scrollTo: (target: Locator, top = isPhone ? 82 : 94) =>
      target.first().evaluate((element, top) => {
        // Add space at the end, so that an element near the end of the page can be scrolled up, too.
        document.querySelector('main')!.style.paddingBottom = '100vh'
        window.scrollBy(0, element.getBoundingClientRect().top - top)
      }, top),
  }
}

/** Saves a picture for the website in the given size. Chromium converts it into the format of the file name. */
export async function savePicture(
  browser: Browser,
  png: Buffer,
  path: string,
  size: { width: number; height: number },
) {
  const page = await browser.newPage()
  const type = `image/${path.split('.').at(-1)!.replace('jpg', 'jpeg')}`
  const dataUrl = await page.evaluate(
    async ({ source, type, width, height }) => {
      const picture = Object.assign(new Image(), { src: source })
      await picture.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      Object.assign(canvas.getContext('2d')!, { imageSmoothingQuality: 'high' }).drawImage(
        picture,
        0,
        0,
        width,
        height,
      )
      return canvas.toDataURL(type, 0.82)
    },
    { source: `data:image/png;base64,${png.toString('base64')}`, type, ...size },
  )
  await page.close()
  await saveFile(path, dataUrl)
}

export async function saveFile(path: string, dataUrl: string) {
  const file = `client/public${path}`
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, Buffer.from(dataUrl.split('base64,')[1]!, 'base64'))
  console.log(file)
}
