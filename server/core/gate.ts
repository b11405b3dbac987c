import { randomInt } from 'node:crypto'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { shopDay } from '../../contract/days.ts'
import type { RefusalCode } from '../../contract/refusals.ts'
import { hasNoted } from './activity.ts'
import type { Database, Transaction } from './database.ts'
import { printStart } from './documents.ts'
import { once } from './once.ts'
import { refuseContent } from './problems.ts'
import { Refusal } from './refusal.ts'
import {
  type AnyRoute,
  type Asker,
  type Entry,
  FileAnswer,
  JsonAnswer,
  type SignedIn,
  type Upload,
  type Visitor,
} from './requests.ts'

/** What a request shows of its sign-in: an access token and the shop to work in, or a link's token, good for one address. */
export interface Pass {
  token: string
  shop: string | null
  opens: string | null
}

/** Who holds the pass: null once the sign-in is over. `shop` is set when he may work in the shop he names. */
export type Identify = (
  tx: Transaction,
  pass: Pass,
) => Promise<(Pick<SignedIn, 'user' | 'session'> & Partial<Pick<Asker, 'shop' | 'business'>>) | null>

/**
 * The one way in for every request: who asks, may he, does the content fit, was it answered before; then the
 * subject's rule in one transaction, and its refusal as an answer.
 */
export function openGate(server: FastifyInstance, database: Database, identify: Identify, entries: Entry[]) {
  for (const { method, path, route, rule } of entries) {
    if (route.once && route.ownTransactions)
      throw new Error(`${method} ${path}: a key counts only in the rule's own transaction`)
    const answer = async (request: FastifyRequest, reply: FastifyReply) => {
      const pass = readPass(request)
      const visitor = readVisitor(request, pass)
      const ask = (tx: Transaction) => findAsker(tx, identify, route, visitor, pass)
      // Who may not ask is told so before his file is taken in.
      if (route.uploadMegabytes) await database.transaction(ask)
      const upload = route.uploadMegabytes ? await readUpload(request, route.uploadMegabytes) : undefined

      const admit = async (tx: Transaction) => {
        const asker = await ask(tx)
        return { asker, content: readContent(request, route, upload) }
      }
      const run = async (work: unknown, { asker, content }: Awaited<ReturnType<typeof admit>>) => {
        const result = await rule(work as never, asker as never, content as never)
        if (pass?.opens && !(result instanceof FileAnswer)) return new Refusal('link_over')
        const leavesTrace = method === 'GET' || route.quiet || result instanceof Refusal || hasNoted(asker)
        if (!leavesTrace) throw new Error(`${method} ${path} left no activity entry`)
        return result
      }

      if (route.ownTransactions) {
        const admitted = await database.transaction(admit)
        return send(reply, await run(database, admitted))
      }
      const result = await database.transaction(async (tx) => {
        const admitted = await admit(tx)
        const key = route.once && request.headers['idempotency-key']
        if (!key) return run(tx, admitted)
        const { shop } = admitted.asker as Asker
        const content = [method, request.url, request.body]
        return once(tx, { shop, key: String(key).slice(0, 100), content }, () => run(tx, admitted))
      })
      return send(reply, result)
    }
    server.route({ method, url: `/api/v1${path}`, handler: answer })
  }
}

async function findAsker(
  tx: Transaction,
  identify: Identify,
  route: AnyRoute,
  visitor: Visitor,
  pass: Pass | null,
): Promise<Visitor> {
  const { place, roles } = route.who
  if (place === 'door') return visitor
  const known = pass && (await identify(tx, pass))
  if (!known) throw new Refusal(pass?.opens ? 'link_over' : 'signed_out')
  if (place === 'provider' && !known.user.is_superuser) throw new Refusal('forbidden')
  if (place === 'shop') {
    if (!known.shop) throw new Refusal(pass.shop ? 'forbidden' : 'no_shop')
    if (roles && !roles.includes(known.user.role)) throw new Refusal('forbidden')
  }
  return Object.assign(visitor, known)
}

function readPass({ method, url, headers }: FastifyRequest): Pass | null {
  const [, token] = /^Bearer (.+)$/.exec(headers.authorization ?? '') ?? []
  const shop = headers['x-shop-id']
  if (token) return { token, shop: typeof shop === 'string' && isId(shop) ? shop : null, opens: null }
  const [, opens, link] = (method === 'GET' && /^(.+)[?&]link=([\w-]+)$/.exec(url)) || []
  return opens && link ? { token: link, shop: null, opens } : null
}

const longestWait = 60 * 86_400_000

function readVisitor(request: FastifyRequest, pass: Pass | null): Visitor {
  const { headers, ip, host } = request
  const now = new Date()
  // A write that waited on a phone says when it was made. A clock that is plainly wrong counts for nothing.
  const made = new Date(String(headers['x-made-at'] ?? ''))
  const age = now.getTime() - made.getTime()
  const at = age >= 0 && age <= longestWait ? made : now
  const key = headers['x-device-key']
  return {
    device: {
      key: typeof key === 'string' && key.length >= 20 ? key.slice(0, 200) : null,
      agent: headers['user-agent']?.slice(0, 400) ?? null,
      address: ip,
    },
    host,
    token: pass?.token ?? null,
    at,
    day: shopDay(at),
  }
}

