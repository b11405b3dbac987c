import { useEffect, useRef, useState } from 'react'
import type { AnswerAt, BodyAt, KnownPath } from '../../../contract/paths.ts'
import { newUuid } from './keys.ts'
import {
  addLateResult,
  clearSavedResults,
  type LateResult,
  newEntryLabel,
  type SavedRecord,
} from './lateResults.ts'
import { useOutbox } from './outbox.ts'
import { ApiError, sendRequest } from './requests.ts'
import { useSession } from './session.ts'
import { addUnconfirmed, findUnconfirmed, removeUnconfirmed } from './unconfirmed.ts'

/*
 * Makes sure that an entry is saved only once, even if it is sent several times. All tries use the same idempotency key. If the
 * page was closed before the user saw the result, and he types the same entry again, the old key is used again.
 */

/** What one form saves. */
export interface Entry {
  /** The idempotency key. It stays the same for all tries, even if the user changes something in between. */
  key: string
  /** Called once the entry is saved or queued. The form's next entry then gets a new key. */
  end: () => void
  /** True if the form's draft stores the key, so that a reload doesn't lose it. */
  isDraft?: true
  /**
   * True if the user typed the same content before and never saw the result. The entry then uses the earlier key. If the earlier
   * entry was saved, the user is asked whether he means a second one.
   */
  isTypedAnew?: boolean
}

function newEntry(): Entry {
  return {
    key: newUuid(),
    end() {
      this.key = newUuid()
      this.isTypedAnew = false
    },
  }
}

/** Creates the entry of a form that can save to several URLs, so that all of them use the same key. */
export const useEntry = () => useState(newEntry)[0]

/**
 * Returns a function that returns the entry with a given `name`, for screens that save several things. To edit a record, also
 * pass its new content as `change`: each new content gets its own entry.
 */
export function useEntries() {
  const entries = useRef(new Map<string, { entry: Entry; change: string | undefined }>())
  return (name: string, change?: string) => {
    const last = entries.current.get(name)
    if (last && last.change === change) return last.entry
    const entry = newEntry()
    entries.current.set(name, { entry, change })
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

/**
 * Whether a write changes an existing record. If the user then changes the form and saves again, that is a new change and not a
 * retry.
 */
const isChange = ({ method, path }: Write) => method !== 'POST' || path.endsWith('/status')
export const fingerprintOfChange = (write: Write) => (isChange(write) ? contentOf(write) : undefined)

/** Tells whether the component that waits for an answer is still mounted. */
export interface MountedRef {
  current: boolean
}

export function useIsMounted(): MountedRef {
  const [reader] = useState<MountedRef>({ current: true })
  useEffect(() => {
    reader.current = true
    return () => {
      reader.current = false
    }
  }, [reader])
  return reader
}

interface Ways<Answer> {
  isMounted?: MountedRef
  /** A step that must be finished before the form shows that the entry was saved. */
  until?: (() => Promise<unknown>) | undefined
  /** What was saved, for the notice that appears if the form was closed before the answer. New records have a default text. */
  label?: string
  /** Handles a failed write in another way, for example by adding it to the outbox. */
  orElse?: (error: unknown, key: string) => Promise<Answer>
}

interface UnderWay {
  path: string
  /** The server's answer alone, without the steps that follow it (`until`, `orElse`). */
  asked: Promise<unknown>
  /** What the forms wait for: the server's answer, once `until` is done, or the result of `orElse`. */
  answer: Promise<unknown>
  readers: Set<MountedRef>
}
/** Running writes by key. If the user returns to the form or fills it in again, he waits for the same answer. */
const underWay = new Map<string, UnderWay>()

/**
 * Whether the entry is being sent. Scan handlers check this, because on a slow phone a scan can arrive before the form is
 * rendered as locked.
 */
export const isBeingSent = ({ key }: Entry) => underWay.has(key)

/** If the user left the form while it was being saved and comes back, waits there for the answer. */
export function useResumeIfSending(entry: Entry, send: () => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    if (underWay.has(entry.key)) send()
  }, [])
}

