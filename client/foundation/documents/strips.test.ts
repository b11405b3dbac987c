import { expect, test } from 'vitest'
import { findPageBreak } from './strips.ts'

/**
 * Creates the picture of a page, one pixel wide. `runs`: the heights of its white and its printed parts in turn, from the top.
 */
function page(...runs: number[]) {
  const rows = runs.flatMap((length, run) => Array<number>(length).fill(run % 2 ? 90 : 250))
  return {
    width: 1,
    height: rows.length,
    data: new Uint8ClampedArray(rows.flatMap((ink) => [ink, ink, ink, 255])),
  }
}

test.each([
  { rule: 'in the lowest gap between lines', runs: [20, 30, 10, 30, 10, 20], end: 92 },
  { rule: 'not between a letter and its dots', runs: [20, 30, 10, 30, 3, 3], end: 52 },
  { rule: 'at its end when that is white', runs: [20, 70, 10], end: 92 },
  { rule: 'higher up when the last lines stand close', runs: [60, 2, 2, 30, 2, 4], end: 52 },
  { rule: 'at its end when a photo fills its lower half', runs: [30, 70], end: 100 },
])('a page ends $rule', ({ runs, end }) => {
  expect(findPageBreak(page(...runs))).toBe(end)
})
