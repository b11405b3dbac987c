import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import Fastify from 'fastify'
import { expect, test } from 'vitest'
import { prepareShutdown } from './graceful-shutdown.ts'

async function open() {
  const app = Fastify({ return503OnClosing: false })
  app.get('/report', () => 'x'.repeat(15_000_000))
  app.post('/sale', () => 'saved')
  const close = prepareShutdown(app)
  await app.listen({ port: 0, host: '127.0.0.1' })
  const { port } = app.server.address() as AddressInfo
  const ask = async (method: string, path: string): Promise<IncomingMessage> => {
    const [answer] = await once(
      request({ host: '127.0.0.1', port, method, path, agent: false }).end(),
      'response',
    )
    return answer
  }
  return { ask, close }
}

test('sales that have just arrived are saved before the server closes', async () => {
  const { ask, close } = await open()
  const sales = Promise.all(Array.from({ length: 8 }, () => ask('POST', '/sale')))
  await nextTurn()
  await close()
  expect((await sales).map(({ statusCode }) => statusCode)).toEqual(Array(8).fill(200))
})

test('a report that a slow phone is still downloading arrives completely before the server closes', async () => {
  const { ask, close } = await open()
  const report = await ask('GET', '/report')
  const closed = close()
  await new Promise((waited) => setTimeout(waited, 200))
  expect(await buffer(report)).toHaveLength(15_000_000)
  await closed
})
