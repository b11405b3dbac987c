import { expect, test } from 'vitest'
import type { ItemTimelineEntry } from '../../../contract/accessories/changes.ts'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { sql } from '../../core/database/database.ts'
import { checkBooks } from '../../testing/books.ts'
import { buy, enterItem, expectOk, itemLine, readLedger, sell } from '../../testing/goods.ts'
import { startShop, type TestUser, testApp } from '../../testing/shop.ts'

/*
 * Pieces went to a branch, and what they cost is put right at home afterwards: both shops stand as if it had been typed so from
 * the start.
 */

/** Ten cables at 100, and ten more that were typed at 1,600 each instead of 160. */
async function startWithWrongPrice(valuation: string) {
  const home = await startShop()
  const branch = await home.openBranch()
  const third = await home.openBranch('Bilal Mobiles Johar Town')
  const shops = { home, branch, third }
  for (const { owner } of [home, branch, third])
    await owner.patch('/shops/current', { item_prefs: { valuation } })
  const cable = await enterItem(home.owner, { opening_cost: 100 })
  const reason = 'Typed wrong'
  const cableOf = async (user: TestUser): Promise<AccessoryItem> => (await user.get('/accessories')).body[0]
  let bill = await buy(home.owner, { misc: [itemLine(cable, 10, 1600)] })
  const sent: { id: string; by: TestUser }[] = []
  return {
    shops,
    cableOf,
    async price(price: number) {
      const { party_id } = bill
      const misc = [itemLine(cable, 10, price)]
      const corrected = { kind: 'supplier', party_id, misc, paid: 0, reason }
      bill = await expectOk(home.owner.post(`/purchases/${bill.id}/replace`, corrected))
    },
    /** The same bill of something that is not counted. */
    async leaveOut() {
      const { party_id } = bill
      const misc = [{ description: 'Bags', qty: 1, unit_cost: 160 }]
      const corrected = { kind: 'supplier', party_id, misc, paid: 0, reason }
      bill = await expectOk(home.owner.post(`/purchases/${bill.id}/replace`, corrected))
    },
    remove: () => expectOk(home.owner.post(`/purchases/${bill.id}/void`, { reason })),
    /** Several numbers stand on lines of their own. */
    async send(qty: number | number[], from: keyof typeof shops = 'home', to: keyof typeof shops = 'branch') {
      const by = shops[from].owner
      const { id: cable } = await cableOf(by)
      const items = [qty].flat().map((pieces) => ({ id: cable, qty: pieces }))
      const { id } = await expectOk<{ id: string }>(
        by.post('/transfers', { to_shop_id: shops[to].id, items }),
      )
      sent.push({ id, by })
    },
    async undo() {
      const { id, by } = sent.pop()!
      await expectOk(by.post(`/transfers/${id}/undo`, { reason }))
    },
    /** The newest transfer brought back what another had sent, or sent it again. */
    async undoUndoing() {
      const [{ id, direction }] = (await home.owner.get('/transfers')).body
      await expectOk(
        shops[direction === 'out' ? 'home' : 'branch'].owner.post(`/transfers/${id}/undo`, { reason }),
      )
    },
    sell: async (qty: number, at: keyof typeof shops = 'branch') =>
      sell(shops[at].owner, {
        misc: [itemLine(await cableOf(shops[at].owner), qty, 300)],
        below_cost_ok: true,
      }),
  }
}
type Life = Awaited<ReturnType<typeof startWithWrongPrice>>

/** Of each shop, what its cables are worth and what those that it sold have cost. */
const stories: Record<
  string,
  {
    valuation?: string
    live: (life: Life) => Promise<unknown>
    stock: [home: number, branch: number, third?: number]
    cost?: [home: number, branch: number, third?: number]
  }
