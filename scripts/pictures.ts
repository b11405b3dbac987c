/**
 * `npm run pictures`: the website's screenshots, its sharing picture, the touch icon and the video, taken anew from the
 * demo shop. `npm run pictures -- sale web-home marks video` takes only those.
 */
import { chromium } from 'playwright-core'
import { buildClient } from './build-client.ts'
import { findOrInstall } from './machine.ts'
import { drawMarks } from './pictures/marks.ts'
import { takeScreenshots } from './pictures/screenshots.ts'
import { openDemoShop } from './pictures/shop.ts'
import { recordVideo } from './pictures/video.ts'

const asked = process.argv.slice(3)
const isWanted = (name: string) => asked.length === 0 || asked.includes(name)

const program = findOrInstall('chromium')
if ('missing' in program) throw new Error(program.missing)
await buildClient()
const shop = await openDemoShop()
const browser = await chromium.launch({
  executablePath: program.path,
  // Without this a recording has only the points of the page, and not those of a phone's screen.
  args: ['--force-device-scale-factor=2'],
})
try {
  await takeScreenshots(browser, shop, (name) => isWanted(name) || isWanted('screenshots'))
  if (isWanted('marks')) await drawMarks(browser)
  // Last: it sells a phone.
  if (isWanted('video')) await recordVideo(browser, shop)
} finally {
  await browser.close()
  await shop.close()
}
