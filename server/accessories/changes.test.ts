/*
 * Drives the item routes over HTTP as the users of freshly started shops, then compares what the
 * API reads back with the shop's ledger. A test enters an item, puts it through bills, adjustments
 * or price changes, then takes a step back or corrects it, and expects stock, average cost, price
 * and bookings to follow. The expected figures rest on an item that starts, unless a test says
 * otherwise, with 10 pieces at a cost of 150 and a price of 300. In the ledger, credit balances
 * such as equity and income are negative.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ItemTimelineEntry } from '../../contract/accessories/changes.ts'
import type { ItemSalePrice } from '../../contract/accessories/items.ts'
import { addDays, shopDay } from '../../contract/days.ts'
import type { ReservationRow } from '../../contract/stock/reservations.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, aSale, buy, enterItem, expectOk, itemLine, readLedger, sell } from '../testing/goods.ts'
import { startShop, type TestUser } from '../testing/shop.ts'

/**
 * The answer is newest first and mixes stock movements with price and cost changes. Tests that
 * pick entries by position depend on that order.
 */
const timelineOf = async (user: TestUser, { id }: { id: string }) =>
  (await user.get(`/accessories/${id}/timeline`)).body

// Both valuations must give the same figures here: the two broken pieces leave at 150 whether that
// is the average or the oldest batch, since the only other pieces come in afterwards.
test.each(['avg', 'fifo'])(
  'stock adjustments are booked as loss or gain, and undoing them reverses the booking (%s)',
  async (valuation) => {
    const { id, owner } = await startShop()
    await owner.patch('/shops/current', { item_prefs: { valuation } })
    const item = await enterItem(owner)
    const path = `/accessories/${item.id}`
    // The same key goes out with both taps, so the second must not book again. Booked twice, the
    // loss would be 600 instead of 300.
    const once = { 'idempotency-key': randomUUID() }
    // The server must ignore `unit_cost` when pieces are removed: it can be left over from an earlier attempt to add pieces.
    for (const _tap of [1, 2])
      await owner.post(`${path}/adjust`, { qty_delta: -2, unit_cost: 999, note: 'broken' }, once)
    await owner.post(`${path}/adjust`, { qty_delta: 3, unit_cost: 200, note: 'found' })
    // From 1500 of opening stock, 2 pieces leave at 150 (300 of loss) and 3 come in at 200 (600 of
    // income): 1500 - 300 + 600 = 1800.
    expect(await readLedger(id)).toEqual({
      inventory: 1800,
      equity: -1500,
      'expense:stock_loss': 300,
      other_income: -600,
    })

    const [found, broken, opening] = await timelineOf(owner, item)
    const undo = (line: { id: string }) =>
      owner.post(`${path}/movements/${line.id}/undo`, { reason: 'miscounted' })
    // The older adjustment is undone first, so undoing must also work out of order. The 2 pieces
    // come back at 150 and the 3 found ones leave at 200, which ends at 10 pieces for 1500 again.
    await undo(broken)
    expect((await undo(found)).body).toMatchObject({ qty: 10, avg_cost: 150 })
    expect(await readLedger(id)).toEqual({ inventory: 1500, equity: -1500 })
    // An undo adds a line of its own instead of removing the old one. It carries no id and points
    // to the undone movement through document_id.
    expect((await timelineOf(owner, item))[0]).toMatchObject({
      id: null,
      document_type: 'adjust_undo',
      document_id: found.id,
    })
    // Three different refusals: a movement that is already undone, one that was never an
    // adjustment, and an id that matches no movement.
    expect([(await undo(found)).code, (await undo(opening)).code, (await undo({ id: 'x' })).code]).toEqual([
      'already_voided',
      'not_an_adjustment',
      'not_found',
    ])
    await checkBooks(id)
  },
)

