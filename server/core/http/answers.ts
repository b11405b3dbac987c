import { createHash, randomInt } from 'node:crypto'
import { Readable } from 'node:stream'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { sumOf } from '../../../contract/money.ts'
import { diskFullRefusal, isDiskFull } from '../disk.ts'
import type { FileStore } from '../files.ts'
import { inTimeSlices } from '../time-slices.ts'
import { isWorthCompressing } from './compression.ts'
import { Refusal } from './refusal.ts'

/** An answer that isn't JSON: a page to print, or a file. With `name`, the browser saves it. */
export class FileAnswer {
  readonly type: string
  readonly content: string | string[] | Buffer | Readable
  readonly name: string | undefined

  /** `content` is a list of texts if a page is sent in several pieces. */
  constructor(type: string, content: string | string[] | Buffer | Readable, name?: string) {
    this.type = type
    this.content = content
    this.name = name
  }
}

/** A file that takes time to write. It is written after the transaction, so that no other request has to wait. */
export class DeferredAnswer {
  readonly write: (files: FileStore) => Promise<FileAnswer>

  constructor(write: (files: FileStore) => Promise<FileAnswer>) {
    this.write = write
  }
}

/**
 * An answer that the database has already written as JSON, because the list has thousands of rows. The query's columns must match
 * the contract's fields.
 */
export class JsonAnswer {
  readonly pieces: string[]

  /** Joins the lists of `listJsonChunks`. */
  constructor(jsonLists: string[], textBefore = '', textAfter = '') {
    const rows = jsonLists.map((list, index) => `${index ? ',' : ''}${list.slice(1, -1)}`)
    this.pieces = [`${textBefore}[`, ...rows, `]${textAfter}`]
  }

  /** Creates the object `{ [field]: rows, ...others }`. `jsonLists` are the rows, as `listJsonChunks` returns them. */
  static inObject(others: object, field: string, jsonLists: string[]) {
    return new JsonAnswer(jsonLists, `{${JSON.stringify(field)}:`, `,${JSON.stringify(others).slice(1)}`)
  }

  get text() {
    return this.pieces.join('')
  }
}

/** Returns a copy of the answer as the client will read it. */
export const toReceivedAnswer = (result: unknown): unknown =>
  result === undefined
    ? result
    : JSON.parse(result instanceof JsonAnswer ? result.text : JSON.stringify(result))

/** Sends a long text piece by piece, which needs much less memory. Other requests are handled between the pieces. */
function streamIfLong(pieces: string[]) {
  const isLong = pieces.length > 1 && sumOf(pieces, ({ length }) => length) > 200_000
  return isLong ? Readable.from(inTimeSlices(pieces), { objectMode: false }) : pieces.join('')
}

/**
 * Sends an answer. Browsers must not cache it, because several people use the same till. `isCacheable`: every role may read the
 * answer, so a long one may be cached.
 */
export function sendAnswer(reply: FastifyReply, result: unknown, isCacheable: boolean) {
  reply.header('cache-control', 'no-store')
  if (result instanceof Refusal) return sendRefusal(reply, result)
  if (result instanceof FileAnswer) return sendFile(reply, result)
  if (result === undefined) return reply.code(204).send()
  const pieces = result instanceof JsonAnswer ? result.pieces : [JSON.stringify(result)]
  if (isCacheable && setEtagAndCheckCache(reply, pieces)) return reply.code(304).send()
  return reply.type('application/json; charset=utf-8').send(streamIfLong(pieces))
}

/**
 * Sets the headers with which the browser can cache this answer (ETag), and returns whether it already has the answer. The client
 * requests long lists each time it is opened, and they seldom change.
 */
function setEtagAndCheckCache(reply: FastifyReply, pieces: string[]) {
  const { request } = reply
  const length = sumOf(pieces, (piece) => piece.length)
  if (request.method !== 'GET' || !isWorthCompressing(request, length)) return false
  const hash = createHash('sha1')
  for (const piece of pieces) hash.update(piece)
  const etag = `W/"${hash.digest('base64url')}"`
  // The browser must always ask the server before it uses a cached answer, which can belong to another user or shop.
  reply.header('vary', 'authorization, x-shop-id').header('cache-control', 'private, no-cache')
  reply.header('etag', etag)
  return request.headers['if-none-match'] === etag
}

/** The script that starts printing if the URL contains `autoprint=1`. Printed pages may run no other script. */
export const printOnLoadScript = "addEventListener('load', () => print())"

function sendFile(reply: FastifyReply, { type, content, name }: FileAnswer) {
  if (name) reply.header('content-disposition', `attachment; filename="${toSafeFileName(name)}"`)
  reply.header('x-content-type-options', 'nosniff').type(type)
  // Let browsers cache the fonts of printed pages: they are large, and the same for everybody.
  if (type.startsWith('font/')) reply.header('cache-control', 'public, max-age=2592000')
  if (!Array.isArray(content)) return reply.send(content)
  // Printed pages have a content security policy of their own. It allows only the script that starts printing.
  reply.raw.removeHeader('content-security-policy')
  const printsOnLoad = (reply.request.query as { autoprint?: string }).autoprint === '1'
  return reply.send(
    streamIfLong(printsOnLoad ? [...content, `<script>${printOnLoadScript}</script>`] : content),
  )
}

/** Makes a file name that is valid in an HTTP header and on every file system. Names of people can be part of it. */
const toSafeFileName = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[-.]+|-+(?=\.)|-+$/g, '') || 'veltora'

function sendRefusal(reply: FastifyReply, { status, body }: Refusal) {
  reply.code(status).header('cache-control', 'no-store')
  // Somebody opened the URL in a browser tab. Show him the refusal's message as text instead of JSON.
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

/** Sends refusals as answers. Any other error is a bug: it is logged under a number, and the user gets only that number. */
export function handleError(error: Failure, request: FastifyRequest, reply: FastifyReply) {
  const refusal = error instanceof Refusal ? error : findRefusalForError(error)
  if (refusal) return sendRefusal(reply, refusal)
  const faultNumber = randomInt(100_000, 1_000_000)
  // Never log the request's content or the database's detail line: they can contain a PIN or a customer's data.
  request.log.error(
    {
      fault: faultNumber,
      method: request.method,
      path: request.routeOptions.url,
      code: error.code,
      stack: error.stack,
    },
    error.message,
  )
  return sendRefusal(reply, new Refusal('fault', { number: faultNumber }))
}

// PostgreSQL error codes that aren't bugs, with their refusals.
const databaseRefusals: Record<string, 'in_progress' | 'conflict'> = {
  // Another request had locked the same row for too long.
  '55P03': 'in_progress',
  '40001': 'in_progress',
  '40P01': 'in_progress',
  // Two requests created the same record at the same time.
  '23505': 'conflict',
}

function findRefusalForError(error: Failure): Refusal | undefined {
  const { code = '', statusCode = 500 } = error
  if (isDiskFull(error)) return diskFullRefusal()
  const refusalCode = databaseRefusals[code]
  if (refusalCode) return new Refusal(refusalCode)
  if (statusCode >= 400 && statusCode < 500)
    return new Refusal(statusCode === 413 ? 'too_large' : 'unreadable')
}
