import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { shopDay } from '../../contract/days.ts'
import { FileAnswer, LateAnswer, send } from './answers.ts'
import { isId, readContent, readUpload } from './content.ts'
import type { Database, Transaction } from './database.ts'
import type { FileStore } from './files.ts'
import { once } from './once.ts'
import { Refusal } from './refusal.ts'
import type { AnyRoute, Asker, Endpoint, SignedIn, Visitor } from './requests.ts'

/** What a request shows of its sign-in: an access token and the shop to work in, or a link's token, good for one address. */
interface Pass {
  token: string
  shop: string | null
  opens: string | null
}

/** Who holds the pass: null once the sign-in is over. `shop` is set when he may work in the shop he names. */
export type Identify = (
  tx: Transaction,
  pass: Pass,
) => Promise<(Pick<SignedIn, 'user' | 'signInId'> & Partial<Pick<Asker, 'shop' | 'business'>>) | null>

/**
 * The one way in for every request: who asks, may he, does the content fit, was it answered before; then the
 * subject's rule in one transaction, and its refusal as an answer.
 */
export function openGate(
  server: FastifyInstance,
  database: Database,
  files: FileStore,
  identify: Identify,
  endpoints: Endpoint[],
) {
  for (const { method, path, route, rule } of endpoints) {
    if (route.once && route.ownTransactions)
      throw new Error(`${method} ${path}: a key counts only in the rule's own transaction`)

    const answer = async (request: FastifyRequest, reply: FastifyReply) => {
      const pass = readPass(request)
      const visitor = readVisitor(request, pass)
      const findAsker = (tx: Transaction) => admit(tx, identify, route, visitor, pass)
      // Who may not ask is told so before his file is taken in.
      if (route.uploadMegabytes) await database.transaction(findAsker)
      const upload = route.uploadMegabytes ? await readUpload(request, route.uploadMegabytes) : undefined

      const enter = async (tx: Transaction) => {
        const asker = await findAsker(tx)
        return { asker, content: readContent(request, route, upload) }
      }
      const run = async (work: unknown, { asker, content }: Awaited<ReturnType<typeof enter>>) => {
        const result = await rule(work as never, asker as never, content as never)
        const isDocument = result instanceof FileAnswer || result instanceof LateAnswer
        if (pass?.opens && !isDocument) return new Refusal('link_over')
        const needsNote = method !== 'GET' && !route.quiet && !(result instanceof Refusal)
        if (needsNote && !(asker as Asker).hasNoted)
          throw new Error(`${method} ${path} left no activity entry`)
        return result
      }
      const runInTransaction = async (tx: Transaction) => {
        const entered = await enter(tx)
        const key = route.once && request.headers['idempotency-key']
        if (!key) return run(tx, entered)
        const { shop } = entered.asker as Asker
        const content = [method, request.url, request.body]
        return once(tx, { shop, key: String(key).slice(0, 100), content }, () => run(tx, entered))
      }

      const result = route.ownTransactions
        ? await run(database, await database.transaction(enter))
        : await database.transaction(runInTransaction)
      return send(reply, result instanceof LateAnswer ? await result.write(files) : result)
    }
    server.route({ method, url: `/api/v1${path}`, handler: answer })
  }
}

async function admit(
  tx: Transaction,
  identify: Identify,
  { who: { needs, roles } }: AnyRoute,
  visitor: Visitor,
  pass: Pass | null,
): Promise<Visitor> {
  if (needs === 'nothing') return visitor
  const known = pass && (await identify(tx, pass))
  if (!known) throw new Refusal(pass?.opens ? 'link_over' : 'signed_out')
  if (needs === 'shop') {
    if (!known.shop) throw new Refusal(pass.shop ? 'forbidden' : 'no_shop')
    if (roles && !roles.includes(known.user.role)) throw new Refusal('forbidden')
  }
  return { ...visitor, ...known }
}

function readPass({ method, url, headers }: FastifyRequest): Pass | null {
  const [, token] = /^Bearer (.+)$/.exec(headers.authorization ?? '') ?? []
  const shop = headers['x-shop-id']
  if (token) return { token, shop: typeof shop === 'string' && isId(shop) ? shop : null, opens: null }
  const [, opens, link] = (method === 'GET' && /^(.+)[?&]link=([\w-]+)$/.exec(url)) || []
  return opens && link ? { token: link, shop: null, opens } : null
}

const longestWait = 60 * 86_400_000

function readVisitor({ headers, ip, host }: FastifyRequest, pass: Pass | null): Visitor {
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
      ip,
    },
    host,
    token: pass?.token ?? null,
    at,
    day: shopDay(at),
  }
}
