/*
 * Builds two brand pictures as small HTML pages, takes a screenshot of each and saves it under
 * `client/public`. The icon, the fonts and the phone pictures are read from disk and embedded as
 * data URLs, so the pages load nothing from a server. The shared-link picture contains two
 * finished screenshots, `khata-ur.webp` and `home-en.webp`, so these must exist before
 * `drawBrandImages` runs.
 */
import { readFileSync } from 'node:fs'
import type { Browser } from 'playwright-core'
import { savePicture } from './visit.ts'

const toDataUrl = (type: string, file: string) => `data:${type};base64,${readFileSync(file, 'base64')}`

/** Draws the icon for a phone's home screen, and the picture that is shown with a shared link. */
export async function drawBrandImages(browser: Browser) {
  async function draw(path: string, size: { width: number; height: number }, html: string) {
    // The screenshot has twice the given size, for example 360 pixels for the 180 pixel icon.
    // `savePicture` then reduces it to `size`, which smooths the edges.
    const page = await browser.newPage({ viewport: size, deviceScaleFactor: 2 })
    await page.setContent(
      `<!doctype html><meta charset="utf-8"><body style="margin:0;overflow:hidden">${html}`,
    )
    await page.evaluate(() => document.fonts.ready)
    await savePicture(browser, await page.screenshot(), path, size)
    await page.close()
  }
  const icon = toDataUrl('image/svg+xml', 'client/public/icon.svg')
  // Fill the corners, because the phone rounds them itself.
  await draw(
    '/apple-touch-icon.png',
    { width: 180, height: 180 },
    `<img src="${icon}" width="180" style="background:#1e6b45">`,
  )

  const texts = JSON.parse(readFileSync('client/texts/landing.json', 'utf8'))
  const fontFace = (name: string, file: string) =>
    `@font-face { font-family: ${name}; font-weight: 100 900; src: url(${toDataUrl('font/woff2', `node_modules/@fontsource-variable/${file}-wght-normal.woff2`)}) }`
  // Later images lie on top. With its border, `khata-ur` is 266 pixels wide and reaches from 36 to
  // 302 pixels from the right, so `home-en`, which starts at 270, covers 32 pixels of it.
  const phoneImage = (shot: string, position: string) =>
    `<img class="phone" style="${position}" src="${toDataUrl('image/webp', `client/public/landing/${shot}.webp`)}">`
  await draw(
    '/landing/og-home.jpg',
    { width: 1200, height: 630 },
    `<style>
      ${fontFace('Inter', 'inter/files/inter-latin')}
      ${fontFace('Urdu', 'noto-nastaliq-urdu/files/noto-nastaliq-urdu-arabic')}
      body { height: 630px; color: #fff; font-family: Inter; background: linear-gradient(135deg, #07281a 15%, #1e6b45) }
      main { padding: 60px 64px; width: 560px }
      b { display: flex; align-items: center; gap: 16px; font-size: 40px; font-weight: 800 }
      h1 { margin: 44px 0 0; font-size: 66px; font-weight: 800; line-height: 1.05; letter-spacing: -0.03em }
      .phone { position: absolute; width: 250px; border: 8px solid #0e1613; border-radius: 34px; box-shadow: 0 20px 50px #0008 }
    </style>
    <main>
      <b><img src="${icon}" width="64">Veltora</b>
      <h1>${texts.h1[0]}</h1>
      <p dir="rtl" style="margin: 14px 0; text-align: left; font: 700 32px/2.6 Urdu; color: #f0c869">${texts.h1[2]}</p>
      <p style="margin: 0; font-size: 27px; line-height: 1.35">${texts.badge[0]}</p>
    </main>
    ${phoneImage('khata-ur', 'right: 36px; top: 130px')}${phoneImage('home-en', 'right: 270px; top: 56px')}`,
  )
}
