import { readFromLocalStorage, writeToLocalStorage } from './localStorage.ts'

/*
 * New entries that were sent, but whose result the user hasn't seen. They are stored on the device, because the page may be
 * closed before the answer arrives.
 */

interface UnconfirmedEntry {
  content: string
  key: string
  at: number
}
const storageKey = 'veltora.unanswered'
/**
 * An unconfirmed entry is forgotten after half an hour (here in milliseconds). If the user then enters the same again, it is saved
 * as a new entry.
 */
const maxAgeMs = 30 * 60_000

const listUnconfirmed = () =>
  (readFromLocalStorage<UnconfirmedEntry[]>(storageKey) ?? []).filter(({ at }) => Date.now() - at < maxAgeMs)
const listAllExcept = (keys: string[]) => listUnconfirmed().filter(({ key }) => !keys.includes(key))

export const findUnconfirmed = (contentHash: string) =>
  listUnconfirmed().find((entry) => entry.content === contentHash)?.key
export const addUnconfirmed = (contentHash: string, key: string) =>
  writeToLocalStorage(storageKey, [...listAllExcept([key]), { content: contentHash, key, at: Date.now() }])
export function removeUnconfirmed(...keys: string[]) {
  if (listUnconfirmed().some(({ key }) => keys.includes(key)))
    writeToLocalStorage(storageKey, listAllExcept(keys))
}
