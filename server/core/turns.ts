import { setImmediate as letOthersCome } from 'node:timers/promises'

/** In milliseconds: how long a long piece of work keeps the tills waiting at a time. */
const atOnce = 10

/** The same, one after the other. Now and then others have their turn: what is done with thousands of rows must not keep a till waiting. */
export async function* inTurns<One>(all: Iterable<One>): AsyncGenerator<One> {
  let since = performance.now()
  for (const one of all) {
    yield one
    if (performance.now() - since < atOnce) continue
    await letOthersCome()
    since = performance.now()
  }
}
