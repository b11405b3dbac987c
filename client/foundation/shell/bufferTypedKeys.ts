import { focusFirstField, isPassiveFocus } from '../kit/index.ts'
import { holdScansForNextScreen } from '../scan/index.ts'

/** Longer than a screen takes on a slow line: whoever still types then means something else. */
const patience = 5000

/** In milliseconds a key. */
const fastestHand = 40

let stopEarlier = () => {}

/** Typing can begin at once; where a screen has nothing to type, Enter presses its first button (`data-begins`). */
export function focusFirstControl(main: HTMLElement) {
  focusFirstField(main)
  const focused = document.activeElement
  if (!main.contains(focused) || isPassiveFocus(focused))
    main.querySelector<HTMLElement>('[data-begins]')?.focus()
}

/**
 * After a function key the next screen's first field has the focus, and gets what was typed while the screen was on its
 * way. So does the screen with what was scanned.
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
    // It had no field, and the user has gone on: what he typed there was not for the search of this one.
    if (window.location.pathname !== to) return giveUp()
    // A moment later its own listening has begun.
    setTimeout(screenIsHere, 100)
    focusFirstControl(main)
    const field = document.activeElement
    if (!(field instanceof HTMLInputElement) || !main.contains(field)) return
    stop()
    // The beginning of a code that is still being scanned goes its own way, and may not stay in the search.
    const isScan = typed.length > 2 && (last - first) / (typed.length - 1) < fastestHand
    if (!typed || isScan) return
    // Past React's own setter, which would take the value for one that it knows already.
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
  // A scanner types too, and its code has gone its own way.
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
