import { expect, test } from 'vitest'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { checkBooks } from '../../testing/books.ts'
import { buy, enterItem, expectOk, itemLine, readLedger, sell } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

/** Ten cables at 100, and ten more that were typed at 1,600 each instead of 160. Five of the twenty went to a branch. */
async function startWithWrongPrice() {
  const home = await startShop()
  const branch = await home.openBranch()
  const reason = 'Typed wrong'
  const cable = await enterItem(home.owner, { opening_cost: 100 })
  const { id, party_id } = await buy(home.owner, { misc: [itemLine(cable, 10, 1600)] })
  const transfer = await expectOk<{ id: string }>(
    home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 5 }] }),
  )
  const [branchCable]: AccessoryItem[] = (await branch.owner.get('/accessories')).body
  return {
    shops: [home, branch],
    sellInBranch: (qty: number) => sell(branch.owner, { misc: [itemLine(branchCable!, qty, 900)] }),
    correctPrice: () =>
      expectOk(
        home.owner.post(`/purchases/${id}/replace`, {
          ...{ kind: 'supplier', party_id, paid: 0, reason },
          misc: [itemLine(cable, 10, 160)],
        }),
      ),
    deletePurchase: () => expectOk(home.owner.post(`/purchases/${id}/void`, { reason })),
    undoTransfer: () => expectOk(home.owner.post(`/transfers/${transfer.id}/undo`, { reason })),
  }
}
type Life = Awaited<ReturnType<typeof startWithWrongPrice>>

/** What the cables of both shops are worth afterwards, and the cost of goods sold. */
const stories: Record<string, [live: (life: Life) => Promise<unknown>, stock: number[], cost: number[]]> = {
  'the price is corrected': [({ correctPrice }) => correctPrice(), [1950, 4250], [-3600, 0]],
  'the price is corrected after the branch has sold some': [
    async ({ sellInBranch, correctPrice }) => {
      await sellInBranch(3)
      await correctPrice()
    },
    [1950, 1700],
    [-3600, 2550],
  ],
  'the purchase is deleted': [({ deletePurchase }) => deletePurchase(), [500, 4250], [-3750, 0]],
  'the transfer is undone after the correction': [
    async ({ correctPrice, undoTransfer }) => {
      await correctPrice()
      await undoTransfer()
    },
    [2600, 0],
    [0, 0],
  ],
}

test.each(Object.entries(stories))(
  'a corrected purchase leaves the books of a branch alone: %s',
  async (_, [live, stock, cost]) => {
    const life = await startWithWrongPrice()
    await live(life)
    const ledgers = await Promise.all(life.shops.map(({ id }) => readLedger(id)))
    const figures = (name: string) => ledgers.map((ledger) => ledger[name] ?? 0)
    expect({ stock: figures('inventory'), cost: figures('cogs') }).toEqual({ stock, cost })
    for (const { id } of life.shops) await checkBooks(id)
  },
)
