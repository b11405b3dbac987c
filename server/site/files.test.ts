/*
 * Checks the served website through a Fastify server on a temporary folder, without opening a
 * port. `openSite` writes a small `index.html`, registers the site with the given settings and
 * hands back readers; each test calls it anew, so tests share no folder. The page needs its title
 * and its closing body tag, because the metadata goes in at these two places.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Fastify from 'fastify'
import { expect, onTestFinished, test } from 'vitest'
import { readEnvironment } from '../core/environment.ts'
import { serveSite } from './files.ts'

async function openSite(settings: Record<string, string> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-site-'))
  await writeFile(join(folder, 'index.html'), '<head><title>Veltora</title></head><body></body>')
  const server = Fastify()
  await serveSite(
    server,
    readEnvironment({ DATA_DIR: folder, PUBLIC_URL: 'https://shop.example/', ...settings }),
    folder,
  )
  // Close the server before its folder is removed. This also runs when the test fails.
  onTestFinished(() => server.close().then(() => rm(folder, { recursive: true })))
  // Send a foreign host name, so that a text built from the request would show it.
  const read = async (url: string) =>
    (await server.inject({ url, headers: { host: 'stranger.example' } })).body
  // The match ends at the first `</script>`: a company name that closed the block early would
  // leave broken JSON and fail here.
  const graph = async () => JSON.parse(/ld\+json">(.*?)<\/script>/.exec(await read('/'))![1]!)['@graph']
  return { server, read, graph, addApp: () => writeFile(join(folder, 'app.apk'), 'PK') }
}

test.each([
  ['/laptop-shop-software', 'text/html', '<link rel="canonical" href="https://shop.example/welcome" />'],
  ['/robots.txt', 'text/plain', 'Disallow: /admin\n'],
  ['/robots.txt', 'text/plain', 'Allow: /\n\nSitemap: https://shop.example/sitemap.xml\n'],
  [
    '/sitemap.xml',
    'application/xml',
    '<loc>https://shop.example/fbr-guide</loc><lastmod>2027-01-05</lastmod>',
  ],
  ['/llms.txt', 'text/plain', '- Website: https://shop.example/welcome\n'],
])('%s is %s with %j, and never contains the host of the request', async (path, type, part) => {
  const { server, read } = await openSite({ SITE_UPDATED: '2027-01-05' })
  expect((await server.inject(path)).headers['content-type']).toContain(type)
  expect(await read(path)).toContain(part)
  expect(await read(path)).not.toMatch(/stranger|undefined/)
})

test('the website offers the Android app only if its file exists', async () => {
  const { read, graph, addApp } = await openSite()
  // The same server must notice the file without a restart, so the app is missing first and then
  // added.
  for (const path of ['/', '/llms.txt']) expect(await read(path)).not.toMatch(/app\.apk|Android app and/)
  await addApp()
  expect(await read('/llms.txt')).toContain('Android app: https://shop.example/app.apk')
  expect((await graph())[1].downloadUrl).toBe('https://shop.example/app.apk')
})

test("special characters and HTML in the provider's name are escaped", async () => {
  // In a replacement string, `$&` would insert the matched text, and a raw `</script>` would end
  // the JSON block.
  const name = 'A$& "B" </script><i>'
  const { read, graph } = await openSite({ VITE_PROVIDER_COMPANY: name, VITE_PROVIDER_SITE: 'maker.example' })
  expect(await read('/')).not.toContain('<i>')
  const [organization, software] = await graph()
  expect(organization).toMatchObject({ name, url: 'https://maker.example' })
  expect(software.publisher['@id']).toBe(organization['@id'])
})

test("a customer's link is hidden from search engines, and has none of the website's meta tags", async () => {
  const { read } = await openSite()
  for (const path of ['/b/a-token', '/r/a-token']) {
    expect(await read(path)).toContain('<meta name="robots" content="noindex" />')
    expect(await read(path)).not.toMatch(/canonical|welcome|software/)
  }
})
