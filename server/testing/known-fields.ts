import { z } from 'zod'
import type { RouteContract } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'

const routes = Object.entries<RouteContract>(api)
  .map(([name, { body }]) => ({ name, body, pattern: RegExp(`^${name.replace(/:\w+/g, '[^/]+')}$`) }))
  // Fixed paths must match first: `POST /payments/settle` comes before `POST /payments/:id`.
  .sort((a, b) => a.name.split(':').length - b.name.split(':').length)

/**
 * Fails if a test sends a field that the contract doesn't know. The server ignores such a field, so the test would check something
 * else than it says.
 *
 * The fields inside a list are not checked: many tests sell, buy and return the same lines.
 */
export function expectKnownFields(method: string, path: string, body: unknown) {
  const request = `${method} ${path.replace(/\?.*/, '')}`
  const route = routes.find(({ pattern }) => pattern.test(request))
  if (!route || !body || typeof body !== 'object' || Array.isArray(body) || Buffer.isBuffer(body)) return
  const schema = route.body instanceof z.ZodOptional ? route.body.unwrap() : route.body
  const knownFields = schema instanceof z.ZodObject ? Object.keys(schema.shape) : []
  const unknownFields = Object.keys(body).filter((name) => !knownFields.includes(name))
  if (unknownFields.length) throw new Error(`${route.name} doesn't know ${unknownFields.join(', ')}`)
}
