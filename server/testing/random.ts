import { randomInt } from 'node:crypto'

/**
 * Random numbers that can be repeated. `SEED=123 npx vitest run …` runs a test again with the same numbers. The seed is printed.
 */
export function createSeededRandom(seed = randomInt(1_000_000)) {
  let state = Number(process.env.SEED ?? seed)
  console.log(`Random history with SEED=${state}`)
  // This is the Mulberry32 generator.
  const random = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!
  return { random, pick }
}
