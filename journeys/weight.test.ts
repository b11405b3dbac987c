import { expect, test } from 'vitest'
import { openPage, startServer } from './product.ts'

test('the first screen comes light to a phone in the bazaar, with all that it says', async () => {
  const { page, server } = await openPage(await startServer(), { width: 390 })
  await page.waitForLoadState('networkidle')
  // As sent: compressed ahead of time.
  const sizes = await page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .map(({ name, encodedBodySize }) => ({ file: new URL(name).pathname, size: encodedBodySize }))
      .filter(({ file }) => /\.(js|css)$/.test(file)),
  )
  const total = sizes.reduce((sum, { size }) => sum + size, 0)
  expect(total, JSON.stringify(sizes)).toBeLessThanOrEqual(150_000)

  // The other texts come later: one that was needed here would stand there by its key.
  for (const address of ['login', 'signup']) {
    await page.goto(`${server.address}/${address}`)
    expect(await page.locator('body').innerText()).not.toMatch(/\b(app|auth|common|field|otp|pin)\.\w/)
  }
})
