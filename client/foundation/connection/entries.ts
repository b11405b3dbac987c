import { useEffect, useRef, useState } from 'react'
import type { AnswerAt, BodyAt, KnownPath } from '../../../contract/paths.ts'
import { newUuid } from './keys.ts'
import { findEarlierEntry, moveToWaitingList, type OutboxItem, pageId, useOutbox } from './outbox.ts'
import { ApiError, type RequestOptions, sendUntypedRequest } from './requests.ts'
import { newRecordLabel, type SavedRecord } from './savedRecords.ts'
import { useSession } from './session.ts'

/*
 * Makes sure that an entry is saved only once, even if it is sent several times: all tries use the same idempotency key. If the
 * user closes the form before the answer and types the same entry again, the old key is used again. `outbox.ts` remembers it.
 */

/** What one form saves. */
export interface Entry {
  /** The idempotency key. It stays the same for all tries, even if the user changes something in between. */
  key: string
  /** Call this when the entry is saved or queued. The next entry of the form then gets a new key. */
  end: () => void
  /**
   * True if the user typed the same content before, and never saw whether it was saved. If it was, the form asks him whether he
   * means a second entry.
   */
  isTypedAnew?: boolean
}

/** Creates an entry. After it was saved, `end` prepares the form for its next entry, which needs another key. */
function newEntry(): Entry {
  return {
    key: newUuid(),
    end() {
      this.key = newUuid()
      this.isTypedAnew = false
    },
  }
}

/** Creates one entry, with one key, for a form that can save to different URLs. */
export const useEntry = () => useState(newEntry)[0]

/**
 * Returns a function that returns an entry for each `name`, for screens that save several things. When a record is edited, also
 * pass a hash of its new content as `changeHash`, because each change needs its own key.
 */
export function useEntries() {
  const entries = useRef(new Map<string, { entry: Entry; changeHash: string | undefined }>())
  return (name: string, changeHash?: string) => {
    const existingEntry = entries.current.get(name)
    if (existingEntry && existingEntry.changeHash === changeHash) return existingEntry.entry
    const entry = newEntry()
    entries.current.set(name, { entry, changeHash })
    return entry
  }
}

interface Write {
  method: string
  path: string
  body?: unknown
  shopId: string | null
  timeout?: number | undefined
}

/** Whether a write changes an existing record, instead of creating one. */
const isChange = ({ method, path }: Write) => method !== 'POST' || path.endsWith('/status')
export const hashIfChange = (write: Write) => (isChange(write) ? hashContent(write) : undefined)

/** Whether the user is closing or reloading the page. The browser then aborts all requests. */
export let isPageClosing = false
window.addEventListener('pagehide', () => (isPageClosing = true))
window.addEventListener('pageshow', () => (isPageClosing = false))

/** Tells whether the component that waits for an answer is still mounted. */
export interface MountedRef {
  current: boolean
}

export function useIsMounted(): MountedRef {
  const [mountedRef] = useState<MountedRef>({ current: true })
  useEffect(() => {
    mountedRef.current = true
    return () => {
      mountedRef.current = false
    }
  }, [mountedRef])
  return mountedRef
}

interface SendEntryOptions {
  mountedRef?: MountedRef
  /** A step that must be finished before the form shows that the entry was saved. */
  afterSave?: (() => Promise<unknown>) | undefined
  /** How the waiting list shows the entry. Without this, the entry can't wait on this device. */
  waitingListFields?: Pick<OutboxItem, 'kind' | 'label' | 'form'> | undefined
}

interface WriteInProgress {
  path: string
  /** Settles when the server has answered. */
  serverAnswer: Promise<unknown>
  /** Settles when the form can continue: after the server's answer and the steps that follow it. */
  answer: Promise<unknown>
  waitingForms: Set<MountedRef>
}
/**
 * The writes that this page is sending, by key. If the user sends the same entry again, the form waits for the answer to the first
 * request.
 */
const writesInProgress = new Map<string, WriteInProgress>()

/** Whether the entry is being sent. Scan handlers must check this, because a scan can arrive before the form is locked. */
export const isBeingSent = ({ key }: Entry) => writesInProgress.has(key)

/** If the entry is still being sent when the user returns to its form, waits for the answer. */
export function useResumeIfSending(entry: Entry, sendOrAwaitAnswer: () => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    if (isBeingSent(entry)) sendOrAwaitAnswer()
  }, [])
}

