import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Fastify from 'fastify'
import { expect, onTestFinished, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { readEnvironment } from '../core/environment.ts'
import { addParty, expectOk, sell } from '../testing/goods.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { serveSite } from './files.ts'

async function openSite(settings: Record<string, string> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-site-'))
  await writeFile(join(folder, 'index.html'), '<head><title>Veltora</title></head><body></body>')
  const server = Fastify()
  await serveSite(
    server,
    (await testApp()).database,
    readEnvironment({ DATA_DIR: folder, PUBLIC_URL: 'https://shop.example/', ...settings }),
    folder,
  )
  onTestFinished(() => server.close().then(() => rm(folder, { recursive: true })))
  const read = async (url: string) =>
    (await server.inject({ url, headers: { host: 'stranger.example' } })).body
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
])('%s is %s and names the address that was set, never the one asked for', async (path, type, part) => {
  const { server, read } = await openSite({ SITE_UPDATED: '2027-01-05' })
  expect((await server.inject(path)).headers['content-type']).toContain(type)
  expect(await read(path)).toContain(part)
  expect(await read(path)).not.toMatch(/stranger|undefined/)
})

test('the Android app is promised only while it is there', async () => {
  const { read, graph, addApp } = await openSite()
  for (const path of ['/', '/llms.txt']) expect(await read(path)).not.toMatch(/app\.apk|Android app and/)
  await addApp()
  expect(await read('/llms.txt')).toContain('Android app: https://shop.example/app.apk')
  expect((await graph())[1].downloadUrl).toBe('https://shop.example/app.apk')
})

test("the provider's name stays text, whatever signs it has", async () => {
  const name = 'A$& "B" </script><i>'
  const { read, graph } = await openSite({ VITE_PROVIDER_COMPANY: name, VITE_PROVIDER_SITE: 'maker.example' })
  expect(await read('/')).not.toContain('<i>')
  const [organization, software] = await graph()
  expect(organization).toMatchObject({ name, url: 'https://maker.example' })
  expect(software.publisher['@id']).toBe(organization['@id'])
})

test("a customer's link is named after his shop and paper, and advertises nothing", async () => {
  const { owner } = await startShop('Hall <Road>')
  const { id: party_id } = await addParty(owner, 'Usman')
  const bill = await sell(owner, { party_id, misc: [{ description: 'Cable', qty: 1, unit_price: 500 }] })
  const job = await expectOk<{ id: string; no: string }>(
    owner.post('/repairs', { party_id, device_desc: 'A15', fault_codes: ['screen'] }),
  )
  const { database } = await testApp()
  const [a, b] = await database.snapshot((tx) =>
    tx.list<{ token: string }>(sql`
      select public_token as token from sale where id = ${bill.id}
      union all select status_token from repair_job where id = ${job.id}`),
  )
  const { read } = await openSite()
  const heads = {
    [`/b/${a!.token}`]: `Hall &lt;Road&gt; · Bill ${bill.no}`,
    [`/r/${b!.token}`]: `Hall &lt;Road&gt; · Repair ${job.no}`,
    '/b/unknown': 'Veltora',
  }
  for (const [path, name] of Object.entries(heads)) {
    const page = await read(path)
    expect(page).toContain(`<title>${name}</title>`)
    expect(page).toContain(`<meta property="og:title" content="${name}" />`)
    expect(page).not.toMatch(/canonical|welcome|software|Usman|500/)
  }
})
