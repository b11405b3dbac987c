import { useEffect, useRef } from 'react'
import { useLocation, useNavigationType } from 'react-router'

/**
 * Links and buttons, which may open another page. Text fields are left out, because focusing one would open a phone's keyboard.
 */
const ways = 'a[href], button, [tabindex="0"]'

interface Place {
  /** The key of the list row that contains the element. `undefined`: the element isn't in a list. */
  row: string | undefined
  at: number
  name: string | null
}

/** The link or button that the user used last on each page. The map's key identifies the page in the browser's history. */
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
  // Two lists on a page can have rows with the same key, so prefer the element with the remembered name.
  const found = [...main.querySelectorAll(`[data-key="${CSS.escape(row)}"]`)].map((one) => waysIn(one)[at])
  return found.find((way) => way && nameOf(way) === name) ?? found[0]
}

/** Focuses the heading of a newly opened page. After "back", focuses the link that the user had followed. */
export function useFocusRestoration() {
  const { key, pathname } = useLocation()
  const move = useNavigationType()
  const last = useRef(pathname)

  useEffect(() => {
    if (last.current === pathname) return
    last.current = pathname
    // If the user hasn't tapped or typed yet, the page has only just loaded. Screen readers then read it from the top anyway.
    if (navigator.userActivation?.hasBeenActive === false) return
    return arrive(move === 'POP' ? places.get(key) : undefined)
  }, [key, pathname, move])

  useEffect(() => {
    // Listen for clicks too, because Safari doesn't focus a clicked button.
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

/** Scrolls an element that was focused with the Tab key fully into view, because the browser may show only a part of it. */
export function scrollToFocused({ key, target }: KeyboardEvent) {
  if (key === 'Tab') (target as Element).scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** How long to wait for the new page's content, in milliseconds. This is enough on a slow connection. */
const patience = 5000

/** Focuses the remembered element, or else the heading, as soon as it appears. Stops when the user taps or presses a key. */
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
