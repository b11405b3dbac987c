import { type Dispatch, type SetStateAction, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { type NavigationType, useLocation, useNavigationType } from 'react-router'
import { sumOf } from '../../contract/money.ts'
import type { Entry } from './connection/entries.ts'
import { newUuid } from './connection/keys.ts'
import {
  onStorageChange,
  readFromLocalStorage,
  readTextFromLocalStorage,
  writeToLocalStorage,
} from './connection/localStorage.ts'
import { release } from './connection/newRelease.ts'
import { useSession } from './connection/session.ts'

/*
 * Saves what the user enters in long forms as drafts, so that a reload or "back" doesn't lose it. Opening a form starts a new
 * *visit* with empty drafts, because the next bill is for another customer.
 *
 * Drafts belong to one user and shop, because they may contain costs that the next user of this device must not see.
 */

const maxDraftAgeMs = 30 * 60_000

/** The part of a draft's key that says where the form was opened: the key of the browser's history entry. */
let currentVisitId = ''
const userDraftPrefix = () => `draft:${useSession.getState().me?.user.id}/`
const buildStorageKey = (key: string) =>
  `${userDraftPrefix()}${useSession.getState().activeShopId}/${currentVisitId}/${key}`

/**
 * Forms whose drafts were deleted, for example after saving. Such a form may still be open, but must not save its old fields
 * again.
 */
const clearedPrefixes = new Set<string>()
const presetValues = new Map<string, unknown>()

interface Visit {
  id: string
  /** The browser's history entry that shows the form. */
  historyKey: string
  /** Set while the form edits a saved bill, or one from the waiting list. */
  editedBillId: string | null
}

/**
 * Returns the React `key` for a screen with a long form. A new visit gets a new key, so the form starts empty. A reload and
 * "back" lead to the old key.
 */
export function useFormKey(): string {
  const { key: historyKey, search } = useLocation()
  const navigationType = useNavigationType()
  const params = new URLSearchParams(search)
  // `replace` is the id of a saved bill, and `waiting` that of a sale in the waiting list.
  const editedBillId = params.get('replace') ?? params.get('waiting')
  const [previousVisit, setPreviousVisit] = useState<Visit>()
  let visit = previousVisit
  if (visit?.historyKey !== historyKey) {
    const isOtherVisit = !previousVisit || leavesVisit(previousVisit, navigationType, editedBillId)
    if (isOtherVisit) cleanUpDrafts()
    const id = isOtherVisit ? readVisitId(historyKey) : previousVisit.id
    if (id !== historyKey) writeToSessionStorage(`visit:${historyKey}`, id)
    visit = { id, historyKey, editedBillId }
    setPreviousVisit(visit)
  }
  currentVisitId = visit.id
  const shopId = useSession(({ activeShopId }) => activeShopId)
  return `${shopId} ${currentVisitId}`
}

/**
 * Whether a navigation leaves the present visit. "Back" returns to the visit of the earlier page, and a link from an edit to a new
 * bill starts a new visit. The next step of a wizard continues the visit.
 */
const leavesVisit = (visit: Visit, navigationType: NavigationType, editedBillId: string | null) =>
  navigationType === 'POP' || (navigationType === 'PUSH' && visit.editedBillId !== editedBillId)

const readVisitId = (historyKey: string) =>
  readFromSessionStorage<string>(`visit:${historyKey}`) ?? historyKey

/** A `useState` that saves its value as a draft. If `key` is `null`, nothing is saved. */
export function useDraftState<Value>(
  key: string | null,
  initialValue: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const [storageKey] = useState(() => key !== null && buildStorageKey(key))
  const [value, setValue] = useState<Value>(() => {
    const createInitial = () => (initialValue instanceof Function ? initialValue() : initialValue)
    return key === null ? createInitial() : restoreDraft(key, createInitial)
  })
  useEffect(() => {
    if (key !== null && storageKey) saveDraft(key, storageKey, value)
  }, [key, storageKey, value])
  return [value, setValue]
}

/**
 * A `useState` for fields that change together. Each field is saved as its own draft. `formPrefix`, such as `sale.`, begins the
 * names of all drafts of the form.
 */
export function useDraftFields<Fields extends object>(
  formPrefix: string,
  createInitialFields: () => Fields,
): [Fields, Dispatch<SetStateAction<Fields>>] {
  const [storagePrefix] = useState(() => buildStorageKey(formPrefix))
  const [fields, setFields] = useState(() => {
    const restoredFields = Object.entries(createInitialFields()).map(([name, initialValue]) => [
      name,
      restoreDraft(formPrefix + name, () => initialValue),
    ])
    return Object.fromEntries(restoredFields) as Fields
  })
  useEffect(() => {
    for (const [name, value] of Object.entries(fields))
      saveDraft(formPrefix + name, storagePrefix + name, value)
  }, [formPrefix, storagePrefix, fields])
  return [fields, setFields]
}

/**
 * Returns the first value of a field: a preset one, or its draft, or else the initial one. Opening a form also lets it save drafts
 * again.
 */
function restoreDraft<Value>(key: string, createInitial: () => Value): Value {
  for (const prefix of clearedPrefixes)
    if (buildStorageKey(key).startsWith(prefix)) clearedPrefixes.delete(prefix)
  if (presetValues.has(key)) return presetValues.get(key) as Value
  const draft = readFromSessionStorage<Value>(buildStorageKey(key))
  return draft === undefined ? createInitial() : draft
}

/** Saves the draft of a field, unless the drafts of its form were deleted because the form is saved. */
function saveDraft(key: string, storageKey: string, value: unknown) {
  presetValues.delete(key)
  if ([...clearedPrefixes].some((prefix) => storageKey.startsWith(prefix))) return
  writeToSessionStorage(storageKey, value)
  writeToSessionStorage(lastChangeKey(storageKey), Date.now())
}

/** What a long form saves. Its idempotency key is stored with the form's drafts, and is deleted with them after saving. */
export interface DraftedEntry extends Entry {
  /** Starts the next entry in a form that stays open after saving. */
  begin: () => void
}

export function useDraftedEntry(formPrefix: string): DraftedEntry {
  const [entry] = useState(() => {
    const storagePrefix = buildStorageKey(formPrefix)
    const save = (field: string, value: unknown) =>
      saveDraft(formPrefix + field, storagePrefix + field, value)
    // Save the key only when the entry is sent. If the user duplicates the tab before that, each tab must use its own key.
    const sentKey = restoreDraft<string | null>(`${formPrefix}key`, () => null)
    let currentKey = sentKey ?? newUuid()
    let isTypedAnew = restoreDraft(`${formPrefix}isTypedAnew`, () => false)
    return {
      get isTypedAnew() {
        return isTypedAnew
      },
      set isTypedAnew(value) {
        isTypedAnew = value
        save('isTypedAnew', value)
      },
      get key() {
        return currentKey
      },
      set key(newKey) {
        currentKey = newKey
        save('key', newKey)
      },
      end() {
        // Delete the drafts only if they still belong to this entry. The user may have begun another one before the answer
        // arrived.
        if ([currentKey, undefined].includes(readFromSessionStorage<string>(`${storagePrefix}key`)))
          removeDrafts(storagePrefix)
        currentKey = newUuid()
        isTypedAnew = false
      },
      begin() {
        // Let the form save drafts again. The `null` tells a late `end()` of the previous entry that the drafts belong to this one.
        clearedPrefixes.delete(storagePrefix)
        save('key', null)
      },
    }
  })
  return entry
}

/** Returns a function that deletes the drafts of a form. */
export function useClearDrafts(formPrefix: string | undefined) {
  const [storagePrefix] = useState(() => formPrefix && buildStorageKey(formPrefix))
  return () => void (storagePrefix && removeDrafts(storagePrefix))
}

/** Deletes the drafts of a form. The open form saves no drafts until it begins its next entry. */
function removeDrafts(storagePrefix: string) {
  clearedPrefixes.add(storagePrefix)
  removeFromStorage((key) => key.startsWith(storagePrefix))
}

/** Fills in the form that is opened next. */
export function presetDrafts(formPrefix: string, values: Record<string, unknown>) {
  for (const key of presetValues.keys()) if (key.startsWith(formPrefix)) presetValues.delete(key)
  for (const [field, value] of Object.entries(values)) presetValues.set(formPrefix + field, value)
}

// Keep the drafts when the user signs out, because he may be back in a minute. Delete them when somebody else signs in.
useSession.subscribe(({ me, activeShopId }, previousSession) => {
  if (me?.user.id === previousSession.me?.user.id && activeShopId === previousSession.activeShopId) return
  if (previousSession.me) presetValues.clear()
  if (me) cleanUpDrafts()
})

/** Deletes the drafts of other users, and those that are older than half an hour. */
function cleanUpDrafts() {
  const isDraftOfOtherUser = (key: string) => key.startsWith('draft:') && !key.startsWith(userDraftPrefix())
  removeFromStorage((key) => isDraftOfOtherUser(key) || (key.startsWith('draft:') && !isDraftFresh(key)))
  removeFromStorage(isDraftOfOtherUser, 'localStorage')
}

/**
 * Takes over the drafts of a page of another release. That page may have been open over night, so its drafts last for another half
 * hour. The edit of a saved bill is loaded anew, because its fields may have another meaning now: up to release 1.3.0, an edited
 * bill could be paid in part by every method.
 */
export function takeOverDrafts() {
  const releaseKey = 'veltora.draftRelease'
  if (readFromSessionStorage(releaseKey) === release) return
  writeToSessionStorage(releaseKey, release)
  const now = Date.now()
  removeFromStorage((key) => {
    if (key.startsWith('draft:')) writeToSessionStorage(lastChangeKey(key), now)
    return key.endsWith('.replaces')
  })
}

/**
 * A list that somebody types between customers, sometimes for days. It stays on this device until he empties it or somebody else
 * signs in. All tabs share it, and it can also be changed after the page was left.
 */
export function useUnsavedList<Item>(name: string): [Item[], (change: (list: Item[]) => Item[]) => void] {
  const shopId = useSession(({ activeShopId }) => activeShopId)
  const key = `${userDraftPrefix()}${shopId}/${name}`
  const text = useSyncExternalStore(
    (listener) => onStorageChange(key, listener),
    () => readTextFromLocalStorage(key),
  )
  const list = useMemo(() => (text && readFromLocalStorage<Item[]>(key)) || [], [key, text])
  return [
    list,
    (change) => {
      writeToLocalStorage(key, change(readFromLocalStorage<Item[]>(key) ?? []))
      // The browser reports the change only to the other tabs, so report it to this one here.
      window.dispatchEvent(new StorageEvent('storage', { key }))
    },
  ]
}

/**
 * Counts the entries of all lists that `useUnsavedList` has stored, in all shops. Only the user who was signed in last can have
 * any.
 */
export function countUnsavedItems() {
  try {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith('draft:'))
    return sumOf(keys, (key) => readFromLocalStorage<unknown[]>(key)?.length ?? 0)
  } catch {
    return 0
  }
}

/** Returns the key that stores when a form was last changed. All drafts of a form expire together. */
const lastChangeKey = (storageKey: string) => storageKey.replace(/[^/]*$/, '')
const isDraftFresh = (storageKey: string) =>
  Date.now() - (readFromSessionStorage<number>(lastChangeKey(storageKey)) ?? 0) < maxDraftAgeMs

/* Drafts are stored in the tab's session storage. If the browser blocks it, forms work without drafts. */

function readFromSessionStorage<Value>(key: string): Value | undefined {
  try {
    const text = sessionStorage.getItem(key)
    return text === null ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}

function writeToSessionStorage(key: string, value: unknown) {
  try {
    sessionStorage.setItem(key, JSON.stringify(value))
  } catch {
    // Ignore the error: the field then has no draft.
  }
}

function removeFromStorage(
  shouldRemove: (key: string) => boolean,
  storage: 'sessionStorage' | 'localStorage' = 'sessionStorage',
) {
  try {
    for (const key of Object.keys(window[storage]).filter(shouldRemove)) window[storage].removeItem(key)
  } catch {
    // Ignore the error: without storage there are no drafts.
  }
}

// Take over the drafts as soon as this file is loaded, because the first change of the session already deletes old drafts.
takeOverDrafts()
