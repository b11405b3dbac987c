import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import type { FastifyInstance } from 'fastify'

const packBrotli = promisify(brotliCompress)
const packGzip = promisify(gzip)
// At their quickest: inside the shop's own network more packing takes longer than it saves.
const packers: Record<string, (text: string) => Promise<Buffer>> = {
  br: (text) => packBrotli(text, { params: { [constants.BROTLI_PARAM_QUALITY]: 1 } }),
  gzip: (text) => packGzip(text, { level: 1 }),
}

// Less than this travels in a few packets anyway.
const worthPacking = 10_000

/** Sends long lists and pages packed: ten thousand people reach a phone as a sixth of their size. */
export function packAnswers(server: FastifyInstance) {
  server.addHook('onSend', async ({ headers, ip }, reply, answer) => {
    // A browser on this same machine gets it sooner as it is.
    if (typeof answer !== 'string' || answer.length < worthPacking || isLocal(ip)) return answer
    const accepted = String(headers['accept-encoding'] ?? '').split(/[\s,;]+/)
    const way = Object.keys(packers).find((known) => accepted.includes(known))
    if (!way) return answer
    reply.header('content-encoding', way).header('vary', 'accept-encoding')
    return packers[way]?.(answer)
  })
}

const isLocal = (ip: string) => ip === '::1' || /^(::ffff:)?127\./.test(ip)
