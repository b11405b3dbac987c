import { beforeAll, expect, test } from 'vitest'
import { openPage, type Server, signUp, startServer, type Visit, waitUntilSettled } from './harness.ts'

let server: Server
let shop: Visit
beforeAll(async () => {
  server = await startServer()
  shop = await openPage(server, { width: 390 })
  await signUp(shop)
})

/** Lists the files that the page has requested before its first text appeared. */
async function listFirstRequests({ page }: Visit) {
  await page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint').length)
  return page.evaluate(() => {
    const [words] = performance.getEntriesByName('first-contentful-paint')
    return (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ startTime }) => startTime < words!.startTime)
      .map(({ name, encodedBodySize }) => ({ file: new URL(name).pathname, size: encodedBodySize }))
  })
}

test.each([
  { path: '/login', weight: 300_000 },
  { path: '/welcome', weight: 300_000 },
  { path: '/', weight: 300_000 },
  { path: '/sale/new', weight: 350_000 },
  { path: '/stock', weight: 350_000 },
  { path: '/khata', weight: 350_000 },
])(
  '$path loads at most ten scripts and styles before its first text, and stays within its size limit',
  async ({ path, weight }) => {
    const isOpen = ['/login', '/welcome'].includes(path)
    const visit = isOpen ? await openPage(server, { width: 390, path }) : shop
    if (!isOpen) await visit.page.goto(server.baseUrl + path)
    await waitUntilSettled(visit.page)
    const asked = await listFirstRequests(visit)
    // `size` is the size that is sent, after compression.
    const scripts = asked.filter(({ file }) => /\.(js|css)$/.test(file))
    expect(scripts.length, JSON.stringify(asked)).toBeLessThanOrEqual(10)
    expect(
      scripts.reduce((sum, { size }) => sum + size, 0),
      JSON.stringify(asked),
    ).toBeLessThanOrEqual(weight)
  },
)
