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

/** One kind of action of the staff. Returns the server's answer, or `undefined` if there was no record to act on. */
export type Deed = (till: Till) => Promise<(Answer & { undo?: () => Promise<Answer> }) | undefined>
/** The deeds by name. The higher the weight, the more often a deed happens. */
export type Deeds = Record<string, [weight: number, deed: Deed]>

export interface Branch {
  id: string
  owner: TestUser
  manager: TestUser
  salesman: TestUser
  technician: TestUser
}

export const reason = 'a slip of the hand'

/** A payment from abroad that is worth this many rupees, or up to one rupee more. */
export const fromAbroad = (rupees: number) => ({
  ...{ method: 'remittance', currency: 'AED', country: 'UAE', sender_name: 'Imran', rate: 76.35 },
  foreign_amount: Math.ceil((rupees / 76.35) * 100) / 100,
})

/** Creates what deeds work with: the users of one branch, random choices, and queries for the branch's records. */
export function openTill(
  branch: Branch,
  other: Branch,
  { random, pick }: ReturnType<typeof createSeededRandom>,
) {
  const chance = (share: number) => random() < share
  const integer = (max: number) => 1 + Math.floor(random() * max)

  /** Queries must sort their rows, so that the same seed picks the same rows again. */
  const list = async <Row extends object = { id: string }>(query: Sql) =>
    (await testApp()).database.snapshot((tx) => tx.list<Row>(query))
  /** Picks a random row, usually one of the last three, so that several deeds affect the same record. */
  const pickRow = async <Row extends object = { id: string }>(query: Sql): Promise<Row | undefined> => {
    const rows = await list<Row>(query)
    return pick(chance(0.7) ? rows.slice(-3) : rows)
  }
  const inBranchSql = sql`shop_id = ${branch.id}`

  const till = {
    ...branch,
    other,
    inBranchSql,
    pick,
    chance,
    integer,
    list,
    pickRow,
    /** A random amount of up to this many rupees, often with paisa. */
    amount: (max: number) => toRupees(integer(max) * 100 + pick([0, 0, 50, 33, 1])),
    /** Nothing, all, or a random part of an amount. */
    randomPart: (paisa: number) => toRupees(pick([0, paisa, paisa, Math.floor(paisa * random())])),
    pickSome: <Item>(items: Item[]) => {
      const firstChoice = pick(items)
      return items.filter((item) => item === firstChoice || chance(0.4))
    },
    pastDay: () => addDays(shopDay(new Date()), -integer(4)),
    dueDay: () => (chance(0.3) ? addDays(shopDay(new Date()), integer(9)) : null),
    payment: () =>
      pick([
        ...[null, null, null],
        { method: 'online', bank: pick(['HBL', 'JazzCash', 'Easypaisa']) },
        { method: 'cheque', bank: 'UBL' },
      ]),
    fromAbroad,
    pickParty: async () => pick(await list(sql`select id from party where ${inBranchSql} order by name`)).id,
    pickAccount: async () =>
      pick(await list(sql`select id from cash_account where ${inBranchSql} order by name`)).id,
    /** A random unit that matches the condition. Sometimes it doesn't match, to try requests that the server must refuse. */
    pickUnit: (filter: Sql = sql`status = 'in_stock'`) =>
      pickRow<{ id: string; imei1: string; cost_paisa: number; reserved_party_id: string | null }>(sql`
        select id, imei1, cost_paisa, reserved_party_id from device
        where ${inBranchSql} and ${chance(0.1) ? sql`true` : filter} order by imei1, barcode`),
    pickItem: async () =>
      pick(
        await list<{ id: string; name: string; qty: number; avg_cost_paisa: number }>(sql`
          select id, name, qty, avg_cost_paisa from item where ${inBranchSql} order by name, sku`),
      ),

    /** Sends a request as a random user. `late`: sometimes as a late write that was made up to three days ago. */
    byAnybody: (route: Write, content: object = {}, { late = false } = {}) =>
      send(
        pick([branch.owner, branch.manager, branch.salesman, branch.salesman, branch.technician]),
        route,
        content,
        {
          ...(late &&
            chance(0.2) && { 'x-made-at': new Date(Date.now() - integer(3) * 86_400_000).toISOString() }),
        },
      ),
    byManager: (route: Write, content: object = {}) =>
      send(pick([branch.owner, branch.manager]), route, content),
    read: <Body>(path: string) => expectOk<Body>(branch.owner.get(path)),
  }

  /**
   * Sends a request and checks the answer. The server must never fail with 500, a refusal must have a text in both languages, and
   * a repeated request must get the same answer.
   */
  async function send(
    user: TestUser,
    route: Write,
    content: object,
    extraHeaders: object = {},
  ): Promise<Answer> {
    const headers = { 'idempotency-key': randomUUID(), ...extraHeaders }
    const answer = await sendWrite(user, route, content, headers)
    const requestAndAnswer = `${route} ${JSON.stringify(content)}\n${JSON.stringify(answer.body)}`
    expect(answer.status, requestAndAnswer).toBeLessThan(500)
    if (answer.status >= 400) {
      expect(answer.body.error.message_en, requestAndAnswer).toMatch(/^[^{}]+$/)
      expect(answer.body.error.message_ur, requestAndAnswer).toMatch(/^[^{}]*\p{Script=Arabic}[^{}]*$/u)
    } else if (route.startsWith('POST') && chance(0.1))
      expect((await sendWrite(user, route, content, headers)).body, requestAndAnswer).toEqual(answer.body)
    return answer
  }

  return till
}
export type Till = ReturnType<typeof openTill>

/** Reads the balances in paisa, by the names of the parties and money accounts. */
export async function readBalances(till: Till) {
  const rows = await till.list<{ name: string; paisa: number }>(sql`
    select name, balance_paisa as paisa from cash_account where ${till.inBranchSql}
    union all select name, balance_paisa from party where ${till.inBranchSql}`)
  return new Map(rows.map(({ name, paisa }) => [name, paisa]))
}

/** Sends a request. Values from `content` fill the placeholders in the URL, and the rest is the body. */
export function sendWrite(
  user: TestUser,
  route: Write,
  content: object,
  headers: Record<string, string> = {},
) {
  const [method, pattern] = route.split(' ') as [string, string]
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
