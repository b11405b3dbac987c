import { finished } from 'node:stream/promises'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { file } from '../../../contract/answers.ts'
import { shopDay } from '../../../contract/days.ts'
import { logActivity } from '../activity.ts'
import { type Database, dryRun, sql, type Transaction } from '../database/database.ts'
import { version } from '../environment.ts'
import type { FileStore } from '../files.ts'
import type { CheckClockAndDisk } from '../machine.ts'
import { DeferredAnswer, FileAnswer, sendAnswer, toReceivedAnswer } from './answers.ts'
import { isId, readRequestContent, readUpload } from './content.ts'
import { checkAnswer } from './contract-check.ts'
import { createExportQueue } from './export-queue.ts'
import { findSavedAnswer, readIdempotencyKey, runOnce, saveAnswer } from './idempotency.ts'
import { Refusal } from './refusal.ts'
import { createSecretRemover } from './remove-secrets.ts'
import {
  type AnyRoute,
  type Asker,
  canManage,
  type Endpoint,
  type SignedIn,
  type Upload,
  type Visitor,
} from './requests.ts'
import { enforceUploadLimit } from './uploads.ts'

/**
 * The credentials of a request. `linkedUrl`: the Android app opens files by a link with a token, which is valid only for this URL.
 * `null` for an access token.
 */
interface Credentials {
  token: string
  shop: string | null
  linkedUrl: string | null
}

/**
 * Finds the user who sent a request. Returns null if his sign-in has ended. `shop` is missing if he may not work in the shop that
 * the request names.
 */
export type Identify = (
  tx: Transaction,
  credentials: Credentials,
) => Promise<
  (Pick<SignedIn, 'user' | 'signInId'> & Partial<Pick<Asker, 'shop' | 'business' | 'tradeLines'>>) | null
>

/** What the server passes to the gate. The gate may not import the folders that contain these functions. */
interface Services {
  database: Database
  files: FileStore
  identify: Identify
  /** Refuses writes while the machine's clock is wrong or its disk is full. */
  checkClockAndDisk: CheckClockAndDisk
  findLateWriteTimestamp: (tx: Transaction, asker: Asker, madeAt: Date) => Promise<Date>
  /** Compares every answer with the contract. Only for tests, because it is slow. */
  checksAnswers: boolean
}

/**
 * Registers all routes. Every request passes the same steps: who is the user, may he do this, is the content valid, was the
 * request already answered? Then the route's handler runs in one transaction, and the secrets are removed from its answer.
 */
export function registerEndpoints(server: FastifyInstance, services: Services, endpoints: Endpoint[]) {
  const runInTurn = createExportQueue()
  for (const endpoint of endpoints) {
    const { method, path, contract, route } = endpoint
    if (route.ownTransactions && (route.acceptsLateWrites || route.preview))
      throw new Error(`${method} ${path}: the gate can do that only in a transaction of its own`)
    const answerSchema = contract.answer === file ? undefined : (contract.answer ?? z.undefined())
    const removeSecrets = answerSchema && createSecretRemover(answerSchema)

    const isHeavy = route.needsMuchMemory || offersWorkbook(contract.query)
    const isCacheable = route.who.needs === 'shop' && !route.who.roles

    const answerRequest = async (context: RequestContext) => {
      const { asker, result } = await runRoute(context)
      return { asker, result: result instanceof DeferredAnswer ? await result.write(services.files) : result }
    }
    const authorizeRequest = (request: FastifyRequest) => {
      const credentials = readCredentials(request)
      const visitor = readVisitor(request, credentials)
      return services.database.snapshot((tx) => authorize(tx, services.identify, route, visitor, credentials))
    }
    const answerInTurn = async (context: RequestContext) => {
      // Check the user first, so that anonymous requests don't get a place in the queue.
      const { business } = await authorizeRequest(context.request)
      return runInTurn(business ?? '', () => answerRequest(context))
    }
    const onRequest = async (request: FastifyRequest) => {
      if (!isLongRequest(request)) return
      await authorizeRequest(request).catch(async (refusal) => {
        // Read the rest of the request before refusing it. Otherwise the connection would break before the client gets the
        // refusal.
        await finished(request.raw.resume()).catch(() => {})
        throw refusal
      })
    }

    const handleRequest = async (request: FastifyRequest, reply: FastifyReply) => {
      if (route.endsSession) reply.header('clear-site-data', '"cache"')
      const context = createContext(services, endpoint, request)
      // Receive the file before the request's turn. Otherwise an upload that breaks off would block other imports and exports.
      if (route.uploadMegabytes) context.upload = await receiveUpload(context, route.uploadMegabytes)
      const { asker, result } = await (isHeavy ? answerInTurn(context) : answerRequest(context))
      if (!answerSchema || result instanceof Refusal) return sendAnswer(reply, result, isCacheable)
      if (services.checksAnswers) checkAnswer(endpoint, answerSchema, result)
      if (!removeSecrets || (asker.user && canManage(asker))) return sendAnswer(reply, result, isCacheable)
      return sendAnswer(reply, removeSecrets(toReceivedAnswer(result), asker.user?.id), isCacheable)
    }
    const longRequestOptions = route.who.needs !== 'nothing' && { bodyLimit: 2 * 1024 * 1024, onRequest }
    server.route({ method, url: `/api/v1${path}`, ...longRequestOptions, handler: handleRequest })
  }
}

