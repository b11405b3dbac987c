import { expect, test } from 'vitest'
import { checkBooks } from '../testing/books.ts'
import { addParty, aPhone, enterItem, enterPhone, readLedger, sell, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test.each([
  { cost: null, books: { inventory: 1700 } },
  { cost: 800, books: { inventory: 1650, 'expense:stock_loss': 50 } },
  { cost: 900, books: { inventory: 1750, other_income: -50 } },
])(
  'a watch that is kept by count can be turned into a unit, but not twice with the same serial number (cost: $cost)',
  async ({ cost, books }) => {
    const { id, owner } = await startShop()
    const item = await enterItem(owner, { category: 'watch', opening_qty: 2, opening_cost: 850 })
    const identity = {
      ...(await aPhone({ category: 'watch', imei1: null, serial: 'W-1234' })),
      cost_price: cost ?? 0,
    }
    const make = ({ id }: { id: string }) => owner.post(`/devices/from-item/${id}`, { identity, cost })

    expect((await make(item)).body).toMatchObject({ status: 'in_stock', cost_price: cost ?? 850 })
    expect((await make(item)).code).toBe('duplicate_imei')
    expect((await make(await enterItem(owner, { opening_qty: 0 }))).code).toBe('not_a_unit_kind')
    // The entry has no id, so the screen offers no undo: it would count the watch twice, as a piece and as a unit.
    expect((await owner.get(`/accessories/${item.id}/timeline`)).body[0]).toMatchObject({
      id: null,
      qty_after: 1,
    })
    expect(await readLedger(id)).toEqual({ equity: -1700, ...books })
    await checkBooks(id)
  },
)

test('a missing charger is marked as delivered separately for the seller who owes it and the buyer who gets it', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, {
    accessories: [{ kind: 'charger', came_with: false, pending_from: 'vendor', expected_at: '2020-01-01' }],
  })
  const sold = await sell(owner, {
    party_id: (await addParty(owner)).id,
    devices: [{ ...unitLine(phone, 45_000), accessories_pending: [{ kind: 'charger' }] }],
  })
  const bill = async () => (await owner.get(`/sales/${sold.id}`)).body
  const pending = async () => (await owner.get('/accessories/pending')).body
  const owed = await pending()
  expect(owed).toMatchObject([
    { pending_from: 'vendor', overdue: true },
    { pending_from: 'shop', party_name: 'Ali', overdue: false },
  ])
  const deliver = (body: object) => owner.post(`/accessories/pending/${owed[0].item_id}/deliver`, body)
  await deliver({ pending_from: 'shop' })
  expect(await pending()).toMatchObject([{ pending_from: 'vendor' }])
  const now = await bill()
  expect(now.lines).toMatchObject([{ accessories_given: ['charger'], accessories_pending: [] }])
  expect(now.bill_token, 'an edit that began earlier is still accepted').not.toBe(sold.bill_token)
  await deliver({})
  expect(await pending()).toEqual([])
  expect((await deliver({})).code).toBe('not_pending')
})
