import { expect, test } from 'vitest'
import { sumOf, toPaisa } from '../../contract/money.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, enterItem, expectOk, itemLine, readLedger } from '../testing/goods.ts'
import { createSeededRandom } from '../testing/random.ts'
import { startShop, testApp } from '../testing/shop.ts'

/*
 * After edits, deletions and returns, the value of an item and the cost of a sale must be the same as if all bills had been
 * entered right from the start.
 */

type Valuation = 'avg' | 'fifo'
type Lines = [qty: number, price: number][]

/** Starts a shop that has cables in stock. `write` saves a bill for them, and `remove` deletes one. */
async function startWithCables(opening_qty: number, opening_cost: number, valuation: Valuation) {
  const { id: shop, owner } = await startShop()
  const party_id = (await addParty(owner)).id
  const cable = await enterItem(owner, { opening_qty, opening_cost })
  const choose = (prefs: { valuation: Valuation; allow_negative_stock?: boolean }) =>
    owner.patch('/shops/current', { item_prefs: prefs })
  await choose({ valuation })
  const reason = 'Typed wrong'
  /** Replaces the bill `old`. Without `old`, creates a new bill. */
  const write = (kind: 'sale' | 'purchase', lines: Lines, old?: string) =>
    owner.post(old ? `/${kind}s/${old}/replace` : `/${kind}s`, {
      ...(kind === 'sale' ? { below_cost_ok: true } : { kind: 'supplier' }),
      ...(old && { reason }),
      ...(old && kind === 'sale' && { total: sumOf(lines, ([qty, price]) => qty * price) }),
      party_id,
      paid: 0,
      misc: lines.map(([qty, price]) => itemLine(cable, qty, price)),
    })
  const remove = (path: string) => owner.post(`${path}/void`, { reason })
  return { shop, owner, cable, choose, write, remove }
}

