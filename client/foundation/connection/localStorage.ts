/** Reads and writes small records in local storage, which all open tabs share. */

/** The cached answers of the server. They are deleted first when the storage is full. */
export const cachedAnswersKey = 'veltora.cache'

interface SavedAnswers {
  /** The most important first: when the storage is full, answers are removed from the end. */
  queries: unknown[]
}

/** Returns null if the record is missing or unreadable. */
export function readFromLocalStorage<T>(key: string): T | null {
  try {
    return JSON.parse(readTextFromLocalStorage(key) ?? 'null')
  } catch {
    return null
  }
}

/** Returns the stored text without parsing it. This is also a quick way to find out whether a long record has changed. */
export function readTextFromLocalStorage(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Stores a record. If there is no room, deletes cached answers first. Returns false if there is still no room. */
export function writeToLocalStorage(key: string, record: unknown): boolean {
  if (writeJson(key, record)) return true
  const savedAnswers = readFromLocalStorage<SavedAnswers>(cachedAnswersKey)
  while (savedAnswers?.queries?.pop()) {
    if (writeJson(cachedAnswersKey, savedAnswers) && writeJson(key, record)) return true
  }
  removeFromLocalStorage(cachedAnswersKey)
  return writeJson(key, record)
}

/** Stores as many cached answers as there is room for. */
export function writeSavedAnswers(savedAnswers: SavedAnswers) {
  while (!writeJson(cachedAnswersKey, savedAnswers)) {
    if (!savedAnswers.queries.pop()) return removeFromLocalStorage(cachedAnswersKey)
  }
}

const writeJson = (key: string, record: unknown) => writeTextToLocalStorage(key, JSON.stringify(record))

/** Returns false if the text couldn't be stored, for example because the storage is full. */
export function writeTextToLocalStorage(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch {
    return false
  }
}

export function removeFromLocalStorage(key: string) {
  try {
    localStorage.removeItem(key)
  } catch {
    // Ignore the error: a browser without storage has nothing to remove.
  }
}

/** Calls `listener` after another tab has changed the record. Returns a function that removes the listener. */
export function onStorageChange(key: string, listener: () => void) {
  const handleStorage = (event: StorageEvent) => {
    if (event.key === key) listener()
  }
  const controller = new AbortController()
  window.addEventListener('storage', handleStorage, { signal: controller.signal })
  return () => controller.abort()
}
