/**
 * `npm run pictures`: makes the website's pictures and its video from the demo shop. `npm run pictures -- sale web-home marks
 * video` makes only these.
 */
import { chromium } from 'playwright-core'
import { buildClient } from './build-client.ts'
import { findOrInstall } from './machine.ts'
import { drawBrandImages } from './pictures/marks.ts'
import { takeScreenshots } from './pictures/screenshots.ts'
import { openDemoShop } from './pictures/shop.ts'
import { recordVideo } from './pictures/video.ts'

const wantedNames = process.argv.slice(3)
const isWanted = (name: string) => wantedNames.length === 0 || wantedNames.includes(name)

const program = findOrInstall('chromium')
if ('missing' in program) throw new Error(program.missing)
await buildClient()
const shop = await openDemoShop()
const browser = await chromium.launch({
  executablePath: program.path,
  // Without this option, the video has a lower resolution than a phone's screen.
  args: ['--force-device-scale-factor=2'],
})
try {
  await takeScreenshots(browser, shop, (name) => isWanted(name) || isWanted('screenshots'))
  if (isWanted('marks')) await drawBrandImages(browser)
  // Record the video last, because a phone is sold in it.
  if (isWanted('video')) await recordVideo(browser, shop)
} finally {
  await browser.close()
  await shop.close()
}
