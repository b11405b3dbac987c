/*
 * Stores data that exists only on this device, such as a sale that waits for the internet, so that it survives a power cut. Local
 * storage isn't enough, because browsers write it to the disk seconds or minutes later. The data is stored there and in
 * IndexedDB, and readers merge the two.
 */

const store = 'kept'
let opened: Promise<IDBDatabase> | undefined

function open(): Promise<IDBDatabase> {
  opened ??= new Promise((take, fail) => {
    const asked = indexedDB.open('veltora', 1)
    asked.onupgradeneeded = () => asked.result.createObjectStore(store)
    asked.onerror = () => fail(asked.error)
    asked.onsuccess = () => {
      // The browser closes the database when the user clears the site's data.
      asked.result.onclose = () => (opened = undefined)
      take(asked.result)
    }
  })
  return opened
}

const allOf = (listKey: string) => IDBKeyRange.bound([listKey], [listKey, []])

/** Stores entries of a list. `null` deletes an entry. Some browsers have no IndexedDB: there only local storage is used. */
export function writeToDisk(listKey: string, entries: [id: string, value: unknown][]) {
  change((kept) => {
    for (const [id, value] of entries)
      value === null ? kept.delete([listKey, id]) : kept.put(value, [listKey, id])
  })
}

/**
 * Replaces all entries of a list by one, in a single transaction, so that a power cut leaves either the old state or the new one.
 */
export function replaceOnDisk(listKey: string, id: string, value: unknown) {
  change((kept) => {
    kept.delete(allOf(listKey))
    kept.put(value, [listKey, id])
  })
}

type Change = (kept: IDBObjectStore) => void

const changes: Change[] = []
let writing: Promise<void> | undefined

/** Resolves when everything stored so far is on the disk. */
export const waitForDisk = () => withTimeout(1, writing)

/** Stops waiting after some seconds, because IndexedDB never answers in some browsers. */
export const withTimeout = <Answer>(seconds: number, answer: Promise<Answer> | undefined) =>
  Promise.race([answer, new Promise<undefined>((late) => setTimeout(late, seconds * 1_000, undefined))])

function change(by: Change) {
  changes.push(by)
  writing ??= writeChanges().finally(() => (writing = undefined))
}

/** Writes all pending changes in one transaction, because each flush takes time on an old disk. */
async function writeChanges() {
  while (changes.length) {
    const next = changes.splice(0)
    try {
      const write = (await open()).transaction(store, 'readwrite', { durability: 'strict' })
      for (const by of next) by(write.objectStore(store))
      await new Promise<void>((done) => {
        write.oncomplete = () => done()
        write.onabort = () => done()
      })
    } catch {}
  }
}

export async function readFromDisk<Value>(listKey: string): Promise<Value[]> {
  try {
    const asked = (await open()).transaction(store).objectStore(store).getAll(allOf(listKey))
    return await new Promise((take, fail) => {
      asked.onsuccess = () => take(asked.result)
      asked.onerror = () => fail(asked.error)
    })
  } catch {
    return []
  }
}
