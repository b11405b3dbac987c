import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import bwip from 'bwip-js/node'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  createTempFolder,
  findHeadlessChromium,
  openPage,
  type Server,
  signIn,
  signUp,
  startServer,
} from './harness.ts'

/* Reads real pictures with the real decoder. The browser's camera is simulated: it shows a phone's box. */

const [imei1, imei2] = ['356938035643809', '490154203237518'] as const
const executablePath = findHeadlessChromium()

let server: Server
let painter: Browser
let browser: Browser
let page: Page

beforeAll(async () => {
  const folder = await createTempFolder()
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
  server = await startServer()
  await signUp(await openPage(server))
})

afterAll(() => Promise.all([painter?.close(), browser?.close()]))

beforeEach(async () => {
  const visit = await openPage(server, { width: 390, browser })
  page = visit.page
  await signIn(visit)
})

async function openDeviceForm() {
  await page.goto(`${server.baseUrl}/stock/opening`)
  await page.getByRole('button', { name: 'Add device' }).click()
  // Block all API requests: reading a code must work without a connection.
  await page.route('**/api/**', (request) => request.abort())
}

/** Creates a photo of the label on a phone's box, slightly tilted and blurred, as if taken by hand. */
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
const expectValue = (name: string) => expect.poll(() => field(name).inputValue())
const scanButton = (place: number) =>
  page.getByRole('dialog').getByRole('button', { name: 'Scan', exact: true }).nth(place)
const choosePhoto = async (place: number, ...codes: string[]) =>
  page
    .getByTestId('scan-photo')
    .nth(place)
    .setInputFiles({ name: 'box.jpg', mimeType: 'image/jpeg', buffer: await photographBox(...codes) })

test('the camera fills in an IMEI, rejects the same IMEI in the second field, and is switched off when closed', async () => {
  await openDeviceForm()
  await scanButton(0).click()
  await expectValue('IMEI').toBe(imei1)
  expect(await page.locator('video').count()).toBe(0)

  // The camera still shows the same box. The second field must not accept the IMEI of the first.
  await scanButton(1).click()
  await page.getByText('IMEI 1 is already filled').waitFor()
  // The camera opens after its hint is shown.
  const camera = await page.waitForFunction(() => document.querySelector('video')?.srcObject)
  await page.waitForTimeout(1000)
  await page.getByRole('button', { name: 'Close' }).last().click()
  expect(await field('IMEI 2').inputValue()).toBe('')
  expect(await camera.evaluate((stream) => (stream as MediaStream).active)).toBe(false)

  await field('IMEI').fill('')
  await field('IMEI 2').fill(imei1)
  await scanButton(0).click()
  await page.getByText('IMEI 2 is already filled').waitFor()
})

test('if a photo of a box shows two IMEIs, the user chooses which of them fills the field', async () => {
  await openDeviceForm()
  await choosePhoto(0, imei1, imei2)
  await page.getByText('Which IMEI?').waitFor()
  await page.getByRole('button', { name: imei2 }).click()
  await expectValue('IMEI').toBe(imei2)
})

test('a photo of a sticker fills the stock search with the sticker’s code', async () => {
  await page.goto(`${server.baseUrl}/stock`)
  await choosePhoto(0, 'VQ000123')
  await expectValue('IMEI, model, brand, name or phone').toBe('VQ000123')
})
