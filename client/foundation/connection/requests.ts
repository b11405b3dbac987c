import type { AnswerAt, BodyAt, KnownPath, Method } from '../../../contract/paths.ts'
import type { RefusalBody, RefusalCode } from '../../../contract/refusals.ts'
import type { AuthTokens } from '../../../contract/users/users.ts'
import { apiBase } from './apiBase.ts'
import { deviceKey } from './keys.ts'
import { setOnline } from './online.ts'
import { pendingWrites, sessionRestored, syncWithOtherTabs, useSession } from './session.ts'

/** The server's own codes and those made here. A newer server may know more. */
export type ApiErrorCode =
  RefusalCode | 'offline' | 'http_error' | 'upload_failed' | 'ai_failed' | 'no_room' | (string & {})

/** A request that failed: refused by the server, or never answered (`status` 0). */
export class ApiError extends Error {
  readonly status: number
  readonly code: ApiErrorCode
  readonly messageEn: string
  readonly messageUr: string
  readonly details: unknown

  constructor(status: number, code: ApiErrorCode, messageEn: string, messageUr: string, details?: unknown) {
    super(messageEn)
    this.status = status
    this.code = code
    this.messageEn = messageEn
    this.messageUr = messageUr
    this.details = details
  }
}

/** How long a request is given before its connection counts as lost: nobody waits without end. A read has as long as more of it comes. */
export const defaultTimeout = 30_000

interface RequestOptions {
  /** False: asked as nobody, without tokens and shop. */
  auth?: boolean
  /** Instead of the active shop. */
  shopId?: string | null
  /** The same key with the same content has one effect, however often it is sent. */
  idempotencyKey?: string
  /** The key is that of an earlier form. If its entry was saved, the server says so instead of answering it again. */
  isTypedAnew?: boolean | undefined
  /** When a write was made that waited on this device. */
  madeAt?: string
  /** The user who made it. */
  madeBy?: string | undefined
  /** In milliseconds, instead of the usual one. After it the connection counts as lost. */
  timeout?: number | undefined
  /**
   * Of a row of writes another one follows, or nobody is to hear of it. Who sends them has the answers on screen read
   * again (`refreshShop`) should it be the last.
   */
  skipRefresh?: boolean
}

interface SentWrite {
  method: string
  path: string
  shopId: string | null
  answer: Promise<unknown>
}

let tellSent = (_: SentWrite) => {}
/** Has a say in every write, whoever sends it: `queries.ts` lets the screens follow, and tells what was saved. */
export function onWriteSent(follow: typeof tellSent) {
  tellSent = follow
}

/** One JSON request, as it stands. Screens use `apiRequest` and its short forms. */
export async function rawRequest<Answer>(
  method: string,
  path: string,
  body?: unknown,
  auth = true,
  options: Omit<RequestOptions, 'auth'> = {},
): Promise<Answer> {
  const headers: Record<string, string> = { Accept: 'application/json', 'X-Device-Key': deviceKey() }
  if (body !== undefined) headers['Content-Type'] = 'application/json'
  if (auth) Object.assign(headers, authHeaders(options.shopId))
  if (options.idempotencyKey) headers['Idempotency-Key'] = options.idempotencyKey
  if (options.isTypedAnew) headers['X-Typed-Anew'] = 'yes'
  if (options.madeAt) headers['X-Made-At'] = options.madeAt
  if (options.madeBy) headers['X-Made-By'] = options.madeBy

  const standstill = method === 'GET' && !options.timeout ? createIdleTimeout() : undefined
  const signal = standstill?.signal ?? endAfter(options.timeout ?? defaultTimeout)
  const request = {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal,
  }
  // A connection that breaks within the answer has lost it, too.
  const read = async (response: Response) =>
    parse(await (standstill ? standstill.textOf(response) : response.text())) as Answer
  return sendOnce(path, request, read, { ...options, standstill: standstill?.signal }).finally(
    standstill?.end,
  )
}

/** In milliseconds. */
const longestStandstill = 20_000

/**
 * A long list may take minutes on a slow line. But of a read for which nothing more comes, the user must hear: its screen would show
 * grey rows for good. It says nothing of the connection, over which others may well be answered.
 */
