/*
 * Reads long lists through the test app and checks that they arrive whole, whether compressed,
 * streamed or answered from the browser's cache. The tests fill a new shop until its list passes
 * the length from which the server treats an answer as long, then fetch it with `ask`, which
 * returns the raw answer and its headers. `ways` runs the first two tests once for each encoding.
 */
import { brotliDecompressSync, gunzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { Party } from '../../../contract/parties.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { sql } from '../database/database.ts'

/**
 * The second entry expects `br` although the header names gzip first: the server goes by the order
 * of its own `compressors`, not by the browser's.
 */
const ways = [
  { accepts: 'gzip, deflate', packed: 'gzip', unpack: gunzipSync },
  { accepts: 'gzip, deflate, br, zstd', packed: 'br', unpack: brotliDecompressSync },
  { accepts: undefined, packed: undefined, unpack: (bytes: Buffer) => bytes },
]

async function ask(path: string, shop: string, token: string, headers = {}) {
  const { app } = await testApp()
  return app.inject({
    url: `/api/v1${path}`,
    remoteAddress: '192.168.1.20',
    headers: { authorization: `Bearer ${token}`, 'x-shop-id': shop, ...headers },
  })
}
const askForPeople = (shop: string, token: string, accepts?: string) =>
  ask('/parties', shop, token, accepts && { 'accept-encoding': accepts })

test.each(ways)(
  'if accept-encoding is $accepts, the content-encoding of a long answer is $packed',
  async ({ accepts, packed, unpack }) => {
    const { id, owner } = await startShop()
    // Each note has 11 × 100 - 1 = 1,099 characters, so ten of them exceed the 10,000 from which
    // answers are compressed.
    const notes = 'پرانا گاہک '.repeat(100).trim()
    for (let n = 0; n < 10; n++)
      await owner.post('/parties', { name: `Ali ${n}`, kinds: ['customer'], notes })
    const plain = (await owner.get('/parties')).body

    const answer = await askForPeople(id, owner.token, accepts)
    expect(answer.headers['content-encoding']).toBe(packed)
    expect(JSON.parse(unpack(answer.rawPayload).toString())).toEqual(plain)
  },
)

test.each(ways)(
  'a streamed list arrives complete and in order if accept-encoding is $accepts',
  async ({ accepts, packed, unpack }) => {
    const { id, owner } = await startShop()
    const { app } = await testApp()
    // The rows go in from n = 1001 down to 1, and n = 1 has the latest `last_dealt_at`. The
    // expected order 1 to 1001 therefore can't come from the order of insertion.
    await app.database.transaction((tx) =>
      tx.run(sql`
      insert into party (shop_id, name, kinds, last_dealt_at)
      select ${id}, 'گاہک ' || n, array['customer'], now() - n * interval '1 hour' from generate_series(1001, 1, -1) n`),
    )
    const answer = await askForPeople(id, owner.token, accepts)
    // Fastify sets a content-length for a text or buffer, so its absence shows that the list was
    // really streamed.
    expect(answer.headers['content-length']).toBeUndefined()
    expect(answer.headers['content-encoding']).toBe(packed)
    const people: Party[] = JSON.parse(unpack(answer.rawPayload).toString())
    expect(people.map(({ name }) => name)).toEqual(Array.from({ length: 1001 }, (_, at) => `گاہک ${at + 1}`))
  },
)

test('a list cached by the browser is sent again only if it has changed, or if a user with fewer rights requests it', async () => {
  const { id, owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const [item] = (
    await Promise.all(
      Array.from({ length: 25 }, (_, n) =>
        owner.post('/accessories', { name: `Cover ${n}`, category: 'cover', price: 500 }),
      ),
    )
  ).map(({ body }) => body)
  const read = async (token: string, tag = '') => {
    const answer = await ask('/accessories', id, token, { 'if-none-match': tag })
    return { status: answer.statusCode, text: answer.body, tag: String(answer.headers.etag) }
  }
  const first = await read(owner.token)
  expect(await read(owner.token, first.tag)).toEqual({ status: 304, text: '', tag: first.tag })

  // The tag is a hash of the content. The salesman's list is shorter, so the owner's tag doesn't
  // match and he gets his own list with 200.
  const salesmansAnswer = await read(salesman.token, first.tag)
  expect([salesmansAnswer.status, salesmansAnswer.text.length < first.text.length]).toEqual([200, true])

  await owner.delete(`/accessories/${item.id}`)
  const changed = await read(owner.token, first.tag)
  expect([changed.status, changed.text.includes(item.id)]).toEqual([200, false])
})
