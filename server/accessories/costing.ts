import { type Paisa, splitByWeight, sumOf } from '../../contract/money.ts'

/* Calculates the cost of an item's pieces as they come and go, without using the database. */

export interface Holding {
  /** Negative if more pieces were sold than the shop had. All batches are empty then. */
  qty: number
  /** The value in the books. With the method `avg`, it can differ from the sum of the batches. */
  value: Paisa
  /** The average cost of one piece. It is kept when no pieces are left. */
  average: Paisa
  /** The batches of the item, the oldest first. */
  batches: Batch[]
}

export interface Batch {
  id: string
  qty: number
  value: Paisa
}

/** Pieces taken from one batch, at the price of that batch. `batch` is null for pieces that were sold before they were bought. */
export interface Taking {
  batch: string | null
  qty: number
  value: Paisa
}

export type Valuation = 'avg' | 'fifo'

/** The cost of some pieces, and their batches. */
export interface Pieces {
  value: Paisa
  takings: Taking[]
}

/** One movement of an item. Positive `qty`: pieces come in. Negative: they leave. */
export interface Step {
  id: string
  qty: number
  /** The method that was in use at the time of this movement. */
  valuation: Valuation
  /** For a return: the id of the movement with which the pieces were sold or bought. `null`: not a return. */
  returns: string | null
  /** The cost and the batches of the pieces, if they can't be calculated from earlier steps. */
  pieces?: Pieces
}

/** Pieces that were sold before their purchase was entered. Until then, their cost is estimated. */
interface Missing {
  qty: number
  value: Paisa
  sale: Pieces
}

/** Calculates an item's count and value by repeating its movements in order. `costOf` returns the cost of one movement. */
export function replaySteps<Item extends Holding>(stood: Item, steps: Step[]) {
  const holding = structuredClone(stood)
  const missing: Missing[] = []
  if (holding.qty < 0)
    missing.push({ qty: -holding.qty, value: -holding.value, sale: { value: 0, takings: [] } })
  const lived = new Map<string, Pieces>()
  for (const { id, qty, valuation, returns, pieces } of steps) {
    // A negative value is the estimated cost of pieces that were sold before their purchase was entered. `missing` contains this
    // cost already, so continue from 0.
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

/**
 * Takes pieces out of their batches, and returns their cost. `bought`: only if the pieces go back to their supplier, what came in
 * with the purchase.
 */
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
    // Pieces go back to the supplier at their purchase cost, unless that would leave the remaining pieces without a value.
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

/** Adds pieces to their batches. If the shop has sold more pieces than it had, the new ones fill that gap first. */
function putIn(holding: Holding, came: Pieces, valuation: Valuation, missing: Missing[]) {
  let { value } = came
  // If these pieces were sold before their purchase was entered, they were counted as missing. Now the customer has returned
  // them.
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

/** Takes up to `qty` pieces from the batches, the oldest first. */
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
 * Adjusts the values of the batches, so that they add up to the item's value in the books. The two differ after the shop has
 * changed its method from `avg` to `fifo`.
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

/** Returns a sale price: the cost plus a percentage, rounded to ten rupees. */
export const priceByMarkup = (cost: Paisa, percent: number): Paisa =>
  Math.round((cost * (100 + percent)) / 100_000) * 1000