const isId = (text: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(text)

function readContent(request: FastifyRequest, route: AnyRoute, upload: Upload | undefined): object {
  const values = cleanTexts(request.params) as Record<string, string>
  for (const [name, value] of Object.entries(values)) {
    if (/(^|_)id$/.test(name) && !isId(value)) throw new Refusal('not_found')
  }
  const read = (schema: AnyRoute['body'], sent: unknown) => {
    if (!schema) return {}
    const result = schema.safeParse(cleanTexts(sent ?? {}), { reportInput: true })
    if (!result.success) throw refuseContent(result.error)
    return result.data as object
  }
  // What the path names comes last: a body can't point the request at another record.
  const sent = upload ? upload.fields : request.body
  return {
    ...read(route.query, request.query),
    ...read(route.body, sent),
    ...(upload && { file: upload }),
    ...values,
  }
}

// PostgreSQL refuses a NUL and half an emoji, and other control characters break receipts and spreadsheets.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const unwritable = /[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F\p{Surrogate}]/gu

function cleanTexts(sent: unknown, depth = 0): unknown {
  if (typeof sent === 'string') return sent.replace(unwritable, '')
  if (!sent || typeof sent !== 'object') return sent
  // No form of ours is so deep, and far deeper ones would end in a fault.
  if (depth > 20) throw new Refusal('unreadable')
  if (Array.isArray(sent)) return sent.map((value) => cleanTexts(value, depth + 1))
  return Object.fromEntries(Object.entries(sent).map(([name, value]) => [name, cleanTexts(value, depth + 1)]))
}

async function readUpload(request: FastifyRequest, megabytes: number): Promise<Upload> {
  if (!request.isMultipart()) throw new Refusal('no_file')
  const fields: Record<string, string> = {}
  let file: Omit<Upload, 'fields'> | undefined
  const limits = { fileSize: megabytes * 1024 * 1024, files: 1, fields: 20 }
  try {
    for await (const part of request.parts({ limits })) {
      if (part.type === 'file') file = { name: part.filename, bytes: await part.toBuffer() }
      else fields[part.fieldname] = String(part.value)
    }
  } catch (error) {
    // A form that breaks off halfway (a lost connection) carries no status of its own.
    throw (error as { statusCode?: number }).statusCode ? error : new Refusal('unreadable')
  }
  if (!file?.bytes.length) throw new Refusal('no_file')
  return { ...file, fields }
}

function send(reply: FastifyReply, result: unknown) {
  if (result instanceof Refusal) return refuse(reply, result)
  if (result instanceof FileAnswer) {
    if (result.name)
      reply.header('content-disposition', `attachment; filename="${plainFileName(result.name)}"`)
    reply.header('x-content-type-options', 'nosniff').type(result.type)
    // The faces of printed pages: the same for everybody, and large.
    if (result.type.startsWith('font/')) reply.header('cache-control', 'public, max-age=2592000')
    const isPage = result.type.startsWith('text/html')
    // A printed page has a policy of its own: stricter than the screens', but it may start printing.
    if (isPage) reply.raw.removeHeader('content-security-policy')
    const printsItself = isPage && (reply.request.query as { autoprint?: string }).autoprint === '1'
    return reply.send(printsItself ? `${result.content}<script>${printStart}</script>` : result.content)
  }
  if (result === undefined) return reply.code(204).send()
  const text = result instanceof JsonAnswer ? result.text : JSON.stringify(result)
  return reply.type('application/json; charset=utf-8').send(text)
}

/** A name that fits into a header and any file system: people's names end up in file names. */
export const plainFileName = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[-.]+|-+(?=\.)|-+$/g, '') || 'veltora'

function refuse(reply: FastifyReply, { status, body }: Refusal) {
  reply.code(status)
  // A person who opened the address itself, by a document's link, reads the sentence; the client reads the record.
  if (reply.request.headers.accept?.startsWith('text/html')) {
    return reply.type('text/plain; charset=utf-8').send(`${body.message_en}\n\n${body.message_ur}`)
  }
  return reply.send({ error: body })
}

// What the database refuses through no fault of ours, by PostgreSQL's codes.
const databaseRefusals: Record<string, RefusalCode> = {
  // Waited too long for a row that another request holds, or lost against it three times.
  '55P03': 'in_progress',
  '40001': 'in_progress',
  '40P01': 'in_progress',
  // Two writes of the same new thing at once.
  '23505': 'conflict',
}

type Failure = Error & { code?: string; statusCode?: number }

/** What fails before a rule is reached (the server's own reading of the request) or below it. */
function findOutsideRefusal({ code = '', statusCode = 500 }: Failure): Refusal | undefined {
  const known = databaseRefusals[code]
  if (known) return new Refusal(known)
  if (statusCode >= 400 && statusCode < 500)
    return new Refusal(statusCode === 413 ? 'too_large' : 'unreadable')
}

/** Refusals become answers. Anything else is a fault: logged once under a number, answered without its inside. */
export function answerFailure(error: Failure, request: FastifyRequest, reply: FastifyReply) {
  const refusal = error instanceof Refusal ? error : findOutsideRefusal(error)
  if (refusal) return refuse(reply, refusal)
  const number = randomInt(100_000, 1_000_000)
  // Never the request's content, nor the database's detail line: they can hold a PIN or a customer's data.
  request.log.error(
    {
      fault: number,
      method: request.method,
      path: request.routeOptions.url,
      code: error.code,
      stack: error.stack,
    },
    error.message,
  )
  return refuse(reply, new Refusal('fault', { number }))
}

export function answerFailures(server: FastifyInstance) {
  server.setErrorHandler(answerFailure)
  server.setNotFoundHandler((_, reply) => refuse(reply, new Refusal('unknown_address')))
}
