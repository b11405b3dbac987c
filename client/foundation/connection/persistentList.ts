import { readFromIndexedDb, replaceOnDisk, writeToIndexedDb } from './indexedDb.ts'
import {
  onStorageChange,
  readFromLocalStorage,
  readTextFromLocalStorage,
  writeToLocalStorage,
} from './localStorage.ts'

/*
 * A list that exists only on this device, such as the outbox or a running stock count. Each tab has a copy of the list. Two more
 * copies are in local storage and in IndexedDB, which survives a power cut.
 *
 * All copies are merged. A deleted entry stays in the list with the value `null`, because otherwise merging would restore it.
 */

interface ListEntry<Value> {
  id: string
  /** When the entry was added or deleted, in milliseconds. Merging keeps the latest version of each entry. */
  at: number
  /** `null`: the entry was deleted. */
  value: Value | null
}

interface EntryList<Value> {
  /** When the list was last cleared. Copies from before that time are ignored. */
  begun: number
  entries: ListEntry<Value>[]
}

/** Converts between the list and its stored format. */
interface StorageFormat<Value, Stored> {
  read: (storedData: Stored) => EntryList<Value>
  write: (list: EntryList<Value>) => Stored
}

/** How long a deleted entry stays in the list, in milliseconds. After that time, no copy of the list contains its old value. */
const deletedEntryLifetimeMs = 30 * 24 * 3_600_000

/** Merges copies of the list. Entries that the first copy lacks come last. */
function mergeLists<Value>(...lists: EntryList<Value>[]): EntryList<Value> {
  const begun = Math.max(...lists.map((list) => list.begun))
  const entriesById = new Map<string, ListEntry<Value>>()
  for (const entry of lists.flatMap((list) => (list.begun === begun ? list.entries : []))) {
    const existingEntry = entriesById.get(entry.id)
    if (!existingEntry || entry.at > existingEntry.at) entriesById.set(entry.id, entry)
  }
  return { begun, entries: [...entriesById.values()] }
}

export function createPersistentList<Value, Stored extends object>(
  listKey: string,
  { read, write }: StorageFormat<Value, Stored>,
) {
  function readStored(): EntryList<Value> {
    const storedData = readFromLocalStorage<Stored>(listKey)
    return storedData ? read(storedData) : { begun: 0, entries: [] }
  }
  let currentList = readStored()
  /** The text that was last read from or written to local storage. */
  let storedText = readTextFromLocalStorage(listKey)
  let values = valuesOf(currentList)
  const listeners = new Set<() => void>()

  function setList(newList: EntryList<Value>) {
    currentList = newList
    values = valuesOf(currentList)
    for (const listener of listeners) listener()
  }
  /** Saves the list on the device. Returns false if the device had no room. */
  function writeList() {
    const isStored = writeToLocalStorage(listKey, write(currentList))
    storedText = readTextFromLocalStorage(listKey)
    return isStored
  }
  function mergeCopies(diskCopies: EntryList<Value>[] = []) {
    const storedList = readStored()
    setList(mergeLists(storedList, currentList, ...diskCopies))
    // Write only if local storage lacks an entry. An unnecessary write could overwrite what another tab is writing at the same
    // time.
    const isIncomplete = currentList.entries.some((entry, index) => entry !== storedList.entries[index])
    if (isIncomplete || currentList.begun !== storedList.begun) writeList()
  }
  async function mergeWithDisk() {
    const diskCopies = (await readFromIndexedDb<Stored>(listKey)).map(read)
    mergeCopies(
      diskCopies.sort((copy, otherCopy) => (copy.entries[0]?.at ?? 0) - (otherCopy.entries[0]?.at ?? 0)),
    )
    const expiredEntries = currentList.entries.filter(
      ({ at, value }) => !value && at < Date.now() - deletedEntryLifetimeMs,
    )
    if (!expiredEntries.length) return
    setList({
      ...currentList,
      entries: currentList.entries.filter((entry) => !expiredEntries.includes(entry)),
    })
    writeList()
    writeToIndexedDb(
      listKey,
      expiredEntries.map(({ id }) => [id, null]),
    )
  }
  /** Returns the newest list. Merging is slow on a cheap phone, so this merges only if another tab has changed the list. */
  const readLatest = () =>
    readTextFromLocalStorage(listKey) === storedText ? currentList : mergeLists(readStored(), currentList)

  return {
    values: () => values,
    /**
     * Adds, changes or deletes an entry. `update` gets the present value and returns the new one. `null` means that there is no
     * entry. Returns false if the device has no room.
     */
    change(id: string, update: (value: Value | null) => Value | null, at = Date.now()) {
      const { begun, entries } = readLatest()
      const previousEntry = entries.find((candidate) => candidate.id === id)
      const value = update(previousEntry?.value ?? null)
      if (!value && !previousEntry?.value) return true
      // The time must be later than that of the old version, even if the clock was set back. Otherwise merging would restore the
      // old version.
      const changedAt =
        value && previousEntry?.value ? previousEntry.at : Math.max(at, (previousEntry?.at ?? 0) + 1)
      const entry = { id, at: changedAt, value }
      writeToIndexedDb(listKey, [[id, write({ begun, entries: [entry] })]])
      const newEntries = previousEntry
        ? entries.map((candidate) => (candidate === previousEntry ? entry : candidate))
        : [...entries, entry]
      setList({ begun, entries: newEntries })
      return writeList()
    },
    clear() {
      const { begun } = readLatest()
      setList({ begun: Math.max(Date.now(), begun + 1), entries: [] })
      writeList()
      replaceOnDisk(listKey, 'begun', write(currentList))
    },
    /** Calls `listener` after each change, in this tab or another. Returns a function that removes the listener. */
    follow(listener: () => void) {
      listeners.add(listener)
      const unsubscribe = onStorageChange(listKey, () => mergeCopies())
      return () => {
        listeners.delete(listener)
        unsubscribe()
      }
    },
    /** Resolves when the entries that a power cut removed from local storage are restored from IndexedDB. */
    joined: mergeWithDisk(),
  }
}

const valuesOf = <Value>({ entries }: EntryList<Value>) =>
  entries.map(({ value }) => value).filter((value) => value !== null)
