import helmet from '@fastify/helmet'
import rateLimit from '@fastify/rate-limit'
import type { FastifyInstance } from 'fastify'
import { Refusal } from './refusal.ts'

/** What every answer says to browsers about pages and scripts, and how much one visitor may ask. */
export async function registerSecurity(server: FastifyInstance) {
  await server.register(helmet, {
    contentSecurityPolicy: {
      useDefaults: false,
      directives: {
        defaultSrc: ["'self'"],
        // The scanner and the reader of ID cards are WebAssembly.
        scriptSrc: ["'self'", "'wasm-unsafe-eval'"],
        // Printed pages bring their own styles, and stand under this policy in the window that the client opens.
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
    // A shop's own server is reached without https inside the shop. Whoever adds https decides about this.
    strictTransportSecurity: false,
  })
  // Far above what a busy shop with ten tills behind one address asks. Sign-in counts its tries by itself.
  await server.register(rateLimit, {
    max: 3000,
    timeWindow: '1 minute',
    // Behind a proxy on this machine that TRUST_PROXY doesn't name, all shops would be one visitor.
    allowList: ['127.0.0.1', '::1'],
    errorResponseBuilder: () => new Refusal('too_many_requests'),
  })
}
