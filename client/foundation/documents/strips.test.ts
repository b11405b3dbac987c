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
  { rule: 'in the lowest white gap between lines', runs: [20, 30, 10, 30, 10, 20], end: 92 },
  { rule: 'before a letter, not before its dots', runs: [20, 30, 10, 30, 3, 3], end: 52 },
  { rule: 'in the white space at its bottom', runs: [20, 70, 10], end: 92 },
  { rule: 'above lines that are close together', runs: [60, 2, 2, 30, 2, 4], end: 52 },
  { rule: 'at its full height if a photo is tall', runs: [30, 70], end: 100 },
])('a PDF page ends $rule', ({ runs, end }) => {
  expect(findPageBreak(page(...runs))).toBe(end)
})
