import type { AnswerAt, BodyAt, KnownPath, Method } from '../../../contract/paths.ts'
import type { RefusalBody, RefusalCode } from '../../../contract/refusals.ts'
import type { AuthTokens } from '../../../contract/users/users.ts'
import { apiBase } from './apiBase.ts'
import { deviceKey } from './keys.ts'
import { release, useIsAppOutdated } from './newRelease.ts'
import { isOnline, setOnline } from './online.ts'
import { pendingWrites, syncWithOtherTabs, useSession } from './session.ts'

/** The server's error codes and those of the client. A newer server may have others. */
export type ApiErrorCode =
  RefusalCode | 'offline' | 'http_error' | 'upload_failed' | 'ai_failed' | 'no_room' | (string & {})

/** A failed request: refused by the server, or without an answer (`status` 0). */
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

/** A write fails if the server can be reached, but doesn't answer for this many milliseconds. */
const maxWriteMs = 30_000

export interface RequestOptions {
  /** `false`: an anonymous request, without access token and shop. */
  auth?: boolean
  /** Default: the active shop. */
  shopId?: string | null
  /** Makes sure that a repeated request has no second effect. */
  idempotencyKey?: string
  /**
   * True if the key comes from an earlier try with the same content. If that try was saved, the user is asked whether he means a
   * second entry.
   */
  isTypedAnew?: boolean | undefined
  /** Only for a late write: when the user saved it on this device. */
  madeAt?: string | undefined
  /** In milliseconds. Without it, the request also fails as soon as the server can't be reached (`createIdleTimeout`). */
  timeout?: number | undefined
  /**
   * True if another write follows immediately, so that the screens are refreshed only once. If that write is never sent, call
   * `refreshShopData`.
   */
  skipScreenRefresh?: boolean
}

interface SentWrite {
  method: string
  path: string
  shopId: string | null
  answer: Promise<unknown>
}

let handleWriteSent = (_: SentWrite) => {}
/**
 * Registers the function that is called for every write. `queries.ts` uses it to refresh the screens and to announce the result.
 */
export function onWriteSent(handler: typeof handleWriteSent) {
  handleWriteSent = handler
}

/** Sends a single JSON request, without renewing tokens. Screens use `apiRequest` instead. */
export async function rawRequest<Answer>(
  method: string,
  path: string,
  body?: unknown,
  sendsToken = true,
  options: Omit<RequestOptions, 'auth'> = {},
): Promise<Answer> {
  const headers: Record<string, string> = {
    Accept: 'application/json',
    'X-Device-Key': deviceKey(),
    'X-Release': release,
  }
  if (body !== undefined) headers['Content-Type'] = 'application/json'
  if (sendsToken) Object.assign(headers, authHeaders(options.shopId))
  if (options.idempotencyKey) headers['Idempotency-Key'] = options.idempotencyKey
  if (options.isTypedAnew) headers['X-Typed-Anew'] = 'yes'
  // The server compares `X-Sent-At` with its own clock, in case this device's clock is wrong.
  if (options.madeAt)
    Object.assign(headers, { 'X-Made-At': options.madeAt, 'X-Sent-At': new Date().toISOString() })

  const idleTimeout = options.timeout
    ? undefined
    : createIdleTimeout(method === 'GET' ? maxIdleMs : maxWriteMs)
  const signal = idleTimeout?.signal ?? createTimeoutSignal(options.timeout!)
  const request = {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal,
  }
  // Read the body inside `sendOnce`, which also handles a connection that breaks during the answer. An answer that isn't JSON, such
  // as the login page of a Wi-Fi, doesn't come from the server, so it counts as a broken connection, too.
  const readAnswer = async (response: Response) => {
    const text = await (idleTimeout ? idleTimeout.readText(response) : response.text())
    return (text ? JSON.parse(text) : undefined) as Answer
  }
  return sendOnce(path, request, readAnswer, { ...options, idleTimeoutSignal: idleTimeout?.signal }).finally(
    idleTimeout?.end,
  )
}

/** A read is aborted if it receives no data for this many milliseconds. */
const maxIdleMs = 20_000

/** A request that receives no data for this many milliseconds asks whether the server can still be reached. */
const pingIntervalMs = 3_000

/**
 * Aborts a request that receives no more data. A slow read may take minutes, as long as data arrives. If the server doesn't answer
 * a ping either, the request is aborted earlier, and the device counts as offline: a customer may be waiting.
 */
