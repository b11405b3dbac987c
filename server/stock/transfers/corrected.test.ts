import { expect, test } from 'vitest'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { checkBooks } from '../../testing/books.ts'
import { addParty, buy, enterItem, expectOk, itemLine, readLedger, sell } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

test('a purchase cannot be edited or deleted if that would change the cost of pieces in a branch too much', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  const reason = 'Typed wrong'
  const cable = await enterItem(home.owner, { opening_cost: 100 })
  // The price is a typing error: 1,600 instead of 160.
  const { id, party_id } = await buy(home.owner, { misc: [itemLine(cable, 10, 1600)] })
  const transfer = await expectOk<{ id: string }>(
    home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 5 }] }),
  )
  const [branchCable]: AccessoryItem[] = (await branch.owner.get('/accessories')).body
  const sale = await sell(branch.owner, { misc: [itemLine(branchCable!, 3, 900)] })
  const correct = (purchase: string, price: number, reference = '') =>
    home.owner.post(`/purchases/${purchase}/replace`, {
      ...{ kind: 'supplier', party_id, paid: 0, reason, reference },
      misc: [itemLine(cable, 10, price)],
    })
  const undoTransfer = () => home.owner.post(`/transfers/${transfer.id}/undo`, { reason })

  const answers = [await correct(id, 160), await home.owner.post(`/purchases/${id}/void`, { reason })]
  expect(answers.map(({ code }) => code)).toEqual(['cost_in_branch', 'cost_in_branch'])
  expect(answers[0]!.body.error.message_en).toContain('5 × Cable went to Bilal Mobiles Township (BT-000001)')
  // An edit that doesn't change the cost is allowed.
  const corrected = await expectOk<{ id: string }>(correct(id, 1600, 'Bill 7'))

  expect((await undoTransfer()).code).toBe('moved_on_in_branch')
  await expectOk(branch.owner.post(`/sales/${sale.id}/void`, { reason }))
  await expectOk(undoTransfer())
  await expectOk(correct(corrected.id, 160))
  const ledgers = await Promise.all([home, branch].map(({ id }) => readLedger(id)))
  expect(ledgers.map(({ inventory = 0, cogs = 0 }) => [inventory, cogs])).toEqual([
    [2600, 0],
    [0, 0],
  ])
  for (const { id } of [home, branch]) await checkBooks(id)
})

/** The shop has cables at 100. `sold` contains how many are sold before costlier ones are bought, and how many afterwards. */
test.each([
  { valuation: 'fifo', opening: 5, sold: [4, 0], bought: [5, 200], sent: 5, atHome: 600, inBranch: 900 },
  { valuation: 'avg', opening: 5, sold: [4, 0], bought: [5, 200], sent: 5, atHome: 583.33, inBranch: 916.67 },
  { valuation: 'fifo', opening: 10, sold: [9, 0], bought: [10, 300], sent: 10, atHome: 1200, inBranch: 2800 },
  {
    ...{ valuation: 'avg', opening: 10, sold: [9, 0], bought: [10, 300], sent: 10 },
    ...{ atHome: 1181.82, inBranch: 2818.18 },
  },
  { valuation: 'avg', opening: 10, sold: [5, 2], bought: [5, 1000], sent: 8, atHome: 1600, inBranch: 4400 },
] as const)(
  'deleting sales reverses all their profit, even if costlier pieces went to a branch since ($valuation, sold: $sold)',
  async ({ valuation, opening, sold, bought, sent, atHome, inBranch }) => {
    const home = await startShop()
    const branch = await home.openBranch()
    await expectOk(home.owner.patch('/shops/current', { item_prefs: { valuation } }))
    const cable = await enterItem(home.owner, { opening_qty: opening, opening_cost: 100 })
    const sellPieces = (qty: number) => sell(home.owner, { misc: [itemLine(cable, qty, 2000)] })
    const sales = [await sellPieces(sold[0])]
    await buy(home.owner, { misc: [itemLine(cable, bought[0], bought[1])] })
    if (sold[1]) sales.push(await sellPieces(sold[1]))
    await expectOk(
      home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: sent }] }),
    )
    for (const { id } of sales)
      await expectOk(home.owner.post(`/sales/${id}/void`, { reason: 'Typed twice' }))
    const ledgers = await Promise.all([home, branch].map(({ id }) => readLedger(id)))
    expect(ledgers.map(({ inventory, cogs = 0 }) => [inventory, cogs])).toEqual([
      [atHome, 0],
      [inBranch, 0],
    ])
    for (const { id } of [home, branch]) await checkBooks(id)
  },
)

