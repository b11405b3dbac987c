import { create } from 'zustand'
import { keepRecord, onOtherTab, readRecord } from './device.ts'
import { keepOnDisk, orAfter, readFromDisk } from './disk.ts'

const place = 'veltora.outbox'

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
  createdAt: string
  /** Why the server refused it, in words and as a code. */
  error: string | null
  errorUr?: string | undefined
  refusal?: string | undefined
}

type Refused = Pick<OutboxItem, 'errorUr' | 'refusal'>
export type NewOutboxItem = Omit<OutboxItem, 'method' | 'createdAt' | 'error' | keyof Refused>

/** The goods have left with the customer, and the owner has yet to type his PIN. */
export const awaitsPin = ({ refusal }: OutboxItem) => refusal === 'pin_required' || refusal === 'pin_wrong'

interface Outbox {
  queue: OutboxItem[]
  sending: boolean
  lastQueuedAt: number | null
  /** False when this device had no room to keep it. */
  enqueue: (item: NewOutboxItem) => boolean
  remove: (id: string) => void
  setError: (id: string, error: string | null, refused?: Refused) => void
  setSending: (sending: boolean) => void
}

/** Stands on the disk for what was sent or deleted. */
interface Gone {
  id: string
  goneAt: number
}

const readQueue = () => readRecord<{ queue: OutboxItem[] }>(place)?.queue ?? []

/** The last write that this tab itself has queued. */
let lastQueuedId: string | undefined

/** The writes that wait here. */
export const useOutbox = create<Outbox>()((set) => {
  /** Other tabs queue and send, too: every change begins with what the device holds now. */
  const change = (update: (queue: OutboxItem[]) => OutboxItem[]): boolean => {
    const before = readQueue()
    const queue = update(before)
    if (!keepRecord(place, { queue })) return false
    set({ queue })
    keepOnDisk(place, [
      ...before
        .filter(({ id }) => !queue.some((item) => item.id === id))
        .map(({ id }): [string, Gone] => [id, { id, goneAt: Date.now() }]),
      ...queue.filter((item) => !before.includes(item)).map((item): [string, OutboxItem] => [item.id, item]),
    ])
    return true
  }
  return {
    queue: readQueue(),
    sending: false,
    lastQueuedAt: null,

    enqueue(item) {
      const waiting: OutboxItem = {
        ...item,
        method: 'POST',
        createdAt: new Date().toISOString(),
        error: null,
      }
      const kept = change((queue) => [...queue.filter(({ id }) => id !== item.id), waiting])
      if (kept) {
        lastQueuedId = item.id
        set({ lastQueuedAt: Date.now() })
      }
      return kept
    },
    remove(id) {
      change((queue) => queue.filter((item) => item.id !== id))
      // It does not wait any more, and nothing may say so.
      if (id === lastQueuedId) set({ lastQueuedAt: null })
    },
    setError: (id, error, { errorUr, refusal } = {}) =>
      void change((queue) =>
        queue.map((item) => (item.id === id ? { ...item, error, errorUr, refusal } : item)),
      ),
    setSending: (sending) => set({ sending }),
  }
})

onOtherTab(place, () => {
  const queue = readQueue()
  const { queue: known, lastQueuedAt } = useOutbox.getState()
  const newest = known.find(({ id }) => id === lastQueuedId)
  // What was queued here at the very moment the other tab wrote, that tab cannot have seen: put it back. Should it have
  // gone out after all, sending it again changes nothing.
  const isFresh = lastQueuedAt !== null && Date.now() - lastQueuedAt < 2_000
  if (newest && isFresh && !queue.some(({ id }) => id === newest.id)) {
    queue.push(newest)
    keepRecord(place, { queue })
  }
  useOutbox.setState({ queue })
})

const atStart = useOutbox.getState().queue
/** In milliseconds. By then local storage has long forgotten what is gone, too. */
const month = 30 * 24 * 3_600_000

/**
 * After a power cut local storage is as it was some time before. The disk knows what has come since, and what was sent or
 * deleted: that must not come back.
 */
async function joinWithDisk() {
  const kept = await readFromDisk<OutboxItem | Gone>(place)
  const gone = new Map(kept.flatMap((entry) => ('goneAt' in entry ? [[entry.id, entry.goneAt]] : [])))
  const queue = readQueue()
  // What was here a moment ago has just been sent by another tab.
  const known = new Set([...atStart, ...queue].map(({ id }) => id))
  const lost = kept.flatMap((entry) => ('goneAt' in entry || known.has(entry.id) ? [] : [entry]))
  const all = [
    ...queue.filter(({ id }) => !gone.has(id)),
    ...lost.sort((a, b) => a.createdAt.localeCompare(b.createdAt)),
  ]
  // Another tab may be sending: the less is written, the less comes in its way.
  if (lost.length || all.length < queue.length) {
    keepRecord(place, { queue: all })
    useOutbox.setState({ queue: all })
  }
  const old = [...gone].filter(([id, at]) => !known.has(id) && at < Date.now() - month)
  keepOnDisk(
    place,
    old.map(([id]) => [id, null]),
  )
}

/** Nothing is sent before. */
export const joined = orAfter(10, joinWithDisk())