/**
 * The maximum length of an anonymous request in bytes. Parsing a longer one could block the server for a second, so only known
 * users may send it.
 */
export const maxAnonymousBytes = 64 * 1024

const isLongRequest = ({ headers }: FastifyRequest) =>
  'transfer-encoding' in headers || Number(headers['content-length'] ?? 0) > maxAnonymousBytes

const offersWorkbook = (query: z.ZodType | undefined): boolean =>
  query instanceof z.ZodObject && query.shape.format?.safeParse('xlsx').success === true

/** What the steps of one request share. */
interface RequestContext {
  services: Services
  endpoint: Endpoint
  request: FastifyRequest
  credentials: Credentials | null
  isWrite: boolean
  openTransaction: Database['transaction']
  upload: Upload | undefined
  /** The result of the route's option `prepare`. */
  prepared: unknown
}

function createContext(services: Services, endpoint: Endpoint, request: FastifyRequest): RequestContext {
  const { database } = services
  const { method, route } = endpoint
  const isWrite = method !== 'GET' || route.preview === true
  return {
    services,
    endpoint,
    request,
    credentials: readCredentials(request),
    isWrite,
    // All queries of a read see the data of the same moment. Otherwise cash and khatas in one answer might not agree.
    openTransaction: isWrite
      ? database.transaction
      : (work) => database.snapshot(work, route.toleratesChanges),
    upload: undefined,
    prepared: undefined,
  }
}

/** Runs one request: the route's `prepare`, and then its handler. Returns the user and the result. */
async function runRoute(context: RequestContext) {
  const { services, endpoint } = context
  const { route } = endpoint
  if (route.prepare) {
    const { asker, content, savedAnswer } = await parseAndFindAnswer(context)
    if (savedAnswer) return { asker, result: savedAnswer.answer }
    context.prepared = await route.prepare(services.database, asker, content)
  }
  return route.ownTransactions ? runInOwnTransactions(context) : runInOneTransaction(context)
}

async function receiveUpload(context: RequestContext, maxMegabytes: number): Promise<Upload> {
  const { checkClockAndDisk, database } = context.services
  // Check the user and the free disk space before receiving the file. The database needs some free space.
  const sender = await context.openTransaction(async (tx) => {
    const asker = await findAsker(context, tx)
    await checkClockAndDisk(tx, asker.business)
    return asker
  })
  const upload = await readUpload(context.request, maxMegabytes)
  if (sender.shop)
    await database.transaction((tx) => enforceUploadLimit(tx, sender.shop, upload.bytes.length))
  return upload
}

const findAsker = ({ services, endpoint, request, credentials }: RequestContext, tx: Transaction) =>
  authorize(tx, services.identify, endpoint.route, readVisitor(request, credentials), credentials)

