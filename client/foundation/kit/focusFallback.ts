const frames = 'main, [role=dialog]'

/**
 * Returns a function to call when the element was removed, for example a deleted row. It focuses the element that has taken its
 * place.
 */
export function createFocusFallback(one: Element | null) {
  const page = location.pathname
  const places: { box: Element; at: number }[] = []
  for (let part = one; part?.parentElement && !part.matches(frames); part = part.parentElement)
    places.push({ box: part.parentElement, at: [...part.parentElement.children].indexOf(part) })

  return () => {
    // Do nothing if another page has opened, because a new page sets the focus itself.
    if (location.pathname !== page) return
    for (const { box, at } of places) {
      if (!box.isConnected) continue
      const part = box.children[at] ?? box.lastElementChild
      if (part?.textContent) return hear(part.querySelector('h1, h2, h3') ?? part)
    }
  }
}

/** The maximum length of the text that a screen reader reads when the focus moves, in characters. */
const mostHeard = 150

function hear(whole: Element) {
  let part = whole
  // A screen reader reads the whole focused element, so focus only the beginning of a long one.
  while (part.textContent.length > mostHeard && part.firstElementChild?.textContent)
    part = part.firstElementChild
  if (!(part instanceof HTMLElement)) return
  if (part.tabIndex < 0) {
    part.tabIndex = -1
    part.dataset.heard = ''
  }
  part.focus({ preventScroll: true })
}

/** How many milliseconds to wait before moving the focus, because a component may set the focus itself. */
const pause = 100

/**
 * Moves the focus to a nearby element whenever the focused one is removed. Otherwise screen readers would start again at the top
 * of the page.
 */
export function restoreLostFocus() {
  let focused: Element | undefined
  let moveOn = createFocusFallback(null)
  // biome-ignore lint/plugin: for as long as the page is open
  document.addEventListener('focusin', ({ target }) => {
    focused = target as Element
    moveOn = createFocusFallback(focused)
  })
  const look = () => {
    if (!focused || focused.isConnected) return
    focused = undefined
    setTimeout(() => document.activeElement === document.body && moveOn(), pause)
  }
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
}
