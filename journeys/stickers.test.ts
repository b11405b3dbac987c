import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'
import { type DocumentLanguage, StickerQuery } from '../contract/documents.ts'
import { printStickers } from '../server/core/documents/stickers.ts'
import { aPaper, contentOf } from '../server/testing/paper.ts'
import { findChromium, type Server, startServer } from './product.ts'

/* Stickers as a printer of 203 dpi puts them on paper, and as a scanner reads them off it. */

let browser: Browser
let server: Server
let page: Page

beforeAll(async () => {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  server = await startServer()
  browser = await chromium.launch({ executablePath: findChromium() })
  page = await browser.newPage({ deviceScaleFactor: 203 / 96, viewport: { width: 800, height: 1200 } })
  await page.emulateMedia({ media: 'print' })
})
afterAll(() => browser.close())

const imei = '356938035643809'

async function show(asked: Record<string, string>, lang: DocumentLanguage, count = 1) {
  const units = Array.from({ length: count }, () => ({ id: randomUUID() }))
  const query = StickerQuery.parse({ ids: units.map(({ id }) => id).join(), ...asked })
  const stickers = printStickers(aPaper({ lang }), query, units, {
    shop: { look: 'line', text: () => ({ en: 'Hall Road Mobiles', ur: 'ہال روڈ موبائلز' }) },
    name: { look: 'title', text: () => 'Samsung Galaxy S24 Ultra', essential: true },
    specs: { look: 'small', text: () => '256 GB Titanium Black' },
    battery: { look: 'small', text: () => ({ en: 'Battery 91%', ur: 'بیٹری 91%' }) },
    condition: { look: 'small', text: () => ({ en: 'Used', ur: 'استعمال شدہ' }) },
    price: { look: 'large', text: () => 'Rs. 289,500', essential: true },
    barcode: { look: 'barcode', text: () => imei, essential: true },
    imei: { look: 'line', text: () => imei, essential: true },
  })
  const body = await contentOf(stickers)
  // Under the server's address, for its fonts.
  const address = `${server.address}/stickers/${randomUUID()}`
  await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body }))
  await page.goto(address)
  await page.evaluate(() => document.fonts.ready)
}

const scan = async (picture: Buffer) =>
  (await readBarcodes(new Uint8Array(picture), { formats: ['Code128'] })).map(({ text }) => text)

/** The widths of the bars and gaps across the middle of a barcode, in dots. A grey dot counts as a width of 0. */
const measureBars = (picture: Buffer) =>
  page.evaluate(async (base64) => {
    const image = await createImageBitmap(
      new Blob([Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))]),
    )
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!
    canvas.drawImage(image, 0, 0)
    const dots = canvas
      .getImageData(0, image.height >> 1, image.width, 1)
      .data.filter((_, at) => at % 4 === 0)
    const line = Array.from(dots, (dot) => (dot === 0 ? '#' : dot === 255 ? ' ' : '?')).join('')
    return Array.from(line.trim().matchAll(/#+| +|\?/g), ([run]) => (run === '?' ? 0 : run.length))
  }, picture.toString('base64'))

const sizes = [
  ...StickerQuery.shape.size.unwrap().options.map((size) => ({ size })),
  ...[
    [20, 10],
    [40, 20],
    [33.5, 22],
    [20, 110],
    [110, 10],
    [110, 110],
  ].map(([w, h]) => ({ w: `${w}`, h: `${h}` })),
]

test.each(sizes)('a sticker of %o holds all its words, and scans', async (size) => {
  for (const lang of ['en', 'ur'] as const) {
    await show(size, lang)
    const sticker = page.locator('.sticker')
    expect(await scan(await sticker.screenshot())).toEqual([imei])

    const bars = await measureBars(await page.locator('.bars').screenshot())
    const narrowest = Math.min(...bars)
    expect(bars.filter((width) => width % narrowest !== 0)).toEqual([])
    const cutShort = await sticker.locator('p').evaluateAll((lines) =>
      lines
        .filter((line) => {
          const count =
            line.getBoundingClientRect().height / Number.parseFloat(getComputedStyle(line).lineHeight)
          return Math.abs(count - Math.round(count)) > 0.05
        })
        .map((line) => line.textContent),
    )
    expect(cutShort).toEqual([])
  }
})

test.each([
  { rule: 'a sticker printer gets a page for each copy', size: '38x25', count: 3, pages: 6 },
  { rule: 'an A4 sheet holds 65', size: 'a4', count: 65, pages: 2 },
  { rule: 'the next sticker begins another sheet', size: 'a4', count: 33, pages: 2 },
])('$rule', async ({ size, count, pages }) => {
  await show({ size, copies: '2' }, 'en', count)
  const pdf = await page.pdf({ preferCSSPageSize: true })
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(pages)
})

test('the server takes an address with 500 ids', async () => {
  const ids = new URLSearchParams({ ids: Array.from({ length: 500 }, () => randomUUID()).join() })
  expect((await fetch(`${server.address}/api/v1/documents/fonts.css?${ids}`)).status).toBe(200)
})
