import { focusFirstField } from '../kit/index.ts'

/** Longer than a screen takes on a slow line: whoever still types then means something else. */
const patience = 5000

let stopEarlier = () => {}

/**
 * After a function key the next screen's first field has the focus, and gets what was typed while the screen was on its
 * way.
 */
export function typeAhead(main: HTMLElement) {
  stopEarlier()
  const left = main.firstElementChild
  let typed = ''
  const keep = (event: KeyboardEvent) => {
    if (event.target !== document.body || event.ctrlKey || event.metaKey || event.altKey) return
    if (event.key === 'Backspace') typed = typed.slice(0, -1)
    if (event.key.length === 1) typed += event.key
  }
  const arrive = () => {
    if (main.firstElementChild === left) return
    focusFirstField(main)
    const field = document.activeElement
    if (!(field instanceof HTMLInputElement) || !main.contains(field)) return
    stop()
    if (!typed) return
    // Past React's own setter, which would take the value for one that it knows already.
    Reflect.set(HTMLInputElement.prototype, 'value', field.value + typed, field)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const forget = () => {
    typed = ''
  }
  const watching = new MutationObserver(arrive)
  watching.observe(main, { childList: true, subtree: true })
  window.addEventListener('keydown', keep)
  // A scanner types too, and its code has gone its own way.
  window.addEventListener('scan', forget)
  const tired = setTimeout(() => stop(), patience)
  function stop() {
    clearTimeout(tired)
    watching.disconnect()
    window.removeEventListener('keydown', keep)
    window.removeEventListener('scan', forget)
  }
  stopEarlier = stop
}
