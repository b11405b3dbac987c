import { pipeline, Readable, type Transform } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { constants, createBrotliCompress, createGzip } from 'node:zlib'
import type { FastifyInstance } from 'fastify'

// At their quickest: inside the shop's own network more packing takes longer than it saves.
const packers: Record<string, () => Transform> = {
  br: () => createBrotliCompress({ params: { [constants.BROTLI_PARAM_QUALITY]: 1 } }),
  gzip: () => createGzip({ level: 1 }),
}

// Less than this travels in a few packets anyway.
const worthPacking = 10_000

/** Sends long lists and pages packed: ten thousand people reach a phone as a sixth of their size. */
export function packAnswers(server: FastifyInstance) {
  server.addHook('onSend', async ({ headers, ip }, reply, answer) => {
    const isLong = typeof answer === 'string' && answer.length >= worthPacking
    const comesInPieces =
      answer instanceof Readable && String(reply.getHeader('content-type')).startsWith('application/json')
    // A browser on this same machine gets it sooner as it is.
    if (!(isLong || comesInPieces) || isLocal(ip)) return answer
    const accepted = String(headers['accept-encoding'] ?? '').split(/[\s,;]+/)
    const way = Object.keys(packers).find((known) => accepted.includes(known))
    if (!way) return answer
    reply.header('content-encoding', way).header('vary', 'accept-encoding')
    const packer = packers[way]!()
    // A failure ends the packer too, and with it the answer.
    return comesInPieces ? pipeline(answer, packer, () => {}) : buffer(packer.end(answer))
  })
}

const isLocal = (ip: string) => ip === '::1' || /^(::ffff:)?127\./.test(ip)