test('an invalid or forbidden change of an item is rejected and leaves its stock and price unchanged', async () => {
  const { id, owner, hire } = await startShop()
  const item = await enterItem(owner, { opening_qty: 0 })
  const path = `/accessories/${item.id}`
  await owner.post(`${path}/adjust`, { qty_delta: 3, note: 'found' })
  const [found] = await timelineOf(owner, item)
  // One of the 3 found pieces is sold, which leaves 2. That makes the later requests fail: 3
  // cannot be taken away, the adjustment of 3 cannot be undone, and the item cannot be deleted
  // while pieces remain.
  await sell(owner, { misc: [itemLine(item, 1, 300)] })
  const salesman = await hire('salesman')
  const stranger = (await startShop()).owner
  const answers = [
    await owner.post(`${path}/adjust`, { qty_delta: 0, note: 'nothing' }),
    await owner.post(`${path}/adjust`, { qty_delta: -3, note: 'lost' }),
    await owner.post(`${path}/movements/${found.id}/undo`, { reason: 'miscounted' }),
    await owner.delete(path),
    await stranger.post(`${path}/adjust`, { qty_delta: -1, note: 'lost' }),
  ]
  // The codes stand in the order of the requests above. The owner of another shop gets not_found,
  // the same answer as for an item that does not exist.
  expect(answers.map(({ code }) => code)).toEqual([
    'no_change',
    'no_stock',
    'pieces_gone',
    'item_in_stock',
    'not_found',
  ])
  for (const asked of [
    salesman.post(`${path}/adjust`, { qty_delta: -1, note: 'lost' }),
    salesman.patch(path, { name: 'Cable', category: 'cable' }),
    salesman.post('/accessories/bulk-price', { field: 'price', pct: -50 }),
    salesman.get(`${path}/batches`),
    (await hire('technician')).post(`${path}/variants`, {
      variant_by: 'color',
      variants: [{ label: 'Red' }],
    }),
  ])
    expect((await asked).status).toBe(403)
  // 3 found less 1 sold. A refused request that had still changed something would show here or in
  // the books.
  expect((await owner.get(path)).body).toMatchObject({ qty: 2, price: 300 })
  await checkBooks(id)
})

// Both items are at 0 pieces when they are deleted, since an item in stock refuses deletion. The
// one without any sale answers 404 afterwards, while the sold one keeps a readable timeline.
test('a deleted item is no longer listed, but its history remains if it was sold', async () => {
  const { owner } = await startShop()
  const unused = await enterItem(owner, { opening_qty: 0 })
  const soldOut = await enterItem(owner, { opening_qty: 1 })
  await sell(owner, { misc: [itemLine(soldOut, 1, 300)] })
  for (const { id } of [unused, soldOut]) await owner.delete(`/accessories/${id}`)
  expect((await owner.get('/accessories')).body).toEqual([])
  expect((await owner.get(`/accessories/${unused.id}`)).status).toBe(404)
  expect((await timelineOf(owner, soldOut))[0]).toMatchObject({ reason: 'sale', amount: 300 })
})

test.each([
  { now: 'all 10 pieces', qty: 10, listed: [] },
  { now: '8 of 10 pieces', qty: 8, listed: [{ qty: 2 }] },
  { now: 'no piece', qty: 0, listed: [{ qty: 10 }] },
])(
  'a deleted item is listed again only if an edit of its sale leaves pieces in stock (now sold: $now)',
  async (edit) => {
    const { id, owner } = await startShop()
    const item = await enterItem(owner)
    const sale = await sell(owner, { misc: [itemLine(item, 10, 300)] })
    await owner.delete(`/accessories/${item.id}`)
    // With no pieces left on the bill, a typed line without an item takes their place, so the
    // edited sale still has something to sell and all 10 pieces come back to stock.
    const misc = edit.qty
      ? [itemLine(item, edit.qty, 250)]
      : [{ description: 'Glass', qty: 1, unit_price: 200 }]
    await expectOk(owner.post(`/sales/${sale.id}/replace`, { ...aSale({ misc }), reason: 'Typed wrong' }))
    expect((await owner.get('/accessories')).body).toMatchObject(edit.listed)
    expect((await owner.get('/accessories')).body).toHaveLength(edit.listed.length)
    await checkBooks(id)
  },
)

// The last row takes the spelling of the item entered first in the test. The other two cannot come
// from that item, so they show that a typed kind is also matched or normalised without an earlier
// item of that kind.
test.each([
  ['repair Part', 'part'],
  ['Tablet', 'tablet'],
  ['ring light', 'Ring light'],
])('the kind "%s" that a user types is saved as "%s"', async (category, kind) => {
  const { owner } = await startShop()
  await enterItem(owner, { category: 'Ring light' })
  expect((await enterItem(owner, { category })).category).toBe(kind)
})

