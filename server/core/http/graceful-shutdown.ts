import type { Socket } from 'node:net'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { FastifyInstance } from 'fastify'

/** Call this function before the server listens. It returns a function that stops the server after all requests were answered. */
export function prepareShutdown(app: FastifyInstance): () => Promise<unknown> {
  const { server } = app
  let isClosing = false
  // Let clients open a new connection for their next request, because this one will be closed.
  app.addHook('onSend', async (_, reply) => {
    if (isClosing) reply.header('connection', 'close')
  })

  // Connections without a request. Browsers open some in advance, and keep others for a minute after the last answer.
  const idleSockets = new Set<Socket>()
  server.on('request', ({ socket }, response) => {
    idleSockets.delete(socket)
    response.once('close', () => {
      if (isClosing) socket.end()
      else if (!socket.destroyed) idleSockets.add(socket)
    })
  })
  server.on('connection', (socket) => {
    idleSockets.add(socket)
    socket.once('close', () => idleSockets.delete(socket))
  })
  // Node's own function also closes connections on which an answer is still on its way.
  server.closeIdleConnections = () => {
    setTimeout(() => {
      for (const socket of idleSockets) socket.destroy()
    }, maxRequestDelayMs)
  }

  return async () => {
    isClosing = true
    await acceptWaitingConnections(app)
    // Don't wait longer than this, even if somebody is uploading a photo very slowly.
    setTimeout(() => server.closeAllConnections(), maxAnswerMs).unref()
    await app.close()
  }
}

const maxAnswerMs = 20_000
const maxAcceptingMs = 5_000
/** How long a request may still be on its way when the server stops accepting connections. */
const maxRequestDelayMs = 300

/** Accepts the connections that are already waiting. If the server were closed first, their requests would be lost. */
async function acceptWaitingConnections({ server }: FastifyInstance) {
  let hasNewConnection = true
  server.on('connection', () => {
    hasNewConnection = true
  })
  const deadline = performance.now() + maxAcceptingMs
  await yieldToEventLoop()
  while (hasNewConnection && performance.now() < deadline) {
    hasNewConnection = false
    await yieldToEventLoop()
  }
}