/** Sends an entry, or waits for the answer if it is already being sent. */
export async function sendEntry<Answer>(
  entry: Entry,
  write: Write,
  {
    isMounted: reader = { current: true },
    until,
    label = newEntryLabel(write.method, write.path),
    orElse,
  }: Ways<Answer> = {},
): Promise<Answer> {
  // Find out whether the user has typed the same content before without seeing the result. Changes of a record and forms with a
  // draft are exempt, because there the same content can be meant twice: the next customer may buy the same cable.
  const content = label && !entry.isDraft ? contentOf(write) : undefined
  const key = (content && findUnconfirmed(content)) ?? entry.key
  if (key !== entry.key) entry.isTypedAnew = true
  // Set the key even if it is unchanged: setting it makes a form with a draft save the key (`useDraftedEntry`).
  entry.key = key
  // A write with the same content still waits in the outbox. Ask the user whether this is a second one, for example another sale
  // of the same cable.
  if (entry.isTypedAnew && useOutbox.getState().queue.some(({ id }) => id === key)) {
    removeUnconfirmed(key)
    throw new AlreadySavedError(waitsAlready(), '', entry)
  }

  function start(): UnderWay {
    const { method, path, body, shopId, timeout } = write
    const readers = new Set<MountedRef>()
    const user = useSession.getState().me?.user.id
    const isRead = () => [...readers].some(({ current: isMounted }) => isMounted)
    const tellUnread = (news: Pick<LateResult, 'saved' | 'error'>) => {
      // Always report a refusal, but report a success only for new records: the result of a change, such as a new price, is
      // visible on the record's page.
      if (!isRead() && (label || news.error)) addLateResult({ key, label, path, shopId, ...news }, user)
    }
    if (content) addUnconfirmed(content, key)
    const ask = () =>
      sendRequest<Answer>(method, path, body, {
        shopId,
        timeout,
        idempotencyKey: key,
        isTypedAnew: entry.isTypedAnew,
      })
    // Wait for earlier changes of the same record, so that they can't arrive later and overwrite this one.
    const before = [...underWay.values()].filter((other) => isChange(write) && other.path === path)
    const asked = before.length ? Promise.allSettled(before.map(({ asked }) => asked)).then(ask) : ask()
    async function send() {
      try {
        const saved = await asked
        await until?.()
        tellUnread({ saved: saved as SavedRecord })
        return saved
      } catch (error) {
        if (orElse) return await orElse(error, key)
        throw error
      }
    }
    const answer = send().then(
      (answer) => {
        // The user sees this result on the form, so remove the notices about earlier entries that were saved.
        if (isRead()) {
          removeUnconfirmed(key)
          clearSavedResults()
        }
        return answer
      },
      (error) => {
        if (!isRetryable(error)) removeUnconfirmed(key)
        if (error instanceof ApiError) tellUnread({ error })
        throw error
      },
    )
    const sent = { path, asked, readers, answer: answer.finally(() => underWay.delete(key)) }
    underWay.set(key, sent)
    return sent
  }
  const sent = underWay.get(key) ?? start()
  sent.readers.add(reader)
  try {
    const answer = (await sent.answer) as Answer
    entry.end()
    return answer
  } catch (error) {
    throw isSavedBefore(error) ? new AlreadySavedError(error, write.path, entry) : error
  }
}

/** Creates something from a form that saves several things at a time. All other forms use `useShopMutation`. */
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

/** Whether the server hasn't decided about the write: no answer, an expired sign-in, too many requests, or a server error. */
export const isRetryable = (error: unknown) =>
  error instanceof ApiError &&
  ([0, 401, 408, 429].includes(error.status) || error.status >= 500 || error.code === 'in_progress')

const isSavedBefore = (error: unknown): error is ApiError =>
  error instanceof ApiError && ['key_reused', 'saved_before'].includes(error.code)

const waitsAlready = () =>
  new ApiError(
    0,
    'saved_before',
    'One like this waits on this device already, and will be sent. If it is the same entry, there is nothing left to do.',
    'ایسا ہی ایک اندراج اس ڈیوائس پر پہلے سے انتظار میں ہے اور بھیج دیا جائے گا۔ اگر یہ وہی ہے تو اب کچھ کرنے کی ضرورت نہیں۔',
  )

/**
 * The error if the entry is already saved, but with other content or from an earlier form. The user must decide whether he means
 * a second entry.
 */
export class AlreadySavedError extends ApiError {
  readonly saved: SavedRecord
  readonly path: string
  /** Call this after the user has confirmed that the form contains another entry. The next try then saves it under a new key. */
  readonly treatAsNew: () => void
  constructor({ status, code, messageEn, messageUr, details }: ApiError, path: string, entry: Entry) {
    super(status, code, messageEn, messageUr, details)
    this.saved = (details as SavedRecord | undefined) ?? {}
    this.path = path
    this.treatAsNew = () => {
      entry.key = newUuid()
      entry.isTypedAnew = false
    }
  }
}

/**
 * Returns a hash that identifies an entry's content without revealing names or costs. PINs are left out, because a short PIN
 * could be guessed from the hash.
 */
function contentOf({ method, path, body, shopId }: Write): string {
  const user = useSession.getState().me?.user.id
  const text = JSON.stringify([user, shopId, method, path, body], (name, value) =>
    ['approval_pin', 'pin', 'password'].includes(name) ? undefined : value,
  )
  let [one, other] = [0x811c9dc5, 0x41c6ce57]
  for (let at = 0; at < text.length; at++) {
    one = Math.imul(one ^ text.charCodeAt(at), 0x01000193)
    other = Math.imul(other ^ text.charCodeAt(at), 0x85ebca6b)
  }
  return `${text.length}.${one >>> 0}.${other >>> 0}`
}