test('variants are created all or none, share their name, and a later variant inherits minimum price and cost', async () => {
  const { id, owner, hire } = await startShop()
  await enterItem(owner, { opening_qty: 0 })
  const make = (...labels: string[]) =>
    owner.post('/accessories/with-variants', {
      name: 'Cover',
      category: 'cover',
      price: 500,
      min_price: 400,
      opening_cost: 200,
      variant_by: 'color',
      variants: labels.map((label) => ({ label, opening_qty: 2 })),
    })
  // Labels are compared without regard to case, so the two collide and neither may be saved. A Red
  // variant left behind would show in the counts and the ledger further down.
  expect((await make('Red', 'red')).code).toBe('variant_taken')
  const made = (await make('White', 'Black')).body
  expect(made).toMatchObject([{ variant: 'White', color: 'White', qty: 2 }, { variant: 'Black' }])

  const salesman = await hire('salesman')
  const add = (label: string) =>
    salesman.post(`/accessories/${made[0].id}/variants`, {
      variant_by: 'color',
      variants: [{ label, opening_qty: 1 }],
    })
  expect((await add('BLACK')).code).toBe('variant_taken')
  const [blue] = (await add('Blue')).body
  // The salesman sent neither a minimum price nor a cost. Both values come from the variants that
  // already exist.
  expect((await owner.get(`/accessories/${blue.id}`)).body).toMatchObject({
    color: 'Blue',
    min_price: 400,
    avg_cost: 200,
  })
  // The list can be asked for through any variant of the group, here the newest, and comes sorted
  // by label rather than by time of creation.
  expect((await owner.get(`/accessories/${blue.id}/variants`)).body).toMatchObject([
    { variant: 'Black' },
    { variant: 'Blue' },
    { variant: 'White' },
  ])
  // The name belongs to the group: renaming the blue variant must make all three findable under
  // the new word.
  await expectOk(owner.patch(`/accessories/${blue.id}`, { name: 'Silicone cover' }))
  expect((await owner.get('/accessories?q=silicone')).body).toHaveLength(3)
  // White and Black with 2 pieces each and Blue with 1 make 5 pieces at 200, which is 1000. The
  // refused attempts add nothing.
  expect(await readLedger(id)).toEqual({ inventory: 1000, equity: -1000 })
  await checkBooks(id)
})

// In the first row 333 becomes 366.3 with 10 percent, then 371.3 with the amount, and is rounded
// to 371. Adding the amount first would give 338 x 1.1 = 371.8, so 372. In the last row A alone
// could bear the cut, but B would fall to -100, so no price may change.
test.each([
  {
    rule: 'adds percent before amount, and rounds',
    change: { field: 'price', pct: 10, amount: 5 },
    prices: [371, 115, 700],
    updated: 2,
  },
  {
    rule: 'changes only items of the chosen kind',
    change: { field: 'price', amount: -50, category: 'Cover' },
    prices: [333, 50, 700],
    updated: 1,
  },
  {
    rule: 'of wholesale prices skips items without one',
    change: { field: 'wholesale_price', amount: 9 },
    prices: [333, 100, 700],
    updated: 1,
  },
  {
    rule: 'is rejected if a price falls below 0',
    change: { field: 'price', amount: -200 },
    prices: [333, 100, 700],
    updated: undefined,
  },
])('a bulk price change $rule', async ({ change, prices, updated }) => {
  const { owner } = await startShop()
  await enterItem(owner, { name: 'A', price: 333, wholesale_price: 250 })
  await enterItem(owner, { name: 'B', price: 100, category: 'cover' })
  // The price of this item comes from its cost, 500 plus 40 percent = 700. It must stay at 700 and
  // not be counted among the updated items, whatever the bulk change asks for.
  await enterItem(owner, { name: 'C', price: 0, opening_cost: 500, pricing_mode: 'markup', markup_pct: 40 })
  expect((await owner.post('/accessories/bulk-price', change)).body.updated).toBe(updated)
  expect((await owner.get('/accessories')).body).toMatchObject(prices.map((price) => ({ price })))
})

