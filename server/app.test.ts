import { expect, test } from 'vitest'
import { z } from 'zod'
import type { RouteContract } from '../contract/answers.ts'
import { api } from '../contract/api.ts'
import { stateTokenFields } from '../contract/state-tokens.ts'
import { listEndpoints } from './app.ts'
import { createFileStore } from './core/files.ts'
import type { AnyRoute } from './core/http/requests.ts'
import { rights } from './testing/rights.ts'
import { testApp } from './testing/shop.ts'

test('the server has a route for every endpoint of the contract', async () => {
  const { app } = await testApp()
  const unanswered = Object.keys(api).filter((address) => {
    const [method, path] = address.split(' ') as ['GET', string]
    return !app.hasRoute({ method, url: `/api/v1${path}` })
  })
  expect(unanswered).toEqual([])
})

const groupOf = ({ who: { needs, roles } }: AnyRoute) =>
  needs === 'shop'
    ? (roles?.join(', ') ?? 'staff')
    : { nothing: 'everybody', signIn: 'signed in', provider: 'provider' }[needs]

/** POST routes without an idempotency key, and the reason why a request may be repeated without one. */
const routesWithoutKey = Object.values({
  'keeps nothing': `
    /ai/chat /ai/read-photo /barcodes/backfill /barcodes/count /bulk/preview/:kind /devices/reclassify/preview
    /fbr/test /labels/price-code/preview`,
  'answers with a token, which must not lie in the database': '/auth/link',
  'keeps a picture, and a second one changes nothing': '/files /shops/current/logo',
  'knows by itself what has been sent': '/fbr/submissions/:id/send /notifications/daily-report',
}).flatMap((paths) => paths.trim().split(/\s+/))

test('every POST route of a shop accepts an idempotency key, except those that can be repeated safely', async () => {
  const { environment } = await testApp()
  // Idempotency keys are stored per shop, so check only the routes that need a shop. Signing in and the provider's routes detect
  // repeated requests in other ways.
  const unkeyed = listEndpoints(environment, createFileStore('')).filter(
    ({ method, route }) =>
      method === 'POST' && route.who.needs === 'shop' && !route.preview && !route.idempotent,
  )
  expect(unkeyed.map(({ path }) => path).sort()).toEqual(routesWithoutKey.sort())
})

/** Routes that change a saved record without a state token, and the reason why they need none. */
const routesWithoutStateToken = Object.values({
  'only what is sent changes': `
    PATCH /accessories/:id PATCH /admin/shops/:id/deployment PATCH /admin/shops/:id/modules PATCH /barcodes/settings
    PATCH /devices/:id PATCH /ledger/accounts/:id PATCH /parties/:id PATCH /repairs/:id PATCH /shops/current
    PATCH /staff/:id PUT /security/rules`,
  'there is one thing to change': `
    PATCH /catalogue/brands/:id PATCH /catalogue/colours/:id PATCH /catalogue/models/:id PATCH /catalogue/storages/:id
    PATCH /expenses/categories/:id PATCH /payments/:id/due-date PATCH /returns/:id PUT /attendance/:user_id/:day
    PUT /me/password PUT /me/pin`,
  'only one person has the form': 'PUT /fbr/settings PUT /notifications/settings',
}).flatMap((list) => list.trim().split(/\s+(?=P)/))

test('every route that edits a record accepts a state token, or is listed as safe without one', () => {
  const changes = Object.keys(api).filter((address) => /^(PUT|PATCH) |\/replace$/.test(address))
  expect(changes.filter((address) => !(address in stateTokenFields)).sort()).toEqual(
    routesWithoutStateToken.sort(),
  )
  for (const [address, field] of Object.entries(stateTokenFields)) {
    const { body, query }: RouteContract = api[address as keyof typeof api]
    const takes = [body, query].some(
      (schema) =>
        schema &&
        JSON.stringify(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' })).includes(
          `"${field}"`,
        ),
    )
    expect(takes, address).toBe(true)
  }
})

test('each route is open to exactly the roles that are listed for it', async () => {
  const { environment } = await testApp()
  const written = Object.entries(rights).flatMap(([who, requests]) =>
    requests
      .trim()
      .split('\n')
      .flatMap((line) => {
        const [path, ...methods] = line.trim().split(' ')
        return methods.map((method) => `${method} ${path}: ${who}`)
      }),
  )
  const declared = listEndpoints(environment, createFileStore('')).map(
    ({ method, path, route }) => `${method} ${path}: ${groupOf(route)}`,
  )
  expect(declared.sort()).toEqual(written.sort())
})
