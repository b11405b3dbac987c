import helmet from '@fastify/helmet'
import rateLimit from '@fastify/rate-limit'
import type { FastifyInstance } from 'fastify'
import { Refusal } from './refusal.ts'

/** Sets the security headers of every answer, and limits the number of requests per visitor. */
export async function registerSecurity(server: FastifyInstance) {
  await server.register(helmet, {
    contentSecurityPolicy: {
      useDefaults: false,
      directives: {
        defaultSrc: ["'self'"],
        // The barcode scanner and the reader of identity cards are WebAssembly.
        scriptSrc: ["'self'", "'wasm-unsafe-eval'"],
        // Printed pages have styles of their own. The client shows them in a window to which this policy also applies.
        styleSrc: ["'self'", "'unsafe-inline'"],
        imgSrc: ["'self'", 'blob:', 'data:'],
        mediaSrc: ["'self'", 'blob:'],
        fontSrc: ["'self'", 'data:'],
        connectSrc: ["'self'", 'blob:', 'data:'],
        workerSrc: ["'self'", 'blob:'],
        frameSrc: ["'self'", 'blob:'],
        objectSrc: ["'none'"],
        baseUri: ["'none'"],
        formAction: ["'self'"],
        frameAncestors: ["'self'"],
      },
    },
    // A server inside a shop usually has only http, so don't force https.
    strictTransportSecurity: false,
  })
  // A busy shop with ten tills behind one IP address needs much less. Sign-in attempts are limited separately.
  await server.register(rateLimit, {
    max: 3000,
    timeWindow: '1 minute',
    // Don't limit this machine. If a proxy runs on it, the requests of all shops may seem to come from here.
    allowList: ['127.0.0.1', '::1'],
    errorResponseBuilder: () => new Refusal('too_many_requests'),
  })
}
