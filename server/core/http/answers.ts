import { createHash, randomInt } from 'node:crypto'
import { Readable } from 'node:stream'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { sumOf } from '../../../contract/money.ts'
import { diskFullRefusal, isDiskFull } from '../disk.ts'
import type { FileStore } from '../files.ts'
import { inTimeSlices } from '../time-slices.ts'
import { isWorthCompressing } from './compression.ts'
import { Refusal } from './refusal.ts'

/** An answer that is no JSON: a page to print, or a file. With a `name` the browser saves it. */
export class FileAnswer {
  readonly type: string
  readonly content: string | string[] | Buffer | Readable
  readonly name: string | undefined

  /** A page may come in pieces. */
  constructor(type: string, content: string | string[] | Buffer | Readable, name?: string) {
    this.type = type
    this.content = content
    this.name = name
  }
}

/** A file that takes its time: written when the transaction is over, so that no other request waits for it. */
export class DeferredAnswer {
  readonly write: (files: FileStore) => Promise<FileAnswer>

  constructor(write: (files: FileStore) => Promise<FileAnswer>) {
    this.write = write
  }
}

/** An answer that the database has written: a list of thousands. Its columns are the fields of the contract. */
export class JsonAnswer {
  readonly pieces: string[]

  /** The lists of `listJsonChunks` as one. */
  constructor(lists: string[], before = '', after = '') {
    const rows = lists.map((list, at) => `${at ? ',' : ''}${list.slice(1, -1)}`)
    this.pieces = [`${before}[`, ...rows, `]${after}`]
  }

  /** Such a list as one more field of a record that has others. */
  static beside(others: object, field: string, lists: string[]) {
    return new JsonAnswer(lists, `{${JSON.stringify(field)}:`, `,${JSON.stringify(others).slice(1)}`)
  }

  get text() {
    return this.pieces.join('')
  }
}

/**
 * A long text leaves piece by piece: joined and encoded, it would be in memory three times. A fast network takes all pieces at
 * once, and the tills have their turn in between.
 */
function inPieces(pieces: string[]) {
  const isLong = pieces.length > 1 && sumOf(pieces, ({ length }) => length) > 200_000
  return isLong ? Readable.from(inTimeSlices(pieces), { objectMode: false }) : pieces.join('')
}

/**
 * Answers a request. The next one at the till must find nothing of it in the browser: only a long list that every role may
 * read (`isForAll`) is kept there, under the token of who asked.
 */
export function sendAnswer(reply: FastifyReply, result: unknown, isForAll: boolean) {
  reply.header('cache-control', 'no-store')
  if (result instanceof Refusal) return sendRefusal(reply, result)
  if (result instanceof FileAnswer) return sendFile(reply, result)
  if (result === undefined) return reply.code(204).send()
  const pieces = result instanceof JsonAnswer ? result.pieces : [JSON.stringify(result)]
  if (isForAll && isKnown(reply, pieces)) return reply.code(304).send()
  return reply.type('application/json; charset=utf-8').send(inPieces(pieces))
}

/**
 * Each time the app is opened it asks for its long lists anew, and mostly nothing in them has changed. The browser keeps the
 * last answer under its tag. While this asker would get the same, letter by letter, it doesn't travel again.
 */
function isKnown(reply: FastifyReply, pieces: string[]) {
  const { request } = reply
  const length = sumOf(pieces, (piece) => piece.length)
  if (request.method !== 'GET' || !isWorthCompressing(request, length)) return false
  const hash = createHash('sha1')
  for (const piece of pieces) hash.update(piece)
  const tag = `W/"${hash.digest('base64url')}"`
  // Nobody is shown what the browser kept of another user or shop, not even for a moment, nor by a script that asks for it.
  reply.header('vary', 'authorization, x-shop-id').header('cache-control', 'private, no-cache')
  reply.header('etag', tag)
  return request.headers['if-none-match'] === tag
}

/** Starts printing by itself when the address asks for it (`autoprint=1`): the only script that a page may run. */
export const printStart = "addEventListener('load', () => print())"

function sendFile(reply: FastifyReply, { type, content, name }: FileAnswer) {
  if (name) reply.header('content-disposition', `attachment; filename="${plainFileName(name)}"`)
  reply.header('x-content-type-options', 'nosniff').type(type)
  // The faces of printed pages: the same for everybody, and large.
  if (type.startsWith('font/')) reply.header('cache-control', 'public, max-age=2592000')
  if (!Array.isArray(content)) return reply.send(content)
  // A printed page has a policy of its own: stricter than the screens', but it may start printing.
  reply.raw.removeHeader('content-security-policy')
  const printsItself = (reply.request.query as { autoprint?: string }).autoprint === '1'
  return reply.send(inPieces(printsItself ? [...content, `<script>${printStart}</script>`] : content))
}

/** A name that fits into a header and any file system: people's names end up in file names. */
const plainFileName = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[-.]+|-+(?=\.)|-+$/g, '') || 'veltora'

function sendRefusal(reply: FastifyReply, { status, body }: Refusal) {
  reply.code(status).header('cache-control', 'no-store')
  // A person who opened the address itself, by a document's link, reads the sentence; the client reads the record.
  if (reply.request.headers.accept?.startsWith('text/html')) {
    return reply.type('text/plain; charset=utf-8').send(`${body.message_en}\n\n${body.message_ur}`)
  }
  return reply.send({ error: body })
}

export function registerErrorHandlers(server: FastifyInstance) {
  server.setErrorHandler(handleError)
  server.setNotFoundHandler((_, reply) => sendRefusal(reply, new Refusal('unknown_address')))
}

type Failure = Error & { code?: string; statusCode?: number }

/** Refusals become answers. Anything else is a fault: logged once under a number, answered without its inside. */
export function handleError(error: Failure, request: FastifyRequest, reply: FastifyReply) {
  const refusal = error instanceof Refusal ? error : findOutsideRefusal(error)
  if (refusal) return sendRefusal(reply, refusal)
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
  return sendRefusal(reply, new Refusal('fault', { number }))
}

// What the database refuses through no fault of ours, by PostgreSQL's codes.
const databaseRefusals: Record<string, 'in_progress' | 'conflict'> = {
  // Waited too long for a row that another request holds, or lost against it three times.
  '55P03': 'in_progress',
  '40001': 'in_progress',
  '40P01': 'in_progress',
  // Two writes of the same new thing at once.
  '23505': 'conflict',
}

/** What fails before a rule is reached (the server's own reading of the request) or below it. */
function findOutsideRefusal(error: Failure): Refusal | undefined {
  const { code = '', statusCode = 500 } = error
  if (isDiskFull(error)) return diskFullRefusal()
  const known = databaseRefusals[code]
  if (known) return new Refusal(known)
  if (statusCode >= 400 && statusCode < 500)
    return new Refusal(statusCode === 413 ? 'too_large' : 'unreadable')
}
