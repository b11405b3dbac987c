import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useLocation, useNavigationType } from 'react-router'
import type { Entry } from './connection/entries.ts'
import { newUuid } from './connection/keys.ts'
import { useLateResults } from './connection/lateResults.ts'
import { useOutbox } from './connection/outbox.ts'
import { useSession } from './connection/session.ts'

/*
 * Saves what the user enters in long forms as drafts, so that a reload or "back" doesn't lose it. Opening a form starts a new
 * *visit* with empty drafts, because the next bill is for another customer.
 *
 * Drafts belong to one user and shop, because they may contain costs that the next user of this device must not see.
 */

const longestRest = 30 * 60_000

/**
 * The part of a draft's key that says where the form was opened: the key of the browser's history entry, or the id of the record
 * that the form edits.
 */
let visit = ''
const ofUser = () => `draft:${useSession.getState().me?.user.id}/`
const place = (key: string) => `${ofUser()}${useSession.getState().activeShopId}/${visit}/${key}`

/**
 * Forms whose drafts were deleted, for example after saving. Such a form may still be open, but must not save its old fields
 * again.
 */
const saved = new Set<string>()
const presets = new Map<string, unknown>()

/**
 * Returns the React `key` for a screen with a long form. A new visit gets a new key, so the form starts empty. A reload and
 * "back" lead to the old key. `record`: the form always continues the last draft of this record.
 */
export function useFormKey(record?: string): string {
  const { key: entry, search } = useLocation()
  const move = useNavigationType()
  const edited = new URLSearchParams(search).get('replace')
  const [last, setLast] = useState(() => ({ entry, edited, visit: visitOf(entry) }))
  let now = last
  if (last.entry !== entry) {
    // The next step of a wizard continues the visit. "Back" returns to the visit of the earlier page, and a link from an edit to
    // a new bill starts a new visit.
    const isOther = move === 'POP' || (move === 'PUSH' && last.edited !== edited)
    now = { entry, edited, visit: isOther ? visitOf(entry) : last.visit }
    if (now.visit !== entry) write(`visit:${entry}`, now.visit)
    setLast(now)
  }
  visit = record ?? now.visit
  const shop = useSession(({ activeShopId }) => activeShopId)
  return `${shop} ${record ?? now.visit}`
}

function visitOf(entry: string) {
  takeOverOld()
  forgetOthers()
  return read<string>(`visit:${entry}`) ?? entry
}

/** A `useState` that saves its value as a draft. If `key` is `null`, nothing is saved. */
export function useDraftState<Value>(
  key: string | null,
  initial: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const [at] = useState(() => key !== null && place(key))
  const [value, setValue] = useState<Value>(() => {
    const blank = () => (initial instanceof Function ? initial() : initial)
    return key === null ? blank() : openDraft(key, blank)
  })
  useEffect(() => {
    if (key !== null && at) keepDraft(key, at, value)
  }, [key, at, value])
  return [value, setValue]
}

/** A `useState` for fields that change together. Each field is saved as its own draft, under the prefix and its name. */
export function useDraftFields<Fields extends object>(
  prefix: string,
  initial: () => Fields,
): [Fields, Dispatch<SetStateAction<Fields>>] {
  const [at] = useState(() => place(prefix))
  const [fields, setFields] = useState(() => {
    const opened = Object.entries(initial()).map(([name, blank]) => [
      name,
      openDraft(prefix + name, () => blank),
    ])
    return Object.fromEntries(opened) as Fields
  })
  useEffect(() => {
    for (const [name, value] of Object.entries(fields)) keepDraft(prefix + name, at + name, value)
  }, [prefix, at, fields])
  return [fields, setFields]
}

function openDraft<Value>(key: string, blank: () => Value): Value {
  for (const prefix of saved) if (place(key).startsWith(prefix)) saved.delete(prefix)
  if (presets.has(key)) return presets.get(key) as Value
  const draft = read<Value>(place(key))
  return draft === undefined ? blank() : draft
}

function keepDraft(key: string, at: string, value: unknown) {
  presets.delete(key)
  if ([...saved].some((prefix) => at.startsWith(prefix))) return
  write(at, value)
  write(visitAt(at), Date.now())
}

