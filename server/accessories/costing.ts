import { type Paisa, spread, sumOf } from '../../contract/money.ts'

/*
 * What pieces of an item cost as they come and go. Nothing here touches the database: each function changes the holding
 * that it is given, and `moves.ts` saves it.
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
  /** How many it began with: it never holds more. */
  size: number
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

const partOf = (value: Paisa, qty: number, of: number) => (qty >= of ? value : Math.round((value * qty) / of))

/** Pieces leave, and this tells at what cost. The last one takes all the value that is left. */
export function takeOut(holding: Holding, qty: number, valuation: Valuation) {
  const there = Math.min(qty, Math.max(0, holding.qty))
  const takings = runDown(holding.batches, there)
  const cost =
    valuation === 'fifo'
      ? sumOf(takings, (taking) => taking.value)
      : there && partOf(holding.value, there, holding.qty)
  const missing = { batch: null, qty: qty - there, value: (qty - there) * holding.average }
  if (missing.qty) takings.push(missing)
  settle(holding, holding.qty - qty, holding.value - cost - missing.value)
  return { value: cost + missing.value, takings }
}

/**
 * Pieces come into these batches, new or back, and are booked at `value`. Those that make up for pieces sold past zero
 * are gone at once. Answers how much more those really cost than was guessed when they were sold.
 */
export function putIn(holding: Holding, value: Paisa, takings: Taking[]): Paisa {
  const qty = sumOf(takings, (taking) => taking.qty)
  for (const taking of takings) {
    const batch = holding.batches.find(({ id }) => id === taking.batch)!
    batch.qty += taking.qty
    batch.value += taking.value
  }
  const owed = Math.max(0, -holding.qty)
  const booked = holding.value + value
  if (!owed) settle(holding, holding.qty + qty, booked)
  else {
    runDown(holding.batches, Math.min(owed, qty))
    holding.average = Math.round(value / qty)
    settle(
      holding,
      qty - owed,
      qty > owed ? partOf(value, qty - owed, qty) : -partOf(-holding.value, owed - qty, owed),
    )
  }
  return booked - holding.value
}

/**
 * Pieces come back that left at `value`, and with them what the item `lost` beside it when they did. Those that were sold
 * past zero come first and only fill their own gap: the others stay in their batches. Answers the difference, as `putIn`.
 */
export function putBack(
  holding: Holding,
  value: Paisa,
  lost: Paisa,
  unbatched: Taking[],
  batched: Taking[],
): Paisa {
  const booked = holding.value + value
  const ofUnbatched = sumOf(unbatched, (taking) => taking.value)
  if (unbatched.length) putIn(holding, ofUnbatched, unbatched)
  if (batched.length)
    putIn(holding, Math.max(value + lost - ofUnbatched, -Math.max(0, holding.value)), batched)
  return booked - holding.value
}

/** How an item stood, and what has moved since. Pieces that leave without a value cost what they do at the average. */
export interface Past {
  qty: number
  value: Paisa
  since: Pieces[]
}
type Pieces = { qty: number; value: Paisa | null }

/**
 * How much more the pieces there are worth today because these came at the end of that past, before all that has moved since. It is
 * not their own value: what has left took a part of their cost along.
 */
export const shareLeft = (past: Past, came: Pieces): Paisa =>
  worthAfter(past, [came, ...past.since]) - worthAfter(past, past.since)

function worthAfter({ qty, value }: Past, moves: Pieces[]): Paisa {
  let [left, worth] = [qty, value]
  for (const move of moves) {
    worth += move.value ?? -partOf(worth, -move.qty, left)
    left += move.qty
  }
  return worth
}

/** Takes off what the pieces there are worth too much. */
export const lower = (holding: Holding, by: Paisa) => settle(holding, holding.qty, holding.value - by)

/**
 * The pieces that came with these takings leave again at the `value` they were booked at, and with it what the item `lost`
 * when they came: out of their own batches as far as those still hold them. `difference` is what the rest must lose for its
 * value to be sound, as when none is left.
 */
export function takeBack(holding: Holding, value: Paisa, lost: Paisa, came: Taking[], valuation: Valuation) {
  const booked = holding.value - value
  const wanted = sumOf(came, (taking) => taking.qty)
  const takings = came.flatMap((taking) => {
    const batch = holding.batches.find(({ id }) => id === taking.batch)
    if (!batch) return []
    if (batch.qty <= taking.qty || batch.value < taking.value) return runDown([batch], taking.qty)
    // At the price that they came with, which need not be that of the others in the batch.
    batch.qty -= taking.qty
    batch.value -= taking.value
    return [taking]
  })
  const elsewhere = wanted - sumOf(takings, (taking) => taking.qty)
  takings.push(...runDown(holding.batches, elsewhere))
  const missing = wanted - sumOf(takings, (taking) => taking.qty)
  if (missing) takings.push({ batch: null, qty: missing, value: partOf(value, missing, wanted) })

  const qty = holding.qty - wanted
  const ofBatches = sumOf(holding.batches, (batch) => batch.value)
  const ofRest = booked + lost
  if (qty < 0) settle(holding, qty, Math.min(0, holding.value) - partOf(value, missing, wanted))
  else settle(holding, qty, qty > 0 && (valuation === 'avg' || !elsewhere) && ofRest > 0 ? ofRest : ofBatches)
  return { takings, difference: booked - holding.value }
}

function settle(holding: Holding, qty: number, value: Paisa) {
  Object.assign(holding, { qty, value: value || 0 })
  if (qty > 0) holding.average = Math.round(value / qty)
}

/** Takes up to so many pieces, oldest first. */
function runDown(batches: Batch[], qty: number): Taking[] {
  let left = qty
  return batches.flatMap((batch) => {
    const taken = Math.min(left, batch.qty)
    if (!taken) return []
    const value = partOf(batch.value, taken, batch.qty)
    batch.qty -= taken
    batch.value -= value
    left -= taken
    return [{ batch: batch.id, qty: taken, value }]
  })
}

/**
 * After a change from `avg` to `fifo` the batches' own prices no longer add up to the value in the books. That value is
 * spread over them before the next move, so the change books nothing and needs no word from the settings.
 */
export function levelBatches({ batches, value }: Holding) {
  const open = batches.filter((batch) => batch.qty > 0)
  const own = sumOf(open, (batch) => batch.value)
  if (own === value || !open.length) return
  const parts = spread(
    value,
    open.map((batch) => (own ? batch.value : batch.qty)),
  )
  for (const [index, batch] of open.entries()) batch.value = parts[index]!
}

/** To the nearest ten rupees. */
export const priceByMarkup = (cost: Paisa, percent: number): Paisa =>
  Math.round((cost * (100 + percent)) / 100_000) * 1000
