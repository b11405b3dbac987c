import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import bwip from 'bwip-js/node'
import { type Browser, chromium, type Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findChromium, newFolder } from './product.ts'

/*
 * Real pictures through the real decoder. The camera of this browser is a film of a phone's box.
 */

const [imei1, imei2] = ['356938035643809', '490154203237518'] as const
const executablePath = findChromium()

let site: ViteDevServer
let painter: Browser
let browser: Browser
let page: Page

beforeAll(async () => {
  const folder = await newFolder()
  painter = await chromium.launch({ executablePath })
  const film = join(folder, 'box.mjpeg')
  await writeFile(film, Buffer.concat(Array(10).fill(await photographBox(imei1))))
  browser = await chromium.launch({
    executablePath,
    args: [
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-video-capture=${film}`,
    ],
  })
  site = await createServer({
    logLevel: 'silent',
    cacheDir: join(folder, 'vite'),
    server: { port: 0, hmr: false },
    plugins: [{ name: 'scan-page', configureServer: serveScanPage }],
  })
  await site.listen()
})

afterAll(() => Promise.all([painter?.close(), browser?.close(), site?.close()]))

beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  // There is no shop server behind this page: as in a shop without a connection.
  await page.route('**/api/**', (request) => request.abort())
  await page.goto(`${site.resolvedUrls?.local[0]}scan`)
  return () => page.close()
})

function serveScanPage({ middlewares }: ViteDevServer) {
  const script = `/@fs${join(import.meta.dirname, 'scanPage.tsx')}`
  middlewares.use('/scan', (_request, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<!doctype html><div id="root"></div><script type="module" src="${script}"></script>`)
  })
}

/** The label of a box on the counter, as a hand takes it: a little tilted, a little blurred. */
async function photographBox(...codes: string[]): Promise<Buffer> {
  const counter = await painter.newPage({ viewport: { width: 1280, height: 720 } })
  const bars = codes.map((text) => bwip.toSVG({ bcid: 'code128', text, height: 8, includetext: true }))
  await counter.setContent(`
    <body style="background: #6b5d50">
    <div style="position: absolute; left: 320px; top: 180px; width: 560px; padding: 30px; display: grid; gap: 30px;
      background: #e8e6e0; transform: rotate(2deg); filter: blur(0.7px)">${bars.join('')}</div>`)
  return counter.screenshot({ type: 'jpeg', quality: 75 })
}

const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const holds = (name: string) => expect.poll(() => field(name).inputValue(), { timeout: 10_000 })
const scanButton = (place: number) => page.getByRole('button', { name: 'Scan', exact: true }).nth(place)
const choosePhoto = async (place: number, ...codes: string[]) =>
  page
    .getByTestId('scan-photo')
    .nth(place)
    .setInputFiles({ name: 'box.jpg', mimeType: 'image/jpeg', buffer: await photographBox(...codes) })

test('the camera reads the IMEI of a box, and is let go', async () => {
  await scanButton(1).click()
  await holds('First').toBe(imei1)
  expect(await page.getByRole('dialog').count()).toBe(0)

  // The same box in front of the second field: its IMEI is not taken twice.
  await scanButton(2).click()
  await page.getByText('IMEI 1 is already filled').waitFor()
  const camera = await page.locator('video').evaluateHandle((video: HTMLVideoElement) => video.srcObject)
  await page.waitForTimeout(1000)
  expect(await field('Second').inputValue()).toBe('')
  await page.getByRole('button', { name: 'Close' }).click()
  expect(await camera.evaluate((stream) => (stream as MediaStream).active)).toBe(false)
})

test('photos give the IMEI that is chosen, and codes of the shop to a search', async () => {
  await choosePhoto(1, imei1, imei2)
  await page.getByText('Which IMEI?').waitFor()
  await page.getByRole('button', { name: imei2 }).click()
  await holds('First').toBe(imei2)

  await choosePhoto(0, 'VQ000123')
  await holds('Search').toBe('VQ000123')
})