/** A purchase of 100 pieces is entered at 15 each instead of 150. */
test.each([
  { rule: 'whose price is based on its cost', item: { price: 0 }, price: 210 },
  { rule: 'with a manually set price', item: { price: 900 }, price: 900 },
  { rule: 'that was out of stock', item: { price: 900, opening_qty: 0 }, price: 900 },
])(
  'an item $rule gets its old cost and price back when a purchase at a wrong cost is returned or deleted',
  async ({ item, price }) => {
    // Without a price of its own the item starts at 150 plus 40 percent = 210. A typed 900 stands
    // until a purchase recomputes it, so undoing the purchase has to restore the earlier price and
    // cannot just apply the markup again.
    const { owner } = await startShop()
    const cable = await enterItem(owner, { ...item, pricing_mode: 'markup', markup_pct: 40 })
    const read = async () => {
      const { price, avg_cost, qty } = (await owner.get(`/accessories/${cable.id}`)).body
      return { price, avg_cost, qty }
    }
    const before = await read()
    expect(before).toMatchObject({ price, avg_cost: 150 })
    const goods = { misc: [itemLine(cable, 100, 15)] }
    const bought = await buy(owner, goods)
    const wrong = await read()
    // With 10 pieces in stock the average drops to (1500 + 1500) / 110 = 27.27, which with 40
    // percent is about 38. With none in stock the cost is 15 and the price about 21.
    expect(wrong.price).toBeLessThan(50)

    const back = await expectOk<{ id: string }>(
      owner.post('/returns/purchase', { purchase_id: bought.id, line_ids: [bought.lines[0]!.id] }),
    )
    expect(await read()).toEqual(before)
    // Voiding the return brings the wrongly priced pieces back, so the wrong cost and price must
    // come back with them exactly.
    await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Not sent' }))
    expect(await read()).toEqual(wrong)

    // The edit leaves pieces and cost as they were and changes only what was paid. It must not
    // disturb the cost, and the price from before the purchase must still be recoverable when the
    // edited bill is voided.
    const edit = { ...goods, kind: 'supplier', party_id: bought.party_id, paid: 0, reason: 'Udhaar' }
    const edited = await expectOk<{ id: string }>(owner.post(`/purchases/${bought.id}/replace`, edit))
    expect(await read()).toEqual(wrong)
    await expectOk(owner.post(`/purchases/${edited.id}/void`, { reason: 'Typed wrong' }))
    expect(await read()).toEqual(before)
    // The correction is recorded in the history as a price change on top of a cost change, each
    // leading from the wrong value to the restored one.
    expect((await timelineOf(owner, cable)).slice(0, 2)).toMatchObject([
      { field: 'price', old: wrong.price, new: price },
      { field: 'avg_cost', old: wrong.avg_cost, new: 150 },
    ])
  },
)

/**
 * The shop has 10 pieces at 150. A purchase of 10 more is entered at a wrong cost, and some pieces are sold before the mistake is
 * noticed.
 */
test.each([
  { valuation: 'avg', cost: 1500, sold: [5], left: { qty: 5, avg_cost: 150 } },
  { valuation: 'avg', cost: 450, sold: [3, 2], left: { qty: 5, avg_cost: 150 } },
  { valuation: 'avg', cost: 200, sold: [3, 2], left: { qty: 5, avg_cost: 150 } },
  { valuation: 'avg', cost: 20, sold: [3, 2], left: { qty: 5, avg_cost: 150 } },
  { valuation: 'avg', cost: 1500, sold: [7, 3], left: { qty: 0, avg_cost: 150 } },
  { valuation: 'fifo', cost: 1500, sold: [5, 4], left: { qty: 1, avg_cost: 150 } },
])(
  'deleting a purchase at $cost and the later sales of $sold pieces restores stock and books ($valuation)',
  async ({ valuation, cost, sold, left }) => {
    // In the first row the average becomes (1500 + 15000) / 20 = 825, so the 5 sold pieces are
    // booked at 4125. Taking only the 15000 out again would leave -2625 in stock instead of 5 x
    // 150 = 750, so the cost of the sales must be corrected as well.
    const { id, owner } = await startShop()
    await owner.patch('/shops/current', { item_prefs: { valuation } })
    const cable = await enterItem(owner, { price: 0, pricing_mode: 'markup', markup_pct: 40 })
    const read = async () => (await owner.get(`/accessories/${cable.id}`)).body
    const undo = (path: string) => expectOk(owner.post(`${path}/void`, { reason: 'Typed wrong' }))
    const before = await readLedger(id)

    const bought = await buy(owner, { misc: [itemLine(cable, 10, cost)], paid: 0 })
    const sales = []
    for (const qty of sold) sales.push(await sell(owner, { misc: [itemLine(cable, qty, 3000)] }))
    await undo(`/purchases/${bought.id}`)
    // With all remaining pieces back at 150, the markup price is 210 again. This holds even in the
    // row where nothing is left in stock: the item keeps its cost at 0 pieces.
    expect(await read()).toMatchObject({ ...left, price: 210 })
    const invoice = sales[0]!
    const ofSale = { invoice_id: invoice.id, line_ids: [invoice.lines[0]!.id], settlement: 'refund' }
    // Returning a sale and voiding the return must cancel out exactly, even though the cost of
    // that sale was corrected in between.
    const stood = await readLedger(id)
    const back = await expectOk<{ id: string }>(owner.post('/returns/sale', ofSale))
    await undo(`/returns/${back.id}`)
    expect(await readLedger(id)).toEqual(stood)
    // Once the sales are gone too, nothing but the opening stock remains, so the ledger must equal
    // the one read before the purchase.
    for (const sale of sales) await undo(`/sales/${sale.id}`)
    expect(await read()).toMatchObject({ qty: 10, avg_cost: 150, price: 210 })
    expect(await readLedger(id)).toEqual(before)
    await checkBooks(id)
  },
)

