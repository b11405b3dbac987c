import { finished } from 'node:stream/promises'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { file } from '../../../contract/answers.ts'
import { shopDay } from '../../../contract/days.ts'
import { logActivity } from '../activity.ts'
import { type Database, dryRun, sql, type Transaction } from '../database/database.ts'
import type { FileStore } from '../files.ts'
import type { CheckMachine } from '../machine.ts'
import { DeferredAnswer, FileAnswer, JsonAnswer, sendAnswer } from './answers.ts'
import { isId, readContent, readUpload } from './content.ts'
import { createQueue } from './export-queue.ts'
import { findSavedAnswer, readIdempotencyKey, runOnce, saveAnswer } from './idempotency.ts'
import { Refusal } from './refusal.ts'
import { createSecretRemover } from './remove-secrets.ts'
import {
  type AnyRoute,
  type Asker,
  canManage,
  type Endpoint,
  type SignedIn,
  type Visitor,
} from './requests.ts'
import { countUpload } from './uploads.ts'

/** The credentials of a request. `opens`: the only URL that the token of a link allows. `null` for an access token. */
interface Pass {
  token: string
  shop: string | null
  opens: string | null
}

/**
 * Finds the user who sent a request. Returns null if his sign-in has ended. `shop` is missing if he may not work in the shop that
 * the request names.
 */
export type Identify = (
  tx: Transaction,
  pass: Pass,
) => Promise<
  (Pick<SignedIn, 'user' | 'signInId'> & Partial<Pick<Asker, 'shop' | 'business' | 'goods'>>) | null
>

/** What the server passes to the gate. The gate may not import the folders that contain these functions. */
interface House {
  database: Database
  files: FileStore
  identify: Identify
  /** Finds a user who works in the shop, or worked there before he was dismissed. */
  findStaff: (tx: Transaction, shop: string, id: string) => Promise<SignedIn['user'] | undefined>
  /** Refuses writes while the machine's clock is wrong or its disk is full. */
  checkMachine: CheckMachine
  findLateWriteTimestamp: (tx: Transaction, asker: Asker, madeAt: Date) => Promise<Date>
  /** Compares every answer with the contract. Only for tests, because it is slow. */
  checksAnswers: boolean
}

/**
 * Registers all routes. Every request passes the same steps: who is the user, may he do this, is the content valid, was the
 * request already answered? Then the route's function (its *rule*) runs in one transaction, and the secrets are removed from its
 * answer.
 */
export function registerEndpoints(server: FastifyInstance, house: House, endpoints: Endpoint[]) {
  const inTurn = createQueue()
  for (const endpoint of endpoints) {
    const { method, path, address, route } = endpoint
    if (route.ownTransactions && (route.late || route.preview))
      throw new Error(`${method} ${path}: the gate can do that only in a transaction of its own`)
    const schema = address.answer === file ? undefined : (address.answer ?? z.undefined())
    const keepSecrets = schema && createSecretRemover(schema)

    const isHeavy = route.heavy || offersWorkbook(address.query)
    const isForAll = route.who.needs === 'shop' && !route.who.roles

    const make = async (request: FastifyRequest) => {
      const { asker, result } = await serve(house, endpoint, request)
      return { asker, result: result instanceof DeferredAnswer ? await result.write(house.files) : result }
    }
    const letIn = (request: FastifyRequest) => {
      const pass = readPass(request)
      const visitor = readVisitor(request, pass)
      return house.database.snapshot((tx) => admit(tx, house.identify, route, visitor, pass))
    }
    const makeInTurn = async (request: FastifyRequest) => {
      // Check the user first, so that anonymous requests don't get a place in the queue.
      const { business } = await letIn(request)
      return inTurn(business ?? '', () => make(request))
    }
    const onRequest = async (request: FastifyRequest) => {
      if (!isLong(request)) return
      await letIn(request).catch(async (refusal) => {
        // Read the rest of the request before refusing it. Otherwise the connection would break before the client gets the
        // refusal.
        await finished(request.raw.resume()).catch(() => {})
        throw refusal
      })
    }

    const handler = async (request: FastifyRequest, reply: FastifyReply) => {
      if (route.endsSession) reply.header('clear-site-data', '"cache"')
      const { asker, result } = await (isHeavy ? makeInTurn(request) : make(request))
      if (!schema || result instanceof Refusal) return sendAnswer(reply, result, isForAll)
      if (house.checksAnswers) checkAnswer(endpoint, schema, result)
      if (!keepSecrets || (asker.user && canManage(asker))) return sendAnswer(reply, result, isForAll)
      return sendAnswer(reply, keepSecrets(asSent(result), asker.user?.id), isForAll)
    }
    const takesLong = route.who.needs !== 'nothing' && { bodyLimit: 2 * 1024 * 1024, onRequest }
    server.route({ method, url: `/api/v1${path}`, ...takesLong, handler })
  }
}