export function createIdleTimeout(timeoutMs = maxIdleMs) {
  const controller = new AbortController()
  let abortTimer: ReturnType<typeof setTimeout>
  let pingTimer: ReturnType<typeof setInterval>
  const stopTimers = () => {
    clearTimeout(abortTimer)
    clearInterval(pingTimer)
  }
  const restartTimers = () => {
    stopTimers()
    abortTimer = setTimeout(() => controller.abort(), timeoutMs)
    const timerBeforePing = abortTimer
    pingTimer = setInterval(async () => {
      await pingServer()
      // If data has arrived during the ping, the request has a new timer, and goes on.
      if (!isOnline() && abortTimer === timerBeforePing) controller.abort()
    }, pingIntervalMs)
  }
  restartTimers()
  return {
    signal: controller.signal,
    end: stopTimers,
    async readText(response: Response) {
      const reader = response.body?.getReader()
      if (!reader) return response.text()
      const decoder = new TextDecoder()
      for (let text = ''; ; ) {
        restartTimers()
        const { done, value } = await reader.read()
        text += decoder.decode(value, { stream: !done })
        if (done) return text
      }
    },
  }
}

const pingPath = '/api/v1/me'
/** Finds out whether the server can be reached. Any answer proves it, even a refusal, so no token is sent. */
export const pingServer = () =>
  rawRequest('GET', pingPath, undefined, false, { timeout: 6_000 }).catch(() => {})

interface SendOptions {
  idempotencyKey?: string | undefined
  fallbackError?: FallbackError | undefined
  idleTimeoutSignal?: AbortSignal | undefined
  customFetch?: ((url: string, init: RequestInit) => Promise<Response>) | undefined
}

/** Sends a request. Throws an `ApiError` unless the answer is successful. */
async function sendOnce<Answer>(
  path: string,
  request: RequestInit,
  parseAnswer: (response: Response) => Answer | Promise<Answer>,
  { idempotencyKey, fallbackError, idleTimeoutSignal, customFetch = fetch }: SendOptions,
): Promise<Answer> {
  let response: Response
  let answer: unknown
  try {
    response = await customFetch(apiBase + path, request)
    answer = response.ok ? await parseAnswer(response) : parseJson(await response.text())
  } catch {
    if (idleTimeoutSignal?.aborted && isOnline()) throw createNoAnswerError(idempotencyKey, 'standstill')
    setOnline(false)
    throw createNoAnswerError(idempotencyKey)
  }
  if ([502, 503, 504].includes(response.status)) {
    // Probably a proxy has answered. Find out whether the server is down, or whether only this request took too long.
    if (path === pingPath) setOnline(false)
    else await pingServer()
    if (!isOnline()) throw createNoAnswerError(idempotencyKey)
  } else setOnline(true)
  if (!response.ok) throw createApiError(response, answer, fallbackError)
  return answer as Answer
}

/** Replaces `AbortSignal.timeout`, which some browsers in the shops don't have. */
function createTimeoutSignal(milliseconds: number): AbortSignal {
  const controller = new AbortController()
  setTimeout(() => controller.abort(), milliseconds)
  return controller.signal
}

/** Sends a JSON request and renews an expired access token. All requests of the client use this function. */
export const apiRequest = <M extends Method, Path extends string>(
  method: M,
  path: KnownPath<M, Path>,
  body?: BodyAt<M, NoInfer<Path>>,
  options?: RequestOptions,
) => sendUntypedRequest<AnswerAt<M, Path>>(method, path, body, options)

/** Works like `apiRequest`, but without type checks, for code that has already checked the path. */
export function sendUntypedRequest<Answer>(
  method: string,
  path: string,
  body?: unknown,
  { auth: sendsToken = true, skipScreenRefresh, ...options }: RequestOptions = {},
): Promise<Answer> {
  // Choose the shop before sending: a retry must reach the same shop, even if the user has switched to another one since.
  const shopId = options.shopId ?? useSession.getState().activeShopId
  const send = () => rawRequest<Answer>(method, path, body, sendsToken, { ...options, shopId })
  return trackWrite(
    { method, path, shopId, answer: sendsToken ? withFreshToken(send) : send() },
    skipScreenRefresh,
  )
}

