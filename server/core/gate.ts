import { randomInt } from 'node:crypto'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { shopDay } from '../../contract/days.ts'
import { hasNoted } from './activity.ts'
import type { Database, Transaction } from './database.ts'
import { once } from './once.ts'
import { refuseContent } from './problems.ts'
import { Refusal } from './refusal.ts'
import { type AnyRoute, type Asker, type Entry, FileAnswer, type SignedIn, type Upload, type Visitor } from './requests.ts'

/** Who holds an access token: null once the sign-in is over. `shop` is set when he may work in the shop he names. */
export type Identify = (
  tx: Transaction,
  token: string,
  shop: string | null,
) => Promise<(Pick<SignedIn, 'user' | 'session'> & Partial<Pick<Asker, 'shop' | 'business'>>) | null>

/**
 * The one way in for every request: who asks, may he, does the content fit, was it answered before; then the
 * subject's rule in one transaction, and its refusal as an answer.
 */
export function openGate(server: FastifyInstance, database: Database, identify: Identify, entries: Entry[]) {
  for (const { method, path, route, rule } of entries) {
    const answer = async (request: FastifyRequest, reply: FastifyReply) => {
      const upload = route.uploadMegabytes ? await readUpload(request, route.uploadMegabytes) : undefined
      const visitor = readVisitor(request)

      const admit = async (tx: Transaction) => {
        const asker = await findAsker(tx, identify, request, route, visitor)
        return { asker, content: readContent(request, route, upload) }
      }
      const run = async (work: unknown, { asker, content }: Awaited<ReturnType<typeof admit>>) => {
        const result = await rule(work as never, asker as never, content as never)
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
  request: FastifyRequest,
  route: AnyRoute,
  visitor: Visitor,
): Promise<Visitor> {
  const { place, roles } = route.who
  if (place === 'door') return visitor
  const [, token] = /^Bearer (.+)$/.exec(request.headers.authorization ?? '') ?? []
  const shop = request.headers['x-shop-id']
  const known = token && (await identify(tx, token, typeof shop === 'string' && isId(shop) ? shop : null))
  if (!known) throw new Refusal('signed_out')
  if (place === 'provider' && !known.user.is_superuser) throw new Refusal('forbidden')
  if (place === 'shop') {
    if (!known.shop) throw new Refusal(shop ? 'forbidden' : 'no_shop')
    if (roles && !roles.includes(known.user.role)) throw new Refusal('forbidden')
  }
  return Object.assign(visitor, known)
}

const longestWait = 60 * 86_400_000

function readVisitor(request: FastifyRequest): Visitor {
  const { headers, ip } = request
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
    at,
    day: shopDay(at),
  }
}

const isId = (text: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(text)

function readContent(request: FastifyRequest, route: AnyRoute, upload: Upload | undefined): object {
  const values = request.params as Record<string, string>
  for (const [name, value] of Object.entries(values)) {
    if (/(^|_)id$/.test(name) && !isId(value)) throw new Refusal('not_found')
  }
  const read = (schema: AnyRoute['body'], sent: unknown) => {
    if (!schema) return {}
    const result = schema.safeParse(sent ?? {}, { reportInput: true })
    if (!result.success) throw refuseContent(result.error)
    return result.data as object
  }
  // What the path names comes last: a body can't point the request at another record.
  const sent = upload ? upload.fields : request.body
  return { ...read(route.query, request.query), ...read(route.body, sent), ...(upload && { file: upload }), ...values }
}

async function readUpload(request: FastifyRequest, megabytes: number): Promise<Upload> {
  if (!request.isMultipart()) throw new Refusal('no_file')
  const fields: Record<string, string> = {}
  let file: Omit<Upload, 'fields'> | undefined
  for await (const part of request.parts({ limits: { fileSize: megabytes * 1024 * 1024, files: 1, fields: 20 } })) {
    if (part.type === 'file') file = { name: part.filename, bytes: await part.toBuffer() }
    else fields[part.fieldname] = String(part.value)
  }
  if (!file?.bytes.length) throw new Refusal('no_file')
  return { ...file, fields }
}

function send(reply: FastifyReply, result: unknown) {
  if (result instanceof Refusal) return refuse(reply, result)
  if (result instanceof FileAnswer) {
    if (result.name) reply.header('content-disposition', `attachment; filename="${plainFileName(result.name)}"`)
    return reply.type(result.type).send(result.content)
  }
  if (result === undefined) return reply.code(204).send()
  return reply.type('application/json; charset=utf-8').send(JSON.stringify(result))
}

/** A name that fits into a header and any file system: people's names end up in file names. */
export const plainFileName = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[-.]+|-+(?=\.)|-+$/g, '') || 'veltora'

const refuse = (reply: FastifyReply, refusal: Refusal) => reply.code(refusal.status).send({ error: refusal.body })

// What fails before or below a rule through no fault of ours, by the code of whoever says so.
const outsideFailures: Record<string, Refusal> = {
  FST_ERR_CTP_BODY_TOO_LARGE: new Refusal('too_large'),
  FST_REQ_FILE_TOO_LARGE: new Refusal('too_large'),
  FST_ERR_CTP_INVALID_MEDIA_TYPE: new Refusal('unreadable'),
  FST_ERR_CTP_INVALID_JSON_BODY: new Refusal('unreadable'),
  FST_ERR_CTP_INVALID_CONTENT_LENGTH: new Refusal('unreadable'),
  // PostgreSQL: waited too long for a row that another request holds; two writes of the same new thing at once.
  '55P03': new Refusal('in_progress'),
  '23505': new Refusal('conflict'),
}

/** Refusals become answers. Anything else is a fault: logged once under a number, answered without its inside. */
export function answerFailures(server: FastifyInstance) {
  server.setErrorHandler((error: Error & { code?: string; statusCode?: number }, request, reply) => {
    const refusal = error instanceof Refusal ? error : outsideFailures[error.code ?? '']
    if (refusal) return refuse(reply, refusal)
    if (error.statusCode === 400) return refuse(reply, new Refusal('unreadable'))
    const number = randomInt(100_000, 1_000_000)
    // Never the request's content, nor the database's detail line: they can hold a PIN or a customer's data.
    request.log.error(
      { fault: number, method: request.method, path: request.routeOptions.url, code: error.code, stack: error.stack },
      error.message,
    )
    return refuse(reply, new Refusal('fault', { number }))
  })
  server.setNotFoundHandler({ preHandler: undefined }, (_, reply) => refuse(reply, new Refusal('unknown_address')))
}
