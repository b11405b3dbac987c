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
        // Allow styles inside the page. Printed pages have their own, and this policy also applies to the window in which the
        // client shows them.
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
    // Don't force https, because a server inside a shop usually has only http. Whoever adds https can also add this header.
    strictTransportSecurity: false,
  })
  // A generous limit: a busy shop with ten tills behind one IP address needs much less. Sign-in attempts are limited separately.
  await server.register(rateLimit, {
    max: 3000,
    timeWindow: '1 minute',
    // Don't limit requests from this machine: behind a local proxy without TRUST_PROXY, all shops would count as one visitor.
    allowList: ['127.0.0.1', '::1'],
    errorResponseBuilder: () => new Refusal('too_many_requests'),
  })
}
