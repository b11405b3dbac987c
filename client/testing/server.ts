import { expect, onTestFinished, vi } from 'vitest'
// biome-ignore lint/style/noRestrictedImports: for tests only, no screen carries it
import { z } from 'zod'
import { file, type RouteContract } from '../../contract/answers.ts'
import { type Api, api } from '../../contract/api.ts'
import { stateTokenFields } from '../../contract/state-tokens.ts'
import type { Me } from '../../contract/users/users.ts'
import { setOnline } from '../foundation/connection/online.ts'
import { useSession } from '../foundation/connection/session.ts'
import { emptyValueOf } from './blank.ts'
import { shopSettings } from './records.ts'

export interface MockRequest {
  /** The route as `contract/api.ts` names it, such as `GET /parties/:id`. */
  address: keyof Api
  method: string
  /** The path of the request, with its query. */
  path: string
  params: Record<string, string>
  query: Record<string, string>
  headers: Record<string, string>
  // biome-ignore lint/suspicious/noExplicitAny: tests read what they sent themselves
  body: any
}

/** For each route: the answer, a `refusal`, or a function that returns one of them. */
export type MockAnswers = {
  [Name in keyof Api]?: Reply<Name> | ((request: MockRequest) => Reply<Name> | Promise<Reply<Name>>)
}
type Reply<Name extends keyof Api> =
  | (Api[Name] extends { answer: infer Answer extends z.ZodType } ? z.output<Answer> : never)
  | MockRefusal
  | undefined

/**
 * Replaces the server, and returns the list of received requests: `mockServer({ 'GET /parties/:id': aParty() })`.
 *
 * All other routes use `fallback`, or return an empty answer. The test fails if a request or an answer doesn't match the
 * contract.
 */
export function mockServer(
  answers: MockAnswers = {},
  fallback?: (request: MockRequest) => MockRefusal | undefined | Promise<MockRefusal | undefined>,
): MockRequest[] {
  const requests: MockRequest[] = []
  // Report wrong requests only at the end of the test. Before that, the screen would catch the error and show it as a normal
  // failure.
  const faults: string[] = []
  onTestFinished(() => expect(faults, 'requests and answers that don’t match contract/api.ts').toEqual([]))

  setOnline(true)
  vi.stubGlobal('fetch', async (path: string, init: RequestInit = {}) => {
    const request = readRequest(String(path), init)
    if (!request) {
      faults.push(`The server has no ${init.method ?? 'GET'} ${path}`)
      return new Response(null, { status: 404 })
    }
    requests.push(request)
    const tokenField = stateTokenFields[request.address as keyof typeof stateTokenFields]
    if (
      tokenField &&
      !(tokenField in { ...request.query, ...request.body }) &&
      !(request.body instanceof FormData)
    )
      faults.push(`${request.address} doesn't say what its user has seen (${tokenField})`)
    const mockAnswer = answers[request.address] ?? fallback
    const reply = typeof mockAnswer === 'function' ? await mockAnswer(request) : mockAnswer
    if (reply instanceof MockRefusal)
      return new Response(JSON.stringify(reply.body), { status: reply.status })

    const { answer }: RouteContract = api[request.address]
    if (answer === file) return new Response('')
    const text = JSON.stringify(
      reply === undefined && answer ? (defaultAnswers[request.address] ?? emptyValueOf(answer)) : reply,
    )
    const { error } = (answer ?? z.undefined()).safeParse(text && JSON.parse(text))
    if (error) faults.push(`${request.address} can't answer ${text}\n${z.prettifyError(error)}`)
    return new Response(text, { status: answer ? 200 : 204 })
  })
  vi.stubGlobal('XMLHttpRequest', MockUploadRequest)
  return requests
}

/** Replaces `XMLHttpRequest`, which the client uses for uploads, and gets its answers from the mocked `fetch`. */
class MockUploadRequest {
  upload = {}
  status = 0
  responseText = ''
  onload = () => {}
  onerror = () => {}
  onabort = () => {}
  onloadend = () => {}
  fetchArguments: [string, RequestInit & { headers: Record<string, string> }] = ['', { headers: {} }]
  open(method: string, address: string) {
    this.fetchArguments = [address, { method, headers: {} }]
  }
  setRequestHeader(name: string, value: string) {
    this.fetchArguments[1].headers[name] = value
  }
  abort() {
    this.onabort()
    this.onloadend()
  }
  async send(body: FormData) {
    const answer = await fetch(this.fetchArguments[0], { ...this.fetchArguments[1], body }).catch(
      () => undefined,
    )
    if (answer) Object.assign(this, { status: answer.status, responseText: await answer.text() })
    if (answer) this.onload()
    else this.onerror()
    this.onloadend()
  }
}

/** Routes whose answer isn't empty even in a new shop. */
const defaultAnswers: MockAnswers = {
  'GET /shops/current': shopSettings(),
  'GET /security': {
    rules: { device_approval: false, hours_on: false, hours_from: '09:00', hours_to: '23:00' },
    devices: [],
    pending: 0,
  },
}

/** Simulates a lost connection, as the answer of one route or as the `fallback` of `mockServer`. */
export const dropConnection = (): never => {
  throw new TypeError('Failed to fetch')
}

class MockRefusal {
  readonly status: number
  readonly body: unknown
  constructor(status: number, body: unknown) {
    this.status = status
    this.body = body
  }
}

/**
 * Creates an error answer of the server, with the message "English <code>". Without a code, the answer has only a status, like
 * the error of a proxy.
 */
export const refusal = (status: number, code?: string, details?: unknown) =>
  new MockRefusal(
    status,
    code && { error: { code, message_en: `English ${code}`, message_ur: `اردو ${code}`, details } },
  )

// Fixed paths match first, as on the server: `/expenses/categories` must not match `/expenses/:id`.
const sortKey = (address: string) =>
  address.replace(/\/([:*])?[^/]*/g, (_, placeholder) => (placeholder ? '1' : '0'))
const routes = (Object.keys(api) as (keyof Api)[])
  .sort((a, b) => sortKey(a).localeCompare(sortKey(b)))
  .map((address) => {
    const pathPattern = address.replace(' ', ' /api/v1').replace(/:(\w+)/g, '(?<$1>[^/]+)')
    return { address, pattern: new RegExp(`^${pathPattern.replace('*', '.+')}$`) }
  })

function readRequest(path: string, { method = 'GET', headers, body }: RequestInit): MockRequest | undefined {
  const { pathname, searchParams } = new URL(path, 'http://shop')
  const methodAndPath = `${method} ${pathname}`
  const route = routes.find(({ pattern }) => pattern.test(methodAndPath))
  return (
    route && {
      address: route.address,
      method,
      path,
      params: { ...route.pattern.exec(methodAndPath)?.groups },
      query: Object.fromEntries(searchParams),
      headers: { ...(headers as Record<string, string>) },
      body: typeof body === 'string' ? JSON.parse(body) : body,
    }
  )
}

/** Signs in a user. Default: the owner of one shop. */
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