test('a markup price follows the cost after an adjustment or a deleted sale, but not after a sale', async () => {
  const { owner } = await startShop()
  await owner.patch('/shops/current', { item_prefs: { valuation: 'fifo' } })
  const cable = await enterItem(owner, { price: 0, pricing_mode: 'markup', markup_pct: 40 })
  const path = `/accessories/${cable.id}`
  const prices: number[] = []
  const look = async () => prices.push((await owner.get(path)).body.price)
  await expectOk(owner.post(`${path}/adjust`, { qty_delta: 10, unit_cost: 250, note: 'found' }))
  await look()
  const { id } = await sell(owner, { misc: [itemLine(cable, 10, 400)] })
  await look()
  await expectOk(owner.post(`${path}/adjust`, { qty_delta: 10, unit_cost: 150, note: 'found' }))
  await look()
  await expectOk(owner.post(`/sales/${id}/void`, { reason: 'Typed wrong' }))
  await look()
  // 10 pieces at 150 and 10 at 250 average 200, so 280. The sale takes the older ones and leaves
  // pieces at 250, which would make 350, yet the price stays. 10 more at 150 bring the average
  // back to 200. Voiding the sale returns the first 10: 5500 / 30 = 183.33 plus 40 percent is
  // 256.67, rounded to 260.
  expect(prices).toEqual([280, 280, 280, 260])
})

test('after a wrong purchase is edited or deleted, books and costs are the same as without the mistake', async () => {
  // Plays the same series of bills each time. The cost adds a purchase of 10 pieces in the middle,
  // which is then edited or deleted at the very end, after later sales, a later purchase and a
  // return have built on it. Without a cost that purchase is left out and the other two arguments
  // have no effect.
  async function enterBills(cost?: number, edited?: number, isDeleted?: boolean) {
    const { id, owner } = await startShop()
    const cable = await enterItem(owner)
    const buyPieces = (qty: number, cost: number) =>
      buy(owner, { misc: [itemLine(cable, qty, cost)], paid: 0 })
    const sellPieces = (qty: number) => sell(owner, { misc: [itemLine(cable, qty, 3000)] })
    const first = await sellPieces(2)
    await buyPieces(7, 180)
    let typed = cost && (await buyPieces(10, cost))
    // This sale is where a wrong cost spreads. Before the purchase the average is (8 x 150 + 7 x
    // 180) / 15 = 164, and 10 pieces at 400 raise it to 258.4.
    await sellPieces(4)
    await buyPieces(5, 95)
    await sellPieces(2)
    const back = { invoice_id: first.id, line_ids: [first.lines[0]!.id], settlement: 'refund' }
    // The returned pieces were sold before the questionable purchase but come back after it.
    await expectOk(owner.post('/returns/sale', back))
    if (typed && edited) {
      const { kind, party_id } = typed
      const bill = { kind, party_id, misc: [itemLine(cable, 10, edited)], paid: 0, reason: 'Typed wrong' }
      typed = await expectOk<typeof typed>(owner.post(`/purchases/${typed.id}/replace`, bill))
    }
    if (typed && isDeleted)
      await expectOk(owner.post(`/purchases/${typed.id}/void`, { reason: 'Typed twice' }))
    await checkBooks(id)
    return { ledger: await readLedger(id), cost: (await owner.get(`/accessories/${cable.id}`)).body.avg_cost }
  }
  const withoutPurchase = await enterBills()
  // Deleting must leave no trace of the purchase, whether or not it was edited first. The last
  // comparison checks an edit alone: 1500 corrected to 150 must equal a purchase typed at 150 from
  // the start.
  expect(await enterBills(400, undefined, true)).toEqual(withoutPurchase)
  expect(await enterBills(400, 390, true)).toEqual(withoutPurchase)
  expect(await enterBills(1500, 150)).toEqual(await enterBills(150))
})

test('deleting a purchase removes its cost from returned pieces that were sold before the purchase', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner)
  // Without this preference the sale of 12 pieces out of 10 would be refused.
  await owner.patch('/shops/current', { item_prefs: { allow_negative_stock: true } })
  const sale = await sell(owner, { misc: [itemLine(cable, 12, 300)] })
  // Stock stands at -2, so two of these 6 pieces make up for pieces already sold. That ties the
  // cost of 2000 to the earlier sale.
  const purchase = await buy(owner, { misc: [itemLine(cable, 6, 2000)], paid: 0 })
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }
  await expectOk(owner.post('/returns/sale', back))
  await expectOk(owner.post(`/purchases/${purchase.id}/void`, { reason: 'Typed twice' }))
  // 10 - 12 + 6 + 12 - 6 = 10 pieces. They must be worth 10 x 150 again, with nothing of the 2000
  // left in them.
  expect((await owner.get(`/accessories/${cable.id}`)).body).toMatchObject({ qty: 10, avg_cost: 150 })
  expect(await readLedger(id)).toMatchObject({ inventory: 1500 })
  await checkBooks(id)
})

