import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Party } from '../contract/parties.ts'
import type { SignInAnswer } from '../contract/users/users.ts'
import { launch, newFolder, owner, type Server, startServer } from './product.ts'

/** A till without its screens: it signs up once, and works on after every restart. */
async function openTill({ address }: Server) {
  const post = (path: string, body: object, headers = {}, server = address) =>
    fetch(`${server}/api/v1/${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
  const shop = { shop_name: 'Hall Road Mobiles', owner_name: 'Bilal', locale: 'en', ...owner }
  const { tokens, me } = (await (await post('auth/signup', shop)).json()) as SignInAnswer
  const headers = { authorization: `Bearer ${tokens.access_token}`, 'x-shop-id': String(me.active_shop_id) }
  return {
    /** True once the server has answered that the customer is saved. */
    save: (name: string) =>
      post('parties', { name, kinds: ['customer'] }, headers).then(
        (answer) => answer.ok,
        () => false,
      ),
    async list({ address }: Server) {
      const answer = await fetch(`${address}/api/v1/parties`, { headers })
      return ((await answer.json()) as Party[]).map(({ name }) => name)
    },
  }
}

test('a power cut in the middle of a hundred writes loses none that was answered', async () => {
  const server = await startServer()
  const till = await openTill(server)
  const saved: string[] = []
  const writes = Array.from({ length: 100 }, async (_, no) => {
    const name = `Customer ${no}`
    if (!(await till.save(name))) return
    saved.push(name)
    if (saved.length === 40) void server.stop('SIGKILL')
  })
  await Promise.all(writes)
  expect(saved.length).toBeLessThan(100)

  const next = await startServer({ DATA_DIR: server.folder })
  expect(await till.list(next)).toEqual(expect.arrayContaining(saved))
})

test('a disk that fails ends the server; nothing is answered as saved that is not', async () => {
  const sign = join(await newFolder(), 'the disk fails')
  // Stands in for a broken disk: flushing to it fails from the moment on that the file is there.
  const brokenDisk = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    const flush = fs.fdatasyncSync
    fs.fdatasyncSync = (file) => {
      if (fs.existsSync(${JSON.stringify(sign)})) throw Object.assign(new Error('EIO'), { code: 'EIO' })
      flush(file)
    }
    syncBuiltinESMExports()`
  const server = await startServer({
    NODE_OPTIONS: `--import data:text/javascript,${encodeURIComponent(brokenDisk)}`,
  })
  const till = await openTill(server)
  expect(await till.save('Before')).toBe(true)
  await writeFile(sign, '')
  expect(await till.save('After')).toBe(false)
  expect(await server.ended).toBe(1)
  expect(server.said()).toContain('The database stopped: could not fsync file')

  const next = await startServer({ DATA_DIR: server.folder })
  expect(await till.list(next)).toContain('Before')
})

test('a first start that was cut off is simply done again', async () => {
  const first = await launch()
  await vi.waitUntil(() => existsSync(join(first.folder, 'database.new', 'PG_VERSION')), { timeout: 30_000 })
  await first.stop('SIGKILL')
  const next = await startServer({ DATA_DIR: first.folder })
  expect(await (await openTill(next)).save('First customer')).toBe(true)
})
