import type { Socket } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FastifyInstance } from 'fastify'

/**
 * To be called before the server listens. What it returns ends the server while shops work with it: everybody who has
 * asked is answered, to the last byte.
 */
export function prepareShutdown(app: FastifyInstance): () => Promise<unknown> {
  const { server } = app
  let isClosing = false
  // Else a till sends its next sale over a connection that is about to be closed.
  app.addHook('onSend', async (_, reply) => {
    if (isClosing) reply.header('connection', 'close')
  })

  // Browsers hold their connections for a minute after the last answer.
  const idle = new Set<Socket>()
  server.on('request', ({ socket }, answer) => {
    idle.delete(socket)
    answer.once('close', () => {
      if (isClosing) socket.end()
      else if (!socket.destroyed) idle.add(socket)
    })
  })
  server.on('connection', (socket) => socket.once('close', () => idle.delete(socket)))
  // Node's own, which `close` calls, cuts off an answer that is written but not yet read to its end.
  server.closeIdleConnections = () => {
    for (const socket of idle) socket.destroy()
  }

  return async () => {
    isClosing = true
    await takeWaiting(app)
    // Nobody waits for a photo that crawls in.
    setTimeout(() => server.closeAllConnections(), longestAnswer).unref()
    await app.close()
  }
}

const longestAnswer = 20_000
const longestTaking = 5_000

/** Node takes one new connection a turn. Those that wait while the door closes are thrown away with what they have asked. */
async function takeWaiting({ server }: FastifyInstance) {
  let hasTaken = true
  server.on('connection', () => {
    hasTaken = true
  })
  const end = performance.now() + longestTaking
  await nextTurn()
  while (hasTaken && performance.now() < end) {
    hasTaken = false
    await nextTurn()
  }
}
