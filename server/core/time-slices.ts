import { setImmediate as letOthersCome } from 'node:timers/promises'

/* Iterates over thousands of rows, with regular pauses in which other requests are handled. */

/** How long work may run before other requests get their turn, in milliseconds. */
const longestTurn = 10

/** Yields the elements one after the other. In the pauses between them, the server handles other requests. */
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

/** Work that can be paused at every `yield`. */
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

/** Runs `PausableWork` without pauses. Only for short work. */
export function runWithoutPause<Result>(work: PausableWork<Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}
