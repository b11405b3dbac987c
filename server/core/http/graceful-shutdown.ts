import type { Socket } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FastifyInstance } from 'fastify'

/**
 * Call this function before the server listens. It returns a function that stops the server without losing requests: all requests
 * that have arrived are answered completely.
 */
export function prepareShutdown(app: FastifyInstance): () => Promise<unknown> {
  const { server } = app
  let isClosing = false
  // Tell clients to open a new connection. Otherwise a till would send its next sale over one that is about to be closed.
  app.addHook('onSend', async (_, reply) => {
    if (isClosing) reply.header('connection', 'close')
  })

  // Connections without a request. Browsers keep them open for a minute after the last answer.
  const idle = new Set<Socket>()
  server.on('request', ({ socket }, answer) => {
    idle.delete(socket)
    answer.once('close', () => {
      if (isClosing) socket.end()
      else if (!socket.destroyed) idle.add(socket)
    })
  })
  server.on('connection', (socket) => socket.once('close', () => idle.delete(socket)))
  // Replace Node's function, which also closes connections whose answer is written but not yet received.
  server.closeIdleConnections = () => {
    for (const socket of idle) socket.destroy()
  }

  return async () => {
    isClosing = true
    await takeWaiting(app)
    // Limit the waiting time, in case a photo is still being uploaded very slowly.
    setTimeout(() => server.closeAllConnections(), longestAnswer).unref()
    await app.close()
  }
}

const longestAnswer = 20_000
const longestTaking = 5_000

/**
 * Accepts the connections that are already waiting. Node accepts one at a time, and closing the server would drop the others with
 * their requests.
 */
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
