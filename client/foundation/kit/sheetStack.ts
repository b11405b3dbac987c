import { createContext, type RefObject } from 'react'

interface Sheet {
  layer: HTMLElement
  /** Sheets with a higher rank are further up. Without a rank, a sheet is on top. */
  rank?: number
  close: () => void
  /** Called instead of `close` for "back". The first time, it may show a warning and leave the sheet open. */
  back?: () => void
}

const sheets: Sheet[] = []
let pageElements: Element[] = []
/** Removes all event listeners of this file when the last sheet closes. */
let listenerController = new AbortController()

/** Whether a sheet is open. The page under it must then ignore keyboard shortcuts and scans. */
export const isSheetOpen = () => sheets.length > 0

/** The sheet in which a component is rendered. `undefined` on the page. */
export const SheetLayerContext = createContext<RefObject<HTMLElement | null> | undefined>(undefined)
export const isOnTop = (layer: RefObject<HTMLElement | null> | undefined) =>
  sheets.at(-1)?.layer === (layer?.current ?? undefined)

/** Adds a sheet on top of the others. The returned function removes it. */
export function stackSheet(sheet: Sheet) {
  if (!sheets.length) {
    pageElements = [...document.body.children].filter(
      (element) => element !== sheet.layer && !element.matches('[data-sheet], [inert], [role=status]'),
    )
    listenerController = new AbortController()
    window.addEventListener('keydown', handleEscape, { signal: listenerController.signal })
    setPageScrollLock(true)
  }
  sheets.push(sheet)
  // If two sheets open together, the inner one is registered first, so sort them.
  sheets.sort((a, b) => (a.rank ?? Infinity) - (b.rank ?? Infinity))
  applyStackOrder()
  updateBackKeyWatcher()
  return () => {
    sheets.splice(sheets.indexOf(sheet), 1)
    applyStackOrder()
    updateBackKeyWatcher()
    if (sheets.length) return
    listenerController.abort()
    setPageScrollLock(false)
  }
}

// Makes everything under the topmost sheet `inert`, so that it can't be tapped or focused.
function applyStackOrder() {
  for (const element of pageElements) element.toggleAttribute('inert', sheets.length > 0)
  sheets.forEach(({ layer }, depth) => {
    layer.toggleAttribute('inert', depth < sheets.length - 1)
    layer.style.zIndex = String(50 + depth)
  })
  blockTapsBriefly()
}

/** In milliseconds: the longest time between the two taps of a double tap. */
const doubleTapMs = 400
let unblockTimer: ReturnType<typeof setTimeout>
let blockedUntil = 0
/** Whether the page has changed since the last tap. */
let hasPageChanged = false

/**
 * Ignores taps for a moment after the screen has changed. Otherwise the second tap of a double tap would hit the new content, and
 * could complete a sale.
 */
export function blockTapsBriefly(milliseconds = doubleTapMs) {
  hasPageChanged = true
  const now = performance.now()
  const unblockAt = now + milliseconds
  if (unblockAt < Math.max(now, blockedUntil)) return
  blockedUntil = unblockAt
  const { style } = document.body
  style.pointerEvents = 'none'
  clearTimeout(unblockTimer)
  unblockTimer = setTimeout(() => {
    style.pointerEvents = ''
  }, milliseconds)
}

/**
 * Ignores the second tap of a double tap if the first has removed the tapped element. When a row is deleted, the next row moves
 * up and would be deleted too.
 */
export function ignoreDoubleTaps() {
  let tappedElement: Element | null = null
  let tappedAt = -Infinity
  let handledAt = 0
  const handleClick = (event: MouseEvent) => {
    // Never block clicks by the keyboard or by the app itself. Their `detail` is 0.
    if (!event.detail) return
    // Use the time of the tap itself, because a slow phone may handle it much later.
    if (hasPageChanged && event.timeStamp - tappedAt < Math.max(doubleTapMs, blockedUntil - handledAt)) {
      event.preventDefault()
      return event.stopImmediatePropagation()
    }
    tappedElement = (event.target as Element).closest('button, a, label, input')
    tappedAt = event.timeStamp
    handledAt = performance.now()
    hasPageChanged = false
  }
  // biome-ignore lint/plugin: the listener stays until the page is closed
  document.addEventListener('click', handleClick, { capture: true })
  const detectRemoval = () => {
    if (!tappedElement || tappedElement.isConnected) return
    tappedElement = null
    // Ignore taps only for the length of a double tap, because experienced users soon tap on the next page.
    blockTapsBriefly(Math.min(doubleTapMs, tappedAt + doubleTapMs - performance.now()))
  }
  new MutationObserver(detectRemoval).observe(document.body, { childList: true, subtree: true })
}

// Keeps the page behind a sheet from scrolling, and reserves the space of its scroll bar so that nothing moves.
function setPageScrollLock(isLocked: boolean) {
  const { style, clientWidth } = document.documentElement
  style.scrollbarGutter = isLocked && window.innerWidth > clientWidth ? 'stable' : ''
  style.overflow = isLocked ? 'hidden' : ''
}

function handleEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing) return
  // Prevent the default: some browsers also treat Escape as "back", which would close another sheet.
  event.preventDefault()
  closeTopSheet()
}

/** Closes the topmost sheet, even if the user has typed something there. */
export const closeTopSheet = () => sheets.at(-1)?.close()

/** Closes the topmost sheet. If the user has typed something there, the first "back" only warns him. */
export function handleBack() {
  const topSheet = sheets.at(-1)
  if (topSheet?.back) topSheet.back()
  else topSheet?.close()
}

let backKeyWatcher: CloseWatcher | undefined

/** Lets Android's back button close the topmost sheet instead of leaving the page. */
function updateBackKeyWatcher() {
  if (!sheets.length) {
    backKeyWatcher?.destroy()
    backKeyWatcher = undefined
  } else if (!backKeyWatcher && 'CloseWatcher' in window) {
    backKeyWatcher = new CloseWatcher()
    backKeyWatcher.onclose = () => {
      backKeyWatcher = undefined
      handleBack()
      updateBackKeyWatcher()
    }
  }
}
