import type { z } from 'zod'
import type { file, RouteContract } from '../../../contract/answers.ts'
import { type Api, api } from '../../../contract/api.ts'
import type { Day } from '../../../contract/days.ts'
import type { Method } from '../../../contract/paths.ts'
import { isManagerRole, managerRoles } from '../../../contract/users/roles.ts'
import type { TradeLines } from '../../../contract/users/trade-lines.ts'
import type { Role } from '../../../contract/users/users.ts'
import type { Database, Transaction } from '../database/database.ts'
import type { DeferredAnswer, FileAnswer, JsonAnswer } from './answers.ts'
import type { Refusal } from './refusal.ts'

/**
 * Declares the routes of one subject below `/api/v1`. The function that answers a route is called its *handler*. `contract/api.ts`
 * has the requests and answers.
 */
export function defineRoutes(declare: (on: Routes) => void): Endpoint[] {
  const endpoints: Endpoint[] = []
  const register = (method: Method) => (path: string, route: AnyRoute, handler: Endpoint['handler']) =>
    void endpoints.push({ method, path, contract: api[`${method} ${path}` as keyof Api], route, handler })
  const routes = {
    get: register('GET'),
    post: register('POST'),
    put: register('PUT'),
    patch: register('PATCH'),
    delete: register('DELETE'),
  }
  declare(routes as Routes)
  return endpoints
}

interface Route<A extends Visitor, Request> {
  who: AccessRule<A>
  /**
   * Supports the idempotency key: a repeated request has one effect, and gets the first answer again. With `ownTransactions`, the
   * handler must call `asker.saveAnswer` in its last transaction.
   */
  idempotent?: true
  /** A write without an activity entry. All other writes must call `logActivity`, or they fail. */
  unlogged?: true
  /** The route shows what a write would change: it makes the write, and the gate then rolls it back. */
  preview?: true
  /**
   * The route accepts late writes. `asker.at` and `asker.day` are then the time on the device, unless that day was closed since
   * (`books/days.ts`).
   */
  acceptsLateWrites?: true
  /** Allowed even if the machine's clock is behind the last saved entry, or its disk is full. */
  skipsClockAndDiskCheck?: true
  /** Tells the browser to delete its cached answers. */
  endsSession?: true
  /** The route needs much memory, so only a few such requests run at the same time (`export-queue.ts`). */
  needsMuchMemory?: true
  /** Accepts a picture or file (the multipart part `file`) up to this size. */
  uploadMegabytes?: number
  /**
   * Slow work that is done before the transaction begins, such as hashing a PIN or reading a workbook. The handler gets its result
   * as fourth argument.
   */
  prepare?: (database: Database, asker: A, request: Request) => Promise<unknown>
  /**
   * The handler gets the database instead of a transaction. It opens its own short transactions, and waits for the disk or another
   * server between them.
   */
  ownTransactions?: true
  /** The route reads years of data. Unlike other long reads, it doesn't start again if something is saved meanwhile. */
  toleratesChanges?: true
}

/** Who may use a route. The role is read from the database with each request. */
export interface AccessRule<A extends Visitor> {
  needs: 'nothing' | 'signIn' | 'shop' | 'provider'
  roles?: Role[]
  /** Only for the type check: which asker the handler gets. */
  asker?: A
}
export const anonymous: AccessRule<Visitor> = { needs: 'nothing' }
/** Any signed-in user, with or without a shop. */
export const signedIn: AccessRule<SignedIn> = { needs: 'signIn' }
/** The provider's own staff. No role in a shop gives this right. */
export const provider: AccessRule<SignedIn> = { needs: 'provider' }
export const shopStaff: AccessRule<Asker> = { needs: 'shop' }
export const ownerOrManager: AccessRule<Asker> = { needs: 'shop', roles: managerRoles }
export const owner: AccessRule<Asker> = { needs: 'shop', roles: ['owner'] }

export const canManage = ({ user }: Pick<SignedIn, 'user'>) => isManagerRole(user.role)

export interface Visitor {
  /**
   * `deviceKey` identifies the browser profile. Only the client's code sends it. `null`: the browser itself loads a page or
   * file.
   */
  browser: { deviceKey: string | null; agent: string | null; ip: string }
  /** The host and port in the URL that the user opened. */
  host: string
  /** The access token. It may be invalid. */
  token: string | null
  /** The time of the request. For a late write, this is the time at which the user made the record. */
  at: Date
  /** The day of `at` in the shop. */
  day: Day
}

export interface SignedIn extends Visitor {
  user: { id: string; name: string; phone: string; role: Role; is_superuser: boolean }
  signInId: string
  /** The chosen shop, if the user may work in it. */
  shop?: string
}

/** A user who works in one of his shops. */
export interface Asker extends SignedIn {
  shop: string
  business: string
  tradeLines: TradeLines
  /** Only for a late write: when the record was made, according to the device. */
  madeAt?: Date
  /** Old bills are being imported from a spreadsheet, so write no messages. */
  isImporting?: true
  /** True once `logActivity` was called. The gate refuses a write without it, unless the route is `unlogged`. */
  hasLogged?: true
  /** Saves the answer, so that a repeated request gets it again. Call it in the last transaction of the request. */
  saveAnswer?: (tx: Transaction, answer: unknown) => Promise<unknown>
}

/** An uploaded file. `fields` are the texts that were sent with it. */
export interface Upload {
  name: string
  bytes: Buffer
  fields: Record<string, string>
}

/** Everything that a request contains, in one object: the validated values from the path, the query and the body. */
export type RequestTo<Name extends keyof Api> = PathValues<Name> &
  (Api[Name] extends { query: infer Query extends z.ZodType } ? z.output<Query> : unknown) &
  (Api[Name] extends { body: infer Body extends z.ZodType } ? z.output<Body> : unknown)

/** The function of a route: check, compute, save. Its result is the answer. */
type RouteHandler<Name extends keyof Api, R> = (
  work: R extends { ownTransactions: true } ? Database : Transaction,
  asker: R extends { who: AccessRule<infer A> } ? A : never,
  request: RequestTo<Name> & (R extends { uploadMegabytes: number } ? { file: Upload } : unknown),
  prepared: R extends { prepare: (...given: never) => Promise<infer Prepared> } ? Prepared : undefined,
) => Promise<Result<Api[Name]> | Refusal>

type Result<Contract> = Contract extends { answer: typeof file }
  ? FileAnswer | DeferredAnswer
  : Contract extends { answer: infer Answer extends z.ZodType }
    ? z.output<Answer> | JsonAnswer
    : // biome-ignore lint/suspicious/noConfusingVoidType: a handler that returns nothing
      void

/**
 * The parameters in a path: `/parties/:id/units` gives `{ id: string }`. The gate checks that parameters ending in `id` are ids.
 */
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
  // TypeScript lets a generic argument have additional properties. `never` refuses them, for example a misspelt option.
  route: R & { [Name in Exclude<keyof R, keyof AnyRoute>]: never },
  handler: RouteHandler<`${M} ${Path}` & keyof Api, R>,
) => void
type Routes = { [M in Method as Lowercase<M>]: Declare<M> }

export interface Endpoint {
  method: Method
  path: string
  contract: RouteContract
  route: AnyRoute
  handler: (work: never, asker: never, request: never, prepared: never) => Promise<unknown>
}
