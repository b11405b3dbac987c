import { readText, writeText } from './localStorage.ts'

const keyPlace = 'veltora.device'
let knownKey: string | undefined

/** Names this browser to the server, for the owner who decides which devices his staff may use. */
export function deviceKey(): string {
  knownKey ??= readDeviceKey()
  return knownKey
}

function readDeviceKey(): string {
  const stored = readText(keyPlace) ?? ''
  if (stored.length >= 20) return stored
  const fresh = newUuid()
  writeText(keyPlace, fresh)
  return fresh
}

export function newUuid(): string {
  // Browsers keep `randomUUID` for pages that come over HTTPS; a till in the shop's own network may not.
  if (crypto.randomUUID) return crypto.randomUUID()
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  // The marks of a random one (version 4).
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
