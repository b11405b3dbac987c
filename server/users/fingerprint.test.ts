import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { isoCBOR } from '@simplewebauthn/server/helpers'
import { expect, test } from 'vitest'
import { knock, startShop } from '../testing/shop.ts'

const site = { host: 'localhost', origin: 'http://localhost' }

/** A phone's passkey in a few lines: it makes a key and signs what the site asks, as a browser would hand it on. */
function makeAuthenticator() {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x = '', y = '' } = publicKey.export({ format: 'jwk' })
  const id = randomBytes(16)
  let counter = 0
  const sha256 = (bytes: string | Buffer) => createHash('sha256').update(bytes).digest()
  const describe = (host: string, flags: number) => {
    const head = Buffer.alloc(5)
    head[0] = flags
    head.writeUInt32BE(counter++, 1)
    return Buffer.concat([sha256(host), head])
  }
  const write = (type: string, challenge: string, origin: string) =>
    Buffer.from(JSON.stringify({ type: `webauthn.${type}`, challenge, origin }))
  const wrap = (response: Record<string, Buffer>) => ({
    id: id.toString('base64url'),
    rawId: id.toString('base64url'),
    type: 'public-key',
    clientExtensionResults: {},
    response: Object.fromEntries(
      Object.entries(response).map(([name, bytes]) => [name, bytes.toString('base64url')]),
    ),
  })
  return {
    register(challenge: string, { host, origin } = site) {
      const key = new Map<number, number | Uint8Array>([
        [1, 2],
        [3, -7],
        [-1, 1],
        [-2, new Uint8Array(Buffer.from(x, 'base64url'))],
        [-3, new Uint8Array(Buffer.from(y, 'base64url'))],
      ])
      const length = Buffer.from([0, id.length])
      // Flags: touched, verified by finger, and a new key attached.
      const authData = Buffer.concat([
        describe(host, 0x45),
        Buffer.alloc(16),
        length,
        id,
        isoCBOR.encode(key),
      ])
      const attestation = new Map<string, unknown>([
        ['fmt', 'none'],
        ['attStmt', new Map()],
        ['authData', new Uint8Array(authData)],
      ])
      return wrap({
        clientDataJSON: write('create', challenge, origin),
        attestationObject: Buffer.from(isoCBOR.encode(attestation as never)),
      })
    },
    logIn(challenge: string, { host, origin } = site) {
      const authenticatorData = describe(host, 0x05)
      const clientDataJSON = write('get', challenge, origin)
      const signature = sign('sha256', Buffer.concat([authenticatorData, sha256(clientDataJSON)]), privateKey)
      return wrap({ clientDataJSON, authenticatorData, signature })
    },
    turnBack: () => {
      counter = 0
    },
  }
}

test('a passkey signs its user in: on its own site, once a challenge, and never as a copy', async () => {
  const { owner } = await startShop()
  const passkey = makeAuthenticator()
  const register = async (change: object = {}) => {
    const { options, token } = (await owner.post('/auth/passkey/register-options')).body
    const credential = passkey.register(options.challenge, { ...site, ...change })
    return owner.post('/auth/passkey/register', { credential, token, name: 'Chrome on Android' })
  }
  expect((await register({ origin: 'https://evil.example' })).code).toBe('fingerprint_unconfirmed')
  expect((await register()).body).toEqual({ id: expect.any(String) })

  const logIn = async (change: object = {}) => {
    const { options, token } = (await knock('/auth/passkey/login-options')).body
    const request = { credential: passkey.logIn(options.challenge, { ...site, ...change }), token }
    return { request, answer: await knock('/auth/passkey/login', request) }
  }
  const { request, answer } = await logIn()
  expect(answer.body.me.user.id).toBe(owner.id)
  expect((await knock('/auth/passkey/login', request)).code).toBe('fingerprint_unknown')
  expect((await logIn({ origin: 'https://evil.example' })).answer.code).toBe('fingerprint_unknown')
  expect((await logIn({ host: 'evil.example' })).answer.code).toBe('fingerprint_unknown')
  passkey.turnBack()
  expect((await logIn()).answer.code).toBe('fingerprint_unknown')
})

test("the Android app's key works while the owner lets staff use it, and until it is removed", async () => {
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  const enrol = () => salesman.post('/auth/fingerprint/device', { name: 'Android phone' })
  const allow = (fingerprint_staff: boolean) => shop.owner.patch('/shops/current', { fingerprint_staff })

  expect((await enrol()).code).toBe('fingerprint_off')
  await allow(true)
  const key = (await enrol()).body
  const logIn = (change = {}) => knock('/auth/fingerprint/device-login', { ...key, ...change })
  expect((await logIn()).body.me.user.id).toBe(salesman.id)
  expect((await logIn({ secret: 'another' })).code).toBe('fingerprint_unknown')
  await allow(false)
  expect((await logIn()).code).toBe('fingerprint_off')
  await allow(true)

  expect((await shop.owner.delete(`/auth/fingerprint/keys/${key.key_id}`)).status).toBe(404)
  expect((await salesman.get('/auth/fingerprint')).body).toMatchObject({
    allowed: true,
    keys: [{ id: key.key_id, kind: 'device' }],
  })
  expect((await salesman.delete(`/auth/fingerprint/keys/${key.key_id}`)).status).toBe(204)
  expect((await logIn()).code).toBe('fingerprint_unknown')
})
