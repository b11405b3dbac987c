import { pipeline, Readable, type Transform } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { constants, createBrotliCompress, createGzip } from 'node:zlib'
import type { FastifyInstance, FastifyRequest } from 'fastify'

// Use the fastest level: a shop's own network is so fast that better compression would take longer than it saves.
const compressors: Record<string, () => Transform> = {
  br: () => createBrotliCompress({ params: { [constants.BROTLI_PARAM_QUALITY]: 1 } }),
  gzip: () => createGzip({ level: 1 }),
}

/** Whether compressing an answer saves time. A browser on this machine needs no network, and short answers are fast anyway. */
export const isWorthCompressing = ({ ip }: Pick<FastifyRequest, 'ip'>, length: number) =>
  length >= 10_000 && !(ip === '::1' || /^(::ffff:)?127\./.test(ip))

/** Compresses long answers. A list of ten thousand people shrinks to a sixth of its size. */
export function registerCompression(server: FastifyInstance) {
  server.addHook('onSend', async (request, reply, answer) => {
    const isStream =
      answer instanceof Readable &&
      /^(application\/json|text\/html)/.test(String(reply.getHeader('content-type')))
    const length = typeof answer === 'string' ? answer.length : isStream ? Infinity : 0
    if (!isWorthCompressing(request, length)) return answer
    const acceptedEncodings = String(request.headers['accept-encoding'] ?? '').split(/[\s,;]+/)
    const encoding = Object.keys(compressors).find((name) => acceptedEncodings.includes(name))
    if (!encoding) return answer
    const vary = [reply.getHeader('vary'), 'accept-encoding'].flat().filter(Boolean).join(', ')
    reply.header('content-encoding', encoding).header('vary', vary)
    const compressor = compressors[encoding]!()
    // If the stream fails, the compressor and the answer end, too.
    return isStream ? pipeline(answer, compressor, () => {}) : buffer(compressor.end(answer))
  })
}
