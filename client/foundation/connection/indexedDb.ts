/*
 * Stores data that exists only on this device, such as a sale that waits for the internet. Local storage could lose the data in a
 * power cut, because browsers write it to the disk seconds or minutes later. So the data is also stored in IndexedDB, and readers
 * merge the two copies.
 */

const store = 'kept'
let opened: Promise<IDBDatabase> | undefined

function open(): Promise<IDBDatabase> {
  opened ??= new Promise((take, fail) => {
    const asked = indexedDB.open('veltora', 1)
    asked.onupgradeneeded = () => asked.result.createObjectStore(store)
    asked.onerror = () => fail(asked.error)
    asked.onsuccess = () => {
      // When the user clears the site's data, the browser closes the database. The next access then opens it again.
      asked.result.onclose = () => (opened = undefined)
      take(asked.result)
    }
  })
  return opened
}

const allOf = (listKey: string) => IDBKeyRange.bound([listKey], [listKey, []])

/** Stores entries of a list. The value `null` deletes an entry. Browsers without IndexedDB ignore the call. */
export function writeToDisk(listKey: string, entries: [id: string, value: unknown][]) {
  change((kept) => {
    for (const [id, value] of entries)
      value === null ? kept.delete([listKey, id]) : kept.put(value, [listKey, id])
  })
}

/** Replaces all entries of a list by one. After a power cut, the list contains either the old entries or the new one. */
export function replaceOnDisk(listKey: string, id: string, value: unknown) {
  change((kept) => {
    kept.delete(allOf(listKey))
    kept.put(value, [listKey, id])
  })
}

type Change = (kept: IDBObjectStore) => void

const changes: Change[] = []
let writing: Promise<void> | undefined

/** Resolves when everything is on the disk, but after one second at the latest. */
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
