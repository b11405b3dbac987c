import { createHash, randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const deriveKey = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)
const scryptOptions = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }

/**
 * Hashes a password or PIN so that it can be verified but not read. This takes almost 0.1 s on purpose, so never call it inside a
 * transaction.
 */
export async function hashCredential(credential: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await deriveKey(credential, salt, 32, scryptOptions)
  return `scrypt:${salt.toString('base64url')}:${hash.toString('base64url')}`
}

/**
 * Compares a password, PIN or one-time code with its hash. Without a hash, this takes just as long, so that the response time
 * doesn't reveal who has an account.
 */
export async function verifyCredential(
  credential: string,
  saltAndHash: string | null | undefined,
): Promise<boolean> {
  const [, salt = '', hash = ''] = (saltAndHash ?? '').split(':')
  const computedHash = await deriveKey(credential, Buffer.from(salt, 'base64url'), 32, scryptOptions)
  const storedHash = Buffer.from(hash, 'base64url')
  return storedHash.length === computedHash.length && timingSafeEqual(computedHash, storedHash)
}

export const createToken = () => randomBytes(32).toString('base64url')

/** Hashes random tokens and device keys. They can't be guessed, so a fast hash is safe. */
export const hashToken = (token: string) => createHash('sha256').update(token).digest('base64url')