test.each([
  { valuation: 'fifo', atHome: 600, inBranch: 900 },
  { valuation: 'avg', atHome: 583.33, inBranch: 916.67 },
])(
  'deleting a sale reverses all its profit, even if the purchase of pieces in a branch is edited: $valuation',
  async ({ valuation, atHome, inBranch }) => {
    const home = await startShop()
    const branch = await home.openBranch()
    await expectOk(home.owner.patch('/shops/current', { item_prefs: { valuation } }))
    const cable = await enterItem(home.owner, { opening_qty: 5, opening_cost: 100 })
    const sale = await sell(home.owner, { misc: [itemLine(cable, 4, 900)] })
    const misc = [itemLine(cable, 5, 200)]
    let { id, party_id } = await buy(home.owner, { misc })
    await expectOk(
      home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 5 }] }),
    )
    const editReference = async (reference: string) => {
      const edit = { kind: 'supplier', party_id, misc, paid: 0, reference, reason: 'Typed wrong' }
      id = (await expectOk<{ id: string }>(home.owner.post(`/purchases/${id}/replace`, edit))).id
    }
    await editReference('Bill 7')
    await expectOk(home.owner.post(`/sales/${sale.id}/void`, { reason: 'Typed twice' }))
    await editReference('Bill 8')
    const ledgers = await Promise.all([home, branch].map(({ id }) => readLedger(id)))
    expect(ledgers.map(({ inventory, cogs = 0 }) => [inventory, cogs])).toEqual([
      [atHome, 0],
      [inBranch, 0],
    ])
    for (const { id } of [home, branch]) await checkBooks(id)
  },
)

test('deleting a sale reverses all its profit, even if an edited purchase has the item at two prices', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  await expectOk(home.owner.patch('/shops/current', { item_prefs: { valuation: 'fifo' } }))
  const cable = await enterItem(home.owner, { opening_qty: 0 })
  const misc = [itemLine(cable, 3, 200), itemLine(cable, 4, 300)]
  const { id, party_id } = await buy(home.owner, { misc })
  const sale = await sell(home.owner, { misc: [itemLine(cable, 3, 900)] })
  await expectOk(home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 3 }] }))
  const edit = { kind: 'supplier', party_id, misc, paid: 0, reference: 'Bill 7', reason: 'Typed wrong' }
  await expectOk(home.owner.post(`/purchases/${id}/replace`, edit))
  await expectOk(home.owner.post(`/sales/${sale.id}/void`, { reason: 'Typed twice' }))
  // Three cables at 200 and one at 300 are at home, and three at 300 are in the branch.
  const ledgers = await Promise.all([home, branch].map(({ id }) => readLedger(id)))
  expect(ledgers.map(({ inventory, cogs = 0 }) => [inventory, cogs])).toEqual([
    [900, 0],
    [900, 0],
  ])
  for (const { id } of [home, branch]) await checkBooks(id)
})

test('if pieces sent to a branch are removed from their purchase, the pieces at home take the difference in cost', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  await expectOk(home.owner.patch('/shops/current', { item_prefs: { valuation: 'fifo' } }))
  const [cable, charger] = [
    await enterItem(home.owner, { opening_qty: 0 }),
    await enterItem(home.owner, { opening_qty: 0 }),
  ]
  const misc = [itemLine(cable, 3, 120), itemLine(charger, 1, 500)]
  const { id, party_id } = await buy(home.owner, { misc })
  await buy(home.owner, { misc: [itemLine(cable, 5, 110)] })
  await expectOk(home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 3 }] }))
  const edit = { kind: 'supplier', party_id, misc: misc.slice(1), paid: 0, reason: 'Typed wrong' }
  await expectOk(home.owner.post(`/purchases/${id}/replace`, edit))
  // The five cables cost 110 each, and three of them went to the branch at 120 each, which leaves 190. The charger cost 500.
  expect(await readLedger(home.id)).toMatchObject({ inventory: 500 + 190 })
  expect((await readLedger(home.id)).cogs ?? 0).toBe(0)
  for (const { id } of [home, branch]) await checkBooks(id)
})

