const boundarySelector = 'main, [role=dialog]'

/**
 * Returns a function to call when the element was removed, for example a deleted row. It focuses the element that has taken its
 * place.
 */
export function createFocusFallback(element: Element | null) {
  const pagePath = location.pathname
  const positions: { parent: Element; index: number }[] = []
  for (let part = element; part?.parentElement && !part.matches(boundarySelector); part = part.parentElement)
    positions.push({ parent: part.parentElement, index: [...part.parentElement.children].indexOf(part) })

  return () => {
    // Do nothing if another page has opened, because a new page sets the focus itself.
    if (location.pathname !== pagePath) return
    for (const { parent, index } of positions) {
      if (!parent.isConnected) continue
      const part = parent.children[index] ?? parent.lastElementChild
      if (part?.textContent) return focusBeginning(part.querySelector('h1, h2, h3') ?? part)
    }
  }
}

/** The maximum length of the text that a screen reader reads when the focus moves, in characters. */
const maxReadLength = 150

function focusBeginning(element: Element) {
  let part = element
  // A screen reader reads the whole focused element, so focus only the beginning of a long one.
  while (part.textContent.length > maxReadLength && part.firstElementChild?.textContent)
    part = part.firstElementChild
  if (!(part instanceof HTMLElement)) return
  if (part.tabIndex < 0) {
    // Make the element focusable. `data-heard` marks elements that have the focus only so that screen readers read them.
    part.tabIndex = -1
    part.dataset.heard = ''
  }
  part.focus({ preventScroll: true })
}

/** How many milliseconds to wait before moving the focus, because a component may set the focus itself. */
const focusDelayMs = 100

/**
 * Moves the focus to a nearby element whenever the focused one is removed. Otherwise screen readers would start again at the top
 * of the page.
 */
export function restoreLostFocus() {
  let focusedElement: Element | undefined
  let focusFallback = createFocusFallback(null)
  // biome-ignore lint/plugin: the listener stays until the page is closed
  document.addEventListener('focusin', ({ target }) => {
    focusedElement = target as Element
    focusFallback = createFocusFallback(focusedElement)
  })
  const detectRemoval = () => {
    if (!focusedElement || focusedElement.isConnected) return
    focusedElement = undefined
    setTimeout(() => document.activeElement === document.body && focusFallback(), focusDelayMs)
  }
  new MutationObserver(detectRemoval).observe(document.body, { childList: true, subtree: true })
}
