import { UNSAFE_createBrowserHistory as createBrowserHistory } from 'react-router'
import { newUuid } from './foundation/connection/keys.ts'

/** If the browser hasn't reported the end of a navigation after this many milliseconds, the next navigation starts anyway. */
const patience = 1000

/**
 * Creates the browser history for the router, and runs navigations one after the other. Otherwise "back", which takes a moment,
 * could close a page that was opened after it.
 */
export function openBrowserHistory() {
  // Give a freshly loaded page a key, as the router does for later pages: the drafts of the page are stored under it.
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
      // Don't wait for the browser's event if this step leaves the app.
      const leaves = window.history.state?.idx + by < 0
      if (!leaves) underWay = setTimeout(arrive, patience)
      go(by)
    }),
    /** Whether the app itself has started the present navigation, and not the user. */
    isUnderWay: () => underWay !== undefined,
    listen: (hear: Parameters<typeof listen>[0]) =>
      listen((move) => {
        hear(move)
        if (move.action === 'POP') arrive()
      }),
  })
}