/** A bill that is saved again with the same lines stands for an edit of something else, such as the reference. */
test.each<{
  rule: string
  opening: [qty: number, cost: number]
  deeds: ([kind: 'sale' | 'purchase', bill: string, lines: Lines | null] | 'change valuation')[]
  avg: { stock: number; profit: number }
  fifo: { stock: number; profit: number }
}>([
  {
    rule: 'two purchases are edited, the later one first',
    opening: [30, 150],
    deeds: [
      ['purchase', 'P', [[20, 1600]]],
      ['purchase', 'Q', [[20, 170]]],
      ['sale', 'S', [[15, 300]]],
      ['purchase', 'Q', [[20, 170]]],
      ['purchase', 'P', [[20, 160]]],
    ],
    avg: { stock: 8721.43, profit: 2121.43 },
    fifo: { stock: 8850, profit: 2250 },
  },
  {
    rule: 'two purchases are edited, and another one is deleted in between',
    opening: [30, 150],
    deeds: [
      ['purchase', 'P', [[20, 1600]]],
      ['purchase', 'R', [[10, 900]]],
      ['purchase', 'Q', [[20, 170]]],
      ['sale', 'S', [[15, 300]]],
      ['purchase', 'Q', [[20, 170]]],
      ['purchase', 'R', null],
      ['purchase', 'P', [[20, 160]]],
    ],
    avg: { stock: 8721.43, profit: 2121.43 },
    fifo: { stock: 8850, profit: 2250 },
  },
  {
    rule: 'a purchase with two lines of the same item is edited twice',
    opening: [10, 150],
    deeds: [
      [
        'purchase',
        'P',
        [
          [48, 100],
          [6, 120],
        ],
      ],
      ['sale', 'S', [[5, 300]]],
      [
        'purchase',
        'P',
        [
          [48, 100],
          [6, 120],
        ],
      ],
      [
        'purchase',
        'P',
        [
          [48, 100],
          [6, 120],
        ],
      ],
    ],
    avg: { stock: 6471.56, profit: 951.56 },
    fifo: { stock: 6270, profit: 750 },
  },
  {
    rule: 'a purchase and a sale with two lines of the same item are deleted',
    opening: [10, 150],
    deeds: [
      [
        'purchase',
        'P',
        [
          [48, 100],
          [6, 120],
        ],
      ],
      ['sale', 'S', [[5, 300]]],
      [
        'sale',
        'T',
        [
          [2, 300],
          [3, 310],
        ],
      ],
      ['sale', 'T', null],
      ['purchase', 'P', null],
    ],
    avg: { stock: 750, profit: 750 },
    fifo: { stock: 750, profit: 750 },
  },
  {
    rule: 'a sale is edited after a purchase at a higher cost',
    opening: [10, 100],
    deeds: [
      ['sale', 'S', [[5, 300]]],
      ['purchase', 'P', [[10, 200]]],
      ['sale', 'S', [[5, 300]]],
    ],
    avg: { stock: 2500, profit: 1000 },
    fifo: { stock: 2500, profit: 1000 },
  },
  {
    rule: 'a sale is deleted after a later sale',
    opening: [10, 100],
    deeds: [
      ['sale', 'S', [[5, 300]]],
      ['purchase', 'P', [[10, 200]]],
      ['sale', 'T', [[10, 300]]],
      ['sale', 'S', null],
    ],
    avg: { stock: 1500, profit: 1500 },
    fifo: { stock: 2000, profit: 2000 },
  },
  {
    rule: 'a sale is edited after the shop has changed its valuation method',
    opening: [10, 100],
    deeds: [
      ['purchase', 'P', [[10, 200]]],
      ['sale', 'S', [[5, 300]]],
      'change valuation',
      ['sale', 'S', [[5, 300]]],
    ],
    avg: { stock: 2250, profit: 750 },
    fifo: { stock: 2500, profit: 1000 },
  },
])(
  'stock value and profit match the latest version of all bills: $rule',
  async ({ opening, deeds, ...figures }) => {
    for (const valuation of ['avg', 'fifo'] as const) {
      const { shop, choose, write, remove } = await startWithCables(...opening, valuation)
      const bills: Record<string, string> = {}
      for (const deed of deeds) {
        if (deed === 'change valuation') {
          await choose({ valuation: valuation === 'avg' ? 'fifo' : 'avg' })
          continue
        }
        const [kind, bill, lines] = deed
        if (lines) bills[bill] = (await expectOk<{ id: string }>(write(kind, lines, bills[bill]))).id
        else await expectOk(remove(`/${kind}s/${bills[bill]}`))
      }
      const { inventory, sales, cogs } = (await readLedger(shop)) as Record<string, number>
      const read = { stock: inventory, profit: Number((-sales! - cogs!).toFixed(2)) }
      expect({ valuation, ...read }).toEqual({ valuation, ...figures[valuation] })
      await checkBooks(shop)
    }
  },
)

test('pieces sold at average cost are returned at that cost after the shop has switched to FIFO and negative stock', async () => {
  const { shop, owner, choose, write } = await startWithCables(3, 1000, 'avg')
  await expectOk(write('purchase', [[3, 100]]))
  const sale = await expectOk<{ id: string; lines: { id: string }[] }>(write('sale', [[3, 900]]))
  await choose({ valuation: 'fifo', allow_negative_stock: true })
  await expectOk(write('sale', [[5, 900]]))
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  expect((await readLedger(shop)).inventory).toBe(550)
  await checkBooks(shop)
})

test('a purchase can be deleted if release 1.0.1 changed batch values without recording it in a movement', async () => {
  const { shop, choose, write, remove } = await startWithCables(10, 100, 'avg')
  const purchase = await expectOk<{ id: string }>(write('purchase', [[10, 300]]))
  await expectOk(write('sale', [[5, 300]]))
  await choose({ valuation: 'fifo' })
  await expectOk(write('sale', [[1, 300]]))
  const { database } = await testApp()
  await database.transaction((tx) =>
    tx.run(sql`
      update item_movement set pieces_by_batch = jsonb_path_query_array(pieces_by_batch, '$[*] ? (@.qty > 0)')
      where shop_id = ${shop}`),
  )
  await expectOk(remove(`/purchases/${purchase.id}`))
  expect((await readLedger(shop)).inventory).toBe(400)
  await checkBooks(shop)
})

