/*
 * Runs both kinds of fingerprint sign-in through the HTTP routes of a test shop. The passkey test
 * plays the browser: it asks for options, lets a simulated passkey answer the challenge, and posts
 * the answer with the token. The device test receives a key id and a secret once and repeats them
 * at later sign-ins, while the owner's setting and the deletion of the key change the outcome.
 */
import { expect, test } from 'vitest'
import { createPasskey, site } from '../testing/passkey.ts'
import { sendRequest, startShop } from '../testing/shop.ts'

test('a passkey works only on its own site and once per challenge, and a copied passkey is rejected', async () => {
  const { owner } = await startShop()
  const passkey = createPasskey()
  const register = async (change: object = {}) => {
    const { options, token } = (await owner.post('/auth/passkey/register-options')).body
    const credential = passkey.register(options.challenge, { ...site, ...change })
    return owner.post('/auth/passkey/register', { credential, token, name: 'Chrome on Android' })
  }
  expect((await register({ origin: 'https://evil.example' })).code).toBe('fingerprint_unconfirmed')
  expect((await register()).body).toEqual({ id: expect.any(String) })

  const logIn = async (change: object = {}) => {
    const { options, token } = (await sendRequest('/auth/passkey/login-options')).body
    const request = { credential: passkey.logIn(options.challenge, { ...site, ...change }), token }
    return { request, answer: await sendRequest('/auth/passkey/login', request) }
  }
  const { request, answer } = await logIn()
  expect(answer.body.me.user.id).toBe(owner.id)
  // Sends the very same request again. The first sign-in deleted the challenge, so this one is
  // refused before its signature is checked.
  expect((await sendRequest('/auth/passkey/login', request)).code).toBe('fingerprint_unknown')
  expect((await logIn({ origin: 'https://evil.example' })).answer.code).toBe('fingerprint_unknown')
  expect((await logIn({ host: 'evil.example' })).answer.code).toBe('fingerprint_unknown')
  // The server saved the counter of the successful sign-in. A passkey whose counter isn't higher
  // than the saved one is refused.
  passkey.resetCounter()
  expect((await logIn()).answer.code).toBe('fingerprint_unknown')
})

test("the Android app's key works only while the owner allows fingerprints for staff, and until it is removed", async () => {
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  const enrol = () => salesman.post('/auth/fingerprint/device', { name: 'Android phone' })
  const allow = (fingerprint_staff: boolean) => shop.owner.patch('/shops/current', { fingerprint_staff })

  expect((await enrol()).code).toBe('fingerprint_off')
  await allow(true)
  const key = (await enrol()).body
  const logIn = (change = {}) => sendRequest('/auth/fingerprint/device-login', { ...key, ...change })
  expect((await logIn()).body.me.user.id).toBe(salesman.id)
  expect((await logIn({ secret: 'another' })).code).toBe('fingerprint_unknown')
  await allow(false)
  // The key itself still exists here, so the refusal concerns the permission and not the key.
  expect((await logIn()).code).toBe('fingerprint_off')
  await allow(true)

  // A deletion matches the key id and the user together, so even the owner can't remove a key of
  // his staff.
  expect((await shop.owner.delete(`/auth/fingerprint/keys/${key.key_id}`)).status).toBe(404)
  expect((await salesman.get('/auth/fingerprint')).body).toMatchObject({
    allowed: true,
    keys: [{ id: key.key_id, kind: 'device' }],
  })
  expect((await salesman.delete(`/auth/fingerprint/keys/${key.key_id}`)).status).toBe(204)
  expect((await logIn()).code).toBe('fingerprint_unknown')
})
