const frames = 'main, [role=dialog]'

/**
 * Remembers where something stands. Once it is gone with what it did (a deleted row, a list in which a customer was chosen),
 * the answer moves the focus to what has come in its place, to be heard, and the Tab key goes on from there.
 */
export function createFocusFallback(one: Element | null) {
  const page = location.pathname
  const places: { box: Element; at: number }[] = []
  for (let part = one; part?.parentElement && !part.matches(frames); part = part.parentElement)
    places.push({ box: part.parentElement, at: [...part.parentElement.children].indexOf(part) })

  return () => {
    // A new page says for itself where it begins.
    if (location.pathname !== page) return
    for (const { box, at } of places) {
      if (!box.isConnected) continue
      const part = box.children[at] ?? box.lastElementChild
      if (part?.textContent) return hear(part.querySelector('h1, h2, h3') ?? part)
    }
  }
}

/** In letters. */
const mostHeard = 150

function hear(whole: Element) {
  let part = whole
  // All of it is read out: of a long list only what stands over it.
  while (part.textContent.length > mostHeard && part.firstElementChild?.textContent)
    part = part.firstElementChild
  if (!(part instanceof HTMLElement)) return
  if (part.tabIndex < 0) {
    part.tabIndex = -1
    part.dataset.heard = ''
  }
  part.focus({ preventScroll: true })
}

/** Whoever knows better where it goes on says so while the page is drawn. */
const pause = 100

/** Or who hears the screen is at its top again, and doesn't know what came of his choice. */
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