test('a stock adjustment can be undone after a return of pieces that release 1.0.1 had taken from another batch', async () => {
  const { shop, owner, cable, write } = await startWithCables(10, 100, 'avg')
  const path = `/accessories/${cable.id}`
  await expectOk(write('purchase', [[20, 200]]))
  const sale = await expectOk<{ id: string; lines: { id: string }[] }>(write('sale', [[2, 300]]))
  await expectOk(owner.post(`${path}/adjust`, { qty_delta: 1, unit_cost: 100, note: 'found' }))
  await expectOk(write('sale', [[9, 300]]))
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    const { id } = await tx.one<{ id: string }>(
      sql`select id from item_batch where shop_id = ${shop} and source = 'purchase'`,
    )
    await tx.run(sql`
      update item_movement set pieces_by_batch = jsonb_build_array(jsonb_build_object('batch', ${id}::uuid, 'qty', -qty_delta, 'value', -qty_delta * 20000))
      where shop_id = ${shop} and reason = 'sale'`)
    await tx.run(sql`
      update item_batch set qty_left = qty_in - taken, value_left_paisa = (qty_in - taken) * value_in_paisa / qty_in
      from (select id as batch, case source when 'purchase' then 11 else 0 end as taken from item_batch) sold
      where shop_id = ${shop} and id = batch`)
  })
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  const timeline = await expectOk<{ id: string; reason?: string }[]>(owner.get(`${path}/timeline`))
  const { id: found } = timeline.find(({ reason }) => reason === 'adjust')!
  await expectOk(owner.post(`${path}/movements/${found}/undo`, { reason: 'miscounted' }))
  expect((await readLedger(shop)).inventory).toBe(3500)
  await checkBooks(shop)
})

test('returns restore the stock value if release 1.0.1 deleted an earlier sale without recalculating the later one', async () => {
  const { shop, owner, write, remove } = await startWithCables(8, 150, 'avg')
  await expectOk(write('purchase', [[5, 160]]))
  const sell = (qty: number) => expectOk<{ id: string; lines: { id: string }[] }>(write('sale', [[qty, 300]]))
  const deleted = await sell(4)
  const sales = [await sell(8)]
  await expectOk(remove(`/sales/${deleted.id}`))
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await tx.run(sql`
      update item_movement movement set pieces_by_batch = coalesce(
        (select pieces_by_batch from item_movement undone where undone.shop_id = movement.shop_id and undone.id = movement.undoes_id), pieces_by_batch
      )
      where shop_id = ${shop}`)
    await tx.run(sql`
      update item_batch set qty_left = stood, value_left_paisa = stood * value_in_paisa / qty_in
      from (values ('opening', 4), ('purchase', 1)) as batch (origin, stood) where shop_id = ${shop} and source = origin`)
  })
  sales.push(await sell(3))
  for (const { id, lines } of sales)
    await expectOk(
      owner.post('/returns/sale', { invoice_id: id, line_ids: [lines[0]!.id], settlement: 'credit' }),
    )
  expect((await readLedger(shop)).inventory).toBe(2000)
  await checkBooks(shop)
})

/** A movement of pieces. `qty` is positive if they come in, and negative if they leave. */
interface Step {
  qty: number
  /** The cost of one piece, in paisa. */
  cost: number
  /** For a return: the step in which the returned pieces were sold or bought. */
  returns?: Step
}

/**
 * Calculates the expected stock piece by piece, in simple code. A piece that was sold before its purchase costs what the next
 * piece that comes in costs.
 */
