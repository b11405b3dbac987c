import { UNSAFE_createBrowserHistory as createBrowserHistory } from 'react-router'
import { newUuid } from './foundation/connection/keys.ts'

/** In milliseconds, should the browser never arrive. */
const patience = 1000

/**
 * The router's way to the browser's history. The browser goes back only a moment after it was asked to, and would take back
 * with the rest whatever was opened meanwhile: a function key is faster. So each move waits until the one before it has
 * arrived.
 */
export function openBrowserHistory() {
  // A page that was loaded anew has no name of its own yet. By it a reload finds the drafts that were begun here, and no other.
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
      // Before the first entry lies another site or nothing: no answer comes from there. A link within a page has no number.
      const leaves = window.history.state?.idx + by < 0
      if (!leaves) underWay = setTimeout(arrive, patience)
      go(by)
    }),
    /** The next step back is not the user's. */
    isUnderWay: () => underWay !== undefined,
    listen: (hear: Parameters<typeof listen>[0]) =>
      listen((move) => {
        hear(move)
        if (move.action === 'POP') arrive()
      }),
  })
}
