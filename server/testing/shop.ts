import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import type { FastifyInstance } from 'fastify'
import pg from 'pg'
import { inject, onTestFinished, vi } from 'vitest'
import type { Role } from '../../contract/users/users.ts'
import { buildApp } from '../app.ts'
import { type Database, sql, type Transaction, wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'
import { openDatabase } from '../core/database/open-database.ts'
import { readEnvironment, version } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { createBusiness, createShop } from '../users/businesses.ts'
import { saveProvider } from '../users/providers.ts'
import { hashCredential } from '../users/secrets.ts'
import { signIn } from '../users/sessions.ts'
import { cleanups } from './cleanups.ts'
import { expectKnownFields } from './known-fields.ts'
import { copyTemplateDatabase } from './postgres.ts'

/**
 * Tests send real requests to the real app on a real database. Each test creates a shop of its own, so all tests of a file can
 * share one database without seeing each other's data. With `TEST_DATABASE_URL`, they run on that PostgreSQL server instead.
 */
export interface TestShop {
  id: string
  owner: TestUser
  /** Adds a user to the shop and signs him in. His PIN isn't the owner's. */
  hire(role: Role): Promise<TestUser>
  /** Adds another shop to the same business, and returns it with the same owner signed in. */
  openBranch(name?: string): Promise<Pick<TestShop, 'id' | 'owner'>>
}

export interface TestUser {
  id: string
  token: string
  get: Ask
  post: AskWithBody
  put: AskWithBody
  patch: AskWithBody
  delete: Ask
}
type Headers = Record<string, string>
type Ask = (path: string, headers?: Headers) => Promise<Answer>
type AskWithBody = (path: string, body?: unknown, headers?: Headers) => Promise<Answer>

// biome-ignore lint/suspicious/noExplicitAny: tests read answers as the client would, and fail when a field is missing
type Answer = { status: number; body: any; code?: string; headers: Headers }

let runningApp: ReturnType<typeof startApp> | undefined

export const testApp = () => {
  cleanups.add(closeTestApp)
  runningApp ??= startApp()
  return runningApp
}

/**
 * Starts the app on a data folder, as `npm start` does, and stops the previous one. The test's users send their next requests to
 * the new app.
 */
export async function openTestApp(settings: { DATA_DIR: string } & Record<string, string>) {
  await closeTestApp()
  const databaseFolder = join(settings.DATA_DIR, 'database')
  // Copy a prepared database, because creating a new one takes ten times as long.
  if (!process.env.TEST_DATABASE_URL && !existsSync(databaseFolder)) {
    await mkdir(settings.DATA_DIR, { recursive: true })
    await (await copyFreshDatabase(new NodeFS(databaseFolder))).close()
  }
  cleanups.add(closeTestApp)
  runningApp = startAppOn(await openDatabase(readEnvironment(settings)), settings)
  return runningApp
}

export async function closeTestApp() {
  const previousApp = runningApp
  runningApp = undefined
  await (await previousApp)?.close()
}

async function startApp() {
  const { pool, close } = process.env.TEST_DATABASE_URL
    ? await copyTemplateDatabase(process.env.TEST_DATABASE_URL, inject('freshDatabase'))
    : await copyEmbeddedDatabase()
  const database = { ...wrapPool(pool, console.error), close }
  await migrate(database)
  const folder = await mkdtemp(join(tmpdir(), 'veltora-test-files-'))
  const startedApp = await startAppOn(database, { DATA_DIR: folder })
  const removeFolder = () => rm(folder, { recursive: true, force: true })
  return { ...startedApp, close: () => startedApp.close().then(removeFolder) }
}

async function startAppOn(database: Database, settings: Record<string, string>) {
  const environment = readEnvironment({ ...settings, CHECK_ANSWERS: 'yes', TRUST_CLOCK: 'yes' })
  const app = await buildApp(database, environment)
  return { app, environment, database, close: () => app.close().then(() => database.close()) }
}

/** Starts a second server on the same database and data folder, with its own settings. The caller must close it. */
export async function openSecondServer(settings: Record<string, string> = {}) {
  const { database, environment } = await testApp()
  return buildApp(database, readEnvironment({ DATA_DIR: environment.DATA_DIR, ...settings }))
}

let freshDatabase: Promise<Blob> | undefined

async function copyFreshDatabase(fs?: NodeFS) {
  freshDatabase ??= readFile(inject('freshDatabase')).then((bytes) => new Blob([bytes]))
  return PGlite.create({ ...(fs && { fs }), loadDataDir: await freshDatabase })
}

async function copyEmbeddedDatabase() {
  const embeddedDatabase = await copyFreshDatabase()
  const pool = new pg.Pool({ ...(createPgConfig(embeddedDatabase) as object), max: 1 })
  return { pool, close: () => pool.end().then(() => embeddedDatabase.close()) }
}

/** Returns a `DATABASE_URL` for servers that a test starts itself. Its database is empty, and is deleted after the test. */
export async function createEmptySchema() {
  const url = process.env.TEST_DATABASE_URL
  const schema = `own_${randomUUID().replaceAll('-', '')}`
  const admin = new pg.Client(url)
  await admin.connect()
  await admin.query(`create schema ${schema}`)
  onTestFinished(async () => {
    await admin.query(`drop schema ${schema} cascade`)
    await admin.end()
  })
  return `${url}?options=${encodeURIComponent(`-c search_path=${schema},public`)}`
}

export const staffPin = '1111'
let staffPinHash: Promise<string> | undefined

/** Sets the PIN of a user. The owner of a new shop has none. */
export async function givePin({ id }: Pick<TestUser, 'id'>, pin: string) {
  const hash = await hashCredential(pin)
  const { database } = await testApp()
  await database.transaction((tx) => tx.run(sql`update app_user set pin_hash = ${hash} where id = ${id}`))
}

let phoneCount = 0
export const newPhoneNumber = () =>
  `03${String(Date.now() % 1000).padStart(3, '0')}${String(++phoneCount).padStart(6, '0')}`

export async function startShop(name = 'Bilal Mobiles'): Promise<TestShop> {
  const { database } = await testApp()
  const { shop, token, user } = await database.transaction(async (tx) => {
    const createdIds = await createBusiness(tx, {
      shop_name: name,
      owner_name: 'Bilal',
      city: 'Lahore',
      phone: newPhoneNumber(),
      password_hash: 'none',
      locale: 'en',
    })
    // Late writes can't count before the shop's first day. So move that day back.
    await tx.run(sql`update shop set created_at = now() - interval '1 year' where id = ${createdIds.shop}`)
    return { ...createdIds, token: await createSignIn(tx, createdIds.user) }
  })
  const hiredRoles: Role[] = []
  return {
    id: shop,
    owner: createTestUser(shop, user, token),
    openBranch: (shop_name = 'Bilal Mobiles Township') =>
      database.transaction(async (tx) => {
        const { business_id } = await tx.one<{ business_id: string }>(
          sql`select business_id from shop where id = ${shop}`,
        )
        const id = await createShop(tx, business_id, { shop_name, city: 'Lahore', locale: 'en' })
        await tx.run(sql`insert into shop_member (shop_id, user_id) values (${id}, ${user})`)
        return { id, owner: createTestUser(id, user, token) }
      }),
    async hire(role) {
      // Two salesmen have different names, so that a test notices if they are mixed up.
      hiredRoles.push(role)
      const count = hiredRoles.filter((hiredRole) => hiredRole === role).length
      const name = count > 1 ? `${role} ${count}` : role
      staffPinHash ??= hashCredential(staffPin)
      const pinHash = await staffPinHash
      return database.transaction(async (tx) => {
        const newUser = await tx.one<{ id: string }>(sql`
          insert into app_user (business_id, name, phone, role, password_hash, pin_hash)
          select business_id, ${name}, ${newPhoneNumber()}, ${role}, 'none', ${pinHash} from shop where id = ${shop} returning id`)
        await tx.run(sql`insert into shop_member (shop_id, user_id) values (${shop}, ${newUser.id})`)
        return createTestUser(shop, newUser.id, await createSignIn(tx, newUser.id))
      })
    },
  }
}

/** Signs in a user of a shop that the test hasn't created itself. */
export async function signInAs(user: string, shop: string): Promise<TestUser> {
  const { database } = await testApp()
  return createTestUser(shop, user, await database.transaction((tx) => createSignIn(tx, user)))
}

/** Creates a user of the provider's staff and signs him in. He belongs to no shop, so a request must name one. */
export async function signInProvider(): Promise<TestUser> {
  const { database } = await testApp()
  return database.transaction(async (tx) => {
    const id = await saveProvider(tx, { name: 'Support', phone: newPhoneNumber(), password_hash: 'none' })
    return createTestUser('', id, await createSignIn(tx, id))
  })
}

async function createSignIn(tx: Transaction, user: string) {
  const answer = await signIn(tx, user, 'resumed', {
    browser: { deviceKey: randomUUID(), agent: 'test', ip: '127.0.0.1' },
  })
  if (answer instanceof Refusal) throw answer
  return answer.tokens.access_token
}

function createTestUser(shop: string, id: string, token: string): TestUser {
  const ask = async (
    method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
    path: string,
    body: unknown,
    headers?: Headers,
  ) => {
    expectKnownFields(method, path, body)
    // A clock that a test has set stands still. Advance it, because no two requests of a real shop have the same time.
    if (vi.isFakeTimers()) vi.setSystemTime(Date.now() + 1)
    const { app } = await testApp()
    const answer = await app.inject({
      method,
      url: `/api/v1${path}`,
      headers: {
        authorization: `Bearer ${token}`,
        'x-shop-id': shop,
        'x-device-key': 'a test device of some length',
        'x-release': version,
        ...headers,
      },
      ...(body === undefined ? {} : { payload: body as object }),
    })
    return readAnswer(answer)
  }
  return {
    id,
    token,
    get: (path, headers) => ask('GET', path, undefined, headers),
    post: (path, body, headers) => ask('POST', path, body, headers),
    put: (path, body, headers) => ask('PUT', path, body, headers),
    patch: (path, body, headers) => ask('PATCH', path, body, headers),
    delete: (path, headers) => ask('DELETE', path, undefined, headers),
  }
}

/**
 * Sends a request without a sign-in, or with the given token, from any device and IP address. It may have fields that the
 * contract doesn't know, like the requests of an older version of the app.
 */
export async function sendRequest(
  path: string,
  body?: object,
  options: {
    method?: 'GET' | 'PUT' | 'PATCH'
    token?: string
    shop?: string
    device?: string
    address?: string
    app?: FastifyInstance
  } = {},
): Promise<Answer> {
  const answer = await (options.app ?? (await testApp()).app).inject({
    method: options.method ?? 'POST',
    url: `/api/v1${path}`,
    remoteAddress: options.address ?? '127.0.0.1',
    headers: {
      'x-device-key': options.device ?? 'a test device of some length',
      'x-release': version,
      ...(options.token && { authorization: `Bearer ${options.token}` }),
      ...(options.shop && { 'x-shop-id': options.shop }),
    },
    ...(body && { payload: body }),
  })
  return readAnswer(answer)
}

/** Signs in as the owner on a server that a test has started itself. If the owner doesn't exist yet, he signs up first. */
export async function signInAsOwner(app: FastifyInstance, phone: string) {
  const credentials = { phone, password: 'bazaar 47' }
  const signUpRequest = { shop_name: 'Hall Road', owner_name: 'Bilal', locale: 'en', ...credentials }
  const signInAnswer = await sendRequest('/auth/login', credentials, { app })
  const { body } =
    signInAnswer.status === 200 ? signInAnswer : await sendRequest('/auth/signup', signUpRequest, { app })
  const session = { app, token: body.tokens.access_token, shop: body.me.shops[0].id }
  const ask = async (path: string, requestBody?: object) => {
    const answer = await sendRequest(path, requestBody, requestBody ? session : { ...session, method: 'GET' })
    if (answer.status !== 200) throw new Error(`${path}: ${JSON.stringify(answer.body)}`)
    return answer.body
  }
  return {
    shop: session.shop as string,
    ask,
    sell: (item: string): Promise<{ no: string }> =>
      ask('/sales', { devices: [], misc: [{ description: item, qty: 1, unit_price: 300 }], paid: 300 }),
  }
}

/** Creates a form with one file, as a browser sends it. Returns the body and the headers for `post`. */
export async function createUploadForm(
  bytes: Uint8Array,
  name: string,
  fields: Record<string, unknown> = {},
): Promise<[Buffer, Headers]> {
  const form = new FormData()
  for (const [field, value] of Object.entries(fields)) form.set(field, String(value))
  form.set('file', new Blob([bytes as Uint8Array<ArrayBuffer>]), name)
  const encodedForm = new Response(form)
  return [
    Buffer.from(await encodedForm.arrayBuffer()),
    { 'content-type': encodedForm.headers.get('content-type') ?? '' },
  ]
}

function readAnswer(answer: { statusCode: number; body: string; headers: object }): Answer {
  const headers = answer.headers as Headers
  const body =
    headers['content-type']?.startsWith('application/json') && answer.body
      ? JSON.parse(answer.body)
      : answer.body
  return { status: answer.statusCode, body, code: body?.error?.code, headers }
}
