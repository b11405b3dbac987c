import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'
import { type DocumentLanguage, StickerQuery } from '../contract/documents.ts'
import { printStickers } from '../server/core/documents/stickers.ts'
import { aPaper, contentOf } from '../server/testing/paper.ts'
import { findHeadlessChromium, owner, type Server, startServer } from './harness.ts'

/* Renders stickers at a printer's resolution of 203 dpi, and reads their barcodes as a scanner does. */

let browser: Browser
let server: Server
let page: Page

beforeAll(async () => {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  server = await startServer()
  browser = await chromium.launch({ executablePath: findHeadlessChromium() })
  page = await browser.newPage({ deviceScaleFactor: 203 / 96, viewport: { width: 800, height: 1200 } })
  await page.emulateMedia({ media: 'print' })
})
afterAll(() => browser.close())

const imei = '356938035643809'

async function show(asked: Record<string, string>, lang: DocumentLanguage, count = 1) {
  const units = Array.from({ length: count }, () => ({ id: randomUUID() }))
  const query = StickerQuery.parse({ ids: units.map(({ id }) => id).join(), ...asked })
  const stickers = printStickers(aPaper({ lang }), query, units, {
    shop: { style: 'line', text: () => ({ en: 'Hall Road Mobiles', ur: 'ہال روڈ موبائلز' }) },
    name: { style: 'title', text: () => 'Samsung Galaxy S24 Ultra', isOnSmallStickers: true },
    specs: { style: 'small', text: () => '256 GB Titanium Black' },
    battery: { style: 'small', text: () => ({ en: 'Battery 91%', ur: 'بیٹری 91%' }) },
    condition: { style: 'small', text: () => ({ en: 'Used', ur: 'استعمال شدہ' }) },
    price: { style: 'large', text: () => 'Rs. 289,500', isOnSmallStickers: true },
    barcode: { style: 'barcode', text: () => imei, isOnSmallStickers: true },
    imei: { style: 'line', text: () => imei, isOnSmallStickers: true },
  })
  await showPage(await contentOf(stickers))
}

async function showPage(body: string | Buffer) {
  // Use a URL of the server, so that the page can load its fonts.
  const address = `${server.baseUrl}/stickers/${randomUUID()}`
  await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body }))
  await page.goto(address)
  await page.evaluate(() => document.fonts.ready)
}

const scan = async (picture: Buffer) =>
  (await readBarcodes(new Uint8Array(picture), { formats: ['Code128', 'EAN13', 'QRCode'] })).map(
    ({ text }) => text,
  )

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

test.each(sizes)('on a sticker of %o, no text is cut off and the barcode can be scanned', async (size) => {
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
  { rule: 'one to a page on a sticker printer', size: '38x25', count: 3, pages: 6 },
  { rule: '65 to a page on A4 sheets', size: 'a4', count: 65, pages: 2 },
  { rule: 'on a second A4 sheet from the 66th on', size: 'a4', count: 33, pages: 2 },
])('stickers are printed $rule', async ({ size, count, pages }) => {
  await show({ size, copies: '2' }, 'en', count)
  const pdf = await page.pdf({ preferCSSPageSize: true })
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(pages)
})

test('the server accepts a URL with 500 ids', async () => {
  const ids = new URLSearchParams({ ids: Array.from({ length: 500 }, () => randomUUID()).join() })
  expect((await fetch(`${server.baseUrl}/api/v1/documents/fonts.css?${ids}`)).status).toBe(200)
})

/** Creates a shop with a used iPhone and a cable. `ask` sends API requests as its owner. */
async function openShop() {
  const headers: Record<string, string> = { 'content-type': 'application/json' }
  const ask = async (path: string, body?: object) => {
    const answer = await fetch(`${server.baseUrl}/api/v1${path}`, {
      headers,
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    })
    const text = await answer.text()
    expect(answer.ok, text).toBe(true)
    return path.startsWith('/labels') ? text : JSON.parse(text)
  }
  const { tokens, me } = await ask('/auth/signup', {
    ...owner,
    shop_name: 'Hall Road Mobiles',
    owner_name: 'Bilal',
    locale: 'en',
  })
  Object.assign(headers, { authorization: `Bearer ${tokens.access_token}`, 'x-shop-id': me.shops[0].id })
  const [model] = await ask('/catalogue/models?q=iPhone 15 Pro Max')
  const details = {
    brand_id: model.brand_id,
    model_id: model.id,
    condition: 'used',
    ram_gb: 8,
    battery_health: 91,
    battery_cycles: 312,
  }
  const unit = await ask('/devices/opening-stock', {
    ...details,
    imei1: imei,
    cost_price: 265_000,
    asking_price: 289_500,
  })
  const item = await ask('/accessories', {
    name: 'Anker 60W USB-C braided cable',
    category: 'cable',
    price: 1450,
  })
  return { ask, unit, item }
}

test('the stickers of a unit and an item can be scanned in every size', { timeout: 120_000 }, async () => {
  const { ask, unit, item } = await openShop()
  const kinds = [
    [`devices?ids=${unit.id}&bar=imei`, imei],
    [`devices?ids=${unit.id}&bar=code`, unit.barcode],
    [`items?ids=${item.id}`, item.barcode],
  ]
  for (const size of sizes)
    for (const [path, code] of kinds)
      for (const lang of ['en', 'ur']) {
        const address = `/labels/${path}&lang=${lang}&${new URLSearchParams(size)}`
        await showPage(await ask(address))
        expect(await scan(await page.locator('.sticker').screenshot()), address).toEqual([code])
      }
  const many = await ask(`/labels/devices?${new URLSearchParams({ ids: Array(500).fill(unit.id).join() })}`)
  expect(many.match(/class="sticker"/g)).toHaveLength(500)
})

test.each([
  { symbol: 'ean13', code: '2000000001234', format: 'EAN13' },
  { symbol: 'ean13', code: imei, format: 'Code128' },
  { symbol: 'qr', code: imei, format: 'QRCode' },
] as const)(
  'with the barcode setting $symbol, the code $code is printed as $format',
  async ({ symbol, code, format }) => {
    for (const size of ['38x25', '70x40', 'a4']) {
      const id = randomUUID()
      const fields = {
        name: { style: 'title', text: () => 'Cable' },
        barcode: { style: 'barcode', text: () => code },
      } as const
      await showPage(
        await contentOf(
          printStickers(aPaper(), StickerQuery.parse({ ids: id, size }), [{ id }], fields, { symbol }),
        ),
      )
      const picture = await page.locator('.sticker').screenshot()
      expect(await readBarcodes(new Uint8Array(picture))).toMatchObject([{ text: code, format }])
    }
  },
)
