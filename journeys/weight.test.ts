import { beforeAll, expect, test } from 'vitest'
import { openPage, type Server, startServer } from './product.ts'

let server: Server
beforeAll(async () => {
  server = await startServer()
})

test.each(['/login', '/welcome'])('%s comes light to a phone in the bazaar', async (path) => {
  const { page } = await openPage(server, { width: 390, path })
  await page.waitForLoadState('networkidle')
  // As sent: compressed ahead of time.
  const sizes = await page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .map(({ name, encodedBodySize }) => ({ file: new URL(name).pathname, size: encodedBodySize }))
      .filter(({ file }) => /\.(js|css)$/.test(file)),
  )
  const total = sizes.reduce((sum, { size }) => sum + size, 0)
  expect(total, JSON.stringify(sizes)).toBeLessThanOrEqual(300_000)
  const texts = sizes.find(({ file }) => file.startsWith('/assets/texts-'))
  expect(texts?.size).toBeLessThanOrEqual(140_000)
})
