import { focusFirstField, isPassiveFocus } from '../kit/index.ts'
import { holdScansForNextScreen } from '../scan/index.ts'

/** If a screen takes longer to open than this many milliseconds, the keys that were typed meanwhile are discarded. */
const screenTimeoutMs = 5000

/** A person needs at least this many milliseconds for each key. Anything faster is a barcode scanner. */
const minTypingGapMs = 40

let stopPreviousBuffer = () => {}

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
export function bufferTypedKeys(main: HTMLElement, path: string) {
  stopPreviousBuffer()
  const releaseScans = holdScansForNextScreen()
  const previousScreen = main.firstElementChild
  const typedText = collectTypedText()
  const fillNewScreen = () => {
    if (main.firstElementChild === previousScreen || main.querySelector('[data-loading]')) return
    // The user has opened yet another screen, so the typed text isn't for this one.
    if (window.location.pathname !== path) return giveUp()
    // Wait until the new screen listens for scans.
    setTimeout(releaseScans, 100)
    focusFirstControl(main)
    const field = document.activeElement
    if (!(field instanceof HTMLInputElement) || !main.contains(field)) return
    stop()
    if (typedText.isByPerson()) appendToField(field, typedText.read())
  }
  const observer = new MutationObserver(fillNewScreen)
  observer.observe(main, { childList: true, subtree: true })
  const controller = new AbortController()
  window.addEventListener('keydown', typedText.addKey, { signal: controller.signal })
  // A scanner sends its code as key presses, so the code is now in the typed text. Remove it, because the scan is handled
  // separately.
  window.addEventListener('scan', typedText.clear, { signal: controller.signal })
  const timer = setTimeout(() => giveUp(), screenTimeoutMs)
  function giveUp() {
    stop()
    releaseScans()
  }
  function stop() {
    clearTimeout(timer)
    observer.disconnect()
    controller.abort()
  }
  stopPreviousBuffer = stop
}

function collectTypedText() {
  let text = ''
  let [firstKeyAt, lastKeyAt] = [0, 0]
  return {
    read: () => text,
    /** Whether there is a text that a person has typed. Fast keys come from a scanner, whose code is handled separately. */
    isByPerson: () =>
      text.length > 2 ? (lastKeyAt - firstKeyAt) / (text.length - 1) >= minTypingGapMs : text !== '',
    clear() {
      text = ''
    },
    addKey(event: KeyboardEvent) {
      if (!isPassiveFocus(event.target) || event.ctrlKey || event.metaKey || event.altKey) return
      if (event.key === 'Backspace') text = text.slice(0, -1)
      if (event.key.length !== 1) return
      if (!text) firstKeyAt = event.timeStamp
      lastKeyAt = event.timeStamp
      text += event.key
    },
  }
}

function appendToField(field: HTMLInputElement, text: string) {
  // Set the value without React's own setter, or React would ignore the change.
  Reflect.set(HTMLInputElement.prototype, 'value', field.value + text, field)
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
