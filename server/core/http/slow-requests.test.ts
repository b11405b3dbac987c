import { once } from 'node:events'
import { type AddressInfo, connect } from 'node:net'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import Fastify from 'fastify'
import { expect, test } from 'vitest'
import { startShop, testApp } from '../../testing/shop.ts'
import { prepareShutdown } from './graceful-shutdown.ts'

test('an export is answered while a spreadsheet of the same shop is still being uploaded', async () => {
  const { app } = await testApp()
  const { id, owner } = await startShop()
  const form: Readable = new Readable({ read: () => form.emit('reading') })
  const isReading = once(form, 'reading')
  const headers = {
    authorization: `Bearer ${owner.token}`,
    'x-shop-id': id,
    'content-type': 'multipart/form-data; boundary=x',
  }
  const upload = app
    .inject({ method: 'POST', url: '/api/v1/bulk/preview/people', headers, payload: form })
    .then((answer) => answer.json())
  await isReading
  expect((await owner.get('/exports/khata?format=csv')).status).toBe(200)
  form.push('--x--\r\n')
  form.push(null)
  expect(await upload).toMatchObject({ error: { code: 'no_file' } })
})

test('a server that stops answers a request that is on its way, and closes an unused connection', async () => {
  const app = Fastify({ return503OnClosing: false })
  app.post('/sale', () => 'saved')
  app.addHook('preClose', async () => {
    till.write('POST /sale HTTP/1.1\r\nHost: shop\r\nContent-Length: 0\r\n\r\n')
  })
  const close = prepareShutdown(app)
  await app.listen({ port: 0, host: '127.0.0.1' })
  const { port } = app.server.address() as AddressInfo
  const [till, unused] = [connect(port, '127.0.0.1'), connect(port, '127.0.0.1')]
  await Promise.all([once(till, 'connect'), once(unused, 'connect')])
  const startTime = performance.now()
  const closed = close()
  expect(await text(till)).toContain('saved')
  await closed
  expect(performance.now() - startTime).toBeLessThan(10_000)
})
