import { useContext, useEffect, useEffectEvent } from 'react'
import { flushSync } from 'react-dom'
import { isOnTop, isSheetOpen, SheetLayer } from '../kit/sheetStack.ts'
import { beep } from './beep.ts'
import { ScanBuffer } from './scanBuffer.ts'

/*
 * Scanners that act as a keyboard. A code goes to the newest screen that asked for codes; without one, where the cursor
 * stands; else to the app's own handling; and while nobody listens yet, it waits. An open sheet has the scanner to itself, as it
 * has the keys: what it doesn't take changes nothing. A form that asks for a PIN or password is never listened to.
 */

type Take = (code: string) => unknown

const buffer = new ScanBuffer()
const scanHandlers: { take: Take; listens: () => boolean }[] = []
const subscribers = new Set<Take>()
const pendingScans: string[] = []

/**
 * Gives each code to this screen while it is shown and has a handler. What the handler returns is not waited for.
 * `untyped`: the field with the cursor does not keep what the scanner typed into it. `underSheet`: a page takes them also
 * while a sheet lies over it, such as the last look at its bill.
 */
export function useBarcodeScan(handler?: Take, { untyped = false, underSheet = false } = {}) {
  const listens = handler !== undefined
  const take = useEffectEvent((code: string) => handler?.(code))
  const layer = useContext(SheetLayer)
  const isInCharge = useEffectEvent(() => underSheet || isOnTop(layer))
  useEffect(() => {
    if (!listens) return
    const entry = {
      take(code: string) {
        if (untyped && code.length >= surelyScanned) untype()
        take(code)
      },
      listens: () => isInCharge(),
    }
    scanHandlers.push(entry)
    if (isScreenComing) screenIsHere()
    return () => void scanHandlers.splice(scanHandlers.indexOf(entry), 1)
  }, [listens, untyped])
}

/** Takes the codes that no screen asked for, the waiting ones at once. */
export function subscribeScans(take: Take): () => void {
  subscribers.add(take)
  for (const code of pendingScans.splice(0)) take(code)
  return () => void subscribers.delete(take)
}

let installed = false

/** Listens to the keys of the whole page, before anything on it does. */
export function installScanListener(): () => void {
  if (installed) return () => {}
  installed = true
  const done = new AbortController()
  window.addEventListener('keydown', listen, { capture: true, signal: done.signal })
  return () => {
    done.abort()
    installed = false
  }
}

function listen(event: KeyboardEvent) {
  // When a browser fills in a saved password it sends key events without a key.
  if (event.isComposing || !event.key) return
  if (asksForSecret(event.target)) return buffer.reset()
  const code = buffer.push(event)
  if (buffer.hasJustBegun) beforeScan.clear()
  rememberField(event.target)
  if (!code) return
  // The scanner's Enter must not save a half-filled form, nor its Tab leave the field.
  event.preventDefault()
  event.stopImmediatePropagation()
  deliver(code)
  window.dispatchEvent(new CustomEvent('scan', { detail: { code, at: Date.now() } }))
}

/**
 * Somebody may type his PIN as fast as a scanner. The cursor may stand beside the field: then the open sheet counts, and
 * before the sign-in the whole page. A secret that is shown in clear as it is typed has the mark `data-secret`.
 */
function asksForSecret(target: EventTarget | null) {
  const form = target instanceof Element && target.closest('form')
  const sheet = document.querySelector('[data-sheet]:not([inert])')
  const place = form || sheet || (subscribers.size + scanHandlers.length ? undefined : document)
  return (
    place?.querySelector('input:is([type=password], [autocomplete=one-time-code], [data-secret])') != null
  )
}

/** A key that is held down repeats as fast as a scanner types: the zeros of a price must stay. */
const surelyScanned = 8

/** Several, when the answer to the last code moves the cursor while this one is coming. */
const beforeScan = new Map<HTMLInputElement | HTMLSelectElement, string>()

function rememberField(field: EventTarget | null) {
  const isField = field instanceof HTMLInputElement || field instanceof HTMLSelectElement
  if (isField && !beforeScan.has(field)) beforeScan.set(field, field.value)
}

function untype() {
  for (const [field, value] of beforeScan) {
    if (field.value === value) continue
    // Past React's own setter, which would take the value for one that it knows already.
    Reflect.set(Object.getPrototypeOf(field), 'value', value, field)
    flushSync(() => field.dispatchEvent(new Event('change', { bubbles: true })))
  }
}

let isScreenComing = false

/**
 * A screen that was asked for by a key is on its way: what is scanned meanwhile is meant for it, not for the one that is still
 * there. It ends with the first screen that asks for codes, or when it is told that the new one is here and takes none.
 */
export function holdScansForNextScreen() {
  isScreenComing = true
  return screenIsHere
}

function screenIsHere() {
  isScreenComing = false
  for (const code of pendingScans.splice(0)) deliver(code)
}

function deliver(code: string) {
  if (isScreenComing) return void pendingScans.push(code)
  const screen = scanHandlers.findLast(({ listens }) => listens())
  if (screen) screen.take(code)
  else if (isSheetOpen() || isFilling()) refuse(code)
  else if (subscribers.size) for (const take of subscribers) take(code)
  else pendingScans.push(code)
}

/** Whoever fills in a form would lose it to another page. A search by itself, or above a list, is no part of one. */
function isFilling(): boolean {
  const field = document.activeElement
  const hasCursor = field?.matches('input, textarea') && Reflect.get(field, 'selectionStart') !== null
  return Boolean(
    hasCursor && !field?.matches('[inputmode=search]:not([aria-labelledby], form:not([role=search]) *)'),
  )
}

/** What was typed into an IMEI's field or a note is where it was meant to go. No figure is a code. */
function refuse(code: string) {
  const field = document.activeElement
  if (field?.matches('input:not([data-figure]), textarea') && Reflect.get(field, 'value').includes(code))
    return
  if (code.length >= surelyScanned) untype()
  beep('error')
}
