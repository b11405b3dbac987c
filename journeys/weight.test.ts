import { expect, test } from 'vitest'
import { openPage, startServer } from './product.ts'

test('the first screen comes light to a phone in the bazaar', async () => {
  const { page } = await openPage(await startServer(), { width: 390 })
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
