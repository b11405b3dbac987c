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
        // Printed pages contain their own styles, and this policy applies to them in the window that the client opens.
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
    // Don't force https: inside a shop, its own server is used without. Whoever adds https can add this header, too.
    strictTransportSecurity: false,
  })
  // Much more than a busy shop with ten tills behind one IP address needs. Sign-in attempts are limited separately.
  await server.register(rateLimit, {
    max: 3000,
    timeWindow: '1 minute',
    // Don't limit this machine: behind a local proxy without TRUST_PROXY, all shops would count as one visitor.
    allowList: ['127.0.0.1', '::1'],
    errorResponseBuilder: () => new Refusal('too_many_requests'),
  })
}