async function parseRequest(context: RequestContext, tx: Transaction) {
  const { endpoint, request, upload } = context
  const { contract, route } = endpoint
  const asker = await findAsker(context, tx)
  const key = route.idempotent && readIdempotencyKey(request, asker.shop, upload)
  // Refuse a page of another release, unless the server saved this write before its update and the answer was lost. The page then
  // gets that answer, so that its user doesn't enter the same record again.
  if (isFromOtherRelease(endpoint, request) && !(key && (await findSavedAnswer(tx, key))))
    throw new Refusal('older_screen')
  return { asker, content: readRequestContent(request, contract, upload), key }
}

/** Parses a request. If it is a repeated one, also finds the answer that the first one got. */
const parseAndFindAnswer = (context: RequestContext) =>
  context.openTransaction(async (tx) => {
    const parsedRequest = await parseRequest(context, tx)
    return {
      ...parsedRequest,
      savedAnswer: parsedRequest.key && (await findSavedAnswer(tx, parsedRequest.key)),
    }
  })

/** The handler opens its own transactions. Each of them is prepared like that of an ordinary route. */
async function runInOwnTransactions(context: RequestContext) {
  const { services, endpoint, isWrite, openTransaction } = context
  const { asker, content, key: idempotencyKey, savedAnswer } = await parseAndFindAnswer(context)
  if (savedAnswer) return { asker, result: savedAnswer.answer }
  if (idempotencyKey) asker.saveAnswer = (tx, answer) => saveAnswer(tx, idempotencyKey, answer)
  const transaction: Database['transaction'] = (work) =>
    openTransaction(async (tx) => {
      if (isWrite) await prepareWrite(tx, services, endpoint.route, asker)
      return work(tx)
    })
  return { asker, result: await runHandler(context, { ...services.database, transaction }, asker, content) }
}

async function runInOneTransaction(context: RequestContext) {
  const { services, endpoint, request, isWrite, openTransaction } = context
  const { route } = endpoint
  let identifiedAsker: Asker | undefined
  try {
    return await openTransaction(async (tx) => {
      const { asker, content, key: idempotencyKey } = await parseRequest(context, tx)
      identifiedAsker = asker
      if (isWrite) await prepareWrite(tx, services, route, asker)
      const madeAt = route.acceptsLateWrites && readMadeAt(request)
      if (madeAt) {
        const bookedAt = await services.findLateWriteTimestamp(tx, asker, madeAt)
        Object.assign(asker, { madeAt }, timestampAndDay(bookedAt))
      }
      const work = () => runHandler(context, tx, asker, content)
      return {
        asker,
        result: await (route.preview
          ? dryRun(tx, work)
          : idempotencyKey
            ? runOnce(tx, idempotencyKey, work)
            : work()),
      }
    })
  } catch (error) {
    // Log some refusals, such as a wrong PIN. The refused transaction was rolled back, so this needs another one.
    const activity = error instanceof Refusal && error.activity
    if (activity && identifiedAsker) {
      const asker = identifiedAsker
      await services.database.transaction((tx) => logActivity(tx, asker, activity))
    }
    throw error
  }
}

async function runHandler(
  context: RequestContext,
  txOrDatabase: Transaction | Database,
  asker: Asker,
  content: object,
) {
  const { endpoint, credentials, isWrite, prepared } = context
  const { method, path, route, handler } = endpoint
  const result = await handler(txOrDatabase as never, asker as never, content as never, prepared as never)
  const isFile = result instanceof FileAnswer || result instanceof DeferredAnswer
  // The token of a link opens only files, such as a printed page.
  if (credentials?.linkedUrl && !isFile) return new Refusal('link_over')
  const mustLog = isWrite && !route.unlogged && !route.preview && !(result instanceof Refusal)
  if (mustLog && !asker.hasLogged) throw new Error(`${method} ${path} left no activity entry`)
  return result
}

/**
 * Locks a business for a write. All writes of a business run one after the other, including those of its branches. So no code has
 * to consider parallel writes.
 */
export const lockBusinessForWrite = (tx: Transaction, business: string) =>
  tx.run(sql`select from business where id = ${business} for no key update`)

