import { useEffect, useRef } from 'react'
import { useLocation, useNavigationType } from 'react-router'

/** What leads on from a page. A field does not, and a phone would open its keyboard for it. */
const ways = 'a[href], button, [tabindex="0"]'

interface Place {
  /** Of a list, by the key of its row: other rows may have come before it, and its figure may have changed. */
  row: string | undefined
  at: number
  name: string | null
}

/** What was opened last on each entry of the browser's history. */
const places = new Map<string, Place>()

const nameOf = (way: Element) =>
  way.getAttribute('aria-label') ?? (way.textContent || way.getAttribute('title'))
const waysIn = (box: Element) => [...box.querySelectorAll<HTMLElement>(ways)]

function placeOf(way: Element): Place {
  const row = way.closest<HTMLElement>('[data-key]')
  return { row: row?.dataset.key, at: row ? waysIn(row).indexOf(way as HTMLElement) : 0, name: nameOf(way) }
}

function findPlace({ row, at, name }: Place, main: Element) {
  if (!row) return waysIn(main).find((way) => nameOf(way) === name)
  // Two lists of a page may count their rows alike.
  const found = [...main.querySelectorAll(`[data-key="${CSS.escape(row)}"]`)].map((one) => waysIn(one)[at])
  return found.find((way) => way && nameOf(way) === name) ?? found[0]
}

/**
 * Whoever hears the screen, or goes by the keys, learns that it is another one: its heading has the focus, unless a field
 * of it has. Going back, the focus is on what was opened there.
 */
export function useFocusRestoration() {
  const { key, pathname } = useLocation()
  const move = useNavigationType()
  const last = useRef(pathname)

  useEffect(() => {
    if (last.current === pathname) return
    last.current = pathname
    // Its first address may lead elsewhere by itself: a page that was just loaded is read from its top.
    if (navigator.userActivation?.hasBeenActive === false) return
    return arrive(move === 'POP' ? places.get(key) : undefined)
  }, [key, pathname, move])

  useEffect(() => {
    // Safari gives a button that is tapped no focus.
    const events = ['focusin', 'click']
    const note = ({ target }: Event) => {
      const way = (target as Element).closest(ways)
      if (way?.closest('main')) places.set(key, placeOf(way))
    }
    const done = new AbortController()
    for (const event of events) document.addEventListener(event, note, { capture: true, signal: done.signal })
    return () => done.abort()
  }, [key])
}

/**
 * The browser is content when a hair's breadth of what the Tab key reaches is in sight, and a long list may still have
 * moved after it has looked.
 */
export function scrollToFocused({ key, target }: KeyboardEvent) {
  if (key === 'Tab') (target as Element).scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** In milliseconds: longer than a screen takes on a slow line. */
const patience = 5000

/** The heading, or the row, may come later than the screen: until the user does something himself. */
function arrive(place: Place | undefined) {
  const look = () => {
    const main = document.querySelector('main')
    if (!main) return
    const way = place && findPlace(place, main)
    if (way) {
      stop()
      return way.focus({ preventScroll: true })
    }
    const heading = main.querySelector('h1')
    if (!heading || main.contains(document.activeElement)) return
    heading.tabIndex = -1
    heading.focus({ preventScroll: true })
  }
  const done = new AbortController()
  const watching = new MutationObserver(look)
  const tired = setTimeout(stop, patience)
  function stop() {
    clearTimeout(tired)
    watching.disconnect()
    done.abort()
  }
  watching.observe(document.body, { childList: true, subtree: true })
  for (const event of ['keydown', 'pointerdown'])
    window.addEventListener(event, stop, { signal: done.signal })
  look()
  return stop
}
