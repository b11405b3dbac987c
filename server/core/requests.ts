import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { Role } from '../../contract/people.ts'
import type { Database, Transaction } from './database.ts'

/** The routes of one subject, below `/api/v1`. `app.ts` puts the subjects together. */
export function subject(declare: (on: Routes) => void): Endpoint[] {
  const endpoints: Endpoint[] = []
  const add =
    (method: Method): Declare =>
    (path, route, rule) =>
      void endpoints.push({ method, path, route, rule })
  declare({ get: add('GET'), post: add('POST'), put: add('PUT'), patch: add('PATCH'), delete: add('DELETE') })
  return endpoints
}

interface Route<A extends Visitor, Query extends z.ZodType, Body extends z.ZodType> {
  who: Who<A>
  query?: Query
  body?: Body
  /** Honours `Idempotency-Key`: the same key with the same content has one effect, and gets the first answer again. */
  once?: true
  /** A write that leaves no activity entry. Every other one must call `note`, or it fails. */
  quiet?: true
  /** Takes a picture or file (a multipart part `file`) of at most so many megabytes. */
  uploadMegabytes?: number
  /**
   * The rule is given the database and opens its transactions itself: for work that waits for something else
   * (hashing a password, the disk, another server), which must not hold a connection meanwhile.
   */
  ownTransactions?: true
}

/** Who may make a request. The role is the one that the database holds at that moment. */
interface Who<A extends Visitor> {
  needs: 'nothing' | 'signIn' | 'shop'
  roles?: Role[]
  /** Only for the type of the asker that the rule is given. */
  asker?: A
}
export const anyone: Who<Visitor> = { needs: 'nothing' }
/** Signed in, with a shop or without one. */
export const signedIn: Who<SignedIn> = { needs: 'signIn' }
export const everyone: Who<Asker> = { needs: 'shop' }
export const ownerOrManager: Who<Asker> = { needs: 'shop', roles: ['owner', 'manager'] }
export const owner: Who<Asker> = { needs: 'shop', roles: ['owner'] }

export const mayManage = (asker: Asker) => asker.user.role === 'owner' || asker.user.role === 'manager'

export interface Visitor {
  /** The phone or computer he uses. `key` names the browser profile; files and documents are asked for without it. */
  device: { key: string | null; agent: string | null; ip: string }
  /** The host, with its port, in the address by which he reached this server. */
  host: string
  /** What he shows of his sign-in, looked at or not. */
  token: string | null
  /** When the write was made: now, or earlier when it waited on a phone without a connection. */
  at: Date
  /** The shop's day on which it counts. */
  day: Day
}

export interface SignedIn extends Visitor {
  user: { id: string; name: string; phone: string; role: Role; is_superuser: boolean }
  signInId: string
  /** The shop he names, when he may work in it. */
  shop?: string
}

/** A user at work in one of his shops. */
export interface Asker extends SignedIn {
  shop: string
  business: string
  /** Set by `note`. */
  hasNoted?: true
}

/** A file that came with the request; `fields` are the texts sent beside it. */
export interface Upload {
  name: string
  bytes: Buffer
  fields: Record<string, string>
}

/** The subject's own rule: check, compute, save. What it returns is the answer; nothing is answered as 204. */
type Rule<Path extends string, R> = (
  work: R extends { ownTransactions: true } ? Database : Transaction,
  asker: R extends { who: Who<infer A> } ? A : never,
  request: RequestOf<Path, R>,
) => Promise<unknown>

/** All that was sent, in one record: the values in the path, the query and the body as their schemas give them. */
type RequestOf<Path extends string, R> = PathValues<Path> &
  Content<R extends { query: infer Query } ? Query : unknown> &
  Content<R extends { body: infer Body } ? Body : unknown> &
  (R extends { uploadMegabytes: number } ? { file: Upload } : unknown)

/** `/parties/:id/units` brings `{ id: string }`; names in the path that end in `id` are checked to be ids. */
type PathValues<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { [K in Name]: string } & PathValues<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? { [K in Name]: string }
    : Path extends `${string}/*`
      ? { '*': string }
      : unknown

type Content<Schema> = Schema extends z.ZodType ? z.output<Schema> : unknown

// biome-ignore lint/suspicious/noExplicitAny: a route of any asker, query and body
export type AnyRoute = Route<any, any, any>

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
type Declare = <const Path extends string, const R extends AnyRoute>(
  path: Path,
  route: R,
  rule: Rule<Path, R>,
) => void
type Routes = Record<Lowercase<Method>, Declare>

export interface Endpoint {
  method: Method
  path: string
  route: AnyRoute
  rule: (work: never, asker: never, request: never) => Promise<unknown>
}
