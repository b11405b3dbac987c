/*
 * Checks how the list of bills shortens the goods of a bill to 120 characters.
 */
import { expect, test } from 'vitest'
import { expectOk, sell } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

// With ", " between names, the first bill has 58 + 2 + 60 = 120 characters. The second is cut
// after 119 and the third after 118, which leaves room for the "…".
test.each([
  { goods: 'a bill of 120 characters is shown whole', names: ['C'.repeat(58), 'D'.repeat(60)], shown: /D$/ },
  {
    goods: 'a longer bill ends after a whole word',
    names: ['C'.repeat(58), 'Tempered glass '.repeat(9)],
    shown: /, .* Tempered glass…$/,
  },
  {
    goods: 'a comma before the end is left out',
    names: ['C'.repeat(58), 'D'.repeat(58), 'Cable'],
    shown: /D…$/,
  },
])('in the list of all bills, $goods', async ({ names, shown }) => {
  const { owner } = await startShop()
  await sell(owner, { misc: names.map((description) => ({ description, qty: 1, unit_price: 300 })) })
  const { rows } = await expectOk<{ rows: { items: string }[] }>(owner.get('/invoices'))
  expect(rows[0]!.items).toMatch(shown)
  expect(rows[0]!.items.length).toBeLessThanOrEqual(120)
})
