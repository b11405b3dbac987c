import { create } from 'zustand'
import { withTimeout } from './indexedDb.ts'
import { newUuid } from './keys.ts'
import { createPersistentList } from './persistentList.ts'

export type OutboxKind = 'sale' | 'purchase' | 'payment' | 'expense'

/** A write that waits on this device until the server has answered it. */
export interface OutboxItem {
  /** The idempotency key. */
  id: string
  kind: OutboxKind
  method: 'POST'
  path: string
  body: unknown
  shopId: string | null
  /** The user who made the write. `null`: his sign-in had expired, so the device didn't know who he was. */
  userId: string | null
  userName: string | undefined
  label: string
  /** Only for a sale: what its form contained, so that a refused sale can be opened again. */
  form?: unknown
  /** True if the user typed the same entry before and never saw the result. Both tries then have the same idempotency key. */
  isTypedAnew?: boolean | undefined
  createdAt: string
  /** Why the server refused the write: the message in English and Urdu, and the error code. */
  error: string | null
  errorUr?: string | undefined
  refusal?: string | undefined
}

type RefusalFields = Pick<OutboxItem, 'errorUr' | 'refusal'>
export type NewOutboxItem = Omit<OutboxItem, 'method' | 'createdAt' | 'error' | keyof RefusalFields>

interface Outbox {
  queue: OutboxItem[]
  sending: boolean
  lastQueuedAt: number | null
  /** Adds a write. Returns false if the device has no room to store it. */
  enqueue: (item: NewOutboxItem) => boolean
  remove: (id: string) => void
  /**
   * Gives a write a new idempotency key, and returns the key. Call this after the user has confirmed that he means a second
   * entry.
   */
  requeueAsNew: (id: string) => string
  setError: (id: string, error: string | null, refusalFields?: RefusalFields) => void
  setSending: (sending: boolean) => void
}

/** A write that was sent or deleted. */
interface RemovedWrite {
  id: string
  goneAt: number
}

interface StoredOutbox {
  /** `at`: when the write was last added or changed. */
  queue: (OutboxItem & { at?: number })[]
  gone?: RemovedWrite[]
}

const storedList = createPersistentList<OutboxItem, StoredOutbox>('veltora.outbox', {
  // Release 1.0.0 saved neither `gone` nor `at`. Its record stays on a device until another entry has to wait.
  read: ({ queue, gone = [] }) => [
    ...queue.map(({ at = 0, ...item }) => ({ id: item.id, at, value: item })),
    ...gone.map(({ id, goneAt }) => ({ id, at: goneAt, value: null })),
  ],
  write: (entries) => ({
    queue: entries.flatMap(({ at, value }) => (value ? { ...value, at } : [])),
    gone: entries.flatMap(({ id, at, value }) => (value ? [] : { id, goneAt: at })),
  }),
})

/**
 * Resolves when the writes that a power cut removed from local storage are restored, but after ten seconds at the latest. Nothing
 * is sent before that.
 */
export const outboxRestored = withTimeout(10, storedList.restored)

let lastQueuedId: string | undefined

/** The waiting writes of this device. */
export const useOutbox = create<Outbox>()((set) => ({
  queue: storedList.values(),
  sending: false,
  lastQueuedAt: null,

  enqueue(item) {
    const now = new Date()
    const isStored = storedList.change(item.id, (existingItem) => ({
      ...item,
      method: 'POST',
      // A corrected sale keeps the time at which it was made.
      createdAt: existingItem?.createdAt ?? now.toISOString(),
      error: null,
    }))
    if (isStored) {
      lastQueuedId = item.id
      set({ lastQueuedAt: now.getTime() })
    } else storedList.change(item.id, () => null)
    return isStored
  },
  remove(id) {
    storedList.change(id, () => null)
    // This hides the message that the write was queued.
    if (id === lastQueuedId) set({ lastQueuedAt: null })
  },
  requeueAsNew(id) {
    const newId = newUuid()
    const item = storedList.values().find((candidate) => candidate.id === id)
    if (item) storedList.change(newId, () => ({ ...item, id: newId, isTypedAnew: false, error: null }))
    storedList.change(id, () => null)
    return newId
  },
  setError: (id, error, { errorUr, refusal } = {}) =>
    void storedList.change(id, (item) => item && { ...item, error, errorUr, refusal }),
  setSending: (sending) => set({ sending }),
}))
storedList.subscribe(() => useOutbox.setState({ queue: storedList.values() }))
