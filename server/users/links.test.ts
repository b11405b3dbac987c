/*
 * Checks links that open one document without a sign-in. The owner uploads a picture and asks for
 * links, and `open` then requests them as a browser would, without credentials.
 */
import { expect, test } from 'vitest'
import { createUploadForm, startShop, testApp } from '../testing/shop.ts'

test('a link opens only its own document, without a sign-in, until its creator signs out', async () => {
  const { owner } = await startShop()
  const { app } = await testApp()
  const picture = await createUploadForm(Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), 'bill.png')
  const { path } = (await owner.post('/files', ...picture)).body
  const open = (url: string) => app.inject({ url, headers: { accept: 'text/html,*/*' } })
  const link = async (to: string) => (await owner.post('/auth/link', { path: to })).body.url

  const url = await link(`/api/v1/files/${path}?lang=ur&autoprint=1`)
  expect((await open(url)).statusCode).toBe(200)
  // The link was saved with its whole query, so changing one parameter makes it another URL.
  expect((await open(url.replace('lang=ur', 'lang=en'))).statusCode).toBe(403)
  // A link to anything but a document is refused, with a sentence that a person can read.
  const refused = await open(await link('/api/v1/me'))
  // Creating this link succeeded, since its path begins with `/api/v1/`. The refusal comes on
  // opening it.
  expect([refused.statusCode, refused.body]).toEqual([
    403,
    expect.stringContaining('This link is no longer good.'),
  ])

  // The first two parse to another origin, and the third shortens to `/etc/passwd`.
  for (const outside of ['https://evil.example/api/v1/x', '//evil.example', '/api/v1/../../etc/passwd']) {
    expect((await owner.post('/auth/link', { path: outside })).status).toBeGreaterThanOrEqual(400)
  }
  await owner.post('/auth/logout')
  expect((await open(url)).statusCode).toBe(403)
})
