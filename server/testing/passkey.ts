import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { isoCBOR } from '@simplewebauthn/server/helpers'

export const site = { host: 'localhost', origin: 'http://localhost' }

/** Simulates a phone's passkey: creates a key, and signs what the server asks for, in the format of a browser. */
export function createPasskey() {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x = '', y = '' } = publicKey.export({ format: 'jwk' })
  const id = randomBytes(16)
  let counter = 0
  const sha256 = (bytes: string | Buffer) => createHash('sha256').update(bytes).digest()
  const createAuthData = (host: string, flags: number) => {
    const flagsAndCounter = Buffer.alloc(5)
    flagsAndCounter[0] = flags
    flagsAndCounter.writeUInt32BE(counter++, 1)
    return Buffer.concat([sha256(host), flagsAndCounter])
  }
  const createClientData = (type: string, challenge: string, origin: string) =>
    Buffer.from(JSON.stringify({ type: `webauthn.${type}`, challenge, origin }))
  const createCredential = (response: Record<string, Buffer>) => ({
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
      const publicKeyMap = new Map<number, number | Uint8Array>([
        [1, 2],
        [3, -7],
        [-1, 1],
        [-2, new Uint8Array(Buffer.from(x, 'base64url'))],
        [-3, new Uint8Array(Buffer.from(y, 'base64url'))],
      ])
      const idLength = Buffer.from([0, id.length])
      // These flags say that the user is present and verified, and that a new key is included.
      const authData = Buffer.concat([
        createAuthData(host, 0x45),
        Buffer.alloc(16),
        idLength,
        id,
        isoCBOR.encode(publicKeyMap),
      ])
      const attestation = new Map<string, unknown>([
        ['fmt', 'none'],
        ['attStmt', new Map()],
        ['authData', new Uint8Array(authData)],
      ])
      return createCredential({
        clientDataJSON: createClientData('create', challenge, origin),
        attestationObject: Buffer.from(isoCBOR.encode(attestation as never)),
      })
    },
    logIn(challenge: string, { host, origin } = site) {
      const authenticatorData = createAuthData(host, 0x05)
      const clientDataJSON = createClientData('get', challenge, origin)
      const signature = sign('sha256', Buffer.concat([authenticatorData, sha256(clientDataJSON)]), privateKey)
      return createCredential({ clientDataJSON, authenticatorData, signature })
    },
    resetCounter: () => {
      counter = 0
    },
  }
}
