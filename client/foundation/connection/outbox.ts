import { create } from 'zustand'
import { waitAtMostSeconds, waitForDisk } from './indexedDb.ts'
import { newUuid } from './keys.ts'
import { readFromLocalStorage, removeFromLocalStorage } from './localStorage.ts'
import { createPersistentList } from './persistentList.ts'
import { ApiError } from './requests.ts'

/*
 * The new entries whose result their user hasn't seen yet. An entry is stored here before it is sent, so that it isn't lost if the
 * browser is closed meanwhile. The waiting list, the notice that something wasn't saved, and the question whether the user means a
 * second entry are all read from this list.
 */

/** An entry whose result its user hasn't seen yet. */
export interface UnseenEntry {
  /** The idempotency key. */
  id: string
  /** The user who made the entry. `null`: his sign-in had expired, so the device didn't know who he was. */
  userId: string | null
  createdAt: string
  /** A hash of what was typed. If the user types the same again, he is asked whether he means a second entry. */
  contentHash?: string | undefined
  /** What was to be saved. `undefined`: a change of an existing record. */
  label?: string | undefined
  /** Why the entry wasn't saved: the message in English and Urdu. */
  error: string | null
  errorUr?: string | undefined
  /** The code of the server's refusal. `undefined`: the server hasn't decided yet. */
  refusal?: string | undefined
}

export type OutboxKind = 'sale' | 'purchase' | 'payment' | 'expense'

/** An entry that may wait on this device, because it can be sent without its form. */
export interface OutboxItem extends UnseenEntry {
  label: string
  kind: OutboxKind
  method: 'POST'
  path: string
  body: unknown
  shopId: string | null
  userName: string | undefined
  /** Only for a sale: what its form contained, so that a refused sale can be opened again. */
  form?: unknown
  /** True if the user typed the same entry before and never saw the result. Both tries then have the same idempotency key. */
  isTypedAnew?: boolean | undefined
  /** The page whose form is still sending the entry. The waiting list doesn't show it then. */
  sendingPage?: string | undefined
}

/** Identifies this page until it is closed or reloaded. */
export const pageId = newUuid()

export const canWaitOnDevice = (entry: object): entry is OutboxItem => 'kind' in entry

/** Whether the notice `UnseenErrors` tells why the entry wasn't saved. The waiting list tells it for those that can wait. */
export const hasErrorNotice = (entry: UnseenEntry) => entry.error !== null && !canWaitOnDevice(entry)

/** Reduces an entry that needn't be sent any more to the fields by which the app recognizes it if the user types it again. */
const toFinishedEntry = ({ id, userId, createdAt, contentHash }: UnseenEntry): UnseenEntry => ({
  id,
  userId,
  createdAt,
  contentHash,
  error: null,
})

/**
 * How long an entry is recognized if the user types it again, in milliseconds. After that, it is saved as a second one without a
 * question, unless a notice still says that it may be saved already.
 */
const maxRecognizedAgeMs = 30 * 60_000

const isRecent = ({ createdAt }: UnseenEntry) => Date.now() - Date.parse(createdAt) < maxRecognizedAgeMs

/** Finds an entry with the same content, whose result the user hasn't seen. */
export const findEarlierEntry = (contentHash: string) =>
  useOutbox
    .getState()
    .entries.find((entry) => entry.contentHash === contentHash && (isRecent(entry) || hasErrorNotice(entry)))

type New<Entry extends UnseenEntry> = Omit<Entry, 'createdAt'>
type RefusalFields = Pick<UnseenEntry, 'errorUr' | 'refusal'>

interface Outbox {
  entries: UnseenEntry[]
  /** The waiting list: the entries that the app sends by itself, and those that the server has refused. */
  queue: OutboxItem[]
  sending: boolean
  lastQueuedAt: number | null
  /** Adds or replaces an entry. Returns false if the device has no room to store it. */
  put: (entry: New<UnseenEntry> | New<OutboxItem>) => boolean
  /**
   * Removes an entry that needn't be sent any more. If its user hasn't seen the result (`isResultSeen`), the entry is still
   * recognized when he types it again.
   */
  remove: (id: string, isResultSeen?: boolean) => void
  /** Call this when the user has been told that an entry is on its way. If he types the same again, he means a second one. */
  markSeen: (id: string) => void
  /**
   * Gives an entry a new idempotency key, and returns the key. Call this after the user has confirmed that he means a second
   * entry.
   */
  requeueAsNew: (id: string) => string
  /** Marks an entry of the waiting list as refused. With `null`, it is sent again. */
  setError: (id: string, error: string | null, refusalFields?: RefusalFields) => void
  setSending: (sending: boolean) => void
}

/** An entry that was sent or deleted. */
interface RemovedEntry {
  id: string
  goneAt: number
}

/** `at`: when the entry was last added or changed. */
type Stored<Entry> = Entry & { at?: number }

interface StoredOutbox {
  queue: Stored<OutboxItem>[]
  /** The entries that can't wait on this device. They have their own list, because release 1.3.0 sends everything in `queue`. */
  others?: Stored<UnseenEntry>[]
  gone?: RemovedEntry[]
}

