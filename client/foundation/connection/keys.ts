import { readTextFromLocalStorage, writeTextToLocalStorage } from './localStorage.ts'

const storageKey = 'veltora.device'
let cachedKey: string | undefined

/** Identifies this browser to the server, so that the owner can decide which devices his staff may use. */
export function deviceKey(): string {
  cachedKey ??= readDeviceKey()
  return cachedKey
}

function readDeviceKey(): string {
  const storedKey = readTextFromLocalStorage(storageKey) ?? ''
  if (storedKey.length >= 20) return storedKey
  const newKey = newUuid()
  writeTextToLocalStorage(storageKey, newKey)
  return newKey
}

export function newUuid(): string {
  // `randomUUID` only exists on https pages, but a till in the shop's own network may use http.
  if (crypto.randomUUID) return crypto.randomUUID()
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  // Mark the UUID as random (version 4).
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
