import { useContext, useEffect, useEffectEvent } from 'react'
import { flushSync } from 'react-dom'
import { isOnTop, isSheetOpen, SheetLayerContext } from '../kit/sheetStack.ts'
import { beep } from './beep.ts'
import { ScanBuffer } from './scanBuffer.ts'

/*
 * Handles barcode scanners, which type like a keyboard. A code goes to the component that called `useBarcodeScan` last. If there
 * is none, the code goes to the focused field, or else to the app's global handler.
 *
 * While a sheet is open, only the sheet receives codes. Forms with a password or PIN field are ignored.
 */

type Take = (code: string) => unknown

const buffer = new ScanBuffer()
const scanHandlers: { take: Take; listens: () => boolean }[] = []
const subscribers = new Set<Take>()
const pendingScans: string[] = []

/**
 * Calls the handler for each scanned code while the component is mounted.
 *
 * `untyped`: also removes the code from the focused field. `underSheet`: also receives codes while a sheet is open over the page.
 */
export function useBarcodeScan(handler?: Take, { untyped = false, underSheet = false } = {}) {
  const listens = handler !== undefined
  const take = useEffectEvent((code: string) => handler?.(code))
  const layer = useContext(SheetLayerContext)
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

/** Calls `take` for each scanned code that no component handles. Codes that are already waiting are passed on immediately. */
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

/** Whether the user may be typing a password or PIN. If he types it quickly, it must not be taken for a scan. */
function asksForSecret(target: EventTarget | null) {
  const form = target instanceof Element && target.closest('form')
  const sheet = document.querySelector('[data-sheet]:not([inert])')
  const place = form || sheet || (subscribers.size + scanHandlers.length ? undefined : document)
  return (
    place?.querySelector('input:is([type=password], [autocomplete=one-time-code], [data-secret])') != null
  )
}

/** Shorter codes aren't removed from a field. They may come from a key that was held down, such as the zeros of a price. */
const surelyScanned = 8

/** The value of each field before the scan, so that the scanned code can be removed from the field. */
const beforeScan = new Map<HTMLInputElement | HTMLSelectElement, string>()

function rememberField(field: EventTarget | null) {
  const isField = field instanceof HTMLInputElement || field instanceof HTMLSelectElement
  if (isField && !beforeScan.has(field)) beforeScan.set(field, field.value)
}

function untype() {
  for (const [field, value] of beforeScan) {
    if (field.value === value) continue
    // Use the setter of the prototype. After React's own setter, React would ignore the change event.
    Reflect.set(Object.getPrototypeOf(field), 'value', value, field)
    flushSync(() => field.dispatchEvent(new Event('change', { bubbles: true })))
  }
}

let isScreenComing = false

/**
 * Call this when the user opens another screen with a key. Scanned codes then wait until that screen listens for scans, or until
 * the returned function is called.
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

/** Whether the user is filling in a form. A scan must not open another page then. Search fields don't count. */
function isFilling(): boolean {
  const field = document.activeElement
  const hasCursor = field?.matches('input, textarea') && Reflect.get(field, 'selectionStart') !== null
  return Boolean(
    hasCursor && !field?.matches('[inputmode=search]:not([aria-labelledby], form:not([role=search]) *)'),
  )
}

/** Rejects a code that was scanned while a form or a sheet is open. In a text field, the code stays. */
function refuse(code: string) {
  const field = document.activeElement
  if (field?.matches('input:not([data-figure]), textarea') && Reflect.get(field, 'value').includes(code))
    return
  if (code.length >= surelyScanned) untype()
  beep('error')
}