function calculateExpectedStock(steps: Step[], valuation: Valuation) {
  interface Piece {
    of: Step
    cost: number
  }
  let value = 0
  const shelf: Piece[] = []
  const missing: Step[] = []
  const removedByStep = new Map(steps.map((step) => [step, { cost: 0, pieces: [] as Piece[] }]))
  const byAge = (one: Piece, other: Piece) => steps.indexOf(one.of) - steps.indexOf(other.of)
  const costOf = (step: Step) => removedByStep.get(step)!.cost
  for (const step of steps) {
    const { qty, returns } = step
    const earlier = returns && removedByStep.get(returns)!
    if (qty > 0) {
      const fresh = () => Array.from({ length: qty }, () => ({ of: step, cost: step.cost }))
      const arrivingPieces = earlier?.pieces.toSorted(byAge) ?? fresh()
      for (let stillMissing = qty - arrivingPieces.length; stillMissing > 0; stillMissing--)
        missing.splice(missing.indexOf(returns!), 1)
      for (const piece of arrivingPieces) {
        const cost = earlier && valuation === 'avg' ? earlier.cost / arrivingPieces.length : piece.cost
        const sale = removedByStep.get(missing.shift()!)
        sale?.pieces.push(piece)
        if (sale) sale.cost += cost
        else value += cost
        if (!sale) shelf.push(piece)
      }
      shelf.sort(byAge)
      continue
    }
    const average = value / shelf.length
    for (let piece = qty; piece < 0; piece++) {
      const ownIndex = shelf.findIndex(({ of }) => of === returns)
      const [taken] = shelf.splice(Math.max(0, ownIndex), 1)
      if (!taken) missing.push(step)
      else removedByStep.get(step)!.pieces.push(taken)
      if (taken) removedByStep.get(step)!.cost += valuation === 'avg' ? average : taken.cost
    }
    const rest = value - (returns ? -qty * returns.cost : costOf(step))
    // Pieces that go back to the supplier leave at their purchase price. If the remaining value is then more than 25% above or
    // below both the purchase prices and the average cost of the remaining pieces, use their purchase prices.
    const ownPrices = sumOf(shelf, (piece) => piece.cost)
    const worths = [ownPrices, average * shelf.length]
    const isSound = rest >= Math.min(...worths) * 0.75 && rest <= Math.max(...worths) * 1.25
    value = valuation === 'avg' && (!returns || (isSound && shelf.length)) ? rest : ownPrices
  }
  return { qty: shelf.length - missing.length, value, costOf }
}

interface Line {
  id: string
  step: Step
  /** The id of the return, if the line was returned. */
  back?: string
}

interface Bill {
  id: string
  kind: 'sale' | 'purchase'
  lines: Line[]
}

