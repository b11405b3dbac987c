/*
 * Runs the whole simulation against a test server, then checks the books of both the active shop
 * and the branch, and the running balance of the drawer.
 */
import { expect, test } from 'vitest'
import type { AccountBook, CashAccount } from '../../contract/money/accounts.ts'
import type { Me } from '../../contract/users/users.ts'
import { checkBooks } from '../../server/testing/books.ts'
import { testApp } from '../../server/testing/shop.ts'
import { fillShop } from './fill-shop.ts'

test('five generated days of the demo shop leave consistent books, and the cash drawer is never negative', async () => {
  const { staff } = await fillShop({ days: 5, openApp: async () => (await testApp()).app })
  const { active_shop_id } = await staff.owner.get<Me>('/me')
  await checkBooks(active_shop_id ?? '')
  await checkBooks(staff.branch.id)

  const [drawer] = await staff.owner.get<CashAccount[]>('/ledger/accounts')
  const { rows } = await staff.owner.get<AccountBook>(`/ledger/accounts/${drawer?.id}/book`)
  // Without this check, an empty book would pass the next one, because `Math.min()` of nothing is
  // Infinity.
  expect(rows.length).toBeGreaterThan(20)
  expect(Math.min(...rows.map(({ balance }) => balance))).toBeGreaterThanOrEqual(0)
})
