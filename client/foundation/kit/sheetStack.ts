import { createContext, type RefObject } from 'react'

interface Sheet {
  layer: HTMLElement
  /** A sheet that is drawn later lies higher; without a rank it lies on top. */
  rank?: number
  close: () => void
  /** Closes it too, but holds on once to what was filled in. */
  back?: () => void
}

const sheets: Sheet[] = []
let page: Element[] = []
/** Ends with the last sheet. */
let listening = new AbortController()

/** While a sheet is open, the page's own keys and scans rest. */
export const isSheetOpen = () => sheets.length > 0

/** The layer of the sheet that something is drawn in. The page has none. */
export const SheetLayer = createContext<RefObject<HTMLElement | null> | undefined>(undefined)
export const isOnTop = (layer: RefObject<HTMLElement | null> | undefined) =>
  sheets.at(-1)?.layer === (layer?.current ?? undefined)

/** Puts a sheet on top of everything until the returned function is called. */
export function stackSheet(sheet: Sheet) {
  if (!sheets.length) {
    page = [...document.body.children].filter(
      (element) => element !== sheet.layer && !element.matches('[data-sheet], [inert], [role=status]'),
    )
    listening = new AbortController()
    window.addEventListener('keydown', heedEscape, { signal: listening.signal })
    holdPage(true)
    markHistory()
  }
  sheets.push(sheet)
  // Of two sheets that open together, the inner one reports first.
  sheets.sort((a, b) => (a.rank ?? Infinity) - (b.rank ?? Infinity))
  settle()
  heedBackKey()
  return () => {
    sheets.splice(sheets.indexOf(sheet), 1)
    settle()
    heedBackKey()
    if (sheets.length) return
    listening.abort()
    holdPage(false)
  }
}

// What lies under the topmost sheet can be neither tapped nor reached with Tab.
function settle() {
  for (const element of page) element.toggleAttribute('inert', sheets.length > 0)
  sheets.forEach(({ layer }, depth) => {
    layer.toggleAttribute('inert', depth < sheets.length - 1)
    layer.style.zIndex = String(50 + depth)
  })
  blockTapsBriefly()
}

/** In milliseconds: longer than a finger or a mouse takes between two quick taps. */
const doubleTap = 400
let passing: ReturnType<typeof setTimeout>
let passingUntil = 0
/** Whether something else stands there than when the last tap came. */
let hasChanged = false

/**
 * The second of two quick taps was meant for what stood there before. It would close what the first has opened, or press what
 * lay beneath: a second tap on an item in a list sold the whole bill.
 */
export function blockTapsBriefly(milliseconds = doubleTap) {
  hasChanged = true
  const now = performance.now()
  const until = now + milliseconds
  if (until < Math.max(now, passingUntil)) return
  passingUntil = until
  const { style } = document.body
  style.pointerEvents = 'none'
  clearTimeout(passing)
  passing = setTimeout(() => {
    style.pointerEvents = ''
  }, milliseconds)
}

/** So it is where a tap takes away what was tapped: of a deleted row the next one moves up, and would be deleted, too. */
export function ignoreDoubleTaps() {
  let tapped: Element | null = null
  let tappedAt = -Infinity
  let heardAt = 0
  const heed = (event: MouseEvent) => {
    // A key, or a click of the app itself.
    if (!event.detail) return
    // A slow phone comes to the second tap when the page can be tapped again: its own time tells.
    if (hasChanged && event.timeStamp - tappedAt < Math.max(doubleTap, passingUntil - heardAt)) {
      event.preventDefault()
      return event.stopImmediatePropagation()
    }
    tapped = (event.target as Element).closest('button, a, label, input')
    tappedAt = event.timeStamp
    heardAt = performance.now()
    hasChanged = false
  }
  // biome-ignore lint/plugin: for as long as the page is open
  document.addEventListener('click', heed, { capture: true })
  const look = () => {
    if (!tapped || tapped.isConnected) return
    tapped = null
    // Whoever knows his way taps on the next page at once.
    blockTapsBriefly(Math.min(doubleTap, tappedAt + doubleTap - performance.now()))
  }
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
}

// The page stands still behind a sheet, and keeps the room of its scroll bar so that nothing shifts.
function holdPage(hold: boolean) {
  const { style, clientWidth } = document.documentElement
  style.scrollbarGutter = hold && window.innerWidth > clientWidth ? 'stable' : ''
  style.overflow = hold ? 'hidden' : ''
}

function heedEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing) return
  // Dealt with: it must not count as a "back" as well.
  event.preventDefault()
  sheets.at(-1)?.close()
}

function goBack() {
  const top = sheets.at(-1)
  if (top?.back) top.back()
  else top?.close()
}

let backKey: CloseWatcher | undefined

/** Android's own "back" goes to the topmost sheet, instead of leaving the page with all that was filled in. */
function heedBackKey() {
  if (!sheets.length) {
    backKey?.destroy()
    backKey = undefined
  } else if (!backKey && 'CloseWatcher' in window) {
    backKey = new CloseWatcher()
    backKey.onclose = () => {
      backKey = undefined
      goBack()
      heedBackKey()
    }
  }
}

/** The router's number of the history entry on which the sheets were opened. */
let openedAt = 0

// From the app's first entry "back" leads out of the app, which nothing can stop: that entry gets a twin to stand on.
function markHistory() {
  const { state } = history
  if (state?.idx === 0) {
    history.replaceState({ ...state, hasTwin: true }, '')
    history.pushState({ ...state, idx: 1, hasTwin: false }, '')
  }
  openedAt = history.state?.idx ?? 0
}

/**
 * The browser's "back" goes to the topmost sheet as well: the step is taken back before the router hears of it, so this
 * is called before the router starts. Sheets get no history entries of their own, which every screen that closes one and
 * moves on would have to clear away. A step that the app itself has asked for passes: a sheet may open before it arrives.
 */
export function handleBrowserBack(isOwnStep: () => boolean) {
  let isReturning = false
  // biome-ignore lint/plugin: for as long as the page is open
  window.addEventListener('popstate', (event) => {
    const stepsBack = openedAt - (event.state?.idx ?? openedAt)
    if (isReturning) {
      isReturning = false
      event.stopImmediatePropagation()
    } else if (isSheetOpen() && stepsBack > 0 && !isOwnStep()) {
      isReturning = true
      event.stopImmediatePropagation()
      history.go(stepsBack)
      goBack()
    } else {
      openedAt -= stepsBack
      if (event.state?.hasTwin) history.back()
    }
  })
}
