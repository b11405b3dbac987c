import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import pg from 'pg'
import { expect, onTestFinished, test } from 'vitest'
import { createEmptySchema, newPhoneNumber } from './testing/shop.ts'

/** Starts a server process and waits until it accepts requests. */
async function startServer(settings: Record<string, string>) {
  const server = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
    env: { PATH: process.env.PATH, HOST: '127.0.0.1', PORT: '0', ...settings },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let errors = ''
  server.stderr.on('data', (text) => (errors += text))
  const ended = once(server, 'close')
  onTestFinished(async () => {
    server.kill('SIGKILL')
    await ended
  })
  const address = await new Promise<string>((open, fail) => {
    server.stdout.on('data', (text) => {
      const [found] = /http:\/\/localhost:\d+/.exec(String(text)) ?? []
      if (found) open(found)
    })
    void ended.then(() => fail(new Error(`The server did not start: ${errors}`)))
  })
  return { address, ended, kill: (signal: NodeJS.Signals) => server.kill(signal) }
}

test.runIf(process.env.TEST_DATABASE_URL)(
  'three servers on one database book each sale once, although one is stopped and one is killed meanwhile',
  { timeout: 120_000 },
  async () => {
    const DATA_DIR = await mkdtemp(join(tmpdir(), 'veltora-servers-'))
    onTestFinished(() => rm(DATA_DIR, { recursive: true }))
    const settings = { DATA_DIR, DATABASE_URL: await createEmptySchema() }
    const servers = await Promise.all([startServer(settings), startServer(settings), startServer(settings)])
    const [stopped, killed] = servers

    const headers: Record<string, string> = { 'content-type': 'application/json' }
    /** Sends a request as a proxy does: if a server doesn't answer, the next one gets the same request with the same key. */
    async function ask(path: string, body?: object, key = '', first = 2) {
      const sent = body && {
        method: 'POST',
        body: JSON.stringify(body),
        headers: { ...headers, 'idempotency-key': key },
      }
      for (const turn of [first, first + 1, first + 2]) {
        const answer = await fetch(`${servers[turn % 3]!.address}/api/v1${path}`, sent ?? { headers })
          .then(async (answer) => ({ ok: answer.ok, text: await answer.text() }))
          .catch(() => undefined)
        if (answer?.ok) return JSON.parse(answer.text)
        if (answer) throw new Error(answer.text)
      }
      throw new Error('No server answers')
    }
    const owner = {
      shop_name: 'Hall Road',
      owner_name: 'Bilal',
      phone: newPhoneNumber(),
      password: 'bazaar 47',
    }
    const { tokens, me } = await ask('/auth/signup', { ...owner, locale: 'en' })
    Object.assign(headers, { authorization: `Bearer ${tokens.access_token}`, 'x-shop-id': me.shops[0].id })

    const answered = new Map<string, string>()
    const sell = async (key: string, first?: number) => {
      const misc = [{ description: 'Cable', qty: 1, unit_price: 300 }]
      return (await ask('/sales', { devices: [], misc, paid: 300 }, key, first)).no
    }
    const tills = Array.from({ length: 8 }, async (_, till) => {
      for (let sale = 0; sale < 12; sale++) {
        const key = `till ${till} sale ${sale}`
        answered.set(key, await sell(key, till + sale))
        // Send the signal repeatedly, as npm and systemd do.
        if (answered.size >= 24) stopped.kill('SIGTERM')
        if (answered.size === 48) killed.kill('SIGKILL')
      }
    })
    await Promise.all(tills)
    expect(await stopped.ended).toEqual([0, null])
    await killed.ended

    const bills: { no: string }[] = await ask('/sales?limit=200')
    expect(bills.map(({ no }) => no).sort()).toEqual([...answered.values()].sort())
    for (const [key, no] of [...answered].slice(0, 8)) expect(await sell(key)).toBe(no)
    expect((await ask('/ledger/accounts'))[0].balance).toBe(8 * 12 * 300)
    expect((await ask('/shop-audit/reconcile?preset=all_time')).ok).toBe(true)
  },
)

test.runIf(process.env.TEST_DATABASE_URL)(
  'shops that have moved to a PostgreSQL server don’t open from their old database, nor without the key to their tokens',
  { timeout: 120_000 },
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'veltora-moved-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    const [DATA_DIR, DATABASE_URL] = [join(folder, 'data'), await createEmptySchema()]
    const before = await startServer({ DATA_DIR })
    const owner = {
      shop_name: 'Hall Road',
      owner_name: 'Bilal',
      phone: newPhoneNumber(),
      password: 'bazaar 47',
    }
    const signUp = await fetch(`${before.address}/api/v1/auth/signup`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...owner, locale: 'en' }),
    })
    expect(signUp.ok).toBe(true)
    before.kill('SIGTERM')
    await before.ended

    await promisify(execFile)(process.execPath, ['--import', 'tsx', 'scripts/to-postgres.ts'], {
      env: { PATH: process.env.PATH, DATA_DIR, DATABASE_URL },
    })
    await expect(startServer({ DATA_DIR })).rejects.toThrow('set DATABASE_URL')
    await startServer({ DATA_DIR: join(folder, 'elsewhere'), DATABASE_URL })
    const client = new pg.Client(DATABASE_URL)
    await client.connect()
    await client.query(`insert into fbr_setting (shop_id, enabled, env, sealed_token, kinds)
      select id, false, 'sandbox', 'encrypted', '{}' from shop`)
    await client.end()
    await expect(startServer({ DATA_DIR: join(folder, 'unplugged'), DATABASE_URL })).rejects.toThrow(
      'Is its disk connected?',
    )
    await startServer({ DATA_DIR, DATABASE_URL })
  },
)