test.each<[Valuation, boolean]>([
  ['avg', false],
  ['avg', true],
  ['fifo', false],
  ['fifo', true],
])(
  'after random bills, count and value of an item match a piece-by-piece calculation (%s, negative stock: %s)',
  async (valuation, allow_negative_stock) => {
    const { pick } = createSeededRandom(24)
    const { shop, owner, cable, choose, write, remove } = await startWithCables(30, 150, valuation)
    await choose({ valuation, allow_negative_stock })
    let steps: Step[] = [{ qty: 30, cost: 15_000 }]
    let bills: Bill[] = []
    let counts: Line[] = []
    const log: string[] = []
    const quantities = [1, 2, 3, 5, 8]
    const prices = [100, 120, 150, 160, 200, 1600]
    const somePieces = (): Lines => pick([[1], [1], [1, 2]]).map(() => [pick(quantities), pick(prices)])
    const compareSteps = (one: Line, other: Line) => steps.indexOf(one.step) - steps.indexOf(other.step)
    const listUnreturnedLines = (bill: Bill) => bill.lines.filter(({ back }) => !back).sort(compareSteps)
    const removeSteps = (lines: Line[]) => {
      steps = steps.filter((step) => !lines.some((line) => line.step === step))
    }

    async function book(bill: Bill, pieces: Lines) {
      const { status, body } = await write(bill.kind, pieces, bill.id)
      if (status >= 300) return
      const lines = pieces.map(([qty, price], at) => ({
        id: body.lines[at].id,
        step: { qty: bill.kind === 'sale' ? -qty : qty, cost: toPaisa(price) },
      }))
      const old = listUnreturnedLines(bill)
      steps.splice(old[0] ? steps.indexOf(old[0].step) : steps.length, 0, ...lines.map(({ step }) => step))
      removeSteps(old)
      if (!bill.id) bills.push(bill)
      log.push(`${bill.id ? 'edit ' : ''}${bill.kind} ${bills.indexOf(bill)}: ${pieces.join(' + ')}`)
      Object.assign(bill, { id: body.id, lines: [...lines, ...bill.lines.filter(({ back }) => back)] })
      const { qty, costOf } = calculateExpectedStock(steps, valuation)
      for (const [at, { step }] of lines.entries())
        if (bill.kind === 'sale' && qty >= 0)
          expect(body.lines[at].line_total - body.lines[at].profit, log.join('\n')).toBeCloseTo(
            costOf(step) / 100,
            0,
          )
    }

    const deeds: Record<string, (bill: Bill) => unknown> = {
      buy: () => book({ id: '', kind: 'purchase', lines: [] }, somePieces()),
      sell: () => book({ id: '', kind: 'sale', lines: [] }, somePieces()),
      edit: (bill) => book(bill, somePieces()),
      'save again': (bill) =>
        book(
          bill,
          listUnreturnedLines(bill).map(({ step }) => [Math.abs(step.qty), step.cost / 100]),
        ),
      async delete(bill) {
        if ((await remove(`/${bill.kind}s/${bill.id}`)).status >= 300) return
        log.push(`delete ${bills.indexOf(bill)}`)
        removeSteps(bill.lines)
        bills = bills.filter((one) => one !== bill)
      },
      async 'bring back'(bill) {
        const [line] = listUnreturnedLines(bill)
        const of = { [bill.kind === 'sale' ? 'invoice_id' : 'purchase_id']: bill.id, line_ids: [line?.id] }
        const { status, body } = await owner.post(`/returns/${bill.kind}`, {
          ...of,
          ...(bill.kind === 'sale' && { settlement: 'credit' }),
        })
        if (!line || status >= 300) return
        log.push(`bring back ${bills.indexOf(bill)}: ${line.step.qty}`)
        line.back = body.id
        steps.push({ qty: -line.step.qty, cost: 0, returns: line.step })
      },
      async 'save a return again'(bill) {
        const line = bill.lines.find(({ back }) => back)
        const sale = { invoice_id: bill.id, line_ids: [line?.id], settlement: 'credit' }
        const { status, body } = await owner.post(`/returns/${line?.back}/replace`, {
          reason: 'Typed wrong',
          sale,
        })
        if (!line || status >= 300) return
        log.push(`save a return again ${bills.indexOf(bill)}: ${line.step.qty}`)
        line.back = body.id
      },
      async 'undo a return'(bill) {
        const line = bill.lines
          .filter(({ back }) => back)
          .sort(compareSteps)
          .at(-1)
        if (!line || (await remove(`/returns/${line.back}`)).status >= 300) return
        log.push(`undo a return ${bills.indexOf(bill)}: ${line.step.qty}`)
        delete line.back
        steps = steps.filter((step) => step.returns !== line.step)
      },
      async count() {
        const [qty_delta, unit_cost] = [pick(quantities) * pick([1, -1]), pick(prices)]
        const path = `/accessories/${cable.id}`
        if ((await owner.post(`${path}/adjust`, { qty_delta, unit_cost, note: 'counted' })).status >= 300)
          return
        log.push(`count ${qty_delta}, ${unit_cost}`)
        const timeline: { id: string; reason?: string }[] = (await owner.get(`${path}/timeline`)).body
        const { id } = timeline.find((line) => line.reason === 'adjust')!
        counts.push({ id, step: { qty: qty_delta, cost: toPaisa(unit_cost) } })
        steps.push(counts.at(-1)!.step)
      },
      async 'undo a count'() {
        const count = pick(counts)
        const path = `/accessories/${cable.id}/movements/${count?.id}/undo`
        if (!count || (await owner.post(path, { reason: 'miscounted' })).status >= 300) return
        log.push(`undo a count ${count.step.qty}`)
        removeSteps([count])
        counts = counts.filter((one) => one !== count)
      },
    }
    // Most steps are everyday ones, as in a real shop. With corrections alone, every recalculation would start at the first day.
    const often = ['buy', 'sell', 'sell', 'bring back', 'bring back', 'save a return again']
    const bag = [...Object.keys(deeds), ...often, ...often]
    const { database } = await testApp()
    await book({ id: '', kind: 'purchase', lines: [] }, somePieces())
    for (let turn = 0; turn < 100; turn++) {
      const bill = pick(bills)
      if (bill) await deeds[pick(bag)]!(bill)
      else await deeds.buy!({ id: '', kind: 'purchase', lines: [] })
      const truth = calculateExpectedStock(steps, valuation)
      const item = await database.snapshot((tx) =>
        tx.one<{ qty: number; value: number }>(
          sql`select qty, value_paisa as value from item where shop_id = ${shop} and id = ${cable.id}`,
        ),
      )
      expect(item.qty, log.join('\n')).toBe(truth.qty)
      // If the count is negative, the cost of the missing pieces is unknown until the next purchase.
      if (item.qty >= 0) expect(item.value / 100, log.join('\n')).toBeCloseTo(truth.value / 100, 0)
    }
    await checkBooks(shop)
  },
)
