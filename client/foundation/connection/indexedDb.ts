/*
 * What a power cut must not take. Browsers write local storage to the disk when it suits them: seconds later, and for a shop
 * with thousands of items many minutes later. IndexedDB has it there at once. So what exists on this device alone, a sale that
 * waits for the internet or a count under way, is kept in both, entry by entry, and whoever reads it joins the two.
 */

const store = 'kept'
let opened: Promise<IDBDatabase> | undefined

function open(): Promise<IDBDatabase> {
  opened ??= new Promise((take, fail) => {
    const asked = indexedDB.open('veltora', 1)
    asked.onupgradeneeded = () => asked.result.createObjectStore(store)
    asked.onerror = () => fail(asked.error)
    asked.onsuccess = () => {
      // The browser closes it when the user clears the site's data.
      asked.result.onclose = () => (opened = undefined)
      take(asked.result)
    }
  })
  return opened
}

const allOf = (listKey: string) => IDBKeyRange.bound([listKey], [listKey, []])

/** `null` takes the entry away. Where a browser has no such disk, local storage is all there is. */
export function writeToDisk(listKey: string, entries: [id: string, value: unknown][]) {
  change((kept) => {
    for (const [id, value] of entries)
      value === null ? kept.delete([listKey, id]) : kept.put(value, [listKey, id])
  })
}

/** In one step: a power cut leaves all that was kept there, or this alone. */
export function replaceOnDisk(listKey: string, id: string, value: unknown) {
  change((kept) => {
    kept.delete(allOf(listKey))
    kept.put(value, [listKey, id])
  })
}

type Change = (kept: IDBObjectStore) => void

const changes: Change[] = []
let writing: Promise<void> | undefined

/** What was kept so far has reached the disk. */
export const waitForDisk = () => withTimeout(1, writing)

/** Some browsers' disk never answers: that keeps nobody at the till waiting. */
export const withTimeout = <Answer>(seconds: number, answer: Promise<Answer> | undefined) =>
  Promise.race([answer, new Promise<undefined>((late) => setTimeout(late, seconds * 1_000, undefined))])

function change(by: Change) {
  changes.push(by)
  writing ??= writeChanges().finally(() => (writing = undefined))
}

/** An old disk takes its time for each flush: what comes meanwhile goes in one piece with the next. */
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
