import { vi } from 'vitest'
import type { Me } from '../../contract/users/users.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { useSession } from '../foundation/connection/session.ts'

export interface Asked {
  method: string
  path: string
  headers: Record<string, string>
  // biome-ignore lint/suspicious/noExplicitAny: tests read what they sent themselves
  body: any
}
/** A status, alone or with a body; nothing stands for 200 without a body. */
type Reply = number | [status: number, body: unknown] | undefined

/** Stands in for the server: gives each request its answer and keeps what was asked. `noAnswer` cuts the connection. */
export function serve(reply: (asked: Asked) => Reply | Promise<Reply>): Asked[] {
  const requests: Asked[] = []
  useOutbox.getState().setOnline(true)
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit = {}) => {
    const asked = {
      method,
      path: String(url),
      headers: { ...(headers as Record<string, string>) },
      body: typeof body === 'string' ? JSON.parse(body) : body,
    }
    requests.push(asked)
    const answer = (await reply(asked)) ?? 200
    const [status, content] = typeof answer === 'number' ? [answer, undefined] : answer
    return new Response(content === undefined ? null : JSON.stringify(content), { status })
  })
  return requests
}

export const noAnswer = (): never => {
  throw new TypeError('Failed to fetch')
}

export const refusal = (status: number, code: string): [number, unknown] => [
  status,
  { error: { code, message_en: `English ${code}`, message_ur: `اردو ${code}` } },
]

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
