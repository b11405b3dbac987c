import { readFromDisk, replaceOnDisk, writeToDisk } from './indexedDb.ts'
import { onStorageChange, readRecord, readText, writeRecord } from './localStorage.ts'

/*
 * A list that only this device knows: what waits for the internet, a count under way. Local storage has it for all tabs, the disk
 * for after a power cut, and each tab holds on to what it knows, since of two that keep theirs at one moment only one has kept it.
 * So what they have is joined whenever one of them may know more; and what is gone stays in the list, or it would come back.
 */

export interface ListEntry<Value> {
  id: string
  /** When it came, or went, in milliseconds: the later one holds. */
  at: number
  /** Null: it is gone. */
  value: Value | null
}

interface Kept<Value> {
  /** When the list was last cleared: one that was begun later takes the place of an earlier one. */
  begun: number
  entries: ListEntry<Value>[]
}

/** How it is written down, whole or entry by entry. */
interface Form<Value, Written> {
  read: (written: Written, before: ListEntry<Value>[]) => Kept<Value>
  write: (kept: Kept<Value>) => Written
}

/** In milliseconds. By then no old copy has left what is gone. */
const month = 30 * 24 * 3_600_000

/** All that any of them has, in the order of the first. */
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
  /** What local storage has of it. */
  let written = readText(listKey)
  let values = valuesOf(known)
  const hearers = new Set<() => void>()

  function know(next: Kept<Value>) {
    known = next
    values = valuesOf(known)
    for (const hear of hearers) hear()
  }
  /** False when the device had no room for it. */
  function keep() {
    const isKept = writeRecord(listKey, write(known))
    written = readText(listKey)
    return isKept
  }
  function takeIn(saved: Kept<Value>[] = []) {
    const kept = readKept(known.entries)
    know(join(kept, known, ...saved))
    // Another tab may be writing: the less is written here, the less comes in its way.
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
  /** Joining the list of a whole shop at every scan would make a cheap phone stutter. */
  const latest = () => (readText(listKey) === written ? known : join(readKept(known.entries), known))

  return {
    /** Those that are not gone. */
    values: () => values,
    /** Null is the value of what is not there, before or after. False when the device had no room: only this tab knows it then. */
    change(id: string, to: (value: Value | null) => Value | null, at = Date.now()) {
      const { begun, entries } = latest()
      const before = entries.find((one) => one.id === id)
      const value = to(before?.value ?? null)
      if (!value && !before?.value) return true
      // What comes or goes is later than what was there, also where the clock was set back.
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
    /** Calls back after each change, here or in another tab. Answers how to stop that. */
    follow(hear: () => void) {
      hearers.add(hear)
      const leave = onStorageChange(listKey, () => takeIn())
      return () => {
        hearers.delete(hear)
        leave()
      }
    },
    /** What a power cut has taken is back. */
    joined: joinWithDisk(),
  }
}

const valuesOf = <Value>({ entries }: Kept<Value>) =>
  entries.map(({ value }) => value).filter((value) => value !== null)
