/*
 * Checks how the built client and the Android app are answered over HTTP, using a tiny site in a
 * temporary folder. One Fastify server is set up once and shared by the tests, which reach it
 * through `inject`, so no port is opened. The order of the tests matters: files that one test
 * writes stay for those after it, so the table that expects a 404 for `/app.apk` must run before
 * the last test creates that file.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import Fastify, { type FastifyInstance } from 'fastify'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { serveAndroidApp, serveClient } from './client-files.ts'
import { registerErrorHandlers } from './core/http/answers.ts'
import { registerSecurity } from './core/http/security-headers.ts'

let folder: string
let server: FastifyInstance

// The files must exist before `serveClient` runs: without `index.html` it returns without adding a
// route, and it lists the folder only once. The same folder also serves as `DATA_DIR`.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'veltora-site-'))
  await mkdir(join(folder, 'assets'))
  await writeFile(join(folder, 'index.html'), '<title>Veltora</title>')
  await writeFile(join(folder, 'icon.svg'), '<svg/>')
  await writeFile(join(folder, 'assets/main-1a2b.js'), 'start()')
  await writeFile(join(folder, 'assets/main-1a2b.js.gz'), gzipSync('start()'))
  server = Fastify()
  registerErrorHandlers(server)
  await registerSecurity(server)
  await serveClient(server, folder)
  serveAndroidApp(server, { DATA_DIR: folder })
  server.get('/api/v1/parties', async () => [])
})
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true })
})

const page = { status: 200, type: 'text/html', cache: 'no-cache' }
const refused = { status: 404, type: 'application/json', cache: 'no-store' }
// `/assets` has no slash at the end and no picture's extension, so it counts as a page. The path
// with `%2f` isn't decoded before the lookup: it matches no file, and the answer is the page too.
test.each([
  { path: '/', ...page },
  { path: '/index.html', ...page },
  { path: '/parties/7?tab=khata', ...page },
  { path: '/icon.svg', status: 200, type: 'image/svg+xml', cache: 'public, max-age=86400' },
  {
    path: '/assets/main-1a2b.js',
    status: 200,
    type: 'application/javascript',
    cache: 'public, max-age=31536000, immutable',
  },
  { path: '/assets/main-gone.js', ...refused },
  { path: '/api/v1/nothing', ...refused },
  { path: '/app.apk', ...refused },
  { path: '/landing/gone-en.webp', ...refused },
  { path: '/favicon.ico', ...refused },
  { path: '/assets', ...page },
  { path: '/..%2fpackage.json', ...page },
])('$path is answered with $status $type', async ({ path, status, type, cache }) => {
  const answer = await server.inject(path)
  expect(answer.statusCode).toBe(status)
  expect(answer.headers['content-type']).toContain(type)
  expect(answer.headers['cache-control']).toBe(cache)
})

// The list of files was made in `beforeAll`, so this file can only be found by the check on the
// disk.
test('new files in the assets folder are served without a restart, for example after an update by another server', async () => {
  await writeFile(join(folder, 'assets/main-3c4d.js'), 'start()')
  expect((await server.inject('/assets/main-3c4d.js')).body).toBe('start()')
})

test('a precompressed file is sent if the browser accepts gzip', async () => {
  const answer = await server.inject({ url: '/assets/main-1a2b.js', headers: { 'accept-encoding': 'gzip' } })
  expect(answer.headers).toMatchObject({ 'content-encoding': 'gzip', vary: 'accept-encoding' })
  expect(answer.rawPayload).toEqual(gzipSync('start()'))
})

test('an IP address that sends too many requests is rate-limited, but never the server’s own machine', async () => {
  const ask = (remoteAddress: string) => server.inject({ url: '/api/v1/parties', remoteAddress })
  // Both addresses send equally many requests, so only the address can explain the different
  // answers below. An API path is needed because the route for pages and files switches the rate
  // limit off.
  for (let no = 0; no < 3000; no++) await Promise.all([ask('203.0.113.9'), ask('127.0.0.1')])
  expect((await ask('203.0.113.9')).json().error.code).toBe('too_many_requests')
  expect((await ask('203.0.113.10')).statusCode).toBe(200)
  expect((await ask('127.0.0.1')).statusCode).toBe(200)
})

test('the Android app is served as soon as its file is in the data folder', async () => {
  await writeFile(join(folder, 'app.apk'), 'PK app')
  const { statusCode, body, headers } = await server.inject('/app.apk')
  expect([statusCode, body, headers['content-type']]).toEqual([
    200,
    'PK app',
    'application/vnd.android.package-archive',
  ])
})
