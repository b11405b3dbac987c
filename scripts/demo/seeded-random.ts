/**
 * Random values that are the same in every run. Each part of the demo has its own generator, so that a change in one part doesn't
 * change the others.
 */
export interface SeededRandom {
  /** Returns `true` with this probability: 0.25 is every fourth time. */
  chance(probability: number): boolean
  between(min: number, max: number): number
  /** A random multiple of `step`, because people prefer round amounts. */
  wholeNumber(min: number, max: number, step?: number): number
  pick<Thing>(things: readonly Thing[]): Thing
  /** Returns all things in random order. */
  shuffle<Thing>(things: readonly Thing[]): Thing[]
}

export function createSeededRandom(subject: string): SeededRandom {
  let state = [...subject].reduce((sum, letter) => Math.imul(sum, 31) + letter.charCodeAt(0), 7)
  // This is the Mulberry32 generator: small, and random enough for a demo shop.
  const nextNumber = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  const between = (min: number, max: number) => min + nextNumber() * (max - min)
  const pick = <Thing>(things: readonly Thing[]) => things[Math.floor(nextNumber() * things.length)]!
  return {
    chance: (probability) => nextNumber() < probability,
    between,
    wholeNumber: (min, max, step = 1) => Math.round(between(min, max) / step) * step,
    pick,
    shuffle(things) {
      const remaining = [...things]
      return things.map(() => remaining.splice(Math.floor(nextNumber() * remaining.length), 1)[0]!)
    },
  }
}
