/*
 * Tests fingerprint sign-in against a mock server and a phone plugin kept in memory. A global
 * `Capacitor` is stubbed before each test, so the code takes the Android path; the last test
 * removes it to reach the passkey path of a browser. The tests follow the key in three places: the
 * secret in `phone.key`, the on/off flag and key id in local storage, and the requests that the
 * server receives.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dropConnection, mockServer, refusal, signIn } from '../../testing/server.ts'
import { disableFingerprint, enrolFingerprint, fingerprintLogin, fingerprintOn } from './fingerprint.ts'

/** Mocks the plugin with which the Android app stores the key and asks for the fingerprint. */
const phone = { key: undefined as unknown, accepts: true, failedSaves: 0 }
const plugin = {
  verifyIdentity: async () => {
    if (!phone.accepts) throw new Error('User cancelled')
  },
  setCredentials: async ({ username, password }: { username: string; password: string }) => {
    // Counts down with each save: with 1, the first save fails and the retry succeeds; with 2, the
    // retry fails as well.
    if (phone.failedSaves-- > 0) throw new Error('Keystore busy')
    phone.key = { username, password }
  },
  getCredentials: async () => phone.key,
  deleteCredentials: async () => {
    // The first enrolment deletes a key that doesn't exist yet, so it must survive this error.
    if (!phone.key) throw new Error('Nothing stored')
    phone.key = undefined
  },
}

beforeEach(() => {
  Object.assign(phone, { key: undefined, accepts: true, failedSaves: 0 })
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, Plugins: { NativeBiometric: plugin } })
  signIn()
})
afterEach(() => vi.unstubAllGlobals())

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory uses has to be
 * created by `vi.hoisted`, which moves up too.
 */
const register = vi.hoisted(() => vi.fn<() => Promise<object>>())
vi.mock('@simplewebauthn/browser', () => ({ startRegistration: register }))

/**
 * Numbers the keys from `key1` again for each mock server.
 */
const issueKeys = () => {
  let issued = 0
  return mockServer({ 'POST /auth/fingerprint/device': () => ({ key_id: `key${++issued}`, secret: 's' }) })
}
const listRequests = (requests: ReturnType<typeof mockServer>) =>
  requests.map(({ method, path }) => `${method} ${path.split('/auth/')[1]}`)

test('a fingerprint signs the user in, and disabling it deletes its key from the phone and the server', async () => {
  const requests = issueKeys()
  // `enrolAndroidKey` stores the key a second time after one failure, without asking the server
  // for another key.
  phone.failedSaves = 1
  await enrolFingerprint()
  expect(fingerprintOn()).toBe(true)
  await fingerprintLogin()
  expect(requests.at(-1)).toMatchObject({ body: { key_id: 'key1', secret: 's' } })
  expect(requests.at(-1)?.headers).not.toHaveProperty('Authorization')

  await disableFingerprint()
  expect(fingerprintOn()).toBe(false)
  expect(phone.key).toBeUndefined()
  expect(listRequests(requests)).toEqual([
    'POST fingerprint/device',
    'POST fingerprint/device-login',
    'DELETE fingerprint/keys/key1',
  ])
})

// Both refusals have the status 403, so only the code can decide whether the fingerprint is
// switched off.
test.each([
  { answer: refusal(403, 'fingerprint_unknown'), why: 'the server does not know the key', staysOn: false },
  { answer: refusal(403, 'outside_hours'), why: 'the sign-in hours are over', staysOn: true },
])(
  'if a fingerprint sign-in is refused because $why, it stays enabled: $staysOn',
  async ({ answer, staysOn }) => {
    issueKeys()
    await enrolFingerprint()
    mockServer({ 'POST /auth/fingerprint/device-login': answer })
    await expect(fingerprintLogin()).rejects.toMatchObject({ status: 403 })
    expect(fingerprintOn()).toBe(staysOn)
  },
)

test('a fingerprint key disabled offline is deleted from the server when the user enables fingerprints again', async () => {
  issueKeys()
  await enrolFingerprint()
  // Without an answer from the server, `removeServerKey` keeps the key id in local storage, and
  // the next enrolment uses it for the deletion.
  mockServer({}, dropConnection)
  await disableFingerprint()
  expect(fingerprintOn()).toBe(false)

  const requests = issueKeys()
  await enrolFingerprint()
  expect(listRequests(requests)).toEqual(['DELETE fingerprint/keys/key1', 'POST fingerprint/device'])
})

// The flag is set only after the key is stored, so a failure at either step leaves it off.
test.each([
  { step: 'prompt', trouble: { accepts: false }, says: 'prompt: User cancelled' },
  { step: 'save', trouble: { failedSaves: 2 }, says: 'save: Keystore busy' },
])(
  'a fingerprint setup that fails at the step "$step" reports the error and stays disabled',
  async ({ trouble, says }) => {
    issueKeys()
    Object.assign(phone, trouble)
    await expect(enrolFingerprint()).rejects.toThrow(says)
    expect(fingerprintOn()).toBe(false)
    expect(phone.key).toBeUndefined()
  },
)

test.each([
  { answer: 'InvalidStateError', why: 'already has the user’s passkey', on: true },
  { answer: 'NotAllowedError', why: 'gets no fingerprint', on: false },
])('in a browser that $why, the fingerprint sign-in is enabled: $on', async ({ answer, on }) => {
  vi.stubGlobal('Capacitor', undefined)
  // The flag is in local storage, which `beforeEach` doesn't reset, so it is switched off here
  // first.
  await disableFingerprint()
  const user = { id: '', name: '', displayName: '' }
  const options = { rp: { name: '' }, user, challenge: '', pubKeyCredParams: [] }
  mockServer({ 'POST /auth/passkey/register-options': { options, token: 't' } })
  register.mockRejectedValue(new DOMException('', answer))
  // `NotAllowedError` is thrown on to the caller, while `InvalidStateError` counts as success.
  // Only the resulting flag matters here.
  await enrolFingerprint().catch(() => {})
  expect(fingerprintOn()).toBe(on)
})
