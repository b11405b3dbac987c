import { brotliDecompressSync, gunzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { startShop, testApp } from '../../testing/shop.ts'

test.each([
  { accepts: 'gzip, deflate', packed: 'gzip', unpack: gunzipSync },
  { accepts: 'gzip, deflate, br, zstd', packed: 'br', unpack: brotliDecompressSync },
  { accepts: undefined, packed: undefined, unpack: (bytes: Buffer) => bytes },
])('a long answer to who accepts $accepts comes as $packed', async ({ accepts, packed, unpack }) => {
  const { id, owner } = await startShop()
  const notes = 'پرانا گاہک '.repeat(100).trim()
  for (let n = 0; n < 10; n++) await owner.post('/parties', { name: `Ali ${n}`, kinds: ['customer'], notes })
  const plain = (await owner.get('/parties')).body

  const { app } = await testApp()
  const answer = await app.inject({
    url: '/api/v1/parties',
    remoteAddress: '192.168.1.20',
    headers: {
      authorization: `Bearer ${owner.token}`,
      'x-shop-id': id,
      ...(accepts && { 'accept-encoding': accepts }),
    },
  })
  expect(answer.headers['content-encoding']).toBe(packed)
  expect(JSON.parse(unpack(answer.rawPayload).toString())).toEqual(plain)
})
