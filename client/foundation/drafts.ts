import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useSession } from './connection/session.ts'

/*
 * Long forms survive a reload of their page. Coming back to a form from another screen opens it empty.
 * A draft belongs to its user: it may hold what things cost, and the next one at this till must not see it.
 */

const longestRest = 30 * 60_000
const place = (key: string) => `draft:${key}`

/** The path that this page was loaded on: as long as it is on view, its drafts are restored. */
const firstPath = location.pathname
let restores = true
/** Prefixes of forms that were saved: those still open must not write their old fields again. */
const saved = new Set<string>()
const presets = new Map<string, unknown>()

/** A field of a form, kept as a draft under its key. Without a key it is plain state. */
export function useDraftState<Value>(
  key: string | null,
  initial: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const [value, setValue] = useState<Value>(() => {
    const blank = () => (initial instanceof Function ? initial() : initial)
    return key === null ? blank() : openDraft(key, blank)
  })
  useEffect(() => {
    if (key !== null) keepDraft(key, value)
  }, [key, value])
  return [value, setValue]
}

/** Fields that change together, as one record. Each is a draft of its own: the prefix and its name. */
export function useDraftFields<Fields extends object>(
  prefix: string,
  initial: () => Fields,
): [Fields, Dispatch<SetStateAction<Fields>>] {
  const [fields, setFields] = useState(() => {
    const opened = Object.entries(initial()).map(([name, blank]) => [
      name,
      openDraft(prefix + name, () => blank),
    ])
    return Object.fromEntries(opened) as Fields
  })
  useEffect(() => {
    for (const [name, value] of Object.entries(fields)) keepDraft(prefix + name, value)
  }, [prefix, fields])
  return [fields, setFields]
}

function openDraft<Value>(key: string, blank: () => Value): Value {
  for (const prefix of saved) if (key.startsWith(prefix)) saved.delete(prefix)
  if (presets.has(key)) return presets.get(key) as Value
  const draft = restores && readDraft<Value>(key)
  return draft ? draft.v : blank()
}

function keepDraft(key: string, value: unknown) {
  presets.delete(key)
  if (![...saved].some((prefix) => key.startsWith(prefix))) writeDraft(key, value)
}

/** After a form was saved: its drafts go, and stay away until it is opened anew. */
export function clearDrafts(prefix: string) {
  saved.add(prefix)
  forgetDrafts((key) => key.startsWith(prefix))
}

function forgetDrafts(which: (key: string) => boolean) {
  try {
    for (const name of Object.keys(sessionStorage)) {
      if (name.startsWith(place('')) && which(name.slice(place('').length))) sessionStorage.removeItem(name)
    }
  } catch {
    // Without storage there are no drafts.
  }
}

/** Fills in the form that is opened next. */
export function presetDrafts(prefix: string, values: Record<string, unknown>) {
  clearDrafts(prefix)
  for (const [field, value] of Object.entries(values)) presets.set(prefix + field, value)
}

/** Told of every path before its screen is drawn: any other than the first ends the restoring. */
export function noteDraftPath(path: string) {
  if (path !== firstPath) restores = false
}

interface DraftEntry<Value> {
  at: number
  /** Whose it is. */
  by: string | undefined
  v: Value
}

const userId = () => useSession.getState().me?.user.id

// Signing out leaves them: he may be back in a minute. They go when somebody else comes.
useSession.subscribe(({ me }, before) => {
  if (!me || me.user.id === before.me?.user.id) return
  presets.clear()
  forgetDrafts((key) => !readDraft(key))
})

function readDraft<Value>(key: string): DraftEntry<Value> | null {
  try {
    const draft = JSON.parse(sessionStorage.getItem(place(key)) ?? 'null') as DraftEntry<Value> | null
    return draft && draft.by === userId() && Date.now() - draft.at < longestRest ? draft : null
  } catch {
    return null
  }
}

function writeDraft(key: string, v: unknown) {
  try {
    sessionStorage.setItem(place(key), JSON.stringify({ at: Date.now(), by: userId(), v }))
  } catch {
    // The field goes on without a draft.
  }
}
