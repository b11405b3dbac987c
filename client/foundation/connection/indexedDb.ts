/*
 * Stores data that exists only on this device, such as a sale that waits for the internet. Local storage could lose the data in a
 * power cut, because browsers write it to the disk seconds or minutes later. So the data is also stored in IndexedDB, and readers
 * merge the two copies.
 */

const storeName = 'kept'
let database: Promise<IDBDatabase> | undefined

function openDatabase(): Promise<IDBDatabase> {
  database ??= new Promise((resolve, reject) => {
    const request = indexedDB.open('veltora', 1)
    request.onupgradeneeded = () => request.result.createObjectStore(storeName)
    request.onerror = () => reject(request.error)
    request.onsuccess = () => {
      // When the user clears the site's data, the browser closes the database. The next access then opens it again.
      request.result.onclose = () => (database = undefined)
      resolve(request.result)
    }
  })
  return database
}

const listKeyRange = (listKey: string) => IDBKeyRange.bound([listKey], [listKey, []])

/** Stores entries of a list. The value `null` deletes an entry. Browsers without IndexedDB ignore the call. */
export function writeToIndexedDb(listKey: string, entries: [id: string, value: unknown][]) {
  scheduleChange((objectStore) => {
    for (const [id, value] of entries)
      value === null ? objectStore.delete([listKey, id]) : objectStore.put(value, [listKey, id])
  })
}

type Change = (objectStore: IDBObjectStore) => void

const pendingChanges: Change[] = []
let pendingWrite: Promise<void> | undefined

/** Resolves when everything is on the disk, but after one second at the latest. */
export const waitForDisk = () => waitAtMostSeconds(1, pendingWrite)

/** Stops waiting after some seconds, because IndexedDB never answers in some browsers. */
export const waitAtMostSeconds = <Answer>(seconds: number, answer: Promise<Answer> | undefined) =>
  Promise.race([answer, new Promise<undefined>((resolve) => setTimeout(resolve, seconds * 1_000, undefined))])

function scheduleChange(applyChange: Change) {
  pendingChanges.push(applyChange)
  pendingWrite ??= writeChanges().finally(() => (pendingWrite = undefined))
}

/** Writes all pending changes in one transaction, because each flush takes time on an old disk. */
async function writeChanges() {
  while (pendingChanges.length) {
    const changes = pendingChanges.splice(0)
    try {
      const transaction = (await openDatabase()).transaction(storeName, 'readwrite', { durability: 'strict' })
      for (const applyChange of changes) applyChange(transaction.objectStore(storeName))
      await new Promise<void>((resolve) => {
        transaction.oncomplete = () => resolve()
        transaction.onabort = () => resolve()
      })
    } catch {}
  }
}

export async function readFromIndexedDb<Value>(listKey: string): Promise<Value[]> {
  try {
    const request = (await openDatabase())
      .transaction(storeName)
      .objectStore(storeName)
      .getAll(listKeyRange(listKey))
    return await new Promise((resolve, reject) => {
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  } catch {
    return []
  }
}
