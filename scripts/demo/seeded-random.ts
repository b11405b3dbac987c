/** Chance that falls the same way every time. Each subject throws its own dice: a new one changes nothing for the others. */
export interface SeededRandom {
  /** True in such a share of all cases: 0.25 is every fourth. */
  chance(share: number): boolean
  between(least: number, most: number): number
  /** A round figure, as people say it: a multiple of `step`. */
  round(least: number, most: number, step?: number): number
  pick<Thing>(things: readonly Thing[]): Thing
  /** All of them, in another order. */
  shuffle<Thing>(things: readonly Thing[]): Thing[]
}

export function createSeededRandom(subject: string): SeededRandom {
  let state = [...subject].reduce((sum, letter) => Math.imul(sum, 31) + letter.charCodeAt(0), 7)
  // Mulberry32: small, and even enough for a shop.
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  const between = (least: number, most: number) => least + next() * (most - least)
  const pick = <Thing>(things: readonly Thing[]) => things[Math.floor(next() * things.length)]!
  return {
    chance: (share) => next() < share,
    between,
    round: (least, most, step = 1) => Math.round(between(least, most) / step) * step,
    pick,
    shuffle(things) {
      const left = [...things]
      return things.map(() => left.splice(Math.floor(next() * left.length), 1)[0]!)
    },
  }
}
