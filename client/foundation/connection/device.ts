/** Small records that the browser keeps on this device, shared by all open tabs. */

/** The saved copy of the server's answers: a convenience that gives way when the device runs full. */
export const savedAnswers = 'veltora.cache'

interface SavedAnswers {
  /** The most needed first: room is made from the end. */
  queries: unknown[]
}

/** Null when there is none, or none that can be read. */
export function readRecord<T>(place: string): T | null {
  try {
    return JSON.parse(readText(place) ?? 'null')
  } catch {
    return null
  }
}

/** As it is kept: a plain word, or a long record, of which this tells sooner than reading it whether it has changed. */
export function readText(place: string): string | null {
  try {
    return localStorage.getItem(place)
  } catch {
    return null
  }
}

/** False when the device did not take it, even after the saved answers made room. */
export function keepRecord(place: string, record: unknown): boolean {
  if (write(place, record)) return true
  const saved = readRecord<SavedAnswers>(savedAnswers)
  while (saved?.queries?.pop()) {
    if (write(savedAnswers, saved) && write(place, record)) return true
  }
  removeRecord(savedAnswers)
  return write(place, record)
}

/** Keeps as many of the answers as the device has room for. */
export function keepAnswers(saved: SavedAnswers) {
  while (!write(savedAnswers, saved)) {
    if (!saved.queries.pop()) return removeRecord(savedAnswers)
  }
}

const write = (place: string, record: unknown) => keepText(place, JSON.stringify(record))

/** False when the device did not take it: what was chosen then lasts as long as the page. */
export function keepText(place: string, text: string): boolean {
  try {
    localStorage.setItem(place, text)
    return true
  } catch {
    return false
  }
}

export function removeRecord(place: string) {
  try {
    localStorage.removeItem(place)
  } catch {
    // A device that keeps nothing has nothing to remove.
  }
}

/** Calls back after another tab has changed the record. Answers how to stop that. */
export function onOtherTab(place: string, follow: () => void) {
  const hear = (event: StorageEvent) => {
    if (event.key === place) follow()
  }
  const done = new AbortController()
  window.addEventListener('storage', hear, { signal: done.signal })
  return () => done.abort()
}
