import { create } from 'zustand'
import { withTimeout } from './indexedDb.ts'
import { newUuid } from './keys.ts'
import { createPersistentList, type ListEntry } from './persistentList.ts'

export type OutboxKind = 'sale' | 'purchase' | 'payment' | 'expense'

/** A write that waits on this device until the server has answered it. */
export interface OutboxItem {
  /** Its idempotency key: however often it is sent, it counts once. */
  id: string
  kind: OutboxKind
  method: 'POST'
  path: string
  body: unknown
  shopId: string | null
  /** Who made it: it is booked under his name, whoever sends it. Null: his sign-in was over at that moment. */
  userId: string | null
  userName: string | undefined
  /** An owner's entry only an owner sends. */
  byOwner: boolean
  label: string
  /** Its key is that of an earlier form (`Entry.isTypedAnew`). */
  isTypedAnew?: boolean | undefined
  createdAt: string
  /** Why the server refused it, in words and as a code. */
  error: string | null
  errorUr?: string | undefined
  refusal?: string | undefined
}

type Refused = Pick<OutboxItem, 'errorUr' | 'refusal'>
export type NewOutboxItem = Omit<OutboxItem, 'method' | 'createdAt' | 'error' | keyof Refused>

/** The goods have left with the customer, and the owner has yet to type his PIN. */
export const needsPin = ({ refusal }: OutboxItem) => refusal === 'pin_required' || refusal === 'pin_wrong'

interface Outbox {
  queue: OutboxItem[]
  sending: boolean
  lastQueuedAt: number | null
  /** False when this device had no room to keep it. */
  enqueue: (item: NewOutboxItem) => boolean
  remove: (id: string) => void
  /** Its user says that it is no repetition of what was saved: it gets a key of its own, which is answered. */
  requeueAsNew: (id: string) => string
  setError: (id: string, error: string | null, refused?: Refused) => void
  setSending: (sending: boolean) => void
}

/** What was sent or deleted. */
interface Gone {
  id: string
  goneAt: number
}

interface Written {
  /** `at`: when it came to this list. */
  queue: (OutboxItem & { at?: number })[]
  gone: Gone[]
}

const list = createPersistentList<OutboxItem, Written>('veltora.outbox', {
  read(written, before) {
    const { queue, gone } = fromEarlier(written, before)
    return {
      begun: 0,
      entries: [
        ...queue.map(({ at, ...item }) => ({
          id: item.id,
          at: at ?? Date.parse(item.createdAt),
          value: item,
        })),
        ...gone.map(({ id, goneAt }) => ({ id, at: goneAt, value: null })),
      ],
    }
  },
  write: ({ entries }) => ({
    queue: entries.flatMap(({ at, value }) => (value ? { ...value, at } : [])),
    gone: entries.flatMap(({ id, at, value }) => (value ? [] : { id, goneAt: at })),
  }),
})

/** Release 1.0.0 has each by itself on the disk. Its tabs, which may stay open for weeks, write a queue without what is gone. */
function fromEarlier(
  written: Written | Pick<Written, 'queue'> | OutboxItem | Gone,
  before: ListEntry<OutboxItem>[],
): Written {
  if ('gone' in written) return written
  if ('goneAt' in written) return { queue: [], gone: [written] }
  if ('id' in written) return { queue: [written], gone: [] }
  const left = new Set(written.queue.map(({ id }) => id))
  // What came here at the very moment that tab cannot have seen.
  const gone = before.filter(({ id, at, value }) => value && !left.has(id) && at < Date.now() - 2_000)
  return { ...written, gone: gone.map(({ id, at }) => ({ id, goneAt: at + 1 })) }
}

/** Nothing is sent before. */
export const outboxRestored = withTimeout(10, list.joined)

/** The last write that this tab itself has queued. */
let lastQueuedId: string | undefined

/** The writes that wait here. */
export const useOutbox = create<Outbox>()((set) => ({
  queue: list.values(),
  sending: false,
  lastQueuedAt: null,

  enqueue(item) {
    const now = new Date()
    const waiting: OutboxItem = { ...item, method: 'POST', createdAt: now.toISOString(), error: null }
    const isKept = list.change(item.id, () => waiting)
    if (isKept) {
      lastQueuedId = item.id
      set({ lastQueuedAt: now.getTime() })
    } else list.change(item.id, () => null)
    return isKept
  },
  remove(id) {
    list.change(id, () => null)
    // It does not wait any more, and nothing may say so.
    if (id === lastQueuedId) set({ lastQueuedAt: null })
  },
  requeueAsNew(id) {
    const other = newUuid()
    const item = list.values().find((waiting) => waiting.id === id)
    if (item) list.change(other, () => ({ ...item, id: other, isTypedAnew: false, error: null }))
    list.change(id, () => null)
    return other
  },
  setError: (id, error, { errorUr, refusal } = {}) =>
    void list.change(id, (item) => item && { ...item, error, errorUr, refusal }),
  setSending: (sending) => set({ sending }),
}))
list.follow(() => useOutbox.setState({ queue: list.values() }))