/** Sends an entry, or waits for the answer if it is already being sent. */
export async function sendEntry<Answer>(
  entry: Entry,
  write: Write,
  { mountedRef = { current: true }, ...options }: SendEntryOptions = {},
): Promise<Answer> {
  const newEntryLabel = options.waitingListFields?.label ?? newRecordLabel(write.method, write.path)
  const contentHash = newEntryLabel && hashContent(write)
  const earlierEntry = contentHash ? findEarlierEntry(contentHash) : undefined
  if (earlierEntry && earlierEntry.id !== entry.key) entry.isTypedAnew = true
  // Assign the key even if it hasn't changed, because this also stores it in the form's draft (`useDraftedEntry`).
  entry.key = earlierEntry?.id ?? entry.key
  const { queue, markSeen } = useOutbox.getState()
  const isWaiting = queue.some(({ id, error }) => id === entry.key && error === null)
  // The same entry is already on its way, so don't send it. The form asks the user whether he means a second one.
  if (entry.isTypedAnew && (isBeingSent(entry) || isWaiting)) {
    markSeen(entry.key)
    throw new AlreadySavedError(createAlreadyQueuedError(), '', entry)
  }
  const writeInProgress =
    writesInProgress.get(entry.key) ??
    startWrite(entry, write, { ...options, label: newEntryLabel, contentHash })
  writeInProgress.waitingForms.add(mountedRef)
  try {
    const answer = (await writeInProgress.answer) as Answer
    entry.end()
    return answer
  } catch (error) {
    throw isSavedBefore(error) ? new AlreadySavedError(error, write.path, entry) : error
  }
}

interface StartOptions extends Omit<SendEntryOptions, 'mountedRef'> {
  label: string | undefined
  contentHash: string | undefined
}

/** Sends an entry. It stays in the outbox until the user has seen what became of it. */
function startWrite(
  { key: id, isTypedAnew }: Entry,
  write: Write,
  { afterSave, waitingListFields, label, contentHash }: StartOptions,
): WriteInProgress {
  const { queue, put, remove, markSeen } = useOutbox.getState()
  const { me } = useSession.getState()
  const { path, body, shopId } = write
  const waitingForms = new Set<MountedRef>()
  const isFormOpen = () => !isPageClosing && [...waitingForms].some(({ current: isMounted }) => isMounted)

  // The entry is already in the waiting list if it was refused, and the user has opened it again or typed it anew.
  const waitingItem = queue.find((outboxItem) => outboxItem.id === id)
  const entryFields = { id, userId: me?.user.id ?? null, contentHash, error: null }
  const outboxItem = waitingListFields &&
    // The owner's PIN must not be stored on the device.
    !(body as { approval_pin?: string }).approval_pin && {
      ...entryFields,
      ...waitingListFields,
      method: 'POST' as const,
      path,
      body,
      shopId,
      userName: me?.user.name,
      isTypedAnew,
    }
  if (contentHash) put(outboxItem ? { ...outboxItem, sendingPage: pageId } : (waitingItem ?? entryFields))

  const serverAnswer = sendAfterEarlierChanges(write, {
    idempotencyKey: id,
    isTypedAnew,
    // The sale is booked on the day on which the customer took the goods.
    madeAt: waitingItem?.createdAt,
  })

  async function handleServerAnswer() {
    try {
      const savedRecord = await serverAnswer
      await afterSave?.()
      remove(id, isFormOpen())
      return savedRecord
    } catch (error) {
      const isSeen = isFormOpen()
      // This page can't send the entry again if the server has another release, but the next page can.
      const isUndecided = isRetryable(error) || isFromOtherRelease(error)
      // If the form is closed, the user can't send the entry again. So the outbox does it.
      if (outboxItem && isUndecided && (!isSeen || isUnreachable(error))) {
        const queuedWrite = await moveToWaitingList(outboxItem)
        // Only now the form shows that the entry waits. If the page was closed before that, the user may type it again.
        if (isFormOpen()) markSeen(id)
        return queuedWrite
      }
      // An entry that was saved before needn't wait any longer: its form asks whether the user means a second one.
      const staysInWaitingList = waitingItem && !isSavedBefore(error)
      if ((staysInWaitingList || !isSeen) && error instanceof ApiError)
        put({
          ...(outboxItem || waitingItem || { ...entryFields, label }),
          error: error.messageEn,
          errorUr: error.messageUr,
          refusal: isUndecided ? undefined : error.code,
        })
      else remove(id, !isUndecided)
      throw error
    }
  }
  const writeInProgress = {
    path,
    serverAnswer,
    waitingForms,
    answer: handleServerAnswer().finally(() => writesInProgress.delete(id)),
  }
  writesInProgress.set(id, writeInProgress)
  return writeInProgress
}

