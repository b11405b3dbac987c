import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { afterAll, vi } from 'vitest'

interface Text {
  phone: string
  text: string
  token: string | undefined
}

interface Gateway {
  state: 'well' | 'gone' | 'slow' | 'bad line'
  texts: Text[]
  url: string
  /** Runs while the gateway is processing a text message, before it answers. */
  beforeAnswer?: () => Promise<unknown>
}

/**
 * Starts a substitute for the provider's message gateway. `gone`: it accepts no message. `slow`: it accepts a message, but never
 * answers. `bad line`: the connection breaks before it can answer.
 */
export async function startGateway() {
  const gateway: Gateway = { state: 'well', texts: [], url: '' }
  const server = createServer(async (request, answer) => {
    const message = (await json(request)) as Text
    if (gateway.state !== 'gone') gateway.texts.push({ ...message, token: request.headers.authorization })
    await gateway.beforeAnswer?.()
    if (gateway.state === 'slow') abortPendingTimeouts()
    else if (gateway.state === 'bad line') answer.destroy()
    else answer.writeHead(gateway.state === 'gone' ? 503 : 200).end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  gateway.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/send`

  // Replace `AbortSignal.timeout`, so that a test of a slow gateway doesn't have to wait ten seconds until the server gives up.
  const pendingTimeouts = new Set<AbortController>()
  const abortPendingTimeouts = () => {
    for (const controller of pendingTimeouts) controller.abort()
    pendingTimeouts.clear()
  }
  const timeoutMock = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const controller = new AbortController()
    pendingTimeouts.add(controller)
    return controller.signal
  })
  afterAll(() => {
    timeoutMock.mockRestore()
    server.close()
  })
  return gateway
}
