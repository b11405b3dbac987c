import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { link, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/*
 * Encrypts secrets that the server must be able to read again, such as a shop's token for the tax authority. The key is never in
 * the database, so a dump of the database reveals nothing.
 */

const keyFilePath = (folder: string) => join(folder, 'secret.key')

/**
 * Creates the key at the first start. The file gets its final name only when it is complete, so that a power cut leaves no
 * incomplete key.
 */
export async function createVaultKey(folder: string) {
  if (existsSync(keyFilePath(folder))) return
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const temporaryFile = `${keyFilePath(folder)}.${randomUUID()}`
  await writeFile(temporaryFile, randomBytes(32), { mode: 0o600, flush: true })
  try {
    await link(temporaryFile, keyFilePath(folder))
  } catch {
    // If the key file still doesn't exist, the disk doesn't support hard links. Then write the file directly.
    if (!existsSync(keyFilePath(folder)))
      await writeFile(keyFilePath(folder), await readFile(temporaryFile), {
        mode: 0o600,
        flush: true,
        flag: 'wx',
      })
  }
  await rm(temporaryFile)
}

/** Encrypts a secret of one shop. If it is copied into another shop's row, it can't be decrypted. */
export async function encryptShopToken(folder: string, shop: string, token: string): Promise<string> {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', await readFile(keyFilePath(folder)), iv).setAAD(
    Buffer.from(shop),
  )
  const ciphertext = Buffer.concat([cipher.update(token), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), ciphertext]).toString('base64')
}

/**
 * Decrypts a secret. Returns null if it was encrypted with another key. That happens if the database was moved without its data
 * folder.
 */
export async function decryptShopToken(
  folder: string,
  shop: string,
  encrypted: string | null,
): Promise<string | null> {
  if (!encrypted) return null
  const key = await readFile(keyFilePath(folder))
  const bytes = Buffer.from(encrypted, 'base64')
  try {
    const cipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12), { authTagLength: 16 })
    cipher.setAAD(Buffer.from(shop)).setAuthTag(bytes.subarray(12, 28))
    return Buffer.concat([cipher.update(bytes.subarray(28)), cipher.final()]).toString()
  } catch {
    return null
  }
}
