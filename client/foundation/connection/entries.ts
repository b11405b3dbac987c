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
 * An entry counts once, however often it is sent: the server knows it by its key. The key lives as long as the form, or its
 * draft. Where the form was lost before anybody read what became of its entry, the same typed anew is the same entry.
 */

/** What a form is about to save. */
export interface Entry {
  /** One for all tries, also when something was changed in between. */
  key: string
  /** It is saved, or waits on this device: what the form sends next is another one. */
  end: () => void
  /** Its draft keeps the key, and finds it again after a reload. */
  isDraft?: true
  /** The key is that of an earlier form whose answer nobody read: only the user knows whether this one holds the same entry. */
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

/** Of a form that can save at several addresses. */
export const useEntry = () => useState(newEntry)[0]

/** Where one screen saves different things: an entry for each, by whatever tells them apart. Of a change, also what it says. */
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

/** It says how a record is to be, and adds nothing: with other content it is another write, no second try of the last one. */
const isChange = ({ method, path }: Write) => method !== 'POST' || path.endsWith('/status')
export const fingerprintOfChange = (write: Write) => (isChange(write) ? contentOf(write) : undefined)

/** Who waits for an answer. */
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
  /** What its form still waits for before it tells that the entry is saved. Who leaves it meanwhile was told nothing. */
  until?: (() => Promise<unknown>) | undefined
  /** Names it to the user where all its forms are closed by the time of the answer. A new entry has a name anyway. */
  label?: string
  /** What else can become of a write that failed, such as a place in the waiting list. */
  orElse?: (error: unknown, key: string) => Promise<Answer>
}

interface UnderWay {
  path: string
  /** The server's own answer. */
  asked: Promise<unknown>
  /** What its readers wait for. */
  answer: Promise<unknown>
  readers: Set<MountedRef>
}
/** By key: who comes back to his form, or fills it in anew, waits for the same answer. */
const underWay = new Map<string, UnderWay>()

/** Known at the tap itself. The form is drawn as locked a moment later, on a slow phone after the next scan. */
export const isBeingSent = ({ key }: Entry) => underWay.has(key)

/** Who left his form while it was being saved, and comes back, waits there for the answer. */
export function useResumeIfSending(entry: Entry, send: () => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    if (underWay.has(entry.key)) send()
  }, [])
}

/** Sends an entry, or waits for the answer to the same one that is on its way. */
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
  // Two drafts are two entries, whatever they hold: the next customer may buy the same cable. And a change of a record may be
  // made again within minutes. So only a new entry without a draft is known by what it holds.
  const content = label && !entry.isDraft ? contentOf(write) : undefined
  const key = (content && findUnconfirmed(content)) ?? entry.key
  if (key !== entry.key) entry.isTypedAnew = true
  // Also where it is the same: a draft that is being sent is no old one.
  entry.key = key
  // Sent as that one it would be told as saved, and the waiting list would still hold a single entry.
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
      // What was saved without a name, such as a price, stands on its page. A refusal would be known to nobody.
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
    // Of two changes of a record the later one counts, so it must not arrive first.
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
        // Who goes on to the next entry has read what became of the last one.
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

/** For a form that does more than one thing at a time. Every other one has `useShopMutation`. */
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

/** The server has not judged the write itself: no answer, an ended sign-in, too many at once, a server in trouble. */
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

/** An earlier try was saved after all, and the form has been changed or filled in anew since. */
export class AlreadySavedError extends ApiError {
  readonly saved: SavedRecord
  readonly path: string
  /** The user says that what stands in the form is another entry. */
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

/** Tells two entries apart, and holds neither names nor costs. A PIN is no part of it: few digits are soon found. */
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
