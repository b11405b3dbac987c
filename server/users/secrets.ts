import { createHash, randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)
const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }

/**
 * Hashes a password or PIN so that it can be checked but not read back. Takes a good part of a tenth of a second
 * on purpose: never inside a transaction.
 */
export async function hashSecret(secret: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(secret, salt, 32, cost)
  return `scrypt:${salt.toString('base64url')}:${hash.toString('base64url')}`
}

/** Without a stored hash it takes just as long: the time of an answer must not tell who has an account. */
export async function verifySecret(secret: string, stored: string | null | undefined): Promise<boolean> {
  const [, salt = '', hash = ''] = (stored ?? '').split(':')
  const given = await derive(secret, Buffer.from(salt, 'base64url'), 32, cost)
  const kept = Buffer.from(hash, 'base64url')
  return kept.length === given.length && timingSafeEqual(given, kept)
}

export const newToken = () => randomBytes(32).toString('base64url')

/** For random tokens and device keys: they can't be guessed, so a fast hash keeps them as well as a slow one. */
export const hashToken = (token: string) => createHash('sha256').update(token).digest('base64url')
