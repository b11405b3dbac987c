/** Reads and writes small records in local storage, which all open tabs share. */

/** The cached answers of the server. They are deleted first when the storage is full. */
export const savedAnswersKey = 'veltora.cache'

interface SavedAnswers {
  /** The most important first: when the storage is full, answers are removed from the end. */
  queries: unknown[]
}

/** Returns null if the record is missing or unreadable. */
export function readRecord<T>(key: string): T | null {
  try {
    return JSON.parse(readText(key) ?? 'null')
  } catch {
    return null
  }
}

/** Returns the stored text without parsing it. This is also a quick way to find out whether a long record has changed. */
export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Stores a record. If there is no room, deletes cached answers first. Returns false if there is still no room. */
export function writeRecord(key: string, record: unknown): boolean {
  if (write(key, record)) return true
  const saved = readRecord<SavedAnswers>(savedAnswersKey)
  while (saved?.queries?.pop()) {
    if (write(savedAnswersKey, saved) && write(key, record)) return true
  }
  removeRecord(savedAnswersKey)
  return write(key, record)
}

/** Stores as many cached answers as there is room for. */
export function writeSavedAnswers(saved: SavedAnswers) {
  while (!write(savedAnswersKey, saved)) {
    if (!saved.queries.pop()) return removeRecord(savedAnswersKey)
  }
}

const write = (key: string, record: unknown) => writeText(key, JSON.stringify(record))

/** Returns false if the text couldn't be stored, for example because the storage is full. */
export function writeText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch {
    return false
  }
}

export function removeRecord(key: string) {
  try {
    localStorage.removeItem(key)
  } catch {
    // Ignore the error: a browser without storage has nothing to remove.
  }
}

/** Calls `follow` after another tab has changed the record. Returns a function that removes the listener. */
export function onStorageChange(key: string, follow: () => void) {
  const hear = (event: StorageEvent) => {
    if (event.key === key) follow()
  }
  const done = new AbortController()
  window.addEventListener('storage', hear, { signal: done.signal })
  return () => done.abort()
}
