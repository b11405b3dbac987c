import { type Paisa, splitByWeight, sumOf } from '../../contract/money.ts'

/*
 * What pieces of an item cost as they come and go. Nothing here touches the database: `plan-moves.ts` tells what has moved an
 * item, and `moves.ts` saves what becomes of it.
 */

export interface Holding {
  /** Below 0: sold past zero. Then no batch holds anything. */
  qty: number
  /** In the books. Under `avg` the batches keep their own prices and need not add up to it. */
  value: Paisa
  /** Of one piece; it outlasts the last one. */
  average: Paisa
  /** Oldest first. */
  batches: Batch[]
}

export interface Batch {
  id: string
  qty: number
  value: Paisa
}

/** Pieces of one batch, at that batch's own price. Those sold past zero came from none. */
export interface Taking {
  batch: string | null
  qty: number
  value: Paisa
}

export type Valuation = 'avg' | 'fifo'

/** What pieces cost, and the batches that they filled or left. */
export interface Pieces {
  value: Paisa
  takings: Taking[]
}

/** Pieces that come, above 0, or leave. */
export interface Step {
  id: string
  qty: number
  /** How those that leave were valued then. */
  valuation: Valuation
  /** The step whose pieces these are: back from their customer, or back to their seller. */
  returns: string | null
  /** New ones, or those of a step that was before all of these. */
  pieces?: Pieces
}

/** Sold before they came: at the last average, until others come and tell what they cost. */
interface Missing {
  qty: number
  value: Paisa
  sale: Pieces
}

/**
 * An item is worth what its steps make of it, in the order in which they count. So whoever edits or deletes one changes the steps,
 * and all that came after it is lived again: as if it had been typed so from the start. Answers how the item stands then, and what
 * the pieces of each step cost.
 */
export function replaySteps<Item extends Holding>(stood: Item, steps: Step[]) {
  const holding = structuredClone(stood)
  const missing: Missing[] = []
  if (holding.qty < 0)
    missing.push({ qty: -holding.qty, value: -holding.value, sale: { value: 0, takings: [] } })
  const lived = new Map<string, Pieces>()
  for (const { id, qty, valuation, returns, pieces } of steps) {
    // What is missing stands apart.
    holding.value = Math.max(0, holding.value)
    if (valuation === 'fifo') levelBatches(holding)
    const known = (returns && lived.get(returns)) || pieces
    if (qty > 0) putIn(holding, known!, valuation, missing)
    lived.set(id, qty > 0 ? known! : takeOut(holding, -qty, valuation, missing, known))
    if (holding.qty > 0) holding.average = Math.round(holding.value / holding.qty)
    else holding.value = 0 - sumOf(missing, (gap) => gap.value)
  }
  return { holding, costOf: (id: string) => lived.get(id)?.value }
}

const partOf = (value: Paisa, qty: number, of: number) => (qty >= of ? value : Math.round((value * qty) / of))

/** The last piece takes all the value that is left. Those that go back to their seller leave at what they cost, out of their own batch. */
function takeOut(
  holding: Holding,
  qty: number,
  valuation: Valuation,
  missing: Missing[],
  bought?: Pieces,
): Pieces {
  const there = Math.min(qty, Math.max(0, holding.qty))
  const own = holding.batches.filter(({ id }) => bought?.takings.some(({ batch }) => batch === id))
  const takings = runDown(own, there)
  const elsewhere = there - sumOf(takings, (taking) => taking.qty)
  takings.push(...runDown(holding.batches, elsewhere))
  const ofBatches = holding.value - sumOf(holding.batches, (batch) => batch.value)
  let value = valuation === 'fifo' ? ofBatches : partOf(holding.value, there, holding.qty)
  if (bought) {
    // What stays must be worth something: else it is worth its own prices.
    const isSound = holding.qty > qty && holding.value > bought.value && (valuation === 'avg' || !elsewhere)
    value = isSound ? bought.value : ofBatches
  }
  holding.qty -= qty
  holding.value -= value
  const sale = { value, takings }
  if (qty > there) {
    const guess = (qty - there) * holding.average
    sale.value += guess
    missing.push({ qty: qty - there, value: guess, sale })
  }
  return sale
}

/** Pieces come into these batches, new or back. Those that were sold before they came are gone at once, and cost what these do. */
function putIn(holding: Holding, came: Pieces, valuation: Valuation, missing: Missing[]) {
  let { value } = came
  // Some of those that come back may never have been there.
  for (const gap of missing.filter(({ sale }) => sale === came)) {
    missing.splice(missing.indexOf(gap), 1)
    holding.qty += gap.qty
    value -= gap.value
  }
  let qty = sumOf(came.takings, (taking) => taking.qty)
  for (const taking of came.takings) {
    const batch = holding.batches.find(({ id }) => id === taking.batch)!
    batch.qty += taking.qty
    batch.value += taking.value
  }
  holding.qty += qty
  if (missing.length && qty) {
    holding.average = Math.round(value / qty)
    // They may have been sold by the average, whatever their batches cost.
    if (valuation === 'fifo') levelBatches({ ...holding, value })
  }
  while (qty && missing.length) {
    const [gap] = missing as [Missing]
    const filled = Math.min(qty, gap.qty)
    const takings = runDown(holding.batches, filled)
    const cost = valuation === 'fifo' ? sumOf(takings, (taking) => taking.value) : partOf(value, filled, qty)
    const guess = partOf(gap.value, filled, gap.qty)
    gap.sale.value += cost - guess
    gap.sale.takings.push(...takings)
    gap.qty -= filled
    gap.value -= guess
    qty -= filled
    value -= cost
    if (!gap.qty) missing.shift()
  }
  holding.value += value
}

/** Takes up to so many pieces, oldest first. */
function runDown(batches: Batch[], qty: number): Taking[] {
  const takings: Taking[] = []
  let left = qty
  for (const batch of batches) {
    if (!left) break
    if (!batch.qty) continue
    const taken = Math.min(left, batch.qty)
    const value = partOf(batch.value, taken, batch.qty)
    batch.qty -= taken
    batch.value -= value
    left -= taken
    takings.push({ batch: batch.id, qty: taken, value })
  }
  return takings
}

/**
 * After a change from `avg` to `fifo` the batches' own prices no longer add up to the value in the books. That value is
 * spread over them before the next move, so the change books nothing and needs no word from the settings.
 */
function levelBatches({ batches, value }: Holding) {
  const open = batches.filter((batch) => batch.qty > 0)
  const own = sumOf(open, (batch) => batch.value)
  if (own === value || !open.length) return
  const parts = splitByWeight(
    value,
    open.map((batch) => (own ? batch.value : batch.qty)),
  )
  for (const [index, batch] of open.entries()) batch.value = parts[index]!
}

/** To the nearest ten rupees. */
export const priceByMarkup = (cost: Paisa, percent: number): Paisa =>
  Math.round((cost * (100 + percent)) / 100_000) * 1000