/** Waits for earlier changes of the same record, so that they can't arrive later and overwrite this one. */
function sendAfterEarlierChanges<Answer>(
  write: Write,
  requestOptions: Pick<RequestOptions, 'idempotencyKey' | 'isTypedAnew' | 'madeAt'>,
): Promise<Answer> {
  const { method, path, body, shopId, timeout } = write
  const send = () => sendUntypedRequest<Answer>(method, path, body, { shopId, timeout, ...requestOptions })
  const earlierChanges = [...writesInProgress.values()].filter(
    (other) => isChange(write) && other.path === path,
  )
  return earlierChanges.length
    ? Promise.allSettled(earlierChanges.map(({ serverAnswer }) => serverAnswer)).then(send)
    : send()
}

/** Sends a POST request with the idempotency key of `entry`. Most forms use `useShopMutation` instead. */
export const postEntry = <Path extends string>(
  entry: Entry,
  path: KnownPath<'POST', Path>,
  body?: BodyAt<'POST', NoInfer<Path>>,
) =>
  sendEntry<AnswerAt<'POST', Path>>(entry, {
    method: 'POST',
    path,
    body,
    shopId: useSession.getState().activeShopId,
  })

/**
 * Whether the write can be sent again, because the server hasn't decided about it: no answer, an expired sign-in, too many
 * requests, or a server error.
 */
export const isRetryable = (error: unknown) =>
  error instanceof ApiError &&
  ([0, 401, 408, 429].includes(error.status) || error.status >= 500 || error.code === 'in_progress')

const isFromOtherRelease = (error: unknown) => error instanceof ApiError && error.code === 'older_screen'

/** Whether the write may wait on this device: the server could not be reached, or the sign-in had expired. */
const isUnreachable = (error: unknown) =>
  error instanceof ApiError && ['offline', 'signed_out'].includes(error.code)

const isSavedBefore = (error: unknown): error is ApiError =>
  error instanceof ApiError && ['key_reused', 'saved_before'].includes(error.code)

const createAlreadyQueuedError = () =>
  new ApiError(
    0,
    'saved_before',
    'One like this waits on this device already, and will be sent. If it is the same entry, there is nothing left to do.',
    'ایسا ہی ایک اندراج اس ڈیوائس پر پہلے سے انتظار میں ہے اور بھیج دیا جائے گا۔ اگر یہ وہی ہے تو اب کچھ کرنے کی ضرورت نہیں۔',
  )

/** Thrown if the entry seems to have been saved before. The form then asks the user whether he means a second one. */
export class AlreadySavedError extends ApiError {
  readonly savedRecord: SavedRecord
  readonly path: string
  /** Call this after the user has confirmed that he means a second entry. The next try then uses a new key. */
  readonly treatAsNew: () => void
  constructor({ status, code, messageEn, messageUr, details }: ApiError, path: string, entry: Entry) {
    super(status, code, messageEn, messageUr, details)
    this.savedRecord = (details as SavedRecord | undefined) ?? {}
    this.path = path
    this.treatAsNew = () => {
      entry.key = newUuid()
      entry.isTypedAnew = false
    }
  }
}

/**
 * Returns a hash that identifies an entry's content without revealing names or costs. PINs are left out, because a short PIN could
 * be guessed from the hash. `from_khata`, the amount that money on the khata pays, is left out, too: if the first try was saved, it
 * has used up that money. `hashA` is an FNV-1a hash. `hashB` works in the same way, with other constants.
 */
function hashContent({ method, path, body, shopId }: Write): string {
  const userId = useSession.getState().me?.user.id
  const text = JSON.stringify([userId, shopId, method, path, body], (name, value) =>
    ['approval_pin', 'pin', 'password', 'from_khata'].includes(name) ? undefined : value,
  )
  // Two hashes of 32 bits each: with a single one, two different entries could get the same hash.
  let [hashA, hashB] = [0x811c9dc5, 0x41c6ce57]
  for (let index = 0; index < text.length; index++) {
    hashA = Math.imul(hashA ^ text.charCodeAt(index), 0x01000193)
    hashB = Math.imul(hashB ^ text.charCodeAt(index), 0x85ebca6b)
  }
  return `${text.length}.${hashA >>> 0}.${hashB >>> 0}`
}
