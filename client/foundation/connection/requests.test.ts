import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { aParty } from '../../testing/records.ts'
import {
  dropConnection,
  type MockAnswers,
  type MockRequest,
  mockServer,
  refusal,
  signIn,
} from '../../testing/server.ts'
import { sendEntry } from './entries.ts'
import { fileBlobUrl, uploadFile } from './files.ts'
import { isOnline, setOnline } from './online.ts'
import { apiGet, apiPost, apiRequest } from './requests.ts'
import { useSession } from './session.ts'

const session = useSession.getState
const ali = aParty()
const parties = '/api/v1/parties'
const refreshPath = '/api/v1/auth/refresh'
const newTokens = { access_token: 'access 2', refresh_token: 'refresh 2' }

/** Mocks a server for which the first access token has expired. `refresh` is the answer to a token refresh. */
function serveExpired(refresh: MockAnswers['POST /auth/refresh']) {
  const ifTokenIsNew =
    <Answer>(answer: Answer) =>
    ({ headers }: MockRequest) =>
      headers.Authorization === 'Bearer access 2' ? answer : refusal(401, 'signed_out')
  return mockServer({
    'POST /auth/refresh': refresh,
    'GET /parties': ifTokenIsNew([ali]),
    'POST /parties': ifTokenIsNew(ali),
    'GET /ledger/accounts': ifTokenIsNew([]),
    'POST /files': ifTokenIsNew({ path: 'cnic/1.jpg' }),
  })
}
const paths = (requests: MockRequest[]) => requests.map(({ path }) => path)

beforeEach(() => signIn())

test('concurrent requests with an expired access token share one token refresh, uploads too', async () => {
  const requests = serveExpired(newTokens)
  const answers = await Promise.all([
    apiGet(parties),
    apiGet('/api/v1/ledger/accounts'),
    uploadFile(new File(['x'], 'cnic.jpg'), 'cnic'),
  ])
  expect(answers).toEqual([[ali], [], 'cnic/1.jpg'])
  expect(paths(requests).filter((path) => path === refreshPath)).toHaveLength(1)
  expect(requests).toHaveLength(7)
  expect(paths(requests)).toContain('/api/v1/files?purpose=cnic')
  expect(session()).toMatchObject({ refreshToken: 'refresh 2', activeShopId: 'shop' })
})

test.each([
  {
    refresh: 'reports that the sign-in has ended',
    answer: () => refusal(401, 'signed_out'),
    code: 'signed_out',
    staysIn: false,
  },
  {
    refresh: 'comes outside the sign-in hours',
    answer: () => refusal(403, 'outside_hours'),
    code: 'signed_out',
    staysIn: false,
  },
  { refresh: 'gets no answer', answer: dropConnection, code: 'offline', staysIn: true },
  { refresh: 'gets a server error', answer: () => refusal(500, 'fault'), code: 'fault', staysIn: true },
  { refresh: 'is refused by a proxy', answer: () => refusal(403), code: 'http_error', staysIn: true },
  {
    refresh: 'is rate-limited',
    answer: () => refusal(429, 'too_many_requests'),
    code: 'too_many_requests',
    staysIn: true,
  },
])('if the token refresh $refresh, the user stays signed in: $staysIn', async ({ answer, code, staysIn }) => {
  localStorage.setItem('veltora.cache', '{}')
  serveExpired(answer)
  await expect(apiGet(parties)).rejects.toMatchObject({ code })
  expect(session().accessToken !== null).toBe(staysIn)
  expect(localStorage.getItem('veltora.cache') !== null).toBe(staysIn)
})

test('a wrong password triggers no token refresh, and a second 401 triggers no second refresh', async () => {
  const passwordRequests = mockServer({}, () => refusal(401, 'bad_credentials'))
  await expect(apiRequest('PUT', '/api/v1/me/pin', { password: 'wrong', pin: '1234' })).rejects.toMatchObject(
    { code: 'bad_credentials' },
  )
  expect(passwordRequests).toHaveLength(1)

  const readRequests = mockServer({ 'POST /auth/refresh': newTokens }, () => refusal(401, 'signed_out'))
  await expect(apiGet(parties)).rejects.toMatchObject({ status: 401 })
  expect(paths(readRequests)).toEqual([parties, refreshPath, parties])
})

