import { randomUUID } from 'node:crypto'
import { expect } from 'vitest'
import type { Api } from '../../../contract/api.ts'
import { addDays, shopDay } from '../../../contract/days.ts'
import { toRupees } from '../../../contract/money.ts'
import { type Sql, sql } from '../../core/database/database.ts'
import { expectOk } from '../goods.ts'
import type { createSeededRandom } from '../random.ts'
import { type TestUser, testApp } from '../shop.ts'

export type Answer = Awaited<ReturnType<TestUser['get']>>
export type Write = Exclude<keyof Api, `GET ${string}`>

/** One kind of thing that staff do. It answers what the server said, or nothing when there was nothing to do it to. */
export type Deed = (till: Till) => Promise<(Answer & { undo?: () => Promise<Answer> }) | undefined>
/** By name, each with how often it happens. */
export type Deeds = Record<string, [weight: number, deed: Deed]>

export interface Branch {
  id: string
  owner: TestUser
  manager: TestUser
  salesman: TestUser
  technician: TestUser
}

export const reason = 'a slip of the hand'

/** Money from abroad that comes to so many rupees, within one. */
export const fromAbroad = (rupees: number) => ({
  ...{ method: 'remittance', currency: 'AED', country: 'UAE', sender_name: 'Imran', rate: 76.35 },
  foreign_amount: Math.ceil((rupees / 76.35) * 100) / 100,
})

/** What a deed works with: one branch, its people, chance, and a look at what is there. */
export function openTill(
  branch: Branch,
  other: Branch,
  { random, pick }: ReturnType<typeof createSeededRandom>,
) {
  const chance = (share: number) => random() < share
  const whole = (most: number) => 1 + Math.floor(random() * most)

  /** Oldest first, so that a seed picks the same again. */
  const list = async <Row extends object = { id: string }>(query: Sql) =>
    (await testApp()).database.snapshot((tx) => tx.list<Row>(query))
  /** Mostly one of the last few: what was just made is what staff correct, and there deeds meet. */
  const one = async <Row extends object = { id: string }>(query: Sql): Promise<Row | undefined> => {
    const rows = await list<Row>(query)
    return pick(chance(0.7) ? rows.slice(-3) : rows)
  }
  const here = sql`shop_id = ${branch.id}`

  const till = {
    ...branch,
    other,
    here,
    pick,
    chance,
    whole,
    list,
    one,
    /** Up to so many rupees, often with paisa. */
    amount: (most: number) => toRupees(whole(most) * 100 + pick([0, 0, 50, 33, 1])),
    /** None, all, or some of an amount. */
    partOf: (paisa: number) => toRupees(pick([0, paisa, paisa, Math.floor(paisa * random())])),
    some: <Item>(items: Item[]) => {
      const sure = pick(items)
      return items.filter((item) => item === sure || chance(0.4))
    },
    pastDay: () => addDays(shopDay(new Date()), -whole(4)),
    /** By which something is promised, or none. */
    dueDay: () => (chance(0.3) ? addDays(shopDay(new Date()), whole(9)) : null),
    payment: () =>
      pick([
        ...[null, null, null],
        { method: 'online', bank: pick(['HBL', 'JazzCash', 'Easypaisa']) },
        { method: 'cheque', bank: 'UBL' },
      ]),
    fromAbroad,
    party: async () => pick(await list(sql`select id from party where ${here} order by name`)).id,
    account: async () => pick(await list(sql`select id from cash_account where ${here} order by name`)).id,
    /** Now and then any unit at all, so that what must be refused is tried too. */
    unit: (which: Sql = sql`status = 'in_stock'`) =>
      one<{ id: string; imei1: string; cost_paisa: number; reserved_party_id: string | null }>(sql`
        select id, imei1, cost_paisa, reserved_party_id from device
        where ${here} and ${chance(0.1) ? sql`true` : which} order by imei1, status`),
    item: async () =>
      pick(
        await list<{ id: string; name: string; qty: number; avg_cost_paisa: number }>(sql`
          select id, name, qty, avg_cost_paisa from item where ${here} order by name, sku`),
      ),

    /** By whoever is at the counter. `late`: it may have waited on his phone for days. */
    byAnybody: (address: Write, content: object = {}, { late = false } = {}) =>
      send(
        pick([branch.owner, branch.manager, branch.salesman, branch.salesman, branch.technician]),
        address,
        content,
        {
          ...(late &&
            chance(0.2) && { 'x-made-at': new Date(Date.now() - whole(3) * 86_400_000).toISOString() }),
        },
      ),
    byManager: (address: Write, content: object = {}) =>
      send(pick([branch.owner, branch.manager]), address, content),
    read: <Body>(path: string) => expectOk<Body>(branch.owner.get(path)),
  }

  /** Never a 500, a refusal in both languages, and a lost answer asked for again is the same answer. */
  async function send(user: TestUser, address: Write, content: object, more: object = {}): Promise<Answer> {
    const headers = { 'idempotency-key': randomUUID(), ...more }
    const answer = await ask(user, address, content, headers)
    const story = `${address} ${JSON.stringify(content)}\n${JSON.stringify(answer.body)}`
    expect(answer.status, story).toBeLessThan(500)
    if (answer.status >= 400) {
      expect(answer.body.error.message_en, story).toMatch(/^[^{}]+$/)
      expect(answer.body.error.message_ur, story).toMatch(/^[^{}]*\p{Script=Arabic}[^{}]*$/u)
    } else if (address.startsWith('POST') && chance(0.1))
      expect((await ask(user, address, content, headers)).body, story).toEqual(answer.body)
    return answer
  }

  return till
}
export type Till = ReturnType<typeof openTill>

/** Khatas and money accounts, by name. */
export async function readBalances(till: Till) {
  const rows = await till.list<{ name: string; paisa: number }>(sql`
    select name, balance_paisa as paisa from cash_account where ${till.here}
    union all select name, balance_paisa from party where ${till.here}`)
  return new Map(rows.map(({ name, paisa }) => [name, paisa]))
}

/** The content fills the gaps of the address, and the rest is the body: `parts` by itself. */
export function ask(user: TestUser, address: Write, content: object, headers: Record<string, string> = {}) {
  const [method, pattern] = address.split(' ') as [string, string]
  const body: Record<string, unknown> = { ...content }
  const path = pattern.replace(/:(\w+)/g, (_, name) => {
    const value = String(body[name])
    delete body[name]
    return value
  })
  if (method === 'DELETE') return user.delete(path, headers)
  return user[method.toLowerCase() as 'post'](
    path,
    method === 'PUT' && body.parts ? body.parts : body,
    headers,
  )
}