/** Registers a write, so that signing out waits for it and the screens are refreshed afterwards. */
function trackWrite<Answer>(
  write: SentWrite & { answer: Promise<Answer> },
  skipScreenRefresh = false,
): Promise<Answer> {
  const { method, answer } = write
  if (method === 'GET') return answer
  const removePending = () => pendingWrites.delete(answer)
  pendingWrites.add(answer)
  answer.then(removePending, removePending)
  if (!skipScreenRefresh) handleWriteSent(write)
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
 * Sends requests whose answer isn't JSON: uploads, stored files, documents, downloads. Throws an `ApiError` unless the answer is
 * successful, so that a refusal is never saved or printed as if it were the file.
 */
export function fetchWithSession(
  path: string,
  {
    idempotencyKey,
    fallbackError,
    idleTimeoutSignal,
    customFetch,
    ...init
  }: RequestInit & SendOptions & { shopId?: string } = {},
): Promise<Response> {
  const { method = 'GET', shopId = useSession.getState().activeShopId, ...request } = init
  const answer = withFreshToken(() => {
    const headers = { ...authHeaders(shopId), ...(idempotencyKey && { 'Idempotency-Key': idempotencyKey }) }
    const signalOption = idleTimeoutSignal && { signal: idleTimeoutSignal }
    return sendOnce(path, { ...request, ...signalOption, method, headers }, (response) => response, {
      idempotencyKey,
      fallbackError,
      idleTimeoutSignal,
      customFetch,
    })
  })
  return trackWrite({ method, path, shopId, answer })
}

/** Returns the headers that identify the user and the shop. Requests for files and documents need no others. */
export function authHeaders(shopId?: string | null): Record<string, string> {
  const { accessToken, activeShopId } = useSession.getState()
  const requestShopId = shopId ?? activeShopId
  return {
    ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    ...(requestShopId && { 'X-Shop-Id': requestShopId }),
  }
}

/**
 * Sends a request, and repeats it with a new access token if the old one had expired. If another user has signed in since, it
 * isn't repeated.
 */
async function withFreshToken<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  const initialSession = useSession.getState()
  try {
    return await send()
  } catch (error) {
    // A wrong password is also a 401, but a new token would not help.
    const isTokenExpired =
      error instanceof ApiError && error.status === 401 && error.code !== 'bad_credentials'
    if (!isTokenExpired || !(await refreshTokens()) || !isStillSignedIn(initialSession)) throw error
    return send()
  }
}

let pendingRefresh: Promise<boolean> | null = null

/**
 * Renews the tokens. Returns false if the sign-in has ended. Throws if there is no connection: the user then stays signed in, so
 * that he can sell offline.
 */
export function refreshTokens(): Promise<boolean> {
  pendingRefresh ??= requestNewTokens().finally(() => {
    pendingRefresh = null
  })
  return pendingRefresh
}

async function requestNewTokens(): Promise<boolean> {
  const previousSession = useSession.getState()
  if (!previousSession.refreshToken) return false
  // A refresh token works only once, and another tab may have used this one already.
  syncWithOtherTabs()
  if (hasTokenChanged(previousSession)) return isStillSignedIn(previousSession)

  const body = { refresh_token: previousSession.refreshToken }
  const answer = await rawRequest<AuthTokens>('POST', '/api/v1/auth/refresh', body, false).catch(
    (error: Error) => error,
  )

  // If the user has signed out since the request, the answer must not sign him in again.
  syncWithOtherTabs()
  if (hasTokenChanged(previousSession)) return isStillSignedIn(previousSession)
  if (!(answer instanceof Error)) {
    previousSession.setTokens(answer)
    return true
  }
  if (!isSignInEnded(answer)) throw answer
  previousSession.logout()
  return false
}

type Session = ReturnType<typeof useSession.getState>
const hasTokenChanged = (previousSession: Session) =>
  useSession.getState().refreshToken !== previousSession.refreshToken
const isStillSignedIn = ({ me }: Session) => {
  const latestSession = useSession.getState()
  return latestSession.accessToken !== null && latestSession.me?.user.id === me?.user.id
}

/** Whether the shop server itself ended the sign-in. After an error of a proxy or a failing server, the user stays signed in. */
const isSignInEnded = (error: Error) =>
  error instanceof ApiError && [401, 403].includes(error.status) && error.code !== 'http_error'

/** The error that is shown if the server gives no reason. */
export type FallbackError = [code: string, en: string, ur: string]

function createApiError(
  { status, statusText }: Response,
  answer: unknown,
  fallback?: FallbackError,
): ApiError {
  const refusal = (answer as { error?: RefusalBody } | undefined)?.error
  if (refusal?.code === 'older_screen') useIsAppOutdated.setState(true)
  // Check for the message, because a proxy's answer may also have a field `error`.
  if (refusal?.message_en)
    return new ApiError(status, refusal.code, refusal.message_en, refusal.message_ur, refusal.details)
  const [code, en, ur] = fallback ?? ['http_error', statusText || 'Request failed', 'درخواست ناکام ہوئی']
  return new ApiError(status, code, en, ur)
}

/**
 * Creates the error for a request without an answer. If the write had an idempotency key, the message says that it is safe to try
 * again.
 */
export function createNoAnswerError(idempotencyKey?: string, code = 'offline') {
  const [en, ur] =
    idempotencyKey && navigator.onLine
      ? [
          'No answer came, so this may have been saved already. Check the internet and save it again as it stands: nothing is booked twice.',
          'جواب نہیں آیا، شاید یہ محفوظ ہو چکا ہے۔ انٹرنیٹ دیکھ کر اسے ایسے ہی دوبارہ محفوظ کریں: کچھ بھی دو بار درج نہیں ہوگا۔',
        ]
      : [
          'No internet connection. Check the network and try again.',
          'انٹرنیٹ نہیں ہے۔ نیٹ ورک چیک کر کے دوبارہ کوشش کریں۔',
        ]
  return new ApiError(0, code, en, ur)
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