/** Prepares a transaction that writes: checks the machine's clock and disk, and locks the business. */
async function prepareWrite(
  tx: Transaction,
  { checkClockAndDisk }: Services,
  { who, skipsClockAndDiskCheck }: AnyRoute,
  asker: Asker,
) {
  // Only a route that needs a shop has a business to lock.
  if (who.needs !== 'shop') return
  if (!skipsClockAndDiskCheck) await checkClockAndDisk(tx, asker.business)
  await lockBusinessForWrite(tx, asker.business)
  // The request may have waited for the lock. Update its timestamp, so that it is later than that of the previous write.
  Object.assign(asker, timestampAndDay(new Date()))
}

/**
 * Returns the user if he may use the route, and refuses him otherwise. On an anonymous route there is no user. `needs`: what the
 * route requires, such as a sign-in or a shop. `visitor`: what the request tells about its sender before he is identified.
 */
async function authorize(
  tx: Transaction,
  identify: Identify,
  { who: { needs, roles } }: AnyRoute,
  visitor: Visitor,
  credentials: Credentials | null,
): Promise<Asker> {
  if (needs === 'nothing') return visitor as Asker
  const identity = credentials && (await identify(tx, credentials))
  if (!identity) throw new Refusal(credentials?.linkedUrl ? 'link_over' : 'signed_out')
  if (needs === 'provider' && !identity.user.is_superuser) throw new Refusal('provider_only')
  if (needs === 'shop') {
    if (!identity.shop)
      throw new Refusal(
        !credentials.shop ? 'no_shop' : identity.user.is_superuser ? 'visit_over' : 'forbidden',
      )
    if (roles && !roles.includes(identity.user.role)) throw new Refusal('forbidden')
  }
  return { ...visitor, ...identity } as Asker
}

/**
 * Reads the access token of a request. A file that the Android app opens in the browser has its token in the URL instead, after
 * `link=`. `linkedUrl`: the URL without that token.
 */
function readCredentials({ method, url, headers }: FastifyRequest): Credentials | null {
  const [, token] = /^Bearer (.+)$/.exec(headers.authorization ?? '') ?? []
  const shop = headers['x-shop-id']
  if (token) return { token, shop: typeof shop === 'string' && isId(shop) ? shop : null, linkedUrl: null }
  const [, linkedUrl, linkToken] = (method === 'GET' && /^(.+)[?&]link=([\w-]+)$/.exec(url)) || []
  return linkedUrl && linkToken ? { token: linkToken, shop: null, linkedUrl } : null
}

function readVisitor({ headers, ip, host }: FastifyRequest, credentials: Credentials | null): Visitor {
  const deviceKey = headers['x-device-key']
  return {
    browser: {
      deviceKey: typeof deviceKey === 'string' && deviceKey.length >= 20 ? deviceKey.slice(0, 200) : null,
      agent: headers['user-agent']?.slice(0, 400) ?? null,
      ip,
    },
    host,
    token: credentials?.token ?? null,
    ...timestampAndDay(new Date()),
  }
}

/**
 * Whether a request comes from a page that another release has drawn. Such a page could show wrong figures, because the fields of
 * the answers may have changed. Pages send the key of their device and, since release 2.0, the release. A late write is accepted
 * from every release.
 */
const isFromOtherRelease = ({ route: { who } }: Endpoint, { headers }: FastifyRequest) =>
  ['shop', 'provider'].includes(who.needs) &&
  'x-device-key' in headers &&
  headers['x-release'] !== version &&
  !('x-made-at' in headers)

const timestampAndDay = (at: Date) => ({ at, day: shopDay(at) })

const maxLateWriteAgeMs = 60 * 86_400_000

/**
 * Reads when a late write was made, by this server's clock: `x-sent-at` tells what the device's clock shows now. A time in the
 * future or of more than 60 days ago must be wrong, and counts as now.
 */
function readMadeAt({ headers }: FastifyRequest): Date | undefined {
  const madeAt = Date.parse(String(headers['x-made-at']))
  if (Number.isNaN(madeAt)) return
  const now = Date.now()
  const sentAt = Date.parse(String(headers['x-sent-at']))
  // If the write seems to be sent before it was made, the device's clock was reset in between, for example because its battery is
  // empty. The clock was probably right when the write was made.
  const clockError = sentAt >= madeAt ? sentAt - now : 0
  const age = now - (madeAt - clockError)
  return new Date(age >= 0 && age <= maxLateWriteAgeMs ? now - age : now)
}