test('tokens that another tab has refreshed are used instead of being refreshed again', async () => {
  const requests = serveExpired(() => refusal(401, 'signed_out'))
  const stored = JSON.parse(localStorage.getItem('veltora.auth')!)
  localStorage.setItem(
    'veltora.auth',
    JSON.stringify({ ...stored, accessToken: 'access 2', refreshToken: 'refresh 2' }),
  )
  expect(await apiGet(parties)).toEqual([ali])
  expect(paths(requests)).toEqual([parties, parties])
})

test('a request is not retried if another user has signed in meanwhile', async () => {
  const requests = mockServer({
    'POST /expenses': () => {
      signIn({ id: 'ali' })
      return refusal(401, 'signed_out')
    },
    'POST /auth/refresh': { access_token: 'access 2', refresh_token: 'refresh 2' },
  })
  signIn({ id: 'bilal' })
  await expect(apiPost('/api/v1/expenses', { category_id: 'tea', amount: 500 })).rejects.toThrow()
  expect(requests.filter(({ address }) => address === 'POST /expenses')).toHaveLength(1)
})

test('a token refresh that is answered after the sign-out does not sign the user in again', async () => {
  serveExpired(() => {
    session().logout()
    return newTokens
  })
  await expect(apiGet(parties)).rejects.toMatchObject({ status: 401 })
  expect(session().accessToken).toBeNull()
  expect(JSON.parse(localStorage.getItem('veltora.auth')!).accessToken).toBeNull()
})

test.each([
  {
    write: 'the request to save an expense',
    address: 'POST /expenses',
    send: () => apiPost('/api/v1/expenses', { category_id: 'tea', amount: 500 }),
  },
  {
    write: 'the upload of a photo',
    address: 'POST /files',
    send: () => uploadFile(new File(['x'], 'cnic.jpg')),
  },
])('the sign-out request waits until $write has been answered', async ({ address, send }) => {
  let sendAnswer = () => {}
  const requests = mockServer({
    [address]: () => new Promise((answer) => (sendAnswer = () => answer(undefined))),
  })
  const saved = send()
  session().logout()
  expect(session().me).toBeNull()
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(requests.map((request) => request.address)).toEqual([address])
  sendAnswer()
  await saved
  await vi.waitFor(() => expect(requests.at(-1)!.address).toBe('POST /auth/logout'))
  expect(requests.at(-1)!.headers.Authorization).toBe('Bearer access 1')
})

test('a request retried after a token refresh keeps its original branch and idempotency key', async () => {
  const requests = serveExpired(() => {
    session().setActiveShop('other')
    return newTokens
  })
  await apiPost(parties, { name: 'Ali', kinds: ['customer'] }, { idempotencyKey: 'key' })
  const repeated = requests.at(-1)!
  expect(repeated).toMatchObject({ method: 'POST', body: { name: 'Ali' } })
  expect(repeated.headers).toMatchObject({ 'X-Shop-Id': 'shop', 'Idempotency-Key': 'key' })
  expect(repeated.headers['X-Device-Key']!.length).toBeGreaterThanOrEqual(20)
})

test('the app counts as offline if no answer or only a Wi-Fi login page arrives, and as online after any other answer', async () => {
  mockServer({}, dropConnection)
  await expect(apiGet(parties)).rejects.toMatchObject({ status: 0, code: 'offline' })
  expect(isOnline()).toBe(false)
  for (const lost of [fileBlobUrl('a.jpg'), uploadFile(new File([''], 'a.jpg'))])
    await expect(lost).rejects.toMatchObject({
      code: 'offline',
      messageEn: expect.stringMatching(/^No internet connection/),
    })
  const saved = apiPost(parties, { name: 'Ali', kinds: ['customer'] }, { idempotencyKey: 'key' })
  await expect(saved).rejects.toMatchObject({
    code: 'offline',
    messageEn: expect.stringMatching(/may have been saved already/),
  })
  // The login page of a public Wi-Fi isn't an answer of the server.
  vi.stubGlobal('fetch', async () => new Response('<html>Log in</html>'))
  await expect(apiPost(parties, { name: 'Ali', kinds: ['customer'] })).rejects.toMatchObject({
    code: 'offline',
  })
  expect(isOnline()).toBe(false)
  mockServer({}, () => refusal(500))
  await expect(apiGet(parties)).rejects.toMatchObject({
    status: 500,
    code: 'http_error',
    messageEn: 'Request failed',
  })
  expect(isOnline()).toBe(true)
  mockServer()
  expect(await apiRequest('DELETE', `${parties}/${ali.id}`)).toBeUndefined()
})

