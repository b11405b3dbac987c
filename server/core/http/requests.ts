import type { z } from 'zod'
import type { Address, file } from '../../../contract/answers.ts'
import { type Api, api } from '../../../contract/api.ts'
import type { Day } from '../../../contract/days.ts'
import type { Method } from '../../../contract/paths.ts'
import { managers, manages } from '../../../contract/users/roles.ts'
import type { Role } from '../../../contract/users/users.ts'
import type { OtherGoods } from '../../../contract/words/other-goods.ts'
import type { Database, Transaction } from '../database/database.ts'
import type { DeferredAnswer, FileAnswer, JsonAnswer } from './answers.ts'
import type { Refusal } from './refusal.ts'

/** The routes of one subject, below `/api/v1`. What each takes and answers stands in `contract/api.ts`. */
export function defineRoutes(declare: (on: Routes) => void): Endpoint[] {
  const endpoints: Endpoint[] = []
  const add = (method: Method) => (path: string, route: AnyRoute, rule: Endpoint['rule']) =>
    void endpoints.push({ method, path, address: api[`${method} ${path}` as keyof Api], route, rule })
  const routes = {
    get: add('GET'),
    post: add('POST'),
    put: add('PUT'),
    patch: add('PATCH'),
    delete: add('DELETE'),
  }
  declare(routes as Routes)
  return endpoints
}

interface Route<A extends Visitor, Request> {
  who: Who<A>
  /**
   * Honours `Idempotency-Key`: the same key with the same content has one effect, and gets the first answer again. With
   * `ownTransactions` the rule calls `asker.keepAnswer` in the last of them.
   */
  once?: true
  /** A write that leaves no activity entry. Every other one must call `logActivity`, or it fails. */
  quiet?: true
  /**
   * The rule does the real write in order to tell what it would change. It waits its turn like a write, also behind a GET,
   * and nothing that it wrote is kept.
   */
  preview?: true
  /**
   * A new sale, purchase, payment or expense, which may have waited on a phone for days. Only here `asker.at` and
   * `asker.day` follow the device's clock, and only as far as the books allow (books/days.ts), and `asker.user` may be
   * another than the one who is signed in: its maker.
   */
  late?: true
  /** Also while this machine's clock stands before the last entry. */
  onAnyClock?: true
  /** The browser then drops what it has kept of this site's answers. */
  endsSession?: true
  /** Needs much memory, and waits for one of a few places (export-queue.ts). Whatever offers `format=xlsx` does so unasked. */
  heavy?: true
  /** Takes a picture or file (a multipart part `file`) of at most so many megabytes. */
  uploadMegabytes?: number
  /**
   * What has to wait for something else before the transaction opens: hashing a PIN, reading a workbook. The rule is given
   * its result as a fourth value. A request whose key was answered before does not come here again.
   */
  before?: (database: Database, asker: A, request: Request) => Promise<unknown>
  /**
   * The rule is given the database and opens its transactions itself: for work that waits for something else between
   * them (the disk, another server).
   */
  ownTransactions?: true
  /** Reads years, such as a list for a file: on the embedded database it goes on when a till saves something meanwhile. */
  ofYears?: true
}

/** Who may make a request. The role is the one that the database holds at that moment. */
export interface Who<A extends Visitor> {
  needs: 'nothing' | 'signIn' | 'shop' | 'provider'
  roles?: Role[]
  /** Only for the type of the asker that the rule is given. */
  asker?: A
}
export const anonymous: Who<Visitor> = { needs: 'nothing' }
/** Signed in, with a shop or without one. */
export const signedIn: Who<SignedIn> = { needs: 'signIn' }
/** The software provider's own staff. No role in any shop gives this right. */
export const provider: Who<SignedIn> = { needs: 'provider' }
export const shopStaff: Who<Asker> = { needs: 'shop' }
export const ownerOrManager: Who<Asker> = { needs: 'shop', roles: managers }
export const owner: Who<Asker> = { needs: 'shop', roles: ['owner'] }

