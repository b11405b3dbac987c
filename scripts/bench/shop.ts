/*
 * Runs the server in a child process and gives the benchmarks a signed-in client for it.
 * `startShop` waits for the port in the server's output, logs in, and returns functions that share
 * one set of headers. The IPC channel carries the usage figures and is also how the server is told
 * to stop.
 */
import { type ForkOptions, fork } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { SignInAnswer } from '../../contract/users/users.ts'
import { version } from '../../server/core/environment.ts'
import type { ServerUsage } from './watched-server.ts'

export const password = 'benchmark'
export const ownerPhone = '03912345601'

const { scripts } = JSON.parse(readFileSync(new URL('../../package.json', import.meta.url), 'utf8'))
/** The Node.js options for new processes, with the memory limits of `npm start`. */
const execArgv = [...scripts.start.match(/--\S+/g), '--import', 'tsx']

/**
 * By default the child gets an empty environment, so variables of the calling shell don't reach
 * it.
 */
export const forkScript = (file: string, args: string[], options: ForkOptions = { env: {} }) =>
  fork(new URL(file, import.meta.url), args, { execArgv, ...options })

export type Shop = Awaited<ReturnType<typeof startShop>>

/** Starts a server and signs in. */
export async function startShop(settings: Record<string, string>, phone = ownerPhone) {
  // Port 0 lets the system choose a free port, which is why the output has to be piped and read.
  const server = forkScript('watched-server.ts', [], {
    env: { ...settings, HOST: '127.0.0.1', PORT: '0' },
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  })
  const serverExit = once(server, 'exit')
  // If the server exits first, the message is its exit code. The pattern then finds no port, and
  // the next check throws instead of waiting forever.
  const [startMessage] = await Promise.race([once(server.stdout!, 'data'), serverExit])
  const [, port] = /is open: .*:(\d+)/.exec(String(startMessage)) ?? []
  if (!port) throw new Error('The server did not start')
  server.stdout!.pipe(process.stdout)
  const address = `http://127.0.0.1:${port}`

  const headers: Record<string, string> = { 'x-device-key': 'counter of the demo shop', 'x-release': version }
  /** Sends a request. With a body, it is a write, and has an idempotency key like the writes of screens. */
  async function ask(path: string, body?: object) {
    const writeOptions = { method: 'POST', headers: { ...headers, 'idempotency-key': randomUUID() } }
    // `fetch` must set the content type of a form itself, because it includes the boundary. JSON
    // gets its type from the blob.
    const requestBody =
      body instanceof FormData ? body : new Blob([JSON.stringify(body)], { type: 'application/json' })
    const answer = await fetch(
      `${address}/api/v1${path}`,
      body ? { ...writeOptions, body: requestBody } : { headers },
    )
    const text = await answer.text()
    if (!answer.ok) throw new Error(`${path}: ${text}`)
    return text
  }
  const read = async <Answer>(path: string, body?: object): Promise<Answer> =>
    JSON.parse(await ask(path, body))

  const { tokens, me } = await read<SignInAnswer>('/auth/login', { phone, password })
  // `ask` reads this object at each call, so every request after the login carries the token and
  // the shop.
  headers.authorization = `Bearer ${tokens.access_token}`
  if (me.active_shop_id) headers['x-shop-id'] = me.active_shop_id
  return {
    ask,
    read,
    /** Sends the requests in parallel, as a screen does. */
    open: (...paths: string[]) => Promise.all(paths.map((path) => ask(path))),
    async readUsage(): Promise<ServerUsage> {
      // The listener is added in the same tick as the request, so the answer can't arrive before
      // it. Wait for one answer before asking again, because the next message settles every
      // pending call.
      server.send('')
      return (await once(server, 'message'))[0]
    },
    async stop() {
      // No signal is sent. Closing the channel comes first, then the wait for the process to end.
      server.disconnect()
      await serverExit
    },
  }
}