test('a duplicate purchase can be deleted even if a branch has sold some of the pieces', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  const cable = await enterItem(home.owner, { opening_cost: 100 })
  const dealer = await addParty(home.owner)
  // Ten cables at 160, and 200 for the freight.
  const bill = { party_id: dealer.id, misc: [itemLine(cable, 10, 160)], extra_costs: 200 }
  await buy(home.owner, bill)
  const typedTwice = await buy(home.owner, bill)
  await expectOk(home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 6 }] }))
  const [branchCable]: AccessoryItem[] = (await branch.owner.get('/accessories')).body
  await sell(branch.owner, { misc: [itemLine(branchCable!, 3, 900)] })

  await expectOk(home.owner.post(`/purchases/${typedTwice.id}/void`, { reason: 'Typed twice' }))
  // Six pieces went to the branch at the average cost of that time: 4,600 / 30. The shop owes the dealer only one bill.
  expect(await readLedger(home.id)).toEqual({
    people: -1800,
    equity: -1000,
    inventory: 1880,
    branch_transfer: 920,
  })
  expect(await readLedger(branch.id)).toMatchObject({ inventory: 460, cogs: 460 })
  for (const { id } of [home, branch]) await checkBooks(id)
})

test('freight can be added to a purchase even if a branch has sold some of the pieces', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  const cable = await enterItem(home.owner, { opening_cost: 100 })
  const { id, party_id } = await buy(home.owner, { misc: [itemLine(cable, 10, 160)] })
  await expectOk(home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 5 }] }))
  const [branchCable]: AccessoryItem[] = (await branch.owner.get('/accessories')).body
  await sell(branch.owner, { misc: [itemLine(branchCable!, 2, 900)] })

  const edit = { kind: 'supplier', party_id, paid: 0, misc: [itemLine(cable, 10, 160)], extra_costs: 200 }
  await expectOk(home.owner.post(`/purchases/${id}/replace`, { ...edit, reason: 'Freight' }))
  // The cables in the branch keep their cost of 130 each.
  const ledgers = await Promise.all([home, branch].map(({ id }) => readLedger(id)))
  expect(ledgers).toMatchObject([
    { people: -1800, inventory: 2150 },
    { inventory: 390, cogs: 260 },
  ])
  for (const { id } of [home, branch]) await checkBooks(id)
})

test.each(['edited', 'sent back'])(
  'a purchase can be %s after a deleted sale has changed the actual cost of pieces in a branch',
  async (change) => {
    const home = await startShop()
    const branch = await home.openBranch()
    const cable = await enterItem(home.owner, { opening_cost: 100 })
    const sale = await sell(home.owner, { misc: [itemLine(cable, 9, 900)] })
    const { id, party_id, lines } = await buy(home.owner, { misc: [itemLine(cable, 10, 300)] })
    // The cable goes to the branch at a cost of 3,100 / 11. Without the sale, the cost would have been 4,000 / 20.
    await expectOk(
      home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 1 }] }),
    )
    const reason = 'Typed twice'
    await expectOk(home.owner.post(`/sales/${sale.id}/void`, { reason }))
    const edit = {
      kind: 'supplier',
      party_id,
      paid: 0,
      misc: [itemLine(cable, 10, 300)],
      reference: 'Bill 7',
    }
    await expectOk(
      change === 'edited'
        ? home.owner.post(`/purchases/${id}/replace`, { ...edit, reason })
        : home.owner.post('/returns/purchase', { purchase_id: id, line_ids: [lines[0]!.id] }),
    )
    for (const { id } of [home, branch]) await checkBooks(id)
  },
)

test('after a duplicate purchase is deleted, the price of the remaining pieces still covers their cost', async () => {
  const home = await startShop()
  const branch = await home.openBranch()
  const cable = await enterItem(home.owner, {
    ...{ opening_qty: 20, opening_cost: 100 },
    ...{ pricing_mode: 'markup', markup_pct: 40 },
  })
  const bill = { misc: [itemLine(cable, 10, 160)] }
  await buy(home.owner, bill)
  const typedTwice = await buy(home.owner, bill)
  // The 27 cables go to the branch at 130 each. Without the duplicate, all 30 cables cost 3,600, which would leave only 90 for
  // the last three.
  await expectOk(home.owner.post('/transfers', { to_shop_id: branch.id, items: [{ id: cable.id, qty: 27 }] }))
  await expectOk(home.owner.post(`/purchases/${typedTwice.id}/void`, { reason: 'Typed twice' }))
  expect((await home.owner.get(`/accessories/${cable.id}`)).body).toMatchObject({
    ...{ qty: 3, avg_cost: 160, price: 220 },
  })
  await checkBooks(home.id)
})