/**
 * The maximum length of an anonymous request in bytes. Parsing a longer one could block the server for a second, so only known
 * users may send it.
 */
export const maxAnonymousBytes = 64 * 1024

const isLong = ({ headers }: FastifyRequest) =>
  'transfer-encoding' in headers || Number(headers['content-length'] ?? 0) > maxAnonymousBytes

const offersWorkbook = (query: z.ZodType | undefined): boolean =>
  query instanceof z.ZodObject && query.shape.format?.safeParse('xlsx').success === true

async function serve(
  house: House,
  { method, path, address, route, rule }: Endpoint,
  request: FastifyRequest,
) {
  const { database } = house
  const pass = readPass(request)
  const writes = method !== 'GET' || route.preview === true
  // All queries of a read see the data of the same moment. Otherwise cash and khatas in one answer might not agree.
  const open: Database['transaction'] = writes
    ? database.transaction
    : (work) => database.snapshot(work, route.ofYears)
  const findAsker = (tx: Transaction) => admit(tx, house.identify, route, readVisitor(request, pass), pass)

  // Check the user and the free disk space before receiving a file. The database needs some free space.
  const admitSender = async (tx: Transaction) => {
    const asker = await findAsker(tx)
    await house.checkMachine(tx, asker.business)
    return asker
  }
  const sender = route.uploadMegabytes ? await open(admitSender) : undefined
  const upload = route.uploadMegabytes ? await readUpload(request, route.uploadMegabytes) : undefined
  if (upload && sender?.shop)
    await database.transaction((tx) => countUpload(tx, sender.shop, upload.bytes.length))

  const enter = async (tx: Transaction) => {
    const asker = await findAsker(tx)
    if (route.late) await nameMaker(tx, house, asker, request)
    const content = readContent(request, address, upload)
    return { asker, content, key: route.once && readIdempotencyKey(request, asker.shop, upload) }
  }

  const enterOnce = () =>
    open(async (tx) => {
      const entered = await enter(tx)
      return { ...entered, first: entered.key && (await findSavedAnswer(tx, entered.key)) }
    })

  let prepared: unknown
  if (route.before) {
    const { asker, content, first } = await enterOnce()
    if (first) return { asker, result: first.answer }
    prepared = await route.before(database, asker, content)
  }

  let leaveActivity: (() => Promise<void>) | undefined
  const run = async (work: Transaction | Database, asker: Asker, content: object) => {
    const asked = rule(work as never, asker as never, content as never, prepared as never)
    const result = await asked.catch((error) => {
      if (!(error instanceof Refusal)) throw error
      const { activity } = error
      if (activity) leaveActivity = () => database.transaction((tx) => logActivity(tx, asker, activity))
      error.speakOf(asker.goods)
      throw error
    })
    const isDocument = result instanceof FileAnswer || result instanceof DeferredAnswer
    if (pass?.opens && !isDocument) return new Refusal('link_over')
    const mustLog = writes && !route.quiet && !route.preview && !(result instanceof Refusal)
    if (mustLog && !asker.hasLogged) throw new Error(`${method} ${path} left no activity entry`)
    return result
  }

  if (route.ownTransactions) {
    const { asker, content, key, first } = await enterOnce()
    if (first) return { asker, result: first.answer }
    if (key) asker.keepAnswer = (tx, answer) => saveAnswer(tx, key, answer)
    const transaction: Database['transaction'] = (work) =>
      open(async (tx) => {
        if (writes) await takeTurn(tx, house, route, asker)
        return work(tx)
      })
    return { asker, result: await run({ ...database, transaction }, asker, content) }
  }

  const served = open(async (tx) => {
    const { asker, content, key } = await enter(tx)
    if (writes) await takeTurn(tx, house, route, asker)
    const madeAt = route.late && readMadeAt(request)
    if (madeAt)
      Object.assign(asker, { madeAt }, momentOf(await house.findLateWriteTimestamp(tx, asker, madeAt)))
    const work = () => run(tx, asker, content)
    return { asker, result: await (route.preview ? dryRun(tx, work) : key ? runOnce(tx, key, work) : work()) }
  })
  return served.catch(async (error) => {
    await leaveActivity?.()
    throw error
  })
}

