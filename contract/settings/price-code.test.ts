/*
 * Checks how prices become sticker codes, first for patterns alone and then for the choice between
 * pattern and word.
 */
import { expect, test } from 'vitest'
import { encodePrice, encodeWithPattern } from './price-code.ts'

const pattern = {
  digits: [...'0123456789'],
  lakh: 'L',
  thousand: 'T',
  hundred: 'H',
  prefix: '',
  postfix: '',
  style: 'exact' as const,
}

// Each row overrides part of the base pattern. In the exact style, 285,500 gives 2L, then 85T from
// the remaining 85,500, then 5H. The last row rounds 4499.6 to 4500 before encoding.
test.each([
  [285_000, { style: 'short' }, '285L'],
  [12_500, { style: 'short' }, '125T'],
  [950, { style: 'short' }, '95H'],
  [90, { style: 'short' }, '90'],
  [285_000, { style: 'short', lakh: '' }, '285T'],
  [285_500, {}, '2L85T5H'],
  [200_050, {}, '2L50'],
  [285_500, { lakh: '' }, '285T5H'],
  [285_500, { lakh: '', thousand: '', hundred: '' }, '285500'],
  [4499.6, { style: 'digits', digits: [...'ابپتٹثجچحخ'], prefix: '<', postfix: '>' }, '<ٹثاا>'],
] as [number, object, string][])('the price %d with the pattern %o is encoded as %s', (rupees, own, code) => {
  expect(encodeWithPattern(rupees, { ...pattern, ...own })).toBe(code)
})

// In BLACKHORSE, K is at index 4, H at 5 and B at 0, so 45,000 becomes KHBBB.
test.each([
  { rule: 'the built-in word', label_code_word: null, price_code: null, code: 'KHBBB' },
  { rule: 'its own word', label_code_word: 'MANGOFRUIT', price_code: null, code: 'OFMMM' },
  { rule: 'its pattern, not its word', label_code_word: 'MANGOFRUIT', price_code: pattern, code: '45T' },
])('the price code of a shop uses $rule', ({ code, ...shop }) => {
  expect(encodePrice(45_000, shop)).toBe(code)
})
