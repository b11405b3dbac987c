import { UNSAFE_createBrowserHistory as createBrowserHistory } from 'react-router'
import { newUuid } from './foundation/connection/keys.ts'
import { handleBack, isSheetOpen } from './foundation/kit/sheetStack.ts'

/** How long to wait for the browser to finish a navigation, in milliseconds. */
const navigationTimeoutMs = 1000

/**
 * Creates the browser history for the router. Each navigation waits until the one before it has finished. Otherwise a slow "back"
 * could close a page that was opened after it.
 */
export function createQueuedHistory() {
  // Create a key for the first page, because the router gives it none. The drafts of a page are stored under its key.
  if (!window.history.state?.key) window.history.replaceState({ ...window.history.state, key: newUuid() }, '')
  const history = createBrowserHistory({ v5Compat: true })
  const { push, replace, go, listen } = history
  const queue: (() => void)[] = []
  let navigationTimer: ReturnType<typeof setTimeout> | undefined

  const runQueue = () => {
    while (!navigationTimer && queue.length) queue.shift()!()
  }
  const finishNavigation = () => {
    clearTimeout(navigationTimer)
    navigationTimer = undefined
    runQueue()
  }
  const withQueue =
    <Args extends unknown[]>(navigate: (...args: Args) => void) =>
    (...args: Args) => {
      queue.push(() => navigate(...args))
      runQueue()
    }

  const goAndWait = (steps: number) => {
    clearTimeout(navigationTimer)
    // If this step leaves the app, the browser reports no event, so don't wait for one.
    const leavesApp = window.history.state?.idx + steps < 0
    if (!leavesApp) navigationTimer = setTimeout(finishNavigation, navigationTimeoutMs)
    go(steps)
  }
  /**
   * If the user presses "back" while a sheet is open, only the sheet is closed, and the browser has to return to the page. Until it
   * has, this is the page's index in the history.
   */
  let returnIndex: number | undefined

  return Object.assign(history, {
    push: withQueue(push),
    replace: withQueue(replace),
    go: withQueue(goAndWait),
    listen: (listener: Parameters<typeof listen>[0]) =>
      listen((update) => {
        const isPop = update.action === 'POP'
        const index = window.history.state?.idx
        if (isPop && returnIndex !== undefined) {
          // The user has pressed "back" again before the browser had returned. So the browser has to go forward by more pages.
          if (index !== returnIndex) return goAndWait(returnIndex - index)
          returnIndex = undefined
        } else if (isPop && !navigationTimer && update.delta && isSheetOpen()) {
          // The user has pressed the browser's button. Close the sheet instead of the page, or what he has typed would be lost.
          returnIndex = index - update.delta
          goAndWait(-update.delta)
          return handleBack()
        } else {
          returnIndex = undefined
          listener(update)
        }
        if (isPop) finishNavigation()
      }),
  })
}
