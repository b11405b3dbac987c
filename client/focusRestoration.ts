import { useEffect, useRef } from 'react'
import { useLocation, useNavigationType } from 'react-router'
import { isPassiveFocus } from './foundation/kit/firstField.ts'

/**
 * Links and buttons, which may open another page. Text fields are left out, because focusing one would open a phone's keyboard.
 */
const controlSelector = 'a[href], button, [tabindex="0"]'

/** What gets the focus after a function key has opened a page: its search field, or the button for a new entry. */
const searchOrNewEntrySelector = 'input[inputmode=search], [data-default-button]'

interface ControlPosition {
  /** The key of the list row that contains the element. `undefined`: the element isn't in a list. */
  rowKey: string | undefined
  index: number
  label: string | null
}

/** The link or button that the user used last on each page. The map's key identifies the page in the browser's history. */
const lastUsedControls = new Map<string, ControlPosition>()

const controlLabel = (control: Element) =>
  control.getAttribute('aria-label') ?? (control.textContent || control.getAttribute('title'))
const listControls = (container: Element) => [...container.querySelectorAll<HTMLElement>(controlSelector)]

function describePosition(control: Element): ControlPosition {
  const row = control.closest<HTMLElement>('[data-key]')
  return {
    rowKey: row?.dataset.key,
    index: row ? listControls(row).indexOf(control as HTMLElement) : 0,
    label: controlLabel(control),
  }
}

function findControl({ rowKey, index, label }: ControlPosition, main: Element) {
  if (!rowKey) return listControls(main).find((control) => controlLabel(control) === label)
  // Two lists on a page can have rows with the same key, so prefer the element with the remembered label.
  const matches = [...main.querySelectorAll(`[data-key="${CSS.escape(rowKey)}"]`)].map(
    (row) => listControls(row)[index],
  )
  return matches.find((control) => control && controlLabel(control) === label) ?? matches[0]
}

/** What the user has typed since the last function key, while no field had the focus. */
let typedLetters = ''

/** Collects the letters that the user types while no field has the focus. A function key opens another page, so it clears them. */
function rememberTypedLetters({ key, target }: KeyboardEvent) {
  if (/^F\d/.test(key) || !isPassiveFocus(target)) typedLetters = ''
  else if (key.length === 1) typedLetters += key
}

/**
 * Focuses the heading of a newly opened page. After a function key, focuses the page's search field or its button for a new entry,
 * so that the user can type or press Enter. After "back", focuses the link that he had followed.
 */
export function useFocusRestoration() {
  const { key: historyKey, pathname, state } = useLocation()
  const navigationType = useNavigationType()
  const previousPath = useRef(pathname)

  const isOpenedByFunctionKey = navigationType === 'PUSH' && Boolean(state?.isOpenedByKey)

  useEffect(() => {
    if (previousPath.current === pathname && !isOpenedByFunctionKey) return
    previousPath.current = pathname
    // If the user hasn't tapped or typed yet, the page has only just loaded. Screen readers then read it from the top anyway.
    if (!isOpenedByFunctionKey && navigator.userActivation?.hasBeenActive === false) return
    const position = navigationType === 'POP' ? lastUsedControls.get(historyKey) : undefined
    return focusWhenLoaded(
      (main) =>
        isOpenedByFunctionKey
          ? main.querySelector<HTMLElement>(searchOrNewEntrySelector)
          : position && findControl(position, main),
      isOpenedByFunctionKey,
    )
  }, [historyKey, pathname, navigationType, isOpenedByFunctionKey])

  useEffect(() => {
    // Listen for clicks too, because Safari doesn't focus a clicked button.
    const events = ['focusin', 'click']
    const rememberControl = ({ target }: Event) => {
      const control = (target as Element).closest(controlSelector)
      if (control?.closest('main')) lastUsedControls.set(historyKey, describePosition(control))
    }
    const controller = new AbortController()
    for (const event of events)
      document.addEventListener(event, rememberControl, { capture: true, signal: controller.signal })
    document.addEventListener('keydown', rememberTypedLetters, { capture: true, signal: controller.signal })
    return () => controller.abort()
  }, [historyKey])
}

/** Scrolls an element that was focused with the Tab key fully into view, because the browser may show only a part of it. */
export function scrollToFocused({ key, target }: KeyboardEvent) {
  if (key === 'Tab') (target as Element).scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** How long to wait for the new page's content, in milliseconds. This is enough on a slow connection. */
const contentTimeoutMs = 5000

/**
 * Focuses the element that `find` returns, or else the heading, as soon as it appears. Stops when the user taps, scans or presses a key.
 * `insertsTypedLetters`: the user may already type before the element appears. The letters are then put into the focused field.
 */
function focusWhenLoaded(
  find: (main: Element) => HTMLElement | null | undefined,
  insertsTypedLetters: boolean,
) {
  const tryFocus = () => {
    const main = document.querySelector('main')
    if (!main) return
    const control = find(main)
    if (control) {
      stop()
      control.focus({ preventScroll: true })
      // Unlike a changed `value`, this also tells React about the text.
      if (insertsTypedLetters && typedLetters) document.execCommand('insertText', false, typedLetters)
      return
    }
    const heading = main.querySelector('h1')
    if (!heading || main.contains(document.activeElement)) return
    heading.tabIndex = -1
    heading.focus({ preventScroll: true })
  }
  const controller = new AbortController()
  const observer = new MutationObserver(tryFocus)
  const timer = setTimeout(stop, contentTimeoutMs)
  function stop() {
    clearTimeout(timer)
    observer.disconnect()
    controller.abort()
  }
  observer.observe(document.body, { childList: true, subtree: true })
  const handleKeyDown = ({ target }: KeyboardEvent) => {
    if (!insertsTypedLetters || !isPassiveFocus(target)) stop()
  }
  window.addEventListener('keydown', handleKeyDown, { signal: controller.signal })
  window.addEventListener('pointerdown', stop, { signal: controller.signal })
  // The letters were a barcode. A scanned item opens the bill, and the code must not end up in the search for its customer.
  window.addEventListener('scan', stop, { signal: controller.signal })
  tryFocus()
  return stop
}
