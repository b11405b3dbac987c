import { beforeEach, expect, test } from 'vitest'
import { type Asked, noAnswer, refusal, serve, signIn } from '../../testing/server.ts'
import { uploadFile } from './files.ts'
import { useOutbox } from './outbox.ts'
import { sendRequest } from './requests.ts'
import { useSession } from './session.ts'

const session = useSession.getState
const refreshPath = '/api/v1/auth/refresh'
const newTokens = { access_token: 'access 2', refresh_token: 'refresh 2' }

/** A server to which the first access token has expired. `refresh` answers who wants a new one. */
const serveExpired = (refresh: () => ReturnType<Parameters<typeof serve>[0]>) =>
  serve(({ path, headers }) => {
    if (path === refreshPath) return refresh()
    return headers.Authorization === 'Bearer access 2' ? [200, { path }] : refusal(401, 'signed_out')
  })
const paths = (requests: Asked[]) => requests.map(({ path }) => path)

beforeEach(() => signIn())

test('one refresh serves all requests that wait for it, uploads too', async () => {
  const requests = serveExpired(async () => [200, newTokens])
  const answers = await Promise.all([
    sendRequest('GET', '/a'),
    sendRequest('GET', '/b'),
    uploadFile(new File(['x'], 'cnic.jpg'), 'cnic'),
  ])
  expect(answers).toEqual([{ path: '/a' }, { path: '/b' }, '/api/v1/files?purpose=cnic'])
  expect(paths(requests).filter((path) => path === refreshPath)).toHaveLength(1)
  expect(requests).toHaveLength(7)
  expect(session()).toMatchObject({ refreshToken: 'refresh 2', activeShopId: 'shop' })
})

test.each([
  { refresh: 'is refused', answer: () => refusal(401, 'signed_out'), code: 'signed_out', staysIn: false },
  {
    refresh: 'comes outside the hours',
    answer: () => refusal(403, 'outside_hours'),
    code: 'signed_out',
    staysIn: false,
  },
  { refresh: 'finds no connection', answer: noAnswer, code: 'offline', staysIn: true },
  { refresh: 'meets a server in trouble', answer: () => refusal(500, 'fault'), code: 'fault', staysIn: true },
  { refresh: 'is stopped on the way', answer: () => 403 as const, code: 'http_error', staysIn: true },
  {
    refresh: 'comes too often',
    answer: () => refusal(429, 'too_many_requests'),
    code: 'too_many_requests',
    staysIn: true,
  },
])('when the refresh $refresh, the user stays signed in: $staysIn', async ({ answer, code, staysIn }) => {
  localStorage.setItem('veltora.cache', '{}')
  serveExpired(answer)
  await expect(sendRequest('GET', '/a')).rejects.toMatchObject({ code })
  expect(session().accessToken !== null).toBe(staysIn)
  expect(localStorage.getItem('veltora.cache') !== null).toBe(staysIn)
})

test('a wrong password and a second 401 are passed on without another refresh', async () => {
  const wrong = serve(() => refusal(401, 'bad_credentials'))
  await expect(sendRequest('POST', '/password', {})).rejects.toMatchObject({ code: 'bad_credentials' })
  expect(wrong).toHaveLength(1)

  const deaf = serve(({ path }) => (path === refreshPath ? [200, newTokens] : refusal(401, 'signed_out')))
  await expect(sendRequest('GET', '/a')).rejects.toMatchObject({ status: 401 })
  expect(paths(deaf)).toEqual(['/a', refreshPath, '/a'])
})

test('tokens that another tab has bought are used instead of buying again', async () => {
  const requests = serveExpired(() => refusal(401, 'signed_out'))
  const stored = JSON.parse(localStorage.getItem('veltora.auth')!)
  localStorage.setItem(
    'veltora.auth',
    JSON.stringify({ ...stored, accessToken: 'access 2', refreshToken: 'refresh 2' }),
  )
  expect(await sendRequest('GET', '/a')).toEqual({ path: '/a' })
  expect(paths(requests)).toEqual(['/a', '/a'])
})

test('a refresh that is answered after the sign-out signs nobody in', async () => {
  serveExpired(() => {
    session().logout()
    return [200, newTokens]
  })
  await expect(sendRequest('GET', '/a')).rejects.toMatchObject({ status: 401 })
  expect(session().accessToken).toBeNull()
  expect(JSON.parse(localStorage.getItem('veltora.auth')!).accessToken).toBeNull()
})

test('a request says who asks, where, and from which device; a repeated one goes to the shop it was made in', async () => {
  const requests = serveExpired(() => {
    session().setActiveShop('other')
    return [200, newTokens]
  })
  await sendRequest('POST', '/a', { n: 1 }, { idempotencyKey: 'key' })
  const repeated = requests.at(-1)!
  expect(repeated).toMatchObject({ method: 'POST', body: { n: 1 } })
  expect(repeated.headers).toMatchObject({ 'X-Shop-Id': 'shop', 'Idempotency-Key': 'key' })
  expect(repeated.headers['X-Device-Key']!.length).toBeGreaterThanOrEqual(20)
})

test('the connection counts as lost without an answer, and as back with any answer', async () => {
  serve(noAnswer)
  await expect(sendRequest('GET', '/a')).rejects.toMatchObject({ status: 0, code: 'offline' })
  expect(useOutbox.getState().online).toBe(false)
  serve(() => 502)
  await expect(sendRequest('GET', '/a')).rejects.toMatchObject({
    status: 502,
    code: 'http_error',
    messageEn: 'Request failed',
  })
  expect(useOutbox.getState().online).toBe(true)
  serve(() => undefined)
  expect(await sendRequest('GET', '/a')).toBeUndefined()
})

test('what another tab does to the session holds here, but each tab stays in its shop', () => {
  signIn({}, ['shop', 'other'])
  const fromOtherTab = (changes: object) => {
    const stored = JSON.parse(localStorage.getItem('veltora.auth')!)
    localStorage.setItem('veltora.auth', JSON.stringify({ ...stored, ...changes }))
    window.dispatchEvent(new StorageEvent('storage', { key: 'veltora.auth' }))
  }
  fromOtherTab({ accessToken: 'access 2', activeShopId: 'other' })
  expect(session()).toMatchObject({ accessToken: 'access 2', activeShopId: 'shop' })
  fromOtherTab({ accessToken: null, refreshToken: null, me: null, activeShopId: null })
  expect(session().me).toBeNull()
})
