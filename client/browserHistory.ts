import { UNSAFE_createBrowserHistory as createBrowserHistory } from 'react-router'
import { newUuid } from './foundation/connection/keys.ts'

/** How long to wait for the browser to finish a navigation, in milliseconds. */
const patience = 1000

/**
 * Creates the browser history for the router. Each navigation waits until the one before it has finished. Otherwise a slow "back"
 * could close a page that was opened after it.
 */
export function openBrowserHistory() {
  // Create a key for the first page, because the router gives it none. The drafts of a page are stored under its key.
  if (!window.history.state?.key) window.history.replaceState({ ...window.history.state, key: newUuid() }, '')
  const history = createBrowserHistory({ v5Compat: true })
  const { push, replace, go, listen } = history
  const next: (() => void)[] = []
  let underWay: ReturnType<typeof setTimeout> | undefined

  const moveOn = () => {
    while (!underWay && next.length) next.shift()!()
  }
  const arrive = () => {
    clearTimeout(underWay)
    underWay = undefined
    moveOn()
  }
  const inTurn =
    <To extends unknown[]>(move: (...to: To) => void) =>
    (...to: To) => {
      next.push(() => move(...to))
      moveOn()
    }

  return Object.assign(history, {
    push: inTurn(push),
    replace: inTurn(replace),
    go: inTurn((by: number) => {
      // If this step leaves the app, the browser reports no event, so don't wait for one.
      const leaves = window.history.state?.idx + by < 0
      if (!leaves) underWay = setTimeout(arrive, patience)
      go(by)
    }),
    /** Whether the app itself is going back or forward. False if the user has pressed the browser's button. */
    isUnderWay: () => underWay !== undefined,
    listen: (hear: Parameters<typeof listen>[0]) =>
      listen((move) => {
        hear(move)
        if (move.action === 'POP') arrive()
      }),
  })
}