const storedList = createPersistentList<UnseenEntry, StoredOutbox>('veltora.outbox', {
  // Release 1.0.0 saved neither `gone` nor `at`. Its record stays on a device until another entry is made.
  read: ({ queue, others = [], gone = [] }) => [
    ...[...queue, ...others].map(({ at = 0, ...entry }) => ({ id: entry.id, at, value: entry })),
    ...gone.map(({ id, goneAt }) => ({ id, at: goneAt, value: null })),
  ],
  write: (entries) => ({
    queue: entries.flatMap(({ at, value }) => (value && canWaitOnDevice(value) ? { ...value, at } : [])),
    others: entries.flatMap(({ at, value }) => (value && !canWaitOnDevice(value) ? { ...value, at } : [])),
    gone: entries.flatMap(({ id, at, value }) => (value ? [] : { id, goneAt: at })),
  }),
})

/**
 * Resolves when the entries that a power cut removed from local storage are restored, but after ten seconds at the latest. Nothing
 * is sent before that.
 */
export const outboxRestored = waitAtMostSeconds(10, storedList.restored).then(() => {
  takeOverUnansweredEntries()
  queueEntriesOfClosedPages(0)
  for (const entry of storedList.values())
    if (!canWaitOnDevice(entry) && !entry.error && !isRecent(entry)) storedList.change(entry.id, () => null)
})

/**
 * Release 1.3.0 kept the entries whose result their user hadn't seen in another list. Without them, a payment that he types again
 * after the update would be saved twice.
 */
function takeOverUnansweredEntries() {
  const listKey = 'veltora.unanswered'
  const unansweredEntries =
    readFromLocalStorage<{ key: string; content: string; at: number }[]>(listKey) ?? []
  for (const { key: id, content: contentHash, at } of unansweredEntries) {
    const createdAt = new Date(at).toISOString()
    storedList.change(id, (entry) => ({ id, userId: null, createdAt, error: null, ...entry, contentHash }))
  }
  removeFromLocalStorage(listKey)
}

/**
 * Moves an entry to the waiting list if its page was closed before the answer came. Entries that are younger than `minAgeMs` stay,
 * because another tab may still be sending them.
 */
export function queueEntriesOfClosedPages(minAgeMs: number) {
  for (const { id, createdAt, sendingPage } of storedList.values().filter(canWaitOnDevice))
    if (sendingPage && sendingPage !== pageId && Math.abs(Date.now() - Date.parse(createdAt)) >= minAgeMs)
      // `setError` also clears `sendingPage`, which moves the entry to the waiting list.
      useOutbox.getState().setError(id, null)
}

const readEntries = () => {
  const entries = storedList.values()
  return { entries, queue: entries.filter(canWaitOnDevice).filter(({ sendingPage }) => !sendingPage) }
}

let lastQueuedId: string | undefined

export const useOutbox = create<Outbox>()((set) => ({
  ...readEntries(),
  sending: false,
  lastQueuedAt: null,

  put(entry) {
    const now = new Date()
    const existingEntry = storedList.values().find(({ id }) => id === entry.id) ?? null
    // A corrected sale keeps the time at which it was made.
    const createdAt = existingEntry?.createdAt ?? now.toISOString()
    const isStored = storedList.change(entry.id, () => ({ ...entry, createdAt }))
    if (!isStored) storedList.change(entry.id, () => existingEntry)
    else if (canWaitOnDevice(entry) && !entry.sendingPage && !entry.error) {
      lastQueuedId = entry.id
      set({ lastQueuedAt: now.getTime() })
    }
    return isStored
  },
  remove(id, isResultSeen = true) {
    storedList.change(id, (entry) => (entry?.contentHash && !isResultSeen ? toFinishedEntry(entry) : null))
    // This hides the message that the entry was queued.
    if (id === lastQueuedId) set({ lastQueuedAt: null })
  },
  markSeen: (id) => void storedList.change(id, (entry) => entry && { ...entry, contentHash: undefined }),
  requeueAsNew(id) {
    const newId = newUuid()
    const entry = storedList.values().find((candidate) => candidate.id === id)
    if (entry) storedList.change(newId, () => ({ ...entry, id: newId, isTypedAnew: false, error: null }))
    storedList.change(id, () => null)
    return newId
  },
  setError: (id, error, { errorUr, refusal } = {}) =>
    void storedList.change(
      id,
      (entry) => entry && { ...entry, error, errorUr, refusal, sendingPage: undefined },
    ),
  setSending: (sending) => set({ sending }),
}))
storedList.subscribe(() => useOutbox.setState(readEntries()))

/** The result of an entry that waits on this device. */
export interface QueuedWrite {
  queued: true
  id: string
}
export const isQueued = (result: unknown): result is QueuedWrite =>
  typeof result === 'object' && result !== null && 'queued' in result && result.queued === true

/** Moves an entry to the waiting list. */
export async function moveToWaitingList(entry: New<OutboxItem>): Promise<QueuedWrite> {
  if (!useOutbox.getState().put(entry))
    throw new ApiError(
      0,
      'no_room',
      'Not saved: there is no internet, and this device has no room left to keep it. Try again when the internet is back.',
      'محفوظ نہیں ہوا: انٹرنیٹ نہیں ہے اور اس موبائل میں جگہ بھی نہیں بچی۔ انٹرنیٹ آنے پر دوبارہ کوشش کریں۔',
    )
  await waitForDisk()
  return { queued: true, id: entry.id }
}
