import { expect, onTestFinished, vi } from 'vitest'
// biome-ignore lint/style/noRestrictedImports: for tests only, no screen carries it
import { z } from 'zod'
import { type Address, file } from '../../contract/answers.ts'
import { type Api, api } from '../../contract/api.ts'
import { stateTokenFields } from '../../contract/state-tokens.ts'
import type { Me } from '../../contract/users/users.ts'
import { setOnline } from '../foundation/connection/online.ts'
import { useSession } from '../foundation/connection/session.ts'
import { emptyValueOf } from './blank.ts'
import { shopSettings } from './records.ts'

export interface MockRequest {
  /** The row of `contract/api.ts`, such as `GET /parties/:id`. */
  address: keyof Api
  method: string
  /** As it was sent, with its query. */
  path: string
  params: Record<string, string>
  query: Record<string, string>
  headers: Record<string, string>
  // biome-ignore lint/suspicious/noExplicitAny: tests read what they sent themselves
  body: any
}

/** By address: the answer, a `refusal`, or a function that gives one of them. */
export type MockAnswers = {
  [Name in keyof Api]?: Reply<Name> | ((asked: MockRequest) => Reply<Name> | Promise<Reply<Name>>)
}
type Reply<Name extends keyof Api> =
  | (Api[Name] extends { answer: infer Answer extends z.ZodType } ? z.output<Answer> : never)
  | Refused
  | undefined

/**
 * Stands in for the server, and keeps what was asked: `mockServer({ 'GET /parties/:id': aParty() })`. The table is read at each
 * request, so a test may change it on the way. What it leaves open goes to `otherwise`, or is answered as emptily as the
 * contract allows. An address that the server doesn't have, or an answer that it could not give, fails the test.
 */
export function mockServer(
  answers: MockAnswers = {},
  otherwise?: (asked: MockRequest) => Refused | undefined | Promise<Refused | undefined>,
): MockRequest[] {
  const requests: MockRequest[] = []
  // A screen catches what a request throws, and shows it as any other failure: so they are told at the end.
  const faults: string[] = []
  onTestFinished(() => expect(faults, 'against contract/api.ts').toEqual([]))

  setOnline(true)
  vi.stubGlobal('fetch', async (path: string, init: RequestInit = {}) => {
    const asked = readRequest(String(path), init)
    if (!asked) {
      faults.push(`The server has no ${init.method ?? 'GET'} ${path}`)
      return new Response(null, { status: 404 })
    }
    requests.push(asked)
    const seen = stateTokenFields[asked.address as keyof typeof stateTokenFields]
    if (seen && !(seen in { ...asked.query, ...asked.body }) && !(asked.body instanceof FormData))
      faults.push(`${asked.address} doesn't say what its user has seen (${seen})`)
    const given = answers[asked.address] ?? otherwise
    const reply = typeof given === 'function' ? await given(asked) : given
    if (reply instanceof Refused) return new Response(JSON.stringify(reply.body), { status: reply.status })

    const { answer }: Address = api[asked.address]
    if (answer === file) return new Response('')
    const text = JSON.stringify(
      reply === undefined && answer ? (usual[asked.address] ?? emptyValueOf(answer)) : reply,
    )
    const { error } = (answer ?? z.undefined()).safeParse(text && JSON.parse(text))
    if (error) faults.push(`${asked.address} can't answer ${text}\n${z.prettifyError(error)}`)
    return new Response(text, { status: answer ? 200 : 204 })
  })
  vi.stubGlobal('XMLHttpRequest', WatchedRequest)
  return requests
}

/** As `fetch`, for what watches how far it has come. */
class WatchedRequest {
  upload = {}
  status = 0
  responseText = ''
  onload = () => {}
  onerror = () => {}
  onabort = () => {}
  onloadend = () => {}
  sent: [string, RequestInit & { headers: Record<string, string> }] = ['', { headers: {} }]
  open(method: string, address: string) {
    this.sent = [address, { method, headers: {} }]
  }
  setRequestHeader(name: string, value: string) {
    this.sent[1].headers[name] = value
  }
  abort() {
    this.onabort()
    this.onloadend()
  }
  async send(body: FormData) {
    const answer = await fetch(this.sent[0], { ...this.sent[1], body }).catch(() => undefined)
    if (answer) Object.assign(this, { status: answer.status, responseText: await answer.text() })
    if (answer) this.onload()
    else this.onerror()
    this.onloadend()
  }
}

/** Where even a new shop has more to say than nothing. */
const usual: MockAnswers = {
  'GET /shops/current': shopSettings(),
  'GET /security': {
    rules: { device_approval: false, hours_on: false, hours_from: '09:00', hours_to: '23:00' },
    devices: [],
    pending: 0,
  },
}

/** Cuts the connection: at one address, or as `otherwise` at all. */
export const dropConnection = (): never => {
  throw new TypeError('Failed to fetch')
}

class Refused {
  readonly status: number
  readonly body: unknown
  constructor(status: number, body: unknown) {
    this.status = status
    this.body = body
  }
}

/** Reads "English code" on the screen. Without a code it is a bare status, as from a proxy on the way. */
export const refusal = (status: number, code?: string, details?: unknown) =>
  new Refused(
    status,
    code && { error: { code, message_en: `English ${code}`, message_ur: `اردو ${code}`, details } },
  )

// As on the server, a fixed step goes before one that takes a value: `/expenses/categories` is no expense.
const rank = (address: string) =>
  address.replace(/\/([:*])?[^/]*/g, (_, takesValue) => (takesValue ? '1' : '0'))
const routes = (Object.keys(api) as (keyof Api)[])
  .sort((a, b) => rank(a).localeCompare(rank(b)))
  .map((address) => {
    const steps = address.replace(' ', ' /api/v1').replace(/:(\w+)/g, '(?<$1>[^/]+)')
    return { address, pattern: new RegExp(`^${steps.replace('*', '.+')}$`) }
  })

function readRequest(path: string, { method = 'GET', headers, body }: RequestInit): MockRequest | undefined {
  const { pathname, searchParams } = new URL(path, 'http://shop')
  const line = `${method} ${pathname}`
  const route = routes.find(({ pattern }) => pattern.test(line))
  return (
    route && {
      address: route.address,
      method,
      path,
      params: { ...route.pattern.exec(line)?.groups },
      query: Object.fromEntries(searchParams),
      headers: { ...(headers as Record<string, string>) },
      body: typeof body === 'string' ? JSON.parse(body) : body,
    }
  )
}

/** Signs a user in: the owner of one shop, unless told otherwise. */
export function signIn(user: Partial<Me['user']> = {}, shops = ['shop']) {
  const tokens = { access_token: 'access 1', refresh_token: 'refresh 1' }
  useSession.getState().setSession(tokens, {
    user: {
      id: 'bilal',
      name: 'Bilal',
      phone: '03001234567',
      role: 'owner',
      has_pin: false,
      is_superuser: false,
      ...user,
    },
    shops: shops.map((id) => ({
      id,
      name: id,
      name_ur: null,
      city: null,
      currency: { symbol: 'Rs.', position: 'before', decimals: 0 },
    })),
    plan: { modules: null },
  })
}
