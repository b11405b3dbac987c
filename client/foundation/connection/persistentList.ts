import { readFromIndexedDb, writeToIndexedDb } from './indexedDb.ts'
import {
  onStorageChange,
  readFromLocalStorage,
  readTextFromLocalStorage,
  writeToLocalStorage,
} from './localStorage.ts'

/*
 * A list that exists only on this device: the outbox. Each tab has a copy of the list. Two more copies are in local storage and in
 * IndexedDB, which survives a power cut.
 *
 * All copies are merged. A deleted entry stays in the list with the value `null`, because otherwise merging would restore it.
 */

interface ListEntry<Value> {
  id: string
  /** When the entry was last added, changed or deleted, in milliseconds. Merging keeps the latest version of each entry. */
  at: number
  /** `null`: the entry was deleted. */
  value: Value | null
}

/** Converts between the list and its stored format. */
interface StorageFormat<Value, Stored> {
  read: (storedData: Stored) => ListEntry<Value>[]
  write: (entries: ListEntry<Value>[]) => Stored
}

/**
 * How many deleted entries stay in the list. Older ones are dropped: by then, no copy of the list still contains their old value,
 * so merging can't restore it.
 */
const maxDeletedEntries = 500

/** Merges copies of the list. Entries that the first copy lacks come last. */
function mergeLists<Value>(...lists: ListEntry<Value>[][]): ListEntry<Value>[] {
  const entriesById = new Map<string, ListEntry<Value>>()
  for (const entry of lists.flat()) {
    const existingEntry = entriesById.get(entry.id)
    if (!existingEntry || entry.at > existingEntry.at) entriesById.set(entry.id, entry)
  }
  return [...entriesById.values()]
}

export function createPersistentList<Value, Stored extends object>(
  listKey: string,
  { read: parseEntries, write: serializeEntries }: StorageFormat<Value, Stored>,
) {
  function readStored(): ListEntry<Value>[] {
    const storedData = readFromLocalStorage<Stored>(listKey)
    return storedData ? parseEntries(storedData) : []
  }
  let currentList = readStored()
  /** The text that was last read from or written to local storage. */
  let storedText = readTextFromLocalStorage(listKey)
  let values = valuesOf(currentList)
  const listeners = new Set<() => void>()

  function setList(newList: ListEntry<Value>[]) {
    currentList = newList
    values = valuesOf(currentList)
    for (const listener of listeners) listener()
  }
  /** Saves the list on the device. Returns false if the device had no room. */
  function writeList() {
    const isStored = writeToLocalStorage(listKey, serializeEntries(currentList))
    storedText = readTextFromLocalStorage(listKey)
    return isStored
  }
  function mergeCopies(diskCopies: ListEntry<Value>[][] = []) {
    const storedList = readStored()
    setList(mergeLists(storedList, currentList, ...diskCopies))
    // Write only if local storage lacks an entry. An unnecessary write could overwrite what another tab is writing at the same
    // time.
    if (currentList.some((entry, index) => entry !== storedList[index])) writeList()
  }
  async function mergeWithDisk() {
    const diskCopies = (await readFromIndexedDb<Stored>(listKey)).map(parseEntries)
    mergeCopies(diskCopies.sort(([entry], [otherEntry]) => (entry?.at ?? 0) - (otherEntry?.at ?? 0)))
    const expiredEntries = currentList
      .filter(({ value }) => !value)
      .sort((a, b) => b.at - a.at)
      .slice(maxDeletedEntries)
    if (!expiredEntries.length) return
    setList(currentList.filter((entry) => !expiredEntries.includes(entry)))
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
    change(id: string, update: (value: Value | null) => Value | null) {
      const entries = readLatest()
      const previousEntry = entries.find((candidate) => candidate.id === id)
      const value = update(previousEntry?.value ?? null)
      if (!value && !previousEntry?.value) return true
      // The time must be later than that of the old version, even if the clock was set back. Otherwise merging would restore the
      // old version.
      const entry = { id, at: Math.max(Date.now(), (previousEntry?.at ?? 0) + 1), value }
      writeToIndexedDb(listKey, [[id, serializeEntries([entry])]])
      const newEntries = previousEntry
        ? entries.map((candidate) => (candidate === previousEntry ? entry : candidate))
        : [...entries, entry]
      setList(newEntries)
      return writeList()
    },
    /** Calls `listener` after each change, in this tab or another. Returns a function that removes the listener. */
    subscribe(listener: () => void) {
      listeners.add(listener)
      const unsubscribe = onStorageChange(listKey, () => mergeCopies())
      return () => {
        listeners.delete(listener)
        unsubscribe()
      }
    },
    /** Resolves when the entries that a power cut removed from local storage are restored from IndexedDB. */
    restored: mergeWithDisk(),
  }
}

const valuesOf = <Value>(entries: ListEntry<Value>[]) =>
  entries.map(({ value }) => value).filter((value) => value !== null)
