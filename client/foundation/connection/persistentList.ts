import { readFromDisk, replaceOnDisk, writeToDisk } from './indexedDb.ts'
import { onStorageChange, readRecord, readText, writeRecord } from './localStorage.ts'

/*
 * A list that exists only on this device, such as the outbox or a running stock count. Each tab has a copy of the list. Two more
 * copies are in local storage and in IndexedDB, which survives a power cut.
 *
 * All copies are merged. A deleted entry stays in the list with the value `null`, because otherwise merging would restore it.
 */

export interface ListEntry<Value> {
  id: string
  /** When the entry was added or deleted, in milliseconds. Merging keeps the latest version of each entry. */
  at: number
  /** `null`: the entry was deleted. */
  value: Value | null
}

interface Kept<Value> {
  /** When the list was last cleared. Copies from before that time are ignored. */
  begun: number
  entries: ListEntry<Value>[]
}

/** Converts between the list and its stored format. */
interface Form<Value, Written> {
  read: (written: Written, before: ListEntry<Value>[]) => Kept<Value>
  write: (kept: Kept<Value>) => Written
}

/** How long a deleted entry stays in the list, in milliseconds. After that time, no copy of the list contains its old value. */
const month = 30 * 24 * 3_600_000

/** Merges copies of the list. Entries that the first copy lacks come last. */
function join<Value>(...lists: Kept<Value>[]): Kept<Value> {
  const begun = Math.max(...lists.map((list) => list.begun))
  const all = new Map<string, ListEntry<Value>>()
  for (const entry of lists.flatMap((list) => (list.begun === begun ? list.entries : []))) {
    const known = all.get(entry.id)
    if (!known || entry.at > known.at) all.set(entry.id, entry)
  }
  return { begun, entries: [...all.values()] }
}

export function createPersistentList<Value, Written extends object>(
  listKey: string,
  { read, write }: Form<Value, Written>,
) {
  function readKept(before: ListEntry<Value>[]): Kept<Value> {
    const kept = readRecord<Written>(listKey)
    return kept ? read(kept, before) : { begun: 0, entries: [] }
  }
  let known = readKept([])
  /** The text that was last read from or written to local storage. */
  let written = readText(listKey)
  let values = valuesOf(known)
  const hearers = new Set<() => void>()

  function know(next: Kept<Value>) {
    known = next
    values = valuesOf(known)
    for (const hear of hearers) hear()
  }
  /** Saves the list on the device. Returns false if the device had no room. */
  function keep() {
    const isKept = writeRecord(listKey, write(known))
    written = readText(listKey)
    return isKept
  }
  function takeIn(saved: Kept<Value>[] = []) {
    const kept = readKept(known.entries)
    know(join(kept, known, ...saved))
    // Write only if local storage lacks an entry. An unnecessary write could overwrite what another tab is writing at the same
    // time.
    const isLacking = known.entries.some((entry, index) => entry !== kept.entries[index])
    if (isLacking || known.begun !== kept.begun) keep()
  }
  async function joinWithDisk() {
    const saved = (await readFromDisk<Written>(listKey)).map((one) => read(one, []))
    takeIn(saved.sort((one, other) => (one.entries[0]?.at ?? 0) - (other.entries[0]?.at ?? 0)))
    const old = known.entries.filter(({ at, value }) => !value && at < Date.now() - month)
    if (!old.length) return
    know({ ...known, entries: known.entries.filter((entry) => !old.includes(entry)) })
    keep()
    writeToDisk(
      listKey,
      old.map(({ id }) => [id, null]),
    )
  }
  /** Returns the newest list. Merging is slow on a cheap phone, so this merges only if another tab has changed the list. */
  const latest = () => (readText(listKey) === written ? known : join(readKept(known.entries), known))

  return {
    values: () => values,
    /**
     * Adds, changes or deletes an entry. `to` gets the present value and returns the new one. `null` means that there is no
     * entry. Returns false if the device has no room.
     */
    change(id: string, to: (value: Value | null) => Value | null, at = Date.now()) {
      const { begun, entries } = latest()
      const before = entries.find((one) => one.id === id)
      const value = to(before?.value ?? null)
      if (!value && !before?.value) return true
      // The time must be later than that of the old version, even if the clock was set back. Otherwise merging would restore the
      // old version.
      const since = value && before?.value ? before.at : Math.max(at, (before?.at ?? 0) + 1)
      const entry = { id, at: since, value }
      writeToDisk(listKey, [[id, write({ begun, entries: [entry] })]])
      const next = before ? entries.map((one) => (one === before ? entry : one)) : [...entries, entry]
      know({ begun, entries: next })
      return keep()
    },
    clear() {
      const { begun } = latest()
      know({ begun: Math.max(Date.now(), begun + 1), entries: [] })
      keep()
      replaceOnDisk(listKey, 'begun', write(known))
    },
    /** Calls `hear` after each change, in this tab or another. Returns a function that removes the listener. */
    follow(hear: () => void) {
      hearers.add(hear)
      const leave = onStorageChange(listKey, () => takeIn())
      return () => {
        hearers.delete(hear)
        leave()
      }
    },
    /** Resolves when the entries that a power cut removed from local storage are restored from IndexedDB. */
    joined: joinWithDisk(),
  }
}

const valuesOf = <Value>({ entries }: Kept<Value>) =>
  entries.map(({ value }) => value).filter((value) => value !== null)
