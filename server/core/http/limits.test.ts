import { Readable } from 'node:stream'
import { setImmediate as aMoment } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createUploadForm, sendRequest, startShop, testApp } from '../../testing/shop.ts'
import { sql } from '../database/database.ts'
import { createExportQueue } from './export-queue.ts'

test('businesses take turns at a few places, and a failed export frees its own', async () => {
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

test('a flood of exports is refused beyond a long queue, while another shop gets its own', async () => {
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
])('a shop that has used up the %s of its hour waits for the next', async (_, usedUp) => {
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
})

test('a long text is read only from somebody who is signed in', async () => {
  const long = { name: 'a'.repeat(70_000), kinds: ['customer'] }
  const { owner } = await startShop()
  expect((await owner.post('/parties', long)).code).toBe('validation')
  expect((await sendRequest('/parties', long)).code).toBe('signed_out')
  for (const path of ['/auth/login', '/nowhere'])
    expect((await sendRequest(path, long)).code).toBe('too_large')
})

test('who is signed out hears so when all that he sent has come in: a proxy would tell only of the broken upload', async () => {
  const { app } = await testApp()
  const picture = Readable.from(Array.from({ length: 100 }, () => Buffer.alloc(10_000)))
  const headers = { 'content-type': 'multipart/form-data; boundary=x', 'content-length': '1000000' }
  const answer = await app.inject({ method: 'POST', url: '/api/v1/files', headers, payload: picture })
  expect([answer.statusCode, picture.readableEnded]).toEqual([401, true])
})