test('undoing a stock adjustment removes its cost from returned pieces that were sold before the adjustment', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 0 })
  await owner.patch('/shops/current', { item_prefs: { allow_negative_stock: true } })
  const sale = await sell(owner, { misc: [itemLine(cable, 7, 300)] })
  const line = (qty: number, cost: number) => ({ misc: [itemLine(cable, qty, cost)], paid: 0 })
  await buy(owner, line(2, 60))
  // Stock goes from -7 to -5 with the purchase and to 0 with these 5 pieces, so all of them cover
  // pieces that were sold before they were found.
  await owner.post(`/accessories/${cable.id}/adjust`, { qty_delta: 5, unit_cost: 20, note: 'found' })
  const purchase = await buy(owner, line(3, 100))
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }
  await expectOk(owner.post('/returns/sale', back))
  // The timeline also holds price entries and the other movements, so the adjustment is looked up
  // by its kind and reason instead of its position.
  const count = (await timelineOf(owner, cable)).find(
    (entry: ItemTimelineEntry) => entry.kind === 'move' && entry.reason === 'adjust',
  )
  await expectOk(owner.post(`/accessories/${cable.id}/movements/${count.id}/undo`, { reason: 'miscounted' }))
  const ledger = await readLedger(id)
  // After the undo 5 pieces remain, the ones that were bought: 2 x 60 + 3 x 100 = 420. The 20 of
  // the adjustment must not survive in the returned pieces.
  expect(ledger).toMatchObject({ inventory: 420 })
  const toSupplier = { purchase_id: purchase.id, line_ids: [purchase.lines[0]!.id] }
  const { id: returnId } = await expectOk<{ id: string }>(owner.post('/returns/purchase', toSupplier))
  await expectOk(owner.post(`/returns/${returnId}/void`, { reason: 'They stay' }))
  expect(await readLedger(id)).toEqual(ledger)
  await checkBooks(id)
})

test('the history of an item lists bills and price changes, newest first', async () => {
  const { owner } = await startShop()
  const item = await enterItem(owner)
  await buy(owner, { misc: [itemLine(item, 10, 250)], paid: 500 })
  const prices = { price: 350, wholesale_price: 320, min_price: 280 }
  await owner.patch(`/accessories/${item.id}`, { name: 'Cable', category: 'cable', ...prices })
  await owner.post('/accessories/bulk-price', { field: 'price', amount: 50 })
  // The purchase makes two entries, with the cost change above the movement: (1500 + 2500) / 20 =
  // 200. Of its 2500, 500 was paid, so 2000 remains. The single edit of three prices makes one
  // entry for each price.
  expect(await timelineOf(owner, item)).toMatchObject([
    { field: 'price', old: 350, new: 400 },
    { field: 'min_price', old: null, new: 280 },
    { field: 'wholesale_price', old: null, new: 320 },
    { field: 'price', old: 300, new: 350 },
    { field: 'avg_cost', old: 150, new: 200 },
    { reason: 'purchase', party_name: 'Hamza', qty_after: 20, unit_cost: 250, amount: 2500, remaining: 2000 },
    { doc_no: 'Opening stock', qty_delta: 10 },
  ])
  expect((await owner.get(`/accessories/${item.id}/batches`)).body).toMatchObject([
    { source: 'purchase', party_name: 'Hamza', unit_cost: 250 },
    { source: 'opening', qty_left: 10 },
  ])
})

test('editing a purchase updates its existing batch, and an added line creates a new batch', async () => {
  const { id: shop, owner } = await startShop()
  const item = await enterItem(owner, { opening_qty: 0 })
  const { id, party_id } = await buy(owner, { misc: [itemLine(item, 10, 100)] })
  await buy(owner, { misc: [itemLine(item, 1, 300)] })
  await sell(owner, { misc: [itemLine(item, 2, 900)] })
  const misc = [itemLine(item, 12, 110), itemLine(item, 5, 120)]
  const edit = { kind: 'supplier', party_id, misc, paid: 0, reason: 'Typed wrong' }
  await expectOk(owner.post(`/purchases/${id}/replace`, edit))
  // The corrected batch keeps its 2 sold pieces, so 12 - 2 = 10 are left. Both batches of the
  // edited bill stand below the later purchase at 300, so the added line takes its place in time
  // from the bill and not from the edit.
  expect((await owner.get(`/accessories/${item.id}/batches`)).body).toMatchObject([
    { qty_in: 1, qty_left: 1, unit_cost: 300 },
    { qty_in: 5, qty_left: 5, unit_cost: 120 },
    { qty_in: 12, qty_left: 10, unit_cost: 110 },
  ])
  await checkBooks(shop)
})