test.each([
  { server: 'is down', ping: refusal(502), codes: ['offline', 'offline'], online: false },
  {
    server: 'took too long for this request',
    ping: refusal(401),
    codes: ['http_error', 'upload_failed'],
    online: true,
  },
])('if a proxy answers because the server $server, the app counts as online: $online', async (row) => {
  const requests = mockServer({ 'GET /me': row.ping }, () => refusal(504))
  await expect(apiGet(parties)).rejects.toMatchObject({ code: row.codes[0] })
  await expect(uploadFile(new File([''], 'a.jpg'))).rejects.toMatchObject({ code: row.codes[1] })
  expect(isOnline()).toBe(row.online)
  expect(requests).toHaveLength(4)
})

test('a tab takes over new tokens and a sign-out from other tabs, but keeps its own branch', () => {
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

test.each([
  { request: 'read', server: 'answers only other requests', parts: 0, seconds: 20, error: 'standstill' },
  {
    request: 'read',
    server: 'sends a part every ten seconds',
    parts: 6,
    seconds: 60,
    error: undefined,
  },
  { request: 'read', server: 'answers no request', parts: 0, seconds: 9, error: 'offline' },
  { request: 'write', server: 'answers only other requests', parts: 0, seconds: 30, error: 'standstill' },
  { request: 'write', server: 'answers no request', parts: 0, seconds: 9, error: 'offline' },
])('a $request ends after $seconds seconds if the server $server', async (row) => {
  const { request, parts, seconds, error } = row
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  setOnline(true)
  vi.stubGlobal('fetch', (path: string, { signal }: { signal: AbortSignal }) => {
    if (path.endsWith('/me') && error !== 'offline') return Promise.resolve(new Response('{}'))
    const lost = new Promise<Response>((_, reject) => signal.addEventListener('abort', reject))
    const body = new ReadableStream({
      async start(stream) {
        for (const text of ['[', '"a"', ',', '"b"', ' ', ']'].slice(0, parts)) {
          await new Promise((resolve) => setTimeout(resolve, 10_000))
          stream.enqueue(new TextEncoder().encode(text))
        }
        stream.close()
      },
    })
    return parts ? Promise.resolve(new Response(body)) : lost
  })
  const ended = vi.fn()
  const answer = request === 'read' ? apiGet(parties) : apiPost(parties, { name: 'Ali', kinds: [] })
  answer.then(ended, ended)
  await vi.advanceTimersByTimeAsync(seconds * 1_000 - 1)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalledWith(error ? expect.objectContaining({ code: error }) : ['a', 'b'])
  expect(isOnline()).toBe(error !== 'offline')
})

test.each([
  {
    what: 'a read with a short timeout',
    seconds: 8,
    ask: () => apiRequest('GET', parties, undefined, { timeout: 8_000 }),
  },
  {
    what: 'a write with a long timeout',
    seconds: 75,
    ask: () =>
      sendEntry({ key: 'k', end() {} }, { method: 'POST', path: parties, shopId: 'shop', timeout: 75_000 }),
  },
])(
  'the connection counts as lost when $what has no answer after $seconds seconds',
  async ({ seconds, ask }) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    setOnline(true)
    vi.stubGlobal('fetch', (_: string, { signal }: { signal?: AbortSignal }) => {
      return new Promise((_, reject) => signal?.addEventListener('abort', reject))
    })
    const onError = vi.fn()
    ask().catch(onError)
    await vi.advanceTimersByTimeAsync(seconds * 1_000 - 1)
    expect(onError).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(onError).toHaveBeenCalledWith(expect.objectContaining({ code: 'offline' }))
    expect(isOnline()).toBe(false)
  },
)
