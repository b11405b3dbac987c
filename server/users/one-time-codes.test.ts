/*
 * Tests the codes for sign-up and password reset on a second server, which is connected to a test
 * gateway. The gateway keeps the texts it receives, and `lastCode` reads the newest one, so a test
 * must take its code before another text is sent. Requests with `{ app }` go to this server, the
 * others to the usual test server, which has no gateway. The tests share the gateway but use new
 * phone numbers, which keeps their codes apart.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startGateway } from '../testing/gateway.ts'
import { newPhoneNumber, openSecondServer, sendRequest } from '../testing/shop.ts'

/** The gateway of a server that can send codes. */
const gateway = await startGateway()
let app: Awaited<ReturnType<typeof openSecondServer>>

beforeAll(async () => {
  app = await openSecondServer({
    MESSAGE_GATEWAY_URL: gateway.url,
    MESSAGE_GATEWAY_TOKEN: 'for the gateway',
  })
})
afterAll(() => app.close())

const shopFor = (phone: string) => ({
  shop_name: 'Saddar Mobiles',
  owner_name: 'Ali',
  city: null,
  phone,
  password: 'purana',
  locale: 'ur',
})
const lastCode = () => /\d{6}/.exec(gateway.texts.at(-1)?.text ?? '')?.[0] ?? ''
/**
 * Gives a well-formed code that is certainly wrong: `222222` if the real one is `111111`,
 * otherwise `111111`.
 */
const otherThan = (code: string) => (code === '111111' ? '222222' : '111111')

test('if the server can send codes, a new owner must confirm his phone number before he can sign up', async () => {
  const phone = newPhoneNumber()
  const wanted = shopFor(phone)
  const signup = { phone, purpose: 'signup', lang: 'en' }
  const ask = (path: string, body: object) => sendRequest(path, body, { app })

  expect((await ask('/auth/signup', wanted)).code).toBe('otp_required')
  expect((await ask('/auth/otp/send', signup)).body).toEqual({ delivery: 'sent' })
  // The gateway gets the international form, in which 92 replaces the leading zero.
  expect(gateway.texts.at(-1)).toMatchObject({
    phone: `92${phone.slice(1)}`,
    token: 'Bearer for the gateway',
  })
  expect((await ask('/auth/otp/send', signup)).code).toBe('slow_down')
  expect((await ask('/auth/otp/verify', { ...signup, code: otherThan(lastCode()) })).code).toBe('code_wrong')
  const { otp_token } = (await ask('/auth/otp/verify', { ...signup, code: lastCode() })).body
  // The token is tied to the confirmed number. This failed attempt doesn't use it up, as the next
  // sign-up succeeds with it.
  expect((await ask('/auth/signup', { ...wanted, phone: newPhoneNumber(), otp_token })).code).toBe(
    'code_over',
  )
  expect((await ask('/auth/signup', { ...wanted, otp_token })).status).toBe(200)
  expect((await ask('/auth/otp/send', signup)).body).toEqual({ delivery: 'registered' })
})

test('a code that could not be sent does not delay the next one', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Restores `console.error` even if an expectation below fails.
  onTestFinished(() => logged.mockRestore())
  const signup = { phone: newPhoneNumber(), purpose: 'signup', lang: 'en' }
  gateway.state = 'gone'
  // The requests run one after the other. The second would get `slow_down` if the first had
  // counted as sent.
  const failed = [
    await sendRequest('/auth/otp/send', signup, { app }),
    await sendRequest('/auth/otp/send', signup, { app }),
  ]
  // Set back before the expectations, so that a failure there doesn't leave the gateway broken for
  // the next tests.
  gateway.state = 'well'
  expect(failed.map(({ code }) => code)).toEqual(['code_not_sent', 'code_not_sent'])
  expect((await sendRequest('/auth/otp/send', signup, { app })).body).toEqual({ delivery: 'sent' })
})

test('a code is invalid after five wrong attempts', async () => {
  const phone = newPhoneNumber()
  const signup = { phone, purpose: 'signup', lang: 'ur' }
  await sendRequest('/auth/otp/send', signup, { app })
  const code = lastCode()
  // Six attempts at once show that the limit also holds for simultaneous requests. Which of them
  // comes last is open, so the codes are sorted before the comparison.
  const tries = await Promise.all(
    Array.from({ length: 6 }, () =>
      sendRequest('/auth/otp/verify', { ...signup, code: otherThan(code) }, { app }),
    ),
  )
  expect(tries.map((answer) => answer.code).sort()).toEqual(['code_over', ...Array(5).fill('code_wrong')])
  // Even the right code no longer helps.
  expect((await sendRequest('/auth/otp/verify', { ...signup, code }, { app })).code).toBe('code_over')
})

test('a forgotten password can be reset with a code, which works only once', async () => {
  const phone = newPhoneNumber()
  // This sign-up goes to the server without a gateway, so it needs no code. The second server
  // knows the new owner all the same.
  await sendRequest('/auth/signup', shopFor(phone), { address: phone })
  // Without a gateway, the server can't send a code. If it doesn't know the number, it reports that first.
  const reset = { phone, purpose: 'reset', lang: 'en' }
  expect((await sendRequest('/auth/otp/send', reset)).body).toEqual({ delivery: 'none' })
  expect((await sendRequest('/auth/otp/send', { ...reset, phone: newPhoneNumber() })).body).toEqual({
    delivery: 'unknown',
  })

  const guess = () => sendRequest('/auth/login', { phone, password: 'was it this' })
  // Ten wrong passwords block further attempts for this number, so the eleventh gets `slow_down`.
  await Promise.all(Array.from({ length: 10 }, guess))
  expect((await guess()).code).toBe('slow_down')

  expect((await sendRequest('/auth/otp/send', reset, { app })).body).toEqual({ delivery: 'sent' })
  const { otp_token } = (await sendRequest('/auth/otp/verify', { ...reset, code: lastCode() }, { app })).body
  const changed = { phone, otp_token, password: 'naya-password' }
  const { body } = await sendRequest('/auth/reset-password', changed, { app })
  expect(body.me.user.phone).toBe(phone)
  expect((await sendRequest('/auth/reset-password', changed, { app })).code).toBe('code_over')
  // The number was blocked before the reset. This sign-in works, so the reset has also lifted the
  // block.
  expect((await sendRequest('/auth/login', { phone, password: 'naya-password' })).status).toBe(200)

  const history = await sendRequest('/credentials/history', undefined, {
    method: 'GET',
    token: body.tokens.access_token,
    shop: body.me.shops[0].id,
  })
  // The newest event comes first. `by_kind` tells a reset by code from the password that the owner
  // set at sign-up.
  expect(history.body).toMatchObject([
    { kind: 'password', action: 'reset', by_kind: 'code', user_name: 'Ali' },
    { kind: 'password', action: 'set', by_kind: 'self' },
  ])
})
