import { Readable } from 'node:stream'
import { setImmediate as aMoment } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createUploadForm, sendRequest, startShop, testApp } from '../../testing/shop.ts'
import { sql } from '../database/database.ts'
import { createExportQueue } from './export-queue.ts'

test('exports of several businesses take turns, and a failed export lets the next one start', async () => {
  const inTurn = createExportQueue({ maxRunning: 2 })
  const begun: string[] = []
  let [running, most] = [0, 0]
  const ask = (business: string) =>
    inTurn(business, async () => {
      begun.push(business)
      most = Math.max(most, ++running)
      await aMoment()
      running--
      throw new Error('Failed')
    })
  await Promise.allSettled([...'aaaabbc'].map(ask))
  expect({ order: begun.join(''), most }).toEqual({ order: 'abcabaa', most: 2 })
})

test('too many exports of one shop are refused, while another shop’s export still succeeds', async () => {
  const [flooding, other] = [await startShop(), await startShop()]
  const flood = Array.from({ length: 150 }, () => flooding.owner.get('/exports/khata?format=csv'))
  expect((await other.owner.get('/exports/khata?format=csv')).status).toBe(200)
  const codes = (await Promise.all(flood)).map(({ code }) => code)
  expect(codes.filter((code) => !code).length).toBeGreaterThan(100)
  expect(new Set(codes)).toEqual(new Set([undefined, 'too_many_requests']))
})

test.each([
  ['files', sql`files = 1000`],
  ['megabytes', sql`bytes = 250 * 1024 * 1024`],
])(
  'a shop that has reached the hourly upload limit of %s can upload again after an hour',
  async (_, usedUp) => {
    const { database } = await testApp()
    const [shop, other] = [await startShop(), await startShop()]
    const picture = await createUploadForm(Buffer.from('\xff\xd8\xff picture', 'latin1'), 'card.jpg')
    const tally = (change: typeof usedUp) =>
      database.transaction((tx) => tx.run(sql`update upload_tally set ${change} where shop_id = ${shop.id}`))
    expect((await shop.owner.post('/files', ...picture)).status).toBe(200)

    await tally(usedUp)
    expect((await shop.owner.post('/files', ...picture)).code).toBe('too_many_uploads')
    expect((await other.owner.post('/files', ...picture)).status).toBe(200)
    await tally(sql`started_at = started_at - interval '61 minutes'`)
    expect((await shop.owner.post('/files', ...picture)).status).toBe(200)
  },
)

test('a long request body is read only from a signed-in user', async () => {
  const long = { name: 'a'.repeat(70_000), kinds: ['customer'] }
  const { owner } = await startShop()
  expect((await owner.post('/parties', long)).code).toBe('validation')
  expect((await sendRequest('/parties', long)).code).toBe('signed_out')
  for (const path of ['/auth/login', '/nowhere'])
    expect((await sendRequest(path, long)).code).toBe('too_large')
})

test('a signed-out upload is read to its end before it is refused, because proxies hide an earlier answer', async () => {
  const { app } = await testApp()
  const picture = Readable.from(Array.from({ length: 100 }, () => Buffer.alloc(10_000)))
  const headers = { 'content-type': 'multipart/form-data; boundary=x', 'content-length': '1000000' }
  const answer = await app.inject({ method: 'POST', url: '/api/v1/files', headers, payload: picture })
  expect([answer.statusCode, picture.readableEnded]).toEqual([401, true])
})
