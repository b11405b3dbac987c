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

/** Pieces taken from one batch, at the cost of that batch. `batch` is null for pieces that were sold before they were bought. */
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
interface Shortfall {
  qty: number
  value: Paisa
  sale: Pieces
}

/** Calculates an item's count and value by repeating its movements in order. `costOf` returns the cost of one movement. */
export function replaySteps<Item extends Holding>(initialHolding: Item, steps: Step[]) {
  const holding = structuredClone(initialHolding)
  const shortfalls: Shortfall[] = []
  if (holding.qty < 0)
    shortfalls.push({ qty: -holding.qty, value: -holding.value, sale: { value: 0, takings: [] } })
  const piecesByStep = new Map<string, Pieces>()
  for (const { id, qty, valuation, returns, pieces } of steps) {
    // A negative value is the estimated cost of pieces that were sold before their purchase was entered. `shortfalls` contains
    // this cost already, so continue from 0.
    holding.value = Math.max(0, holding.value)
    if (valuation === 'fifo') alignBatchValues(holding)
    const knownPieces = (returns && piecesByStep.get(returns)) || pieces
    if (qty > 0) addPieces(holding, knownPieces!, valuation, shortfalls)
    piecesByStep.set(
      id,
      qty > 0 ? knownPieces! : removePieces(holding, -qty, valuation, shortfalls, knownPieces),
    )
    if (holding.qty > 0) holding.average = Math.round(holding.value / holding.qty)
    else holding.value = 0 - sumOf(shortfalls, (shortfall) => shortfall.value)
  }
  return { holding, costOf: (id: string) => piecesByStep.get(id)?.value }
}

const proportionalValue = (value: Paisa, qty: number, totalQty: number) =>
  qty >= totalQty ? value : Math.round((value * qty) / totalQty)

/**
 * Takes pieces out of their batches, and returns their cost. `purchasedPieces`: only if the pieces go back to their supplier,
 * what came in with the purchase.
 */
function removePieces(
  holding: Holding,
  qty: number,
  valuation: Valuation,
  shortfalls: Shortfall[],
  purchasedPieces?: Pieces,
): Pieces {
  const availableQty = Math.min(qty, Math.max(0, holding.qty))
  const purchaseBatches = holding.batches.filter(({ id }) =>
    purchasedPieces?.takings.some(({ batch }) => batch === id),
  )
  const takings = takeFromBatches(purchaseBatches, availableQty)
  const qtyFromOtherBatches = availableQty - sumOf(takings, (taking) => taking.qty)
  takings.push(...takeFromBatches(holding.batches, qtyFromOtherBatches))
  const costByBatches = holding.value - sumOf(holding.batches, (batch) => batch.value)
  // Pieces go back to the supplier at their purchase cost, unless that would leave the remaining pieces without a value.
  const usesPurchaseCost =
    purchasedPieces &&
    holding.qty > qty &&
    holding.value > purchasedPieces.value &&
    (valuation === 'avg' || !qtyFromOtherBatches)
  const value = usesPurchaseCost
    ? purchasedPieces.value
    : purchasedPieces || valuation === 'fifo'
      ? costByBatches
      : proportionalValue(holding.value, availableQty, holding.qty)
  holding.qty -= qty
  holding.value -= value
  const sale = { value, takings }
  if (qty > availableQty) {
    const estimatedCost = (qty - availableQty) * holding.average
    sale.value += estimatedCost
    shortfalls.push({ qty: qty - availableQty, value: estimatedCost, sale })
  }
  return sale
}

/** Adds pieces to their batches. If the shop has sold more pieces than it had, the new ones fill that gap first. */
function addPieces(holding: Holding, newPieces: Pieces, valuation: Valuation, shortfalls: Shortfall[]) {
  let { value } = newPieces
  // If these pieces were sold before their purchase was entered, they were counted as missing. Now the customer has returned
  // them.
  for (const shortfall of shortfalls.filter(({ sale }) => sale === newPieces)) {
    shortfalls.splice(shortfalls.indexOf(shortfall), 1)
    holding.qty += shortfall.qty
    value -= shortfall.value
  }
  let qty = sumOf(newPieces.takings, (taking) => taking.qty)
  for (const taking of newPieces.takings) {
    const batch = holding.batches.find(({ id }) => id === taking.batch)!
    batch.qty += taking.qty
    batch.value += taking.value
  }
  holding.qty += qty
  if (shortfalls.length && qty) {
    holding.average = Math.round(value / qty)
    if (valuation === 'fifo') alignBatchValues({ ...holding, value })
  }
  while (qty && shortfalls.length) {
    const [shortfall] = shortfalls as [Shortfall]
    const filledQty = Math.min(qty, shortfall.qty)
    const takings = takeFromBatches(holding.batches, filledQty)
    const cost =
      valuation === 'fifo'
        ? sumOf(takings, (taking) => taking.value)
        : proportionalValue(value, filledQty, qty)
    const estimatedCost = proportionalValue(shortfall.value, filledQty, shortfall.qty)
    shortfall.sale.value += cost - estimatedCost
    shortfall.sale.takings.push(...takings)
    shortfall.qty -= filledQty
    shortfall.value -= estimatedCost
    qty -= filledQty
    value -= cost
    if (!shortfall.qty) shortfalls.shift()
  }
  holding.value += value
}

/** Takes up to `qty` pieces from the batches, the oldest first. */
function takeFromBatches(batches: Batch[], qty: number): Taking[] {
  const takings: Taking[] = []
  let remainingQty = qty
  for (const batch of batches) {
    if (!remainingQty) break
    if (!batch.qty) continue
    const takenQty = Math.min(remainingQty, batch.qty)
    const value = proportionalValue(batch.value, takenQty, batch.qty)
    batch.qty -= takenQty
    batch.value -= value
    remainingQty -= takenQty
    takings.push({ batch: batch.id, qty: takenQty, value })
  }
  return takings
}

/**
 * Adjusts the values of the batches, so that they add up to the item's value in the books. The two differ after the shop has
 * changed its method from `avg` to `fifo`.
 */
function alignBatchValues({ batches, value }: Holding) {
  const openBatches = batches.filter((batch) => batch.qty > 0)
  const batchTotal = sumOf(openBatches, (batch) => batch.value)
  if (batchTotal === value || !openBatches.length) return
  const newValues = splitByWeight(
    value,
    openBatches.map((batch) => (batchTotal ? batch.value : batch.qty)),
  )
  for (const [index, batch] of openBatches.entries()) batch.value = newValues[index]!
}

/** Returns a sale price: the cost plus a percentage, rounded to ten rupees. */
export const priceByMarkup = (cost: Paisa, percent: number): Paisa =>
  Math.round((cost * (100 + percent)) / 100_000) * 1000