export const canManage = ({ user }: Pick<SignedIn, 'user'>) => manages(user.role)

export interface Visitor {
  /** The phone or computer he uses. `key` names the browser profile; files and documents are asked for without it. */
  browser: { key: string | null; agent: string | null; ip: string }
  /** The host, with its port, in the address by which he reached this server. */
  host: string
  /** What he shows of his sign-in, looked at or not. */
  token: string | null
  /** The moment at which the request counts: now, unless its route is `late`. */
  at: Date
  /** The shop's day of that moment. */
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
  /** What the shop trades when it trades no phones: its papers and refusals speak of that. */
  goods?: OtherGoods | undefined
  /** On a `late` route: who sent it, where `user` made it on a device and another one is signed in there by now. */
  sender?: SignedIn['user']
  /** On a `late` route: when the device says that it was made, whether the books take that day or not. */
  madeAt?: Date
  /** Old bills brought in from a sheet are no news: no message is written about them. */
  tellsNobody?: true
  /** Set by `logActivity`. */
  hasLogged?: true
  /** Keeps the answer for a repeated request: in the transaction with which the work is whole. */
  keepAnswer?: (tx: Transaction, answer: unknown) => Promise<unknown>
}

/** A file that came with the request; `fields` are the texts sent beside it. */
export interface Upload {
  name: string
  bytes: Buffer
  fields: Record<string, string>
}

/** All that was sent to an address, in one record: the values in the path, the query and the body as their schemas give them. */
export type RequestTo<Name extends keyof Api> = PathValues<Name> &
  (Api[Name] extends { query: infer Query extends z.ZodType } ? z.output<Query> : unknown) &
  (Api[Name] extends { body: infer Body extends z.ZodType } ? z.output<Body> : unknown)

/** The subject's own rule: check, compute, save. What it returns is the answer. */
type Rule<Name extends keyof Api, R> = (
  work: R extends { ownTransactions: true } ? Database : Transaction,
  asker: R extends { who: Who<infer A> } ? A : never,
  request: RequestTo<Name> & (R extends { uploadMegabytes: number } ? { file: Upload } : unknown),
  prepared: R extends { before: (...given: never) => Promise<infer Prepared> } ? Prepared : undefined,
) => Promise<Result<Api[Name]> | Refusal>

type Result<At> = At extends { answer: typeof file }
  ? FileAnswer | DeferredAnswer
  : At extends { answer: infer Answer extends z.ZodType }
    ? z.output<Answer> | JsonAnswer
    : // biome-ignore lint/suspicious/noConfusingVoidType: a rule that returns nothing
      void

/** `/parties/:id/units` brings `{ id: string }`; names in the path that end in `id` are checked to be ids. */
type PathValues<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { [K in Name]: string } & PathValues<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? { [K in Name]: string }
    : Path extends `${string}/*`
      ? { '*': string }
      : unknown

// biome-ignore lint/suspicious/noExplicitAny: a route of any asker and request
export type AnyRoute = Route<any, any>

type PathsOf<M extends Method, Name = keyof Api> = Name extends `${M} ${infer Path}` ? Path : never
type Declare<M extends Method> = <
  const Path extends PathsOf<M>,
  // biome-ignore lint/suspicious/noExplicitAny: the asker is the one that `who` names
  const R extends Route<any, RequestTo<`${M} ${Path}` & keyof Api> & { file: Upload }>,
>(
  path: Path,
  route: R,
  rule: Rule<`${M} ${Path}` & keyof Api, R>,
) => void
type Routes = { [M in Method as Lowercase<M>]: Declare<M> }

export interface Endpoint {
  method: Method
  path: string
  address: Address
  route: AnyRoute
  rule: (work: never, asker: never, request: never, prepared: never) => Promise<unknown>
}
