import { randomInt } from 'node:crypto'

/** Chance that can be repeated: a failure comes again with the seed that it printed, `SEED=123 npx vitest run …`. */
export function createSeededRandom(seed = randomInt(1_000_000)) {
  let state = Number(process.env.SEED ?? seed)
  console.log(`Random history with SEED=${state}`)
  // mulberry32
  const random = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!
  return { random, pick }
}
