import { pipeline, Readable, type Transform } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { constants, createBrotliCompress, createGzip } from 'node:zlib'
import type { FastifyInstance, FastifyRequest } from 'fastify'

// At their quickest: inside the shop's own network more packing takes longer than it saves.
const packers: Record<string, () => Transform> = {
  br: () => createBrotliCompress({ params: { [constants.BROTLI_PARAM_QUALITY]: 1 } }),
  gzip: () => createGzip({ level: 1 }),
}

/** Less travels in a few packets anyway, and a browser on this same machine gets it sooner as it is. */
export const isWorthCompressing = ({ ip }: Pick<FastifyRequest, 'ip'>, length: number) =>
  length >= 10_000 && !(ip === '::1' || /^(::ffff:)?127\./.test(ip))

/** Sends long lists and pages packed: ten thousand people reach a phone as a sixth of their size. */
export function registerCompression(server: FastifyInstance) {
  server.addHook('onSend', async (request, reply, answer) => {
    const comesInPieces =
      answer instanceof Readable &&
      /^(application\/json|text\/html)/.test(String(reply.getHeader('content-type')))
    const length = typeof answer === 'string' ? answer.length : comesInPieces ? Infinity : 0
    if (!isWorthCompressing(request, length)) return answer
    const accepted = String(request.headers['accept-encoding'] ?? '').split(/[\s,;]+/)
    const way = Object.keys(packers).find((known) => accepted.includes(known))
    if (!way) return answer
    const vary = [reply.getHeader('vary'), 'accept-encoding'].flat().filter(Boolean).join(', ')
    reply.header('content-encoding', way).header('vary', vary)
    const packer = packers[way]!()
    // A failure ends the packer too, and with it the answer.
    return comesInPieces ? pipeline(answer, packer, () => {}) : buffer(packer.end(answer))
  })
}
