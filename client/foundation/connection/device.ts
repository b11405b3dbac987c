/** Small records that the browser keeps on this device, shared by all open tabs. */

/** The saved copy of the server's answers: a convenience that gives way when the device runs full. */
export const savedAnswers = 'veltora.cache'

/** Null when there is none, or none that can be read. */
export function readRecord<T>(place: string): T | null {
  try {
    return JSON.parse(localStorage.getItem(place) ?? 'null')
  } catch {
    return null
  }
}

/** False when the device did not take it, even after the saved answers made room. */
export function keepRecord(place: string, record: unknown): boolean {
  const text = JSON.stringify(record)
  const write = () => {
    try {
      localStorage.setItem(place, text)
      return true
    } catch {
      return false
    }
  }
  if (write()) return true
  removeRecord(savedAnswers)
  return write()
}

export function removeRecord(place: string) {
  try {
    localStorage.removeItem(place)
  } catch {
    // A device that keeps nothing has nothing to remove.
  }
}

/** Calls back after another tab has changed the record. */
export function onOtherTab(place: string, follow: () => void) {
  window.addEventListener('storage', (event) => {
    if (event.key === place) follow()
  })
}
