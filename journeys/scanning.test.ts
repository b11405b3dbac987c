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

/*
 * Real pictures through the real decoder. The camera of this browser is a film of a phone's box.
 */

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
  // Reading a code needs no server: as in a shop without a connection.
  await page.route('**/api/**', (request) => request.abort())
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
const expectValue = (name: string) => expect.poll(() => field(name).inputValue())
const scanButton = (place: number) =>
  page.getByRole('dialog').getByRole('button', { name: 'Scan', exact: true }).nth(place)
const choosePhoto = async (place: number, ...codes: string[]) =>
  page
    .getByTestId('scan-photo')
    .nth(place)
    .setInputFiles({ name: 'box.jpg', mimeType: 'image/jpeg', buffer: await photographBox(...codes) })

test('the camera reads the IMEI of a box, and is let go', async () => {
  await openDeviceForm()
  await scanButton(0).click()
  await expectValue('IMEI').toBe(imei1)
  expect(await page.locator('video').count()).toBe(0)

  // The same box in front of the second field: its IMEI is not taken twice.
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

test('a photo of a box gives the IMEI that is chosen', async () => {
  await openDeviceForm()
  await choosePhoto(0, imei1, imei2)
  await page.getByText('Which IMEI?').waitFor()
  await page.getByRole('button', { name: imei2 }).click()
  await expectValue('IMEI').toBe(imei2)
})

test('a photo of a sticker gives the shop’s own code to a search', async () => {
  await page.goto(`${server.baseUrl}/stock`)
  await choosePhoto(0, 'VQ000123')
  await expectValue('IMEI, model, brand, name or phone').toBe('VQ000123')
})
