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

type ScanHandler = (code: string) => unknown

const scanBuffer = new ScanBuffer()
const scanHandlers: { receive: ScanHandler; canReceive: () => boolean }[] = []
const fallbackHandlers = new Set<ScanHandler>()
const pendingScans: string[] = []

/**
 * Calls the handler for each scanned code while the component is mounted.
 *
 * `restoresField`: also removes the code from the focused field. `underSheet`: also receives codes while a sheet is open over the
 * page.
 */
export function useBarcodeScan(handler?: ScanHandler, { restoresField = false, underSheet = false } = {}) {
  const isEnabled = handler !== undefined
  const handleCode = useEffectEvent((code: string) => handler?.(code))
  const layer = useContext(SheetLayerContext)
  const canReceive = useEffectEvent(() => underSheet || isOnTop(layer))
  useEffect(() => {
    if (!isEnabled) return
    const registration = {
      receive(code: string) {
        if (restoresField && isSurelyScanned(code)) removeScannedText()
        handleCode(code)
      },
      canReceive: () => canReceive(),
    }
    scanHandlers.push(registration)
    return () => void scanHandlers.splice(scanHandlers.indexOf(registration), 1)
  }, [isEnabled, restoresField])
}

/** Calls `handler` for each scanned code that no component handles. Codes that are already waiting are passed on immediately. */
export function subscribeScans(handler: ScanHandler): () => void {
  fallbackHandlers.add(handler)
  for (const code of pendingScans.splice(0)) handler(code)
  return () => void fallbackHandlers.delete(handler)
}

let isListenerInstalled = false

/** Listens to the key presses of the whole page, before any other listener. */
export function installScanListener(): () => void {
  if (isListenerInstalled) return () => {}
  isListenerInstalled = true
  const controller = new AbortController()
  window.addEventListener('keydown', handleKeyDown, { capture: true, signal: controller.signal })
  return () => {
    controller.abort()
    isListenerInstalled = false
  }
}

function handleKeyDown(event: KeyboardEvent) {
  // Ignore events without a key: browsers send them when they fill in a saved password.
  if (event.isComposing || !event.key) return
  if (isPasswordFormOpen(event.target)) return scanBuffer.reset()
  const code = scanBuffer.push(event)
  if (scanBuffer.hasJustBegun) valuesBeforeScan.clear()
  rememberFieldValue(event.target)
  if (!code) return
  // The scanner's Enter must not submit the form, and its Tab must not leave the field.
  event.preventDefault()
  event.stopImmediatePropagation()
  deliverCode(code)
  window.dispatchEvent(new CustomEvent('scan', { detail: { code, at: Date.now() } }))
}

/** Whether the user may be typing a password or PIN. If he types it quickly, it must not be taken for a scan. */
function isPasswordFormOpen(target: EventTarget | null) {
  const form = target instanceof Element && target.closest('form')
  const sheet = document.querySelector('[data-sheet]:not([inert])')
  // While no component handles scans, for example on the sign-in screen, search the whole page for a password or PIN field.
  const container = form || sheet || (fallbackHandlers.size + scanHandlers.length ? undefined : document)
  return (
    container?.querySelector('input:is([type=password], [autocomplete=one-time-code], [data-secret])') != null
  )
}

/** False if all characters are the same. They may come from a key that was held down, such as the zeros of a price. */
const isSurelyScanned = (code: string) => new Set(code).size > 1

/** The value of each field before the scan, so that the scanned code can be removed from the field. */
const valuesBeforeScan = new Map<HTMLInputElement | HTMLSelectElement, string>()

function rememberFieldValue(field: EventTarget | null) {
  const isField = field instanceof HTMLInputElement || field instanceof HTMLSelectElement
  if (isField && !valuesBeforeScan.has(field)) valuesBeforeScan.set(field, field.value)
}

function removeScannedText() {
  for (const [field, value] of valuesBeforeScan) {
    if (field.value === value) continue
    // Use the setter of the prototype. After React's own setter, React would ignore the change event.
    Reflect.set(Object.getPrototypeOf(field), 'value', value, field)
    flushSync(() => field.dispatchEvent(new Event('change', { bubbles: true })))
  }
}

function deliverCode(code: string) {
  const screenHandler = scanHandlers.findLast(({ canReceive }) => canReceive())
  if (screenHandler) screenHandler.receive(code)
  else if (isSheetOpen() || isFillingForm()) rejectCode(code)
  else if (fallbackHandlers.size) for (const handler of fallbackHandlers) handler(code)
  else pendingScans.push(code)
}

/**
 * Whether the user is filling in a form. A scan must not open another page then. The search field of a list doesn't count, but one
 * with a label or inside a form does.
 */
function isFillingForm(): boolean {
  const field = document.activeElement
  const hasCursor = field?.matches('input, textarea') && Reflect.get(field, 'selectionStart') !== null
  return Boolean(
    hasCursor && !field?.matches('[inputmode=search]:not([aria-labelledby], form:not([role=search]) *)'),
  )
}

/** Rejects a code that was scanned while a form or a sheet is open. In a text field, the code stays. */
function rejectCode(code: string) {
  const field = document.activeElement
  const text = field?.matches('input:not([data-figure]), textarea') ? Reflect.get(field, 'value') : ''
  // Fields for serial numbers convert the code to upper case.
  if (text.toUpperCase().includes(code.toUpperCase())) return
  if (isSurelyScanned(code)) removeScannedText()
  beep('error')
}
