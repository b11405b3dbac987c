/** Small records that the browser keeps on this device, shared by all open tabs. */

/** The saved copy of the server's answers: a convenience that gives way when the device runs full. */
export const savedAnswersKey = 'veltora.cache'

interface SavedAnswers {
  /** The most needed first: room is made from the end. */
  queries: unknown[]
}

/** Null when there is none, or none that can be read. */
export function readRecord<T>(key: string): T | null {
  try {
    return JSON.parse(readText(key) ?? 'null')
  } catch {
    return null
  }
}

/** As it is kept: a plain word, or a long record, of which this tells sooner than reading it whether it has changed. */
export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** False when the device did not take it, even after the saved answers made room. */
export function writeRecord(key: string, record: unknown): boolean {
  if (write(key, record)) return true
  const saved = readRecord<SavedAnswers>(savedAnswersKey)
  while (saved?.queries?.pop()) {
    if (write(savedAnswersKey, saved) && write(key, record)) return true
  }
  removeRecord(savedAnswersKey)
  return write(key, record)
}

/** Keeps as many of the answers as the device has room for. */
export function writeSavedAnswers(saved: SavedAnswers) {
  while (!write(savedAnswersKey, saved)) {
    if (!saved.queries.pop()) return removeRecord(savedAnswersKey)
  }
}

const write = (key: string, record: unknown) => writeText(key, JSON.stringify(record))

/** False when the device did not take it: what was chosen then lasts as long as the page. */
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
    // A device that keeps nothing has nothing to remove.
  }
}

/** Calls back after another tab has changed the record. Answers how to stop that. */
export function onStorageChange(key: string, follow: () => void) {
  const hear = (event: StorageEvent) => {
    if (event.key === key) follow()
  }
  const done = new AbortController()
  window.addEventListener('storage', hear, { signal: done.signal })
  return () => done.abort()
}