export function createIdleTimeout(longest = longestStandstill) {
  const request = new AbortController()
  let timer: ReturnType<typeof setTimeout>
  const end = () => clearTimeout(timer)
  const waitOn = () => {
    end()
    timer = setTimeout(() => request.abort(), longest)
  }
  waitOn()
  return {
    signal: request.signal,
    end,
    async textOf(response: Response) {
      const parts = response.body?.getReader()
      if (!parts) return response.text()
      const decoder = new TextDecoder()
      for (let text = ''; ; ) {
        waitOn()
        const { done, value } = await parts.read()
        text += decoder.decode(value, { stream: !done })
        if (done) return text
      }
    },
  }
}

interface Sending {
  idempotencyKey?: string | undefined
  failure?: Failure | undefined
  standstill?: AbortSignal | undefined
  send?: ((address: string, init: RequestInit) => Promise<Response>) | undefined
}

/** Fails with an `ApiError` unless the server answered well. */
async function sendOnce<Answer>(
  path: string,
  request: RequestInit,
  read: (response: Response) => Answer | Promise<Answer>,
  { idempotencyKey, failure, standstill, send = fetch }: Sending,
): Promise<Answer> {
  let response: Response
  let answer: unknown
  try {
    response = await send(apiBase + path, request)
    answer = response.ok ? await read(response) : parse(await response.text())
  } catch {
    if (standstill?.aborted) throw createNoAnswerError(idempotencyKey, 'standstill')
    setOnline(false)
    throw createNoAnswerError(idempotencyKey)
  }
  setOnline(true)
  if (!response.ok) throw refusalOf(response, answer, failure)
  return answer as Answer
}

/** `AbortSignal.timeout` is younger than some of the browsers in the shops. */
function endAfter(milliseconds: number): AbortSignal {
  const request = new AbortController()
  setTimeout(() => request.abort(), milliseconds)
  return request.signal
}

/** A JSON request that survives an expired access token. Everything the client asks of the server goes through it. */
export const apiRequest = <M extends Method, Path extends string>(
  method: M,
  path: KnownPath<M, Path>,
  body?: BodyAt<M, NoInfer<Path>>,
  options?: RequestOptions,
) => sendRequest<AnswerAt<M, Path>>(method, path, body, options)

/** The same for the foundation's own use, where the path was held to the contract further up. */
export function sendRequest<Answer>(
  method: string,
  path: string,
  body?: unknown,
  { auth = true, skipRefresh, ...options }: RequestOptions = {},
): Promise<Answer> {
  // Settled now: a repeated request must reach the shop it was made in, even if the user has gone on to another.
  const shopId = options.shopId ?? useSession.getState().activeShopId
  const send = () => rawRequest<Answer>(method, path, body, auth, { ...options, shopId })
  return followed({ method, path, shopId, answer: auth ? withFreshToken(send) : send() }, skipRefresh)
}

/** A sign-out waits for every write, and the screens follow it. */
function followed<Answer>(
  sent: SentWrite & { answer: Promise<Answer> },
  skipRefresh = false,
): Promise<Answer> {
  const { method, answer } = sent
  if (method === 'GET') return answer
  const forget = () => pendingWrites.delete(answer)
  pendingWrites.add(answer)
  answer.then(forget, forget)
  if (!skipRefresh) tellSent(sent)
  return answer
}

export const apiGet = <Path extends string>(path: KnownPath<'GET', Path>) =>
  apiRequest<'GET', Path>('GET', path)
export const apiPost = <Path extends string>(
  path: KnownPath<'POST', Path>,
  body?: BodyAt<'POST', NoInfer<Path>>,
  options?: RequestOptions,
) => apiRequest<'POST', Path>('POST', path, body, options)
export const apiPatch = <Path extends string>(
  path: KnownPath<'PATCH', Path>,
  body: BodyAt<'PATCH', NoInfer<Path>>,
) => apiRequest<'PATCH', Path>('PATCH', path, body)

/**
 * The one way to everything that is no JSON: uploads, stored files, documents, downloads. Fails with an `ApiError`
 * unless the server answered well, so that a refusal is never saved, shown or printed as if it were the file.
 */
export function fetchWithSession(
  path: string,
  { idempotencyKey, failure, standstill, send, ...init }: RequestInit & Sending & { shopId?: string } = {},
): Promise<Response> {
  const { method = 'GET', shopId = useSession.getState().activeShopId, ...request } = init
  const answer = withFreshToken(() => {
    const headers = { ...authHeaders(shopId), ...(idempotencyKey && { 'Idempotency-Key': idempotencyKey }) }
    const signal = standstill && { signal: standstill }
    return sendOnce(path, { ...request, ...signal, method, headers }, (response) => response, {
      idempotencyKey,
      failure,
      standstill,
      send,
    })
  })
  return followed({ method, path, shopId, answer })
}

