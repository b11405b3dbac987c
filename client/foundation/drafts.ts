import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useLocation, useNavigationType } from 'react-router'
import type { Entry } from './connection/entries.ts'
import { newUuid } from './connection/keys.ts'
import { useLateResults } from './connection/lateResults.ts'
import { useOutbox } from './connection/outbox.ts'
import { useSession } from './connection/session.ts'

/*
 * Long forms keep what was entered. Each opening of a form is a visit with drafts of its own: a reload, and going back to
 * it, find it as it was left. Opened anew, it is empty, since the next bill is another customer's. Only a form over one
 * record or list goes on with what was entered.
 * A draft belongs to its user and his shop: it may hold what things cost, and the next one at this till must not see it.
 */

const longestRest = 30 * 60_000

/** The visit on view, named after the entry of the browser's history that it began with. */
let visit = ''
const ofUser = () => `draft:${useSession.getState().me?.user.id}/`
const place = (key: string) => `${ofUser()}${useSession.getState().activeShopId}/${visit}/${key}`

/** Where forms were saved: those still open must not write their old fields again. */
const saved = new Set<string>()
const presets = new Map<string, unknown>()

/**
 * The visit to a screen that holds a long form: the `key` to draw the form with. A form over one `record` (a phone's ID check, the
 * shop's old stock) is one visit, whichever way leads back to it.
 */
export function useFormKey(record?: string): string {
  const { key: entry, search } = useLocation()
  const move = useNavigationType()
  const edited = new URLSearchParams(search).get('replace')
  const [last, setLast] = useState(() => ({ entry, edited, visit: visitOf(entry) }))
  let now = last
  if (last.entry !== entry) {
    // A wizard's next step, or a tap on the menu where one is already, goes on with the visit. In an edit the menu means
    // a new bill.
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

/** A field of a form, kept as a draft under its key. Without a key it is plain state. */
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

/** Fields that change together, as one record. Each is a draft of its own: the prefix and its name. */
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

/** What a long form is about to save. Its key is a draft like the fields, and goes with them once it is saved. */
export interface DraftedEntry extends Entry {
  /** The saved form stays open for the next entry. */
  begin: () => void
}

export function useDraftedEntry(prefix: string): DraftedEntry {
  const [entry] = useState(() => {
    const name = `${prefix}key`
    const at = place(name)
    // Kept from the first try on: a tab that is duplicated with an empty form must not send as this one.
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
        // An answer may come late: by then another entry may stand in the form.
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

/** For a form within a long form. */
export function useClearDrafts(prefix: string | undefined) {
  const [at] = useState(() => prefix && place(prefix))
  return () => void (at && clearAt(at))
}

/** They stay away until the form is opened anew or takes the next entry. */
function clearAt(at: string) {
  saved.add(at)
  forget((key) => key.startsWith(at))
}

/** Fills in the form that is opened next. */
export function presetDrafts(prefix: string, values: Record<string, unknown>) {
  for (const key of presets.keys()) if (key.startsWith(prefix)) presets.delete(key)
  for (const [field, value] of Object.entries(values)) presets.set(prefix + field, value)
}

// Signing out leaves them: he may be back in a minute. They go when somebody else comes.
useSession.subscribe(({ me, activeShopId }, before) => {
  if (me?.user.id === before.me?.user.id && activeShopId === before.activeShopId) return
  if (before.me) presets.clear()
  if (me) forgetOthers()
})

/** Release 1.0.0 kept each field with its own time and user: a sale that was begun under it goes on. */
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

/** Another user's drafts, those that nobody came back to, and what was saved or waits on this device: that is no draft any more. */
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

/** Under a visit's own name stands when anything in it was last changed: its fields live and die together. */
const visitAt = (at: string) => at.replace(/[^/]*$/, '')
const isFresh = (at: string) => Date.now() - (read<number>(visitAt(at)) ?? 0) < longestRest

/* The tab's storage. Without it a form has no drafts. */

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
    // The field goes on without a draft.
  }
}

function forget(isGone: (key: string) => boolean) {
  try {
    for (const key of Object.keys(sessionStorage).filter(isGone)) sessionStorage.removeItem(key)
  } catch {
    // As above.
  }
}
