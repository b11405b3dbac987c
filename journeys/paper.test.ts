import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'
import { openPage, signUp, startServer, type Visit } from './product.ts'

/*
 * A customer's khata leaves the shop: as a PDF that the phone makes by itself, and as a receipt from the printer.
 */

let visit: Visit
let page: Page
const entries = 300
const customer = 'عثمان <img src=x onerror=alert(1)>'

beforeAll(async () => {
  visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  page = visit.page
  await page.context().addInitScript(() => {
    window.print = () => void Object.assign(window, { isPrinted: true })
  })
  await signUp(visit)
  const { id } = await save('/parties', { name: customer, kinds: ['customer'] })
  const notes = ['قسط جمعہ کو', 'باقی رقم اگلے ہفتے ادا کریں گے، گارنٹی والے صاحب ساتھ تھے', null]
  for (let i = 0; i < entries; i++) {
    await save('/payments', {
      party_id: id,
      direction: 'in',
      amount: 500 + i,
      notes: notes[i % notes.length],
    })
  }
  await page.goto(`${visit.server.address}/parties/${id}`)
}, 120_000)

/** Saves what other screens would have saved. */
const save = (path: string, record: object) =>
  page.evaluate(
    async ([path, body]) => {
      const { accessToken, activeShopId } = JSON.parse(localStorage.getItem('veltora.auth') ?? '')
      const headers = {
        Authorization: `Bearer ${accessToken}`,
        'X-Shop-Id': activeShopId,
        'Content-Type': 'application/json',
      }
      return (await fetch(`/api/v1${path}`, { method: 'POST', headers, body })).json()
    },
    [path, JSON.stringify(record)] as const,
  )

test('a khata of many pages becomes a PDF with every entry once, and none is cut in two', async () => {
  await page
    .getByRole('button', { name: visit.say('counter.download'), exact: true })
    .last()
    .click()
  const sheet = page.getByRole('dialog')
  await sheet.getByRole('button', { name: 'اردو' }).click()
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    sheet.getByText(visit.say('counter.pdf'), { exact: true }).click(),
  ])
  const pages = await Promise.all(readPictures(await readFile(await download.path())).map(findLines))

  // More than a canvas can hold at once.
  expect(pages.length).toBeGreaterThan(16)
  // Each entry stands above a line, and so do the shop's heading and, on every page, the names of the columns.
  expect(pages.reduce((sum, { lines }) => sum + lines, 0)).toBe(entries + 1 + pages.length)
  expect(pages.filter(({ endsInLine }) => !endsInLine)).toEqual([])
})

/** The pages of a PDF that is made of pictures. */
const readPictures = (pdf: Buffer): Buffer[] =>
  Array.from(pdf.toString('latin1').matchAll(/\/DCTDecode.*?stream\n(.*?)\nendstream/gs), ([, jpeg]) =>
    Buffer.from(jpeg!, 'latin1'),
  )

/** The lines that cross a page from side to side, and whether one of them is the last thing on it. */
const findLines = (jpeg: Buffer) =>
  page.evaluate(
    async (address) => {
      const picture = await createImageBitmap(await (await fetch(address)).blob())
      const { width, height } = picture
      const paper = new OffscreenCanvas(width, height).getContext('2d')!
      paper.drawImage(picture, 0, 0)
      const { data } = paper.getImageData(0, 0, width, height)
      let lines = 0
      let wasLine = false
      let endsInLine = false
      for (let row = 0; row < height; row++) {
        let ink = 0
        for (let x = 0; x < width; x++) if (data[(row * width + x) * 4]! < 240) ink++
        const isLine = ink > width * 0.98
        if (isLine && !wasLine) lines++
        if (ink > 0) endsInLine = isLine
        wasLine = isLine
      }
      return { lines, endsInLine }
    },
    `data:image/jpeg;base64,${jpeg.toString('base64')}`,
  )

test('a receipt prints in a window of its own, where nothing that was typed can run', async () => {
  await page.reload()
  const [paper] = await Promise.all([
    page.waitForEvent('popup'),
    page
      .getByRole('button', { name: visit.say('unit.printReceipt') })
      .first()
      .click(),
  ])
  await expect.poll(() => paper.evaluate(() => 'isPrinted' in window)).toBe(true)
  expect(await paper.getByText(customer).count()).toBe(1)
  expect(await readCode(await paper.screenshot())).toBe(`PAY-000${entries}`)

  // Even if a text got out of its place one day.
  const runs = await paper.evaluate(() => {
    const script = document.createElement('script')
    script.textContent = 'window.hasRun = true'
    document.body.append(script)
    return 'hasRun' in window
  })
  expect(runs).toBe(false)
})

async function readCode(picture: Buffer) {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  const [code] = await readBarcodes(new Uint8Array(picture), { formats: ['QRCode'] })
  return code?.text
}