test('an item has a wholesale price for wholesale customers, and its promo price for everybody during the promotion', async () => {
  const { owner } = await startShop()
  const buyers = [await addParty(owner), await addParty(owner, 'Madina', { wholesale: true })]
  const today = shopDay(new Date())
  const prices = { price: 500, wholesale_price: 450, promo_price: 425, min_price: 400 }
  const item = await enterItem(owner, {
    ...prices,
    promo_from: addDays(today, 1),
    promo_to: addDays(today, 1),
  })
  expect(item).toMatchObject(prices)
  const offers = () =>
    Promise.all(
      buyers.map(async ({ id }) => {
        const { tier, price, min_price } = await expectOk<ItemSalePrice>(
          owner.get(`/accessories/${item.id}/price?party_id=${id}`),
        )
        return [tier, price, min_price]
      }),
    )
  // The promotion starts tomorrow, so each customer still gets the price of their own group.
  expect(await offers()).toEqual([
    ['retail', 500, 400],
    ['wholesale', 450, 400],
  ])
  // Moving only the start makes today part of the promotion. The promo price then replaces the
  // wholesale price too, while the minimum price stays at 400.
  await expectOk(owner.patch(`/accessories/${item.id}`, { promo_from: today }))
  expect(await offers()).toEqual([
    ['promo', 425, 400],
    ['promo', 425, 400],
  ])
})

test('costs, batches, reservations and codes of two items on the same bills are not mixed up', async () => {
  const { id, owner } = await startShop()
  const [hamza, madina, ali, sana] = [
    await addParty(owner, 'Hamza'),
    await addParty(owner, 'Madina'),
    await addParty(owner, 'Ali'),
    await addParty(owner, 'Sana'),
  ]
  const [cable, cover] = [
    await enterItem(owner, { supplier_skus: [{ party_id: hamza.id, sku: 'HZ-1' }] }),
    await enterItem(owner, {
      ...{ name: 'Cover', price: 900, opening_qty: 5, opening_cost: 600 },
      supplier_skus: [{ party_id: madina.id, sku: 'MD-2' }],
    }),
  ]
  const both = [itemLine(cable, 4, 185), itemLine(cover, 2, 650)]
  const bought = await buy(owner, { party_id: hamza.id, misc: both })
  await buy(owner, { party_id: madina.id, misc: [itemLine(cover, 1, 700)] })
  const nadeem = await addParty(owner, 'Nadeem')
  // The bill moves from Hamza to Nadeem, so movements and batches must show the new name. The
  // supplier code HZ-1 was given on the item itself and stays with Hamza.
  await expectOk(owner.post(`/purchases/${bought.id}/party`, { party_id: nadeem.id, reason: 'Typed wrong' }))
  const reserve = (item: { id: string }, party: { id: string }, qty: number) =>
    expectOk(owner.post(`/accessories/${item.id}/reserve`, { party_id: party.id, qty }))
  await reserve(cable, sana, 2)
  await reserve(cable, ali, 3)
  await reserve(cover, ali, 1)
  await sell(owner, {
    party_id: ali.id,
    misc: [itemLine(cable, 2, 300), itemLine(cover, 1, 900)],
    paid: 100,
  })

  const read = async (item: { id: string }) => {
    const ask = async (what: string) => (await owner.get(`/accessories/${item.id}/${what}`)).body
    const { supplier_skus, codes } = (await owner.get(`/accessories/${item.id}`)).body
    const timeline: ItemTimelineEntry[] = await timelineOf(owner, item)
    // Reduces everything the API tells about one item to short rows, so that a value that slipped
    // over from the other item shows up in one comparison.
    return {
      costs: timeline.flatMap((line) => (line.kind === 'price' ? [[line.old, line.new]] : [])),
      moves: timeline.flatMap((line) =>
        line.kind === 'move'
          ? [[line.party_name, line.qty_delta, line.unit_cost, line.amount, line.remaining]]
          : [],
      ),
      batches: (await ask('batches')).map((batch: Record<string, unknown>) => [
        ...[batch.party_name, batch.qty_in, batch.unit_cost],
      ]),
      kept: (await ask('reservations')).map(({ party_name, left }: ReservationRow) => [party_name, left]),
      free: [(await ask(`price?party_id=${ali.id}`)).qty, (await ask(`price?party_id=${sana.id}`)).qty],
      codes: [codes, supplier_skus[0].party_name],
    }
  }
  // The cable costs (1500 + 4 x 185) / 14 = 160, the cover 4300 / 7 = 614.29 and then 5000 / 8 =
  // 625. The remaining amount is that of the whole bill, so both lines of Ali's sale show 1500 -
  // 100 = 1400. Of 12 cables left, Ali may buy all but Sana's 2, and Sana all but the 1 still kept
  // for Ali. A reservation that is used up stays listed with 0.
  expect([await read(cable), await read(cover)]).toEqual([
    {
      costs: [[150, 160]],
      moves: [
        ['Ali', -2, 160, 600, 1400],
        ['Nadeem', 4, 185, 740, 2040],
        [null, 10, 150, null, null],
      ],
      batches: [
        ['Nadeem', 4, 185],
        [null, 10, 150],
      ],
      kept: [
        ['Sana', 2],
        ['Ali', 1],
      ],
      free: [10, 11],
      codes: [['HZ-1'], 'Hamza'],
    },
    {
      costs: [
        [614.29, 625],
        [600, 614.29],
      ],
      moves: [
        ['Ali', -1, 625, 900, 1400],
        ['Madina', 1, 700, 700, 700],
        ['Nadeem', 2, 650, 1300, 2040],
        [null, 5, 600, null, null],
      ],
      batches: [
        ['Madina', 1, 700],
        ['Nadeem', 2, 650],
        [null, 5, 600],
      ],
      kept: [['Ali', 0]],
      free: [7, 7],
      codes: [['MD-2'], 'Madina'],
    },
  ])
  const hers = await sell(owner, { party_id: sana.id, misc: [itemLine(cable, 1, 300)], paid: 0 })
  await expectOk(owner.post(`/sales/${hers.id}/customer`, { party_id: madina.id, reason: 'Typed wrong' }))
  // Only the newest movement takes the new name. The older ones must keep theirs.
  expect((await read(cable)).moves.map(([name]) => name)).toEqual(['Madina', 'Ali', 'Nadeem', null])
  await checkBooks(id)
})

