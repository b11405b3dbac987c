import { brotliDecompressSync, gunzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { Party } from '../../../contract/parties.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { sql } from '../database/database.ts'

const ways = [
  { accepts: 'gzip, deflate', packed: 'gzip', unpack: gunzipSync },
  { accepts: 'gzip, deflate, br, zstd', packed: 'br', unpack: brotliDecompressSync },
  { accepts: undefined, packed: undefined, unpack: (bytes: Buffer) => bytes },
]

async function askForPeople(shop: string, token: string, accepts?: string) {
  const { app } = await testApp()
  return app.inject({
    url: '/api/v1/parties',
    remoteAddress: '192.168.1.20',
    headers: {
      authorization: `Bearer ${token}`,
      'x-shop-id': shop,
      ...(accepts && { 'accept-encoding': accepts }),
    },
  })
}

test.each(ways)(
  'a long answer to who accepts $accepts comes as $packed',
  async ({ accepts, packed, unpack }) => {
    const { id, owner } = await startShop()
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
  'a list that leaves in pieces is whole and in order for who accepts $accepts',
  async ({ accepts, packed, unpack }) => {
    const { id, owner } = await startShop()
    const { app } = await testApp()
    await app.database.transaction((tx) =>
      tx.run(sql`
      insert into party (shop_id, name, kinds, dealt_at)
      select ${id}, 'گاہک ' || n, array['customer'], now() - n * interval '1 hour' from generate_series(1001, 1, -1) n`),
    )
    const answer = await askForPeople(id, owner.token, accepts)
    expect(answer.headers['content-length']).toBeUndefined()
    expect(answer.headers['content-encoding']).toBe(packed)
    const people: Party[] = JSON.parse(unpack(answer.rawPayload).toString())
    expect(people.map(({ name }) => name)).toEqual(Array.from({ length: 1001 }, (_, at) => `گاہک ${at + 1}`))
  },
)
