import { focusFirstField, isPassiveFocus } from '../kit/index.ts'
import { holdScansForNextScreen } from '../scan/index.ts'

/** If a screen takes longer to open than this many milliseconds, the keys that were typed meanwhile are discarded. */
const patience = 5000

/** A person needs at least this many milliseconds for each key. Anything faster is a barcode scanner. */
const fastestHand = 40

let stopEarlier = () => {}

/** Focuses the first field of a screen. If it has none, focuses its first button (`data-begins`), so that Enter presses it. */
export function focusFirstControl(main: HTMLElement) {
  focusFirstField(main)
  const focused = document.activeElement
  if (!main.contains(focused) || isPassiveFocus(focused))
    main.querySelector<HTMLElement>('[data-begins]')?.focus()
}

/**
 * Collects what the user types after a function key, and writes it into the first field of the new screen. Scanned codes go to
 * the screen itself.
 */
export function bufferTypedKeys(main: HTMLElement, to: string) {
  stopEarlier()
  const screenIsHere = holdScansForNextScreen()
  const left = main.firstElementChild
  let typed = ''
  let [first, last] = [0, 0]
  const keep = (event: KeyboardEvent) => {
    if (!isPassiveFocus(event.target) || event.ctrlKey || event.metaKey || event.altKey) return
    if (event.key === 'Backspace') typed = typed.slice(0, -1)
    if (event.key.length !== 1) return
    if (!typed) first = event.timeStamp
    last = event.timeStamp
    typed += event.key
  }
  const arrive = () => {
    if (main.firstElementChild === left || main.querySelector('[data-loading]')) return
    // The user has opened yet another screen, so the typed text isn't for this one.
    if (window.location.pathname !== to) return giveUp()
    // Wait until the new screen listens for scans.
    setTimeout(screenIsHere, 100)
    focusFirstControl(main)
    const field = document.activeElement
    if (!(field instanceof HTMLInputElement) || !main.contains(field)) return
    stop()
    // Fast keys come from a scanner, whose code is handled separately.
    const isScan = typed.length > 2 && (last - first) / (typed.length - 1) < fastestHand
    if (!typed || isScan) return
    // Set the value without React's own setter, or React would ignore the change.
    Reflect.set(HTMLInputElement.prototype, 'value', field.value + typed, field)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const forget = () => {
    typed = ''
  }
  const watching = new MutationObserver(arrive)
  watching.observe(main, { childList: true, subtree: true })
  const done = new AbortController()
  window.addEventListener('keydown', keep, { signal: done.signal })
  // A scanner sends its code as key presses, so the code is now in the typed text. Remove it, because the scan is handled
  // separately.
  window.addEventListener('scan', forget, { signal: done.signal })
  const tired = setTimeout(() => giveUp(), patience)
  function giveUp() {
    stop()
    screenIsHere()
  }
  function stop() {
    clearTimeout(tired)
    watching.disconnect()
    done.abort()
  }
  stopEarlier = stop
}