/** Who asks, and in which shop: nothing else goes along with files and documents. */
export function authHeaders(shopId?: string | null): Record<string, string> {
  const { accessToken, activeShopId } = useSession.getState()
  const shop = shopId ?? activeShopId
  return {
    ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    ...(shop && { 'X-Shop-Id': shop }),
  }
}

/** Sends once more when only the access token had expired. Never as somebody else, who has signed in meanwhile. */
async function withFreshToken<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  const asked = useSession.getState()
  try {
    return await send()
  } catch (error) {
    // A wrong password is a 401, too, and no new token makes it right.
    const expired = error instanceof ApiError && error.status === 401 && error.code !== 'bad_credentials'
    if (!expired || !(await refreshTokens()) || !isSameUser(asked)) throw error
    return send()
  }
}

let refreshing: Promise<boolean> | null = null

/**
 * Buys new tokens, once for all requests that wait for them. False: the sign-in is over, or there was none. Without an
 * answer it fails with that failure and the user stays signed in: a shop that loses its connection must go on selling.
 */
export function refreshTokens(): Promise<boolean> {
  refreshing ??= buyTokens().finally(() => {
    refreshing = null
  })
  return refreshing
}

async function buyTokens(): Promise<boolean> {
  const before = useSession.getState()
  if (!before.refreshToken) return false
  await sessionRestored
  // A refresh token works once, and another tab may have used it already.
  syncWithOtherTabs()
  if (hasChanged(before)) return isSameUser(before)

  const body = { refresh_token: before.refreshToken }
  const answer = await rawRequest<AuthTokens>('POST', '/api/v1/auth/refresh', body, false).catch(
    (error: Error) => error,
  )

  // Whoever signed out meanwhile must not be signed in again by the late answer.
  syncWithOtherTabs()
  if (hasChanged(before)) return isSameUser(before)
  if (!(answer instanceof Error)) {
    before.setTokens(answer)
    return true
  }
  if (!isRefused(answer)) throw answer
  before.logout()
  return false
}

type Session = ReturnType<typeof useSession.getState>
const hasChanged = (before: Session) => useSession.getState().refreshToken !== before.refreshToken
const isSameUser = ({ me }: Session) => {
  const now = useSession.getState()
  return now.accessToken !== null && now.me?.user.id === me?.user.id
}

/** Only the shop server's own word ends a sign-in, not a failure on the way to it or a server in trouble. */
const isRefused = (error: Error) =>
  error instanceof ApiError && [401, 403].includes(error.status) && error.code !== 'http_error'

/** What a failure is called when the server gives no reason. */
export type Failure = [code: string, en: string, ur: string]

function refusalOf({ status, statusText }: Response, answer: unknown, failure?: Failure): ApiError {
  const refusal = (answer as { error?: RefusalBody } | undefined)?.error
  // A proxy on the way may have an `error` of its own.
  if (refusal?.message_en)
    return new ApiError(status, refusal.code, refusal.message_en, refusal.message_ur, refusal.details)
  const [code, en, ur] = failure ?? ['http_error', statusText || 'Request failed', 'درخواست ناکام ہوئی']
  return new ApiError(status, code, en, ur)
}

/**
 * A write that went out may have been saved although its answer was lost. The same key makes it safe to send again. A shop's
 * own server may also be off while the internet is there.
 */
export function createNoAnswerError(idempotencyKey?: string, code = 'offline') {
  const [en, ur] = !navigator.onLine
    ? [
        'No internet connection. Check the network and try again.',
        'انٹرنیٹ نہیں ہے۔ نیٹ ورک چیک کر کے دوبارہ کوشش کریں۔',
      ]
    : idempotencyKey
      ? [
          'No answer came, so this may have been saved already. Check the internet and save it again as it stands: nothing is booked twice.',
          'جواب نہیں آیا، شاید یہ محفوظ ہو چکا ہے۔ انٹرنیٹ دیکھ کر اسے ایسے ہی دوبارہ محفوظ کریں: کچھ بھی دو بار درج نہیں ہوگا۔',
        ]
      : [
          'The server does not answer. Check the internet and try again.',
          'سرور جواب نہیں دے رہا۔ انٹرنیٹ چیک کر کے دوبارہ کوشش کریں۔',
        ]
  return new ApiError(0, code, en, ur)
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