/** What a long form saves. Its idempotency key is stored with the form's drafts, and is deleted with them after saving. */
export interface DraftedEntry extends Entry {
  /** Starts the next entry in a form that stays open after saving. */
  begin: () => void
}

export function useDraftedEntry(prefix: string): DraftedEntry {
  const [entry] = useState(() => {
    const name = `${prefix}key`
    const at = place(name)
    // Save the key only when the entry is sent. If the user duplicates the tab before that, each tab must use its own key.
    let key = openDraft<string | null>(name, newUuid) ?? newUuid()
    const keep = (value: string | null) => keepDraft(name, at, value)
    return {
      isDraft: true as const,
      get key() {
        return key
      },
      set key(other) {
        key = other
        keep(key)
      },
      end() {
        // Delete the drafts only if they still belong to this entry. The user may have begun another one before the answer
        // arrived.
        if ([key, undefined].includes(read<string>(at))) clearAt(visitAt(at) + prefix)
        key = newUuid()
      },
      begin() {
        saved.delete(visitAt(at) + prefix)
        keep(null)
      },
    }
  })
  return entry
}

export function useClearDrafts(prefix: string | undefined) {
  const [at] = useState(() => prefix && place(prefix))
  return () => void (at && clearAt(at))
}

/** Deletes the drafts of a form. The open form saves no drafts until it begins its next entry. */
function clearAt(at: string) {
  saved.add(at)
  forget((key) => key.startsWith(at))
}

/** Fills in the form that is opened next. */
export function presetDrafts(prefix: string, values: Record<string, unknown>) {
  for (const key of presets.keys()) if (key.startsWith(prefix)) presets.delete(key)
  for (const [field, value] of Object.entries(values)) presets.set(prefix + field, value)
}

// Keep the drafts when the user signs out, because he may be back in a minute. Delete them when somebody else signs in.
useSession.subscribe(({ me, activeShopId }, before) => {
  if (me?.user.id === before.me?.user.id && activeShopId === before.activeShopId) return
  if (before.me) presets.clear()
  if (me) forgetOthers()
})

/** Converts the drafts of release 1.0.0, so that an unfinished sale survives the update. */
function takeOverOld() {
  forget((key) => {
    const [, at, field] = /^draft:([^/]*)\/([^/]+)$/.exec(key) ?? []
    if (!field) return false
    const old = read<{ at: number; by: string; v: unknown }>(key)
    const { me, activeShopId } = useSession.getState()
    if (old && old.by === me?.user.id) {
      write(`${ofUser()}${activeShopId}/${at}/${field}`, old.v)
      write(`${ofUser()}${activeShopId}/${at}/`, old.at)
    }
    return true
  })
}

/** Deletes the drafts of other users, drafts that are older than half an hour, and drafts of entries that were already sent. */
function forgetOthers() {
  const sent = new Set([
    ...useOutbox.getState().queue.map(({ id }) => id),
    ...useLateResults.getState().news.flatMap(({ key, saved }) => (saved ? [key] : [])),
  ])
  const over: string[] = []
  forget((key) => {
    if (!key.startsWith('draft:')) return false
    if (key.endsWith('.key') && sent.has(read<string>(key) ?? '')) over.push(key.slice(0, -'key'.length))
    return !(key.startsWith(ofUser()) && isFresh(key))
  })
  if (over.length) forget((key) => over.some((prefix) => key.startsWith(prefix)))
}

/** Returns the key that stores when a form was last changed. All drafts of a form expire together. */
const visitAt = (at: string) => at.replace(/[^/]*$/, '')
const isFresh = (at: string) => Date.now() - (read<number>(visitAt(at)) ?? 0) < longestRest

/* Drafts are stored in the tab's session storage. If the browser blocks it, forms work without drafts. */

function read<Value>(key: string): Value | undefined {
  try {
    const text = sessionStorage.getItem(key)
    return text === null ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}

function write(key: string, value: unknown) {
  try {
    sessionStorage.setItem(key, JSON.stringify(value))
  } catch {
    // Ignore the error: the field then has no draft.
  }
}

function forget(isGone: (key: string) => boolean) {
  try {
    for (const key of Object.keys(sessionStorage).filter(isGone)) sessionStorage.removeItem(key)
  } catch {
    // Ignore the error: without storage there is nothing to delete.
  }
}
