import { useEffect, useEffectEvent } from 'react'
import { ScanBuffer } from './scanBuffer.ts'

/*
 * Scanners that act as a keyboard. A code goes to the newest screen that asked for codes; without one, to the app's own
 * handling; and while nobody listens, as on the sign-in page, it waits.
 */

type Take = (code: string) => unknown

const buffer = new ScanBuffer()
const scanHandlers: Take[] = []
const subscribers = new Set<Take>()
const pendingScans: string[] = []

/** Gives each code to this screen while it is shown and has a handler. What the handler returns is not waited for. */
export function useBarcodeScan(handler?: Take) {
  const listens = handler !== undefined
  const take = useEffectEvent((code: string) => handler?.(code))
  useEffect(() => {
    if (!listens) return
    const entry = (code: string) => take(code)
    scanHandlers.push(entry)
    return () => void scanHandlers.splice(scanHandlers.indexOf(entry), 1)
  }, [listens])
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
  window.addEventListener('keydown', listen, true)
  return () => {
    window.removeEventListener('keydown', listen, true)
    installed = false
  }
}

function listen(event: KeyboardEvent) {
  // When a browser fills in a saved password it sends key events without a key.
  if (event.isComposing || !event.key) return
  const code = buffer.push(event)
  if (!code) return
  // The scanner's Enter must not save a half-filled form, nor its Tab leave the field.
  event.preventDefault()
  event.stopImmediatePropagation()
  deliver(code)
  window.dispatchEvent(new CustomEvent('scan', { detail: { code, at: Date.now() } }))
}

function deliver(code: string) {
  const screen = scanHandlers.at(-1)
  if (screen) screen(code)
  else if (subscribers.size) for (const take of subscribers) take(code)
  else pendingScans.push(code)
}