test('reserved pieces are sold only to their customer, and two tills cannot reserve the same pieces', async () => {
  const { owner, hire } = await startShop()
  const item = await enterItem(owner, { opening_qty: 3 })
  const path = `/accessories/${item.id}`
  const { id: party_id } = await addParty(owner)
  const tills = [owner, await hire('salesman')]
  // Both requests run at the same time for 2 of the 3 pieces. If each saw the stock before the
  // other had reserved, 4 pieces would be promised.
  const tries = await Promise.all(tills.map((till) => till.post(`${path}/reserve`, { party_id, qty: 2 })))
  // Either till may win. Sorting puts undefined last, so the comparison does not depend on which
  // one did.
  expect(tries.map(({ code }) => code).sort()).toEqual(['no_stock', undefined])

  const twoForAnybody = () => owner.post('/sales', aSale({ misc: [itemLine(item, 2, 300)] }))
  // Of 3 pieces 2 are kept for Ali, so only 1 is free for a sale without him. His own purchase of
  // 1 then uses up part of the reservation and leaves 1.
  expect((await twoForAnybody()).code).toBe('no_stock')
  await sell(owner, { party_id, misc: [itemLine(item, 1, 300)] })
  const [held] = (await owner.get(`${path}/reservations`)).body
  expect(held).toMatchObject({ status: 'open', party_name: 'Ali', left: 1 })
  const release = () => owner.post(`/accessories/reservations/${held.id}/release`, {})
  expect([(await release()).code, (await release()).code]).toEqual([undefined, 'not_reserved'])
  // After the release both remaining pieces are free, so the same sale that was refused above goes
  // through.
  expect((await twoForAnybody()).code).toBeUndefined()
})

test('if a purchase is corrected, the new average cost stands on top of the item’s history', async () => {
  const { owner } = await startShop()
  const item = await enterItem(owner)
  const first = await buy(owner, { misc: [itemLine(item, 10, 250)] })
  await buy(owner, { misc: [itemLine(item, 10, 350)] })
  const correction = { kind: 'supplier', party_id: first.party_id, misc: [itemLine(item, 10, 550)], paid: 0 }
  await expectOk(owner.post(`/purchases/${first.id}/replace`, { ...correction, reason: 'Wrong price' }))
  // The average goes from (1500 + 2500 + 3500) / 30 = 250 to (1500 + 5500 + 3500) / 30 = 350.
  // Although the corrected bill is older than the second purchase, its cost change is listed as
  // the newest entry.
  expect((await timelineOf(owner, item))[0]).toMatchObject({ field: 'avg_cost', old: 250, new: 350 })
})
