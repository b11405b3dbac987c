import { setImmediate as yieldToEventLoop } from 'node:timers/promises'

/* Iterates over thousands of rows, with regular pauses in which other requests are handled. */

/** How long work may run before other requests get their turn, in milliseconds. */
const maxSliceMs = 10

/** Yields the elements one after the other. In the pauses between them, the server handles other requests. */
export async function* inTimeSlices<Item>(items: Iterable<Item>): AsyncGenerator<Item> {
  let sliceStart = performance.now()
  for (const item of items) {
    yield item
    if (performance.now() - sliceStart < maxSliceMs) continue
    await yieldToEventLoop()
    sliceStart = performance.now()
  }
}

export async function mapInTimeSlices<Item, Result>(
  items: Item[],
  mapItem: (item: Item, index: number) => Result,
): Promise<Result[]> {
  const results: Result[] = []
  for await (const item of inTimeSlices(items)) results.push(mapItem(item, results.length))
  return results
}

/** Work that can be paused at every `yield`. */
export type PausableWork<Result> = Generator<void, Result>

export async function runInTimeSlices<Result>(work: PausableWork<Result>): Promise<Result> {
  let sliceStart = performance.now()
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
    if (performance.now() - sliceStart < maxSliceMs) continue
    await yieldToEventLoop()
    sliceStart = performance.now()
  }
}

/** Runs `PausableWork` without pauses. Only for short work. */
export function runWithoutPause<Result>(work: PausableWork<Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}