/**
 * Locks a business for a write. All writes of a business run one after the other, including those of its branches. So no code has
 * to consider parallel writes.
 */
export const lockBusiness = (tx: Transaction, business: string) =>
  tx.run(sql`select from business where id = ${business} for no key update`)

async function takeTurn(
  tx: Transaction,
  { checkMachine }: House,
  { who, onAnyClock }: AnyRoute,
  asker: Asker,
) {
  if (who.needs !== 'shop') return
  if (!onAnyClock) await checkMachine(tx, asker.business)
  await lockBusiness(tx, asker.business)
  // The request may have waited for the lock. Update its timestamp, so that it is later than that of the previous write.
  Object.assign(asker, momentOf(new Date()))
}

/** Returns the user if he may use the route, and refuses him otherwise. On an anonymous route there is no user. */
async function admit(
  tx: Transaction,
  identify: Identify,
  { who: { needs, roles } }: AnyRoute,
  visitor: Visitor,
  pass: Pass | null,
): Promise<Asker> {
  if (needs === 'nothing') return visitor as Asker
  const known = pass && (await identify(tx, pass))
  if (!known) throw new Refusal(pass?.opens ? 'link_over' : 'signed_out')
  if (needs === 'provider' && !known.user.is_superuser) throw new Refusal('provider_only')
  if (needs === 'shop') {
    if (!known.shop)
      throw new Refusal(!pass.shop ? 'no_shop' : known.user.is_superuser ? 'visit_over' : 'forbidden')
    if (roles && !roles.includes(known.user.role)) throw new Refusal('forbidden')
  }
  return { ...visitor, ...known } as Asker
}

/** Returns a copy of the answer as the client will read it. */
const asSent = (result: unknown): unknown =>
  result === undefined
    ? result
    : JSON.parse(result instanceof JsonAnswer ? result.text : JSON.stringify(result))

function checkAnswer({ method, path }: Endpoint, schema: z.ZodType, result: unknown) {
  const { error } = schema.safeParse(asSent(result))
  if (error)
    throw new Error(
      `${method} ${path} does not answer as declared:\n${z.prettifyError(error).slice(0, 1000)}`,
    )
}

function readPass({ method, url, headers }: FastifyRequest): Pass | null {
  const [, token] = /^Bearer (.+)$/.exec(headers.authorization ?? '') ?? []
  const shop = headers['x-shop-id']
  if (token) return { token, shop: typeof shop === 'string' && isId(shop) ? shop : null, opens: null }
  const [, opens, link] = (method === 'GET' && /^(.+)[?&]link=([\w-]+)$/.exec(url)) || []
  return opens && link ? { token: link, shop: null, opens } : null
}

function readVisitor({ headers, ip, host }: FastifyRequest, pass: Pass | null): Visitor {
  const key = headers['x-device-key']
  return {
    browser: {
      key: typeof key === 'string' && key.length >= 20 ? key.slice(0, 200) : null,
      agent: headers['user-agent']?.slice(0, 400) ?? null,
      ip,
    },
    host,
    token: pass?.token ?? null,
    ...momentOf(new Date()),
  }
}

const momentOf = (at: Date) => ({ at, day: shopDay(at) })

/**
 * Assigns a late write to its maker, with his rights. Only owners and managers may send the writes of others, and only an owner
 * may send those of an owner.
 */
async function nameMaker(tx: Transaction, { findStaff }: House, asker: Asker, { headers }: FastifyRequest) {
  const id = headers['x-made-by']
  if (id === undefined || id === asker.user.id) return
  const maker =
    canManage(asker) && typeof id === 'string' && isId(id) && (await findStaff(tx, asker.shop, id))
  if (!maker) throw new Refusal('made_by_another')
  const isOwner = asker.user.role === 'owner' && !asker.user.is_superuser
  if (maker.role === 'owner' && !isOwner) throw new Refusal('made_by_owner')
  Object.assign(asker, { user: maker, sender: asker.user })
}

const longestWait = 60 * 86_400_000

/** Reads when a late write was made. Ignores a time that is obviously wrong. */
function readMadeAt({ headers }: FastifyRequest): Date | undefined {
  const made = new Date(String(headers['x-made-at'] ?? ''))
  const age = Date.now() - made.getTime()
  return age >= 0 && age <= longestWait ? made : undefined
}
