import type { Browser, Locator } from 'playwright-core'
import { phoneShotSize } from '../../client/site/landing/shots.ts'
import { lastMonthQuery } from './screenshots.ts'
import type { DemoShop } from './shop.ts'
import { type OwnerBrowser, openOwnerBrowser, saveFile } from './visit.ts'

/** The steps that the video shows, about two minutes long. The website lists them in the same order beside the video. */
async function playSteps({ page, translate, button, phone, lab }: OwnerBrowser) {
  const pause = (seconds: number) => page.waitForTimeout(seconds * 1000)
  async function tap(target: Locator, seconds = 2) {
    await target.scrollIntoViewIfNeeded()
    // Show a ring at the place of the tap.
    await target.evaluate((element) => {
      const outlines = ['4px solid #c8a14f00', '4px solid #c8a14f', '4px solid #c8a14f']
      return element.animate({ outline: outlines }, 700).finished.then(() => {})
    })
    await target.click()
    await pause(seconds)
  }
  /** Opens a screen as a link does, without reloading the page. */
  async function open(path: string, ...scrolls: number[]) {
    await page.evaluate((path) => {
      history.pushState({ key: crypto.randomUUID() }, '', path)
      dispatchEvent(new PopStateEvent('popstate'))
    }, path)
    await pause(5)
    for (const top of scrolls) {
      await page.evaluate((top) => window.scrollBy({ top, behavior: 'smooth' }), top)
      await pause(4)
    }
  }

  await pause(4)
  await open('/sale/new')
  await page.locator('main').getByRole('textbox').first().pressSequentially('A56', { delay: 350 })
  await pause(2)
  await tap(page.getByRole('button', { name: phone.imei1 }), 4)
  await tap(page.getByRole('checkbox', { name: translate('sale.walkInTick') }))
  await tap(button('sale.complete'), 3)
  await tap(button('confirm.go'), 6)

  await open(`/audit${lastMonthQuery}`, 560, 520)
  await open('/stock', 480, 480)
  await open('/khata', 480)
  await open('/hisaab', 480, 480)
  await open(`/repairs/labs/${lab.party_id}`, 400)
  await open(`/audit/repairs${lastMonthQuery}`, 480)
  await open('/khata')
  await tap(page.locator('main [data-help]').first(), 8)
}

/** Records the video. Chromium sends each frame of the screen to a second page, which draws it on a canvas and records that. */
export async function recordVideo(browser: Browser, shop: DemoShop) {
  const ownerBrowser = await openOwnerBrowser(browser, shop, 'en')
  // Open these screens first, so that their lists are cached, as on a phone that is in use.
  await ownerBrowser.go('/sale/new')
  await ownerBrowser.go('/')
  const recorderPage = await browser.newPage()
  const recording = await recorderPage.evaluateHandle((size) => {
    const canvas = document.body.appendChild(Object.assign(document.createElement('canvas'), size))
    const canvasContext = Object.assign(canvas.getContext('2d')!, { imageSmoothingQuality: 'high' })
    const recorder = new MediaRecorder(canvas.captureStream(15), {
      mimeType: 'video/webm;codecs=vp9',
      videoBitsPerSecond: 350_000,
    })
    // A canvas is only recorded while something is drawn. Redraw it constantly, or the video would skip the time between two
    // changes.
    setInterval(() => canvasContext.drawImage(canvas, 0, 0), 200)
    return { canvasContext, recorder }
  }, phoneShotSize)

  const session = await ownerBrowser.page.context().newCDPSession(ownerBrowser.page)
  let framesDrawn = Promise.resolve()
  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    framesDrawn = framesDrawn.then(async () => {
      await recording.evaluate(async ({ canvasContext, recorder }, data) => {
        const frame = Object.assign(new Image(), { src: `data:image/jpeg;base64,${data}` })
        await frame.decode()
        canvasContext.drawImage(frame, 0, 0, canvasContext.canvas.width, canvasContext.canvas.height)
        if (recorder.state === 'inactive') recorder.start()
      }, data)
      await session.send('Page.screencastFrameAck', { sessionId })
    })
  })
  await session.send('Page.startScreencast', {
    format: 'jpeg',
    quality: 90,
    maxWidth: phoneShotSize.width,
    maxHeight: phoneShotSize.height,
  })
  await playSteps(ownerBrowser)
  await session.send('Page.stopScreencast')
  await framesDrawn

  const video = await recording.evaluate(async ({ recorder }) => {
    const ended = new Promise<BlobEvent>((resolve) => recorder.addEventListener('dataavailable', resolve))
    recorder.stop()
    const reader = new FileReader()
    reader.readAsDataURL((await ended).data)
    await new Promise((resolve) => reader.addEventListener('load', resolve))
    return reader.result as string
  })
  await saveFile('/landing/demo.webm', video)
}
