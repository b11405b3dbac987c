import { useContext, useEffect, useEffectEvent } from 'react'
import { flushSync } from 'react-dom'
import { isOnTop, isSheetOpen, SheetLayer } from '../kit/sheetStack.ts'
import { beep } from './beep.ts'
import { ScanBuffer } from './scanBuffer.ts'

/*
 * Handles barcode scanners, which act like a keyboard. A code goes to the first of these: the newest component that called
 * `useBarcodeScan`, the focused field, the app's global handler. If nothing listens yet, the code waits.
 *
 * While a sheet is open, only the sheet receives codes. Forms with a password or PIN field are ignored.
 */

type Take = (code: string) => unknown

const buffer = new ScanBuffer()
const scanHandlers: { take: Take; listens: () => boolean }[] = []
const subscribers = new Set<Take>()
const pendingScans: string[] = []

/**
 * Calls the handler for each scanned code while the component is mounted. Without a handler it does nothing.
 *
 * `untyped` removes the code from the focused field. `underSheet` lets a page receive codes while a sheet is open, for example
 * while the user checks a bill before saving it.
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

/** Calls `take` for each code that no component has handled, including codes that were scanned before. */
export function subscribeScans(take: Take): () => void {
  subscribers.add(take)
  for (const code of pendingScans.splice(0)) take(code)
  return () => void subscribers.delete(take)
}

let installed = false

/** Listens to the key presses of the whole page, before any other listener. */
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
  // Ignore events without a key: browsers send them when they fill in a saved password.
  if (event.isComposing || !event.key) return
  if (asksForSecret(event.target)) return buffer.reset()
  const code = buffer.push(event)
  if (buffer.hasJustBegun) beforeScan.clear()
  rememberField(event.target)
  if (!code) return
  // The scanner's Enter must not submit the form, and its Tab must not leave the field.
  event.preventDefault()
  event.stopImmediatePropagation()
  deliver(code)
  window.dispatchEvent(new CustomEvent('scan', { detail: { code, at: Date.now() } }))
}

/**
 * Whether the user may be typing a password or PIN, which can be as fast as a scanner. Looks for such a field in the focused
 * form, or else in the open sheet. Before the sign-in, looks on the whole page.
 */
function asksForSecret(target: EventTarget | null) {
  const form = target instanceof Element && target.closest('form')
  const sheet = document.querySelector('[data-sheet]:not([inert])')
  const place = form || sheet || (subscribers.size + scanHandlers.length ? undefined : document)
  return (
    place?.querySelector('input:is([type=password], [autocomplete=one-time-code], [data-secret])') != null
  )
}

/**
 * The minimum length of a scanned code that is removed from a field. Shorter texts stay, because they may come from a key that is
 * held down, such as the zeros of a price.
 */
const surelyScanned = 8

/**
 * The value of each field before the scan, to remove the scanned code from it. There can be several fields, because the focus may
 * move during a scan.
 */
const beforeScan = new Map<HTMLInputElement | HTMLSelectElement, string>()

function rememberField(field: EventTarget | null) {
  const isField = field instanceof HTMLInputElement || field instanceof HTMLSelectElement
  if (isField && !beforeScan.has(field)) beforeScan.set(field, field.value)
}

function untype() {
  for (const [field, value] of beforeScan) {
    if (field.value === value) continue
    // Use the setter of the prototype: after React's own setter, the change event would be ignored.
    Reflect.set(Object.getPrototypeOf(field), 'value', value, field)
    flushSync(() => field.dispatchEvent(new Event('change', { bubbles: true })))
  }
}

let isScreenComing = false

/**
 * Call this when the user opens another screen by a key. Scanned codes are then held until that screen calls `useBarcodeScan`, or
 * until the returned function is called.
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

/** Whether the focus is in a form, whose content would be lost if a scan opened another page. Search fields don't count. */
function isFilling(): boolean {
  const field = document.activeElement
  const hasCursor = field?.matches('input, textarea') && Reflect.get(field, 'selectionStart') !== null
  return Boolean(
    hasCursor && !field?.matches('[inputmode=search]:not([aria-labelledby], form:not([role=search]) *)'),
  )
}

/**
 * Handles a code while a form or a sheet is open, so that it can't open another page. The code stays in a text field, but is
 * removed from a field for numbers.
 */
function refuse(code: string) {
  const field = document.activeElement
  if (field?.matches('input:not([data-figure]), textarea') && Reflect.get(field, 'value').includes(code))
    return
  if (code.length >= surelyScanned) untype()
  beep('error')
}
