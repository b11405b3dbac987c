import Fastify from 'fastify'
import { expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { money, strictObject } from '../../../contract/answers.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { logActivity } from '../activity.ts'
import { type Database, sql, type Transaction } from '../database/database.ts'
import { registerErrorHandlers } from './answers.ts'
import { registerEndpoints } from './gate.ts'
import { deleteOldAnswers } from './idempotency.ts'
import { Refusal } from './refusal.ts'
import { type AnyRoute, type Asker, shopStaff } from './requests.ts'

/** Creates a server with one route. Its handler writes an activity entry, and returns `answer` or else the number of entries. */
async function openRoute(
  route: Omit<AnyRoute, 'who'>,
  { answer = undefined as unknown, checksAnswers = true } = {},
) {
  const shop = await startShop()
  const { database } = await testApp()
  const business = await database.snapshot((tx) =>
    tx.one<{ id: string }>(sql`select business_id as id from shop where id = ${shop.id}`),
  )
  const count = (tx: Transaction) =>
    tx.one<{ total: number }>(
      sql`select count(*) as total from activity where shop_id = ${shop.id} and entity = 'shop'`,
    )
  const rule = vi.fn(async (work: Transaction | Database, asker: Asker, _request, _prepared) => {
    const write = async (tx: Transaction) => {
      await logActivity(tx, asker, { action: 'create', entity: 'shop' })
      return answer ?? count(tx)
    }
    return 'transaction' in work ? work.transaction(write) : write(work)
  })
  const user = { id: shop.owner.id, name: 'Bilal', phone: '', role: 'owner', is_superuser: false } as const
  const gateOptions = {
    database,
    identify: async () => ({ user, signInId: '', shop: shop.id, business: business.id }),
    async checkClockAndDisk() {},
    checksAnswers,
  } as unknown as Parameters<typeof registerEndpoints>[1]
  const address = {
    body: z.object({ amount: z.number(), approval_pin: z.string().optional() }),
    answer: strictObject({ total: money }),
  }
  const server = Fastify()
  registerErrorHandlers(server)
  registerEndpoints(server, gateOptions, [
    { method: 'POST', path: '/trial', contract: address, route: { who: shopStaff, ...route }, handler: rule },
  ])
  onTestFinished(() => server.close())
  return {
    rule,
    saved: async () => (await database.snapshot(count)).total,
    /** The transaction that last locked the business. */
    readLastLock: () =>
      database.snapshot((tx) =>
        tx.one(sql`select xmax::text as transaction from business where id = ${business.id}`),
      ),
    async send(payload: object, key = 'one key') {
      const headers = { authorization: 'Bearer any', 'idempotency-key': key }
      const body = (await server.inject({ method: 'POST', url: '/api/v1/trial', headers, payload })).json()
      return body.error?.code ?? body
    },
  }
}

test('a retry with an answered idempotency key skips the preparation step, even with a wrong PIN', async () => {
  const before = vi.fn(async (_database, _asker, { approval_pin }) => {
    if (approval_pin !== '1234') throw new Refusal('forbidden')
    return 'approved'
  })
  const { send, rule, saved } = await openRoute({ idempotent: true, prepare: before })
  expect(await send({ amount: 5, approval_pin: '0000' })).toBe('forbidden')
  expect(await send({ amount: 5, approval_pin: '1234' })).toEqual({ total: 1 })
  expect(rule.mock.calls[0]![3]).toBe('approved')

  expect(await send({ amount: 5, approval_pin: '9999' })).toEqual({ total: 1 })
  expect(await send({ amount: 5 })).toEqual({ total: 1 })
  expect(await send({ amount: 6, approval_pin: '1234' })).toBe('key_reused')
  expect([before.mock.calls.length, await saved()]).toEqual([2, 1])
})

test('two parallel requests with one idempotency key, both in the preparation step, have one effect', async () => {
  const waiting: (() => void)[] = []
  const before = () =>
    new Promise<void>((goOn) => {
      if (waiting.push(goOn) === 2) for (const each of waiting) each()
    })
  const { send, saved } = await openRoute({ idempotent: true, prepare: before })
  expect(await Promise.all([send({ amount: 5 }), send({ amount: 5 })])).toEqual([{ total: 1 }, { total: 1 }])
  expect(await saved()).toBe(1)
})

test('the answer to an idempotency key is kept for 100 days, and deleted after 130', async () => {
  const { send } = await openRoute({ idempotent: true })
  const { database } = await testApp()
  const age = (days: number) =>
    database.transaction((tx) =>
      tx.run(sql`update answered_request set at = now() - ${days} * interval '1 day'`),
    )
  expect(await send({ amount: 5 })).toEqual({ total: 1 })
  await age(100)
  await deleteOldAnswers(database)
  expect(await send({ amount: 5 })).toEqual({ total: 1 })
  await age(130)
  await deleteOldAnswers(database)
  expect(await send({ amount: 5 })).toEqual({ total: 2 })
})

test.each([
  ['a write', {}],
  ['a preview', { preview: true }],
  ['a write that opens its own transactions', { ownTransactions: true }],
] as const)('%s takes the write lock of its business', async (_, route) => {
  const { send, readLastLock } = await openRoute(route)
  const before = await readLastLock()
  expect(await send({ amount: 5 })).toEqual({ total: 1 })
  expect(await readLastLock()).not.toEqual(before)
})

test('a preview reads its own writes, but saves nothing, not even its idempotency key', async () => {
  const { send, saved } = await openRoute({ preview: true, idempotent: true })
  expect([await send({ amount: 5 }), await send({ amount: 6 })]).toEqual([{ total: 1 }, { total: 1 }])
  expect(await saved()).toBe(0)
})

test.each([
  ['a misspelt field', { totl: 1 }],
  ['an extra field', { total: 1, nonsense: 1 }],
  ['a text instead of an amount', { total: '1' }],
  ['a fraction of a paisa', { total: 0.005 }],
])('an answer with %s causes an error if answers are checked against the contract', async (_, answer) => {
  expect(await (await openRoute({}, { answer })).send({ amount: 5 })).toBe('fault')
  expect(await (await openRoute({}, { answer, checksAnswers: false })).send({ amount: 5 })).toEqual(answer)
})
