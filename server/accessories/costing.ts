import { type Paisa, splitByWeight, sumOf } from '../../contract/money.ts'

/* Calculates the cost of an item's pieces as they come and go, without using the database. */

export interface ItemStock {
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

/**
 * Pieces that a movement added to one batch or took from it, at the cost of that batch. `batch` is null for pieces that were sold
 * before they were bought.
 */
export interface BatchPieces {
  batch: string | null
  qty: number
  value: Paisa
}

export type Valuation = 'avg' | 'fifo'

/** The cost of some pieces, and their batches. */
export interface Pieces {
  value: Paisa
  pieces_by_batch: BatchPieces[]
}

/** One movement of an item. Positive `qty`: pieces come in. Negative: they leave. */
export interface Step {
  id: string
  qty: number
  /** The method that was in use at the time of this movement. */
  valuation: Valuation
  /** For a return: the id of the movement with which the pieces were sold or bought. `null`: not a return. */
  returnedStepId: string | null
  /** The cost and the batches of the pieces, if they can't be calculated from earlier steps. */
  pieces?: Pieces
}

/** Pieces that were sold before their purchase was entered. Until then, their cost is estimated. */
interface Shortfall {
  qty: number
  value: Paisa
  soldPieces: Pieces
}

/** Calculates an item's count and value by repeating its movements in order. `costOf` returns the cost of one movement. */
export function replaySteps<Item extends ItemStock>(initialStock: Item, steps: Step[]) {
  const itemStock = structuredClone(initialStock)
  const shortfalls: Shortfall[] = []
  if (itemStock.qty < 0)
    shortfalls.push({
      qty: -itemStock.qty,
      value: -itemStock.value,
      soldPieces: { value: 0, pieces_by_batch: [] },
    })
  const piecesByStep = new Map<string, Pieces>()
  for (const { id, qty, valuation, returnedStepId, pieces } of steps) {
    // A negative value is the estimated cost of pieces that were sold before their purchase was entered. `shortfalls` contains
    // this cost already, so continue from 0.
    itemStock.value = Math.max(0, itemStock.value)
    if (valuation === 'fifo') alignBatchValues(itemStock)
    const recordedPieces = (returnedStepId && piecesByStep.get(returnedStepId)) || pieces
    if (qty > 0) addPieces(itemStock, recordedPieces!, valuation, shortfalls)
    piecesByStep.set(
      id,
      qty > 0
        ? recordedPieces!
        : removePieces(itemStock, -qty, valuation, shortfalls, recordedPieces, returnedStepId !== null),
    )
    if (itemStock.qty > 0) itemStock.average = Math.round(itemStock.value / itemStock.qty)
    else itemStock.value = 0 - sumOf(shortfalls, (shortfall) => shortfall.value)
  }
  return { itemStock, costOf: (id: string) => piecesByStep.get(id)?.value }
}

/**
 * How far a correction or a return may move the cost of an item's other pieces from their real cost. Freight that was forgotten, or
 * a purchase that was typed twice, stays below it. A zero too many in a price doesn't.
 */
export const maxCostDeviation = 0.25

const proportionalValue = (value: Paisa, qty: number, totalQty: number) =>
  qty >= totalQty ? value : Math.round((value * qty) / totalQty)

/**
 * Takes pieces out of their batches, and returns their cost. `recordedPieces`: only if the pieces go back to their supplier or have
 * gone to a branch, what came in with their purchase or was sent.
 */
function removePieces(
  itemStock: ItemStock,
  qty: number,
  valuation: Valuation,
  shortfalls: Shortfall[],
  recordedPieces?: Pieces,
  isReturn = false,
): Pieces {
  const availableQty = Math.min(qty, Math.max(0, itemStock.qty))
  const pieces_by_batch = takeFromBatches(
    itemStock.batches,
    availableQty,
    recordedPieces?.pieces_by_batch ?? [],
  )
  const qtyFromOtherBatches = availableQty - sumOf(pieces_by_batch, (part) => part.qty)
  pieces_by_batch.push(...takeFromBatches(itemStock.batches, qtyFromOtherBatches))
  const costByBatches = itemStock.value - sumOf(itemStock.batches, (batch) => batch.value)
  const costByAverage = proportionalValue(itemStock.value, availableQty, itemStock.qty)
  // Use the recorded cost, unless the few remaining pieces would then seem much cheaper or dearer than they are: sale prices can
  // follow that cost.
  const remainingValue = itemStock.value - (recordedPieces?.value ?? 0)
  const expectedRemainingValues = [itemStock.value - costByBatches, itemStock.value - costByAverage]
  const usesRecordedCost =
    recordedPieces &&
    itemStock.qty > qty &&
    remainingValue >= Math.min(...expectedRemainingValues) * (1 - maxCostDeviation) &&
    remainingValue <= Math.max(...expectedRemainingValues) * (1 + maxCostDeviation) &&
    (valuation === 'avg' || !isReturn || !qtyFromOtherBatches)
  const value = usesRecordedCost
    ? recordedPieces.value
    : recordedPieces || valuation === 'fifo'
      ? costByBatches
      : costByAverage
  itemStock.qty -= qty
  itemStock.value -= value
  const removedPieces = { value, pieces_by_batch }
  if (qty > availableQty) {
    const estimatedCost = (qty - availableQty) * itemStock.average
    removedPieces.value += estimatedCost
    shortfalls.push({ qty: qty - availableQty, value: estimatedCost, soldPieces: removedPieces })
  }
  return removedPieces
}

/** Adds pieces to their batches. If the shop has sold more pieces than it had, the new ones fill that gap first. */
function addPieces(itemStock: ItemStock, newPieces: Pieces, valuation: Valuation, shortfalls: Shortfall[]) {
  let { value: remainingValue } = newPieces
  // If these pieces were sold before their purchase was entered, they were counted as missing. Now the customer has returned
  // them.
  for (const shortfall of shortfalls.filter(({ soldPieces }) => soldPieces === newPieces)) {
    shortfalls.splice(shortfalls.indexOf(shortfall), 1)
    itemStock.qty += shortfall.qty
    remainingValue -= shortfall.value
  }
  let remainingQty = sumOf(newPieces.pieces_by_batch, (part) => part.qty)
  for (const part of newPieces.pieces_by_batch) {
    const batch = itemStock.batches.find(({ id }) => id === part.batch)!
    batch.qty += part.qty
    batch.value += part.value
  }
  itemStock.qty += remainingQty
  if (shortfalls.length && remainingQty) {
    itemStock.average = Math.round(remainingValue / remainingQty)
    if (valuation === 'fifo') alignBatchValues({ ...itemStock, value: remainingValue })
  }
  while (remainingQty && shortfalls.length) {
    const [shortfall] = shortfalls as [Shortfall]
    const filledQty = Math.min(remainingQty, shortfall.qty)
    const pieces_by_batch = takeFromBatches(itemStock.batches, filledQty)
    const cost =
      valuation === 'fifo'
        ? sumOf(pieces_by_batch, (part) => part.value)
        : proportionalValue(remainingValue, filledQty, remainingQty)
    const estimatedCost = proportionalValue(shortfall.value, filledQty, shortfall.qty)
    shortfall.soldPieces.value += cost - estimatedCost
    shortfall.soldPieces.pieces_by_batch.push(...pieces_by_batch)
    shortfall.qty -= filledQty
    shortfall.value -= estimatedCost
    remainingQty -= filledQty
    remainingValue -= cost
    if (!shortfall.qty) shortfalls.shift()
  }
  itemStock.value += remainingValue
}

/**
 * Takes up to `qty` pieces from the batches, the oldest first. With `recordedPieces`, no batch gives more than was recorded for it.
 */
function takeFromBatches(batches: Batch[], qty: number, recordedPieces?: BatchPieces[]): BatchPieces[] {
  const pieces_by_batch: BatchPieces[] = []
  let remainingQty = qty
  for (const batch of batches) {
    const recordedQty = recordedPieces?.find((part) => part.batch === batch.id)?.qty ?? 0
    const takenQty = Math.min(remainingQty, batch.qty, recordedPieces ? recordedQty : batch.qty)
    if (takenQty <= 0) continue
    const value = proportionalValue(batch.value, takenQty, batch.qty)
    batch.qty -= takenQty
    batch.value -= value
    remainingQty -= takenQty
    pieces_by_batch.push({ batch: batch.id, qty: takenQty, value })
  }
  return pieces_by_batch
}

/**
 * Adjusts the values of the batches, so that they add up to the item's value in the books. The two differ after the shop has
 * changed its method from `avg` to `fifo`.
 */
function alignBatchValues({ batches, value }: ItemStock) {
  const batchesWithPieces = batches.filter((batch) => batch.qty > 0)
  const batchTotal = sumOf(batchesWithPieces, (batch) => batch.value)
  if (batchTotal === value || !batchesWithPieces.length) return
  const newValues = splitByWeight(
    value,
    batchesWithPieces.map((batch) => (batchTotal ? batch.value : batch.qty)),
  )
  for (const [index, batch] of batchesWithPieces.entries()) batch.value = newValues[index]!
}

/** Returns a sale price: the cost plus a percentage, rounded to ten rupees. */
export const priceByMarkup = (cost: Paisa, percent: number): Paisa =>
  Math.round((cost * (100 + percent)) / 100_000) * 1000