> = {
  'the price is put right, and the normal price is no longer below cost in the branch': {
    live: async ({ shops, cableOf, send, price }) => {
      await send(5)
      await price(160)
      const { owner } = shops.branch
      await sell(owner, { misc: [itemLine(await cableOf(owner), 1, 300)] })
    },
    stock: [1950, 520],
    cost: [0, 130],
  },
  'the branch has sold some': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await sell(3)
      await price(160)
    },
    stock: [1950, 260],
    cost: [0, 390],
  },
  'the branch has sold them all, and home some': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await sell(5)
      await sell(2, 'home')
      await price(160)
    },
    stock: [1690, 0],
    cost: [260, 650],
  },
  'the branch had ten of its own at 160': {
    live: async ({ shops, send, price, sell }) => {
      await enterItem(shops.branch.owner, { opening_cost: 160 })
      await send(5)
      await sell(3)
      await price(160)
    },
    stock: [1950, 1800],
    cost: [0, 450],
  },
  'the purchase is deleted': {
    live: async ({ send, sell, remove }) => {
      await send(5)
      await sell(1)
      await remove()
    },
    stock: [500, 400],
    cost: [0, 100],
  },
  'the edited bill no longer has them': {
    live: async ({ send, sell, leaveOut }) => {
      await send(5)
      await sell(1)
      await leaveOut()
    },
    stock: [500, 400],
    cost: [0, 100],
  },
  'a transfer had them on three lines, and is undone afterwards': {
    live: async ({ send, price, undo }) => {
      await send(1)
      await send([2, 1, 2])
      await price(160)
      await undo()
    },
    stock: [2470, 130],
  },
  'the price is put right twice': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await price(200)
      await sell(1)
      await price(160)
    },
    stock: [1950, 520],
    cost: [0, 130],
  },
  'the price is put right, and back': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await sell(1)
      await price(160)
      await price(1600)
    },
    stock: [12_750, 3400],
    cost: [0, 850],
  },
  'two transfers went, the second one after a sale': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await sell(1, 'home')
      await send(2)
      await price(160)
    },
    stock: [1560, 910],
    cost: [130, 0],
  },
  'some went on to a third branch, which sold one': {
    live: async ({ send, price, sell }) => {
      await send(5)
      await send(2, 'branch', 'third')
      await sell(1, 'third')
      await price(160)
    },
    stock: [1950, 390, 130],
    cost: [0, 0, 130],
  },
  'some came home again, and left once more': {
    live: async ({ send, price }) => {
      await send(5)
      await send(4, 'branch', 'home')
      await send(3)
      await price(160)
    },
    stock: [2080, 520],
  },
  'the transfer was undone before': {
    live: async ({ send, undo, price }) => {
      await send(5)
      await undo()
      await price(160)
    },
    stock: [2600, 0],
  },
  'the transfer is undone afterwards': {
    live: async ({ send, undo, price }) => {
      await send(5)
      await price(160)
      await undo()
    },
    stock: [2600, 0],
  },
  'the transfer is undone between two corrections, and made again': {
    live: async ({ send, undo, price }) => {
      await send(5)
      await price(200)
      await undo()
      await send(4)
      await price(160)
    },
    stock: [2080, 520],
  },
  'the transfer was undone by mistake, so that was undone, and then it is undone after all': {
    live: async ({ send, undo, undoUndoing, price, sell }) => {
      await send(5)
      await undo()
      await undoUndoing()
      await price(160)
      await sell(1, 'home')
      await undoUndoing()
    },
    stock: [2470, 0],
    cost: [130, 0],
  },
  'under fifo a sale is deleted that had taken the cheap ones': {
    valuation: 'fifo',
    live: async ({ shops, send, price, sell }) => {
      const { id } = await sell(10, 'home')
      await price(160)
      await send(5)
      await sell(2)
      await expectOk(shops.home.owner.post(`/sales/${id}/void`, { reason: 'Typed twice' }))
    },
    stock: [2100, 300],
    cost: [0, 200],
  },
}

test.each(Object.entries(stories))('%s', async (_, { valuation = 'avg', live, stock, cost = [0, 0] }) => {
  const life = await startWithWrongPrice(valuation)
  const shops = Object.values(life.shops)
  await live(life)
  const ledgers = await Promise.all(shops.map(({ id }) => readLedger(id)))
  const figures = (name: string) => ledgers.map((ledger) => ledger[name] ?? 0)
  const three = ([home, branch, third = 0]: typeof stock) => [home, branch, third]
  expect({ stock: figures('inventory'), cost: figures('cogs') }).toEqual({
    stock: three(stock),
    cost: three(cost),
  })
  expect(figures('branch_transfer').reduce((sum, one) => sum + one)).toBe(0)
  for (const { id } of shops) await checkBooks(id)
})

test('the branch reads one change of the cost, its price follows, and an edit of something else says nothing there', async () => {
  const { shops, cableOf, send, price } = await startWithWrongPrice('avg')
  const { owner } = shops.branch
  await send(5)
  const cable = await cableOf(owner)
  await expectOk(
    owner.patch(`/accessories/${cable.id}`, { pricing_mode: 'markup', markup_pct: 100, price: 1700 }),
  )
  const read = async () =>
    (await owner.get(`/accessories/${cable.id}/timeline`)).body.map((entry: ItemTimelineEntry) =>
      entry.kind === 'move' ? entry.unit_cost : [entry.field, entry.old, entry.new],
    )
  const before = await read()
  await price(1600)
  expect(await read()).toEqual(before)
  await price(160)
  expect((await read()).slice(0, 2).sort()).toEqual([
    ['avg_cost', 850, 130],
    ['price', 1700, 260],
  ])
  expect((await read()).at(-1)).toBe(130)
  expect((await owner.get('/transfers')).body).toMatchObject([{ total_cost: 650 }])
})

test('where the lines of an old transfer say something else, the purchase is corrected all the same', async () => {
  const { shops, send, price } = await startWithWrongPrice('avg')
  await send(5)
  const { database } = await testApp()
  const changeLine = (paisa: number) =>
    database.transaction((tx) =>
      tx.run(sql`update branch_transfer_line set cost_paisa = ${paisa} where shop_id = ${shops.home.id}`),
    )
  await changeLine(1)
  await price(160)
  expect(await readLedger(shops.branch.id)).toMatchObject({ inventory: 4250 })
  // As release 1.0.1 has left it: the next edit puts it right.
  await changeLine(425_000)
  await price(160)
  expect(await readLedger(shops.branch.id)).toMatchObject({ inventory: 650 })
  expect((await readLedger(shops.home.id)).cogs ?? 0).toBe(0)
  for (const { id } of Object.values(shops)) await checkBooks(id)
})
