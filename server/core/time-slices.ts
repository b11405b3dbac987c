import { setImmediate as letOthersCome } from 'node:timers/promises'

/*
 * What is done with thousands of rows must not keep a till waiting: now and then others have their turn.
 */

/** In milliseconds. */
const longestTurn = 10

/** The same, one after the other. */
export async function* inTimeSlices<One>(all: Iterable<One>): AsyncGenerator<One> {
  let since = performance.now()
  for (const one of all) {
    yield one
    if (performance.now() - since < longestTurn) continue
    await letOthersCome()
    since = performance.now()
  }
}

export async function mapInTimeSlices<One, Made>(
  all: One[],
  make: (one: One, at: number) => Made,
): Promise<Made[]> {
  const made: Made[] = []
  for await (const one of inTimeSlices(all)) made.push(make(one, made.length))
  return made
}

/** Work that may pause wherever it yields. */
export type PausableWork<Result> = Generator<void, Result>

export async function runInTimeSlices<Result>(work: PausableWork<Result>): Promise<Result> {
  let since = performance.now()
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
    if (performance.now() - since < longestTurn) continue
    await letOthersCome()
    since = performance.now()
  }
}

/** For short work. */
export function runWithoutPause<Result>(work: PausableWork<Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}
