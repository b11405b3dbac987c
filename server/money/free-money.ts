import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import type { SetOff } from './set-offs.ts'

/** An open amount on a khata: money that is allocated to no bill, or what a document still owes after its allocations. */
export interface OpenAmount {
  id: string
  /**
   * Free money automatically pays a `charge` (a repair, a lab's charge) and a `credit` (left by a return), but never a `bill`.
   */
  kind: 'payment' | 'lending' | 'bill' | 'charge' | 'credit'
  /** `in`: money that the shop received or is owed. `out`: money that the shop paid or owes. */
  direction: Direction
  paisa: Paisa
  /** The day and timestamp from which the amount exists, as text that sorts by time. */
  began?: string
  /** The agreed due date of a bill, an installment or len-den. Nobody owes the amount before that day. */
  due_on?: Day | null
}

const isDueLater = ({ due_on }: OpenAmount, day: Day) => due_on != null && due_on > day

/**
 * Sorts amounts in the order in which money pays them: what is due by `day`, oldest first, then what is due later, by due date.
 */
function dueFirst<Item extends OpenAmount>(items: Item[], day: Day): Item[] {
  const sortKeyOf = (item: OpenAmount) => `${isDueLater(item, day) ? item.due_on : ''} ${item.began}`
  return items.toSorted((a, b) => Number(sortKeyOf(a) > sortKeyOf(b)) - Number(sortKeyOf(a) < sortKeyOf(b)))
}

export interface Cover {
  document_id: string
  payment_id: string
  amount_paisa: Paisa
}

const opposite = (direction: Direction): Direction => (direction === 'in' ? 'out' : 'in')

/**
 * Replays one party's khata in chronological order to find out what its free money has paid. A payment first pays charges, such
 * as repairs. The rest pays back len-den and advances, except for the amount that open bills still need.
 */
export function replayFreeMoney(oldestFirst: OpenAmount[]) {
  const sides = { in: newSide(), out: newSide() }
  const covers: Cover[] = []
  /** Repaid len-den, with the payment that repaid it. */
  const repaid: { lending_id: string; payment_id: string; amount_paisa: Paisa }[] = []
  /** Pairs with equal amounts: an advance that was paid back, then the payment that paid it back. */
  const refunded: OpenAmount[] = []

  const cover = (charge: OpenAmount, payment: OpenAmount, amount_paisa: Paisa) =>
    covers.push({ document_id: charge.id, payment_id: payment.id, amount_paisa })

  const repayLendings = (item: OpenAmount, side: Side) => {
    offset(item, dueFirst(side.lendings, item.began?.slice(0, 10) ?? ''), (lending, amount_paisa) =>
      repaid.push({ lending_id: lending.id, payment_id: item.id, amount_paisa }),
    )
    side.lendings = side.lendings.filter((lending) => lending.paisa)
  }

  for (const item of oldestFirst.map((open) => ({ ...open }))) {
    const own = sides[item.direction]
    const other = sides[opposite(item.direction)]
    if (item.kind === 'bill') own.billed += item.paisa
    else if (item.kind === 'charge' || item.kind === 'credit') {
      offset(item, own.advances, (payment, paisa) => cover(item, payment, paisa))
      if (item.paisa) own.charges.push(item)
    } else if (item.kind === 'lending') {
      repayLendings(item, other)
      if (item.paisa) own.lendings.push(item)
    } else {
      offset(item, own.charges, (charge, paisa) => cover(charge, item, paisa))
      const forBills = own.billed && Math.min(item.paisa, Math.max(0, own.billed - total(own.advances)))
      item.paisa -= forBills
      repayLendings(item, other)
      offset(item, other.advances, (advance, paisa) =>
        refunded.push({ ...advance, paisa }, { ...item, paisa }),
      )
      item.paisa += forBills
      if (item.paisa) own.advances.push(item)
    }
  }

  const byId = (items: OpenAmount[]) => new Map(items.map(({ id, paisa }) => [id, paisa]))
  return {
    covers,
    repaid,
    /** What is still open of each len-den entry, by payment id. */
    lendings: byId([...sides.in.lendings, ...sides.out.lendings]),
    /** How much of each payment is left as an advance, by payment id. Len-den is not included. */
    advances: byId([...sides.in.advances, ...sides.out.advances]),
    refunded,
  }
}

export interface CreditUse {
  document_id: string
  credit_id: string
  amount_paisa: Paisa
}

/**
 * Plans which of a party's credits pay which of its bills and charges. `earlierCovers`: the payments that have already paid back
 * credits.
 */
export function planCredits(oldestFirst: OpenAmount[], covers: Cover[], day: Day, earlierCovers: Cover[]) {
  const open = oldestFirst.map((item) => ({ ...item }))
  const byId = new Map(open.map((item) => [item.id, item]))
  const keyOf = ({ document_id, payment_id }: Cover) => `${document_id} ${payment_id}`
  const before = new Map(earlierCovers.map((cover) => [keyOf(cover), cover.amount_paisa]))
  /**
   * The parts of credits that a later payment pays back. Before it does, they pay the party's documents that are older than this
   * payment.
   */
  const contested: (OpenAmount & { cash?: OpenAmount })[] = []
  for (const cover of covers) {
    const [paid, cash] = [byId.get(cover.document_id)!, byId.get(cover.payment_id)!]
    paid.paisa -= cover.amount_paisa
    const paisa = cover.amount_paisa - (before.get(keyOf(cover)) ?? 0)
    if (paid.kind === 'credit' && paisa > 0 && isAfter(cash, paid)) contested.push({ ...paid, paisa, cash })
  }
  const items = dueFirst(
    open.filter(({ paisa }) => paisa > 0),
    day,
  )
  const uses: CreditUse[] = []
  const credits: typeof contested = items.filter(({ kind }) => kind === 'credit')
  for (const credit of [...credits, ...contested]) {
    const owed = items.filter(
      (item) =>
        (item.kind === 'bill' || item.kind === 'charge') &&
        item.direction !== credit.direction &&
        item.paisa > 0 &&
        (!credit.cash || isAfter(credit.cash, item)),
    )
    offset(credit, owed, (bill, amount_paisa) =>
      uses.push({ document_id: bill.id, credit_id: credit.id, amount_paisa }),
    )
  }
  return uses
}

const isAfter = (one: OpenAmount, other: OpenAmount) => (one.began ?? '') > (other.began ?? '')

/** Chooses the bills for a payment if the user chose none. Bills that are already due come first. */
export function planPayment(
  oldestFirst: OpenAmount[],
  { direction, paisa }: Pick<OpenAmount, 'direction' | 'paisa'>,
  day: Day,
) {
  const items = new Map(oldestFirst.map((item) => [item.id, item]))
  // Add a huge payment as a trial, to see what free money would pay automatically.
  const money: OpenAmount = {
    id: 'new',
    kind: 'payment',
    direction,
    paisa: Number.MAX_SAFE_INTEGER,
    began: '~',
  }
  const { covers, repaid, refunded } = replayFreeMoney([...oldestFirst, money])
  const automatic: OpenAmount[] = [
    ...covers.map((part) => ({ ...money, id: part.payment_id, paisa: part.amount_paisa })),
    ...repaid.map((part) => {
      const { due_on = null } = items.get(part.lending_id)!
      return { ...money, id: part.payment_id, paisa: part.amount_paisa, due_on }
    }),
    ...refunded,
  ].filter(({ id }) => id === money.id)

  let left = paisa
  return dueFirst([...openBillsOf(oldestFirst, direction), ...automatic], day).flatMap((claim) => {
    const amount_paisa = Math.min(left, claim.paisa)
    left -= amount_paisa
    return claim.kind === 'bill' && amount_paisa ? [{ document_id: claim.id, amount_paisa }] : []
  })
}

const openBillsOf = (items: OpenAmount[], direction: Direction) =>
  items.filter((item) => item.kind === 'bill' && item.direction === direction && item.paisa > 0)

export interface Adjustments {
  /** Free money that pays bills: `in` those of the party, `out` those of the shop. */
  in: Cover[]
  out: Cover[]
  /** What the party owes, paid with what the shop owes the party. */
  setOffs: SetOff[]
}

/**
 * Plans which free money and which debts of the shop pay a party's open bills. `usesLending`: whether money that was lent or
 * borrowed pays bills, too.
 */
export function planAdjustments(
  oldestFirst: OpenAmount[],
  day: Day,
  { usesLending }: { usesLending: boolean },
): Adjustments {
  const items = oldestFirst.map((item) => ({ ...item }))
  const plan: Adjustments = { in: [], out: [], setOffs: [] }
  const byId = new Map(items.map((item) => [item.id, item]))

  const pay = (direction: Direction, money: OpenAmount[]) => {
    const open = dueFirst(openBillsOf(items, direction), day)
    for (const part of money.filter((item) => item.direction === direction)) {
      offset({ ...part }, open, (bill, paisa) => {
        plan[direction].push({ document_id: bill.id, payment_id: part.id, amount_paisa: paisa })
        byId.get(part.id)!.paisa -= paisa
      })
    }
  }

  // Paying one bill can free money for others, so repeat until nothing changes. Stop after 200 passes, because in rare cases each
  // pass moves only one rupee.
  let covers: Cover[] = []
  for (let planned = -1, pass = 0; planned < plan.in.length + plan.out.length && pass < 200; pass++) {
    planned = plan.in.length + plan.out.length
    const replayed = replayFreeMoney(items)
    covers = replayed.covers
    const free = items.map((item) => ({
      ...item,
      paisa: (usesLending && replayed.lendings.get(item.id)) || replayed.advances.get(item.id) || 0,
    }))
    for (const direction of directions) pay(direction, free)
  }

  for (const { document_id, amount_paisa } of covers) byId.get(document_id)!.paisa -= amount_paisa
  const unpaid = dueFirst(items, day).filter(({ kind, paisa }) => /bill|charge/.test(kind) && paisa > 0)
  const receivables = unpaid.filter(({ direction }) => direction === 'in')
  for (const payable of unpaid.filter(({ direction }) => direction === 'out'))
    offset(payable, receivables, (receivable, amount_paisa) =>
      plan.setOffs.push({ receivable_id: receivable.id, payable_id: payable.id, amount_paisa }),
    )
  return plan
}

const directions = ['in', 'out'] as const

type Side = ReturnType<typeof newSide>
const newSide = () => ({
  billed: 0,
  charges: [] as OpenAmount[],
  lendings: [] as OpenAmount[],
  advances: [] as OpenAmount[],
})

const total = (items: OpenAmount[]) => sumOf(items, ({ paisa }) => paisa)

/** Offsets `item` against the amounts in `queue`, oldest first. An amount that is used up leaves the queue. */
function offset(
  item: OpenAmount,
  queue: OpenAmount[],
  onMatch?: (match: OpenAmount, paisa: Paisa) => unknown,
) {
  while (item.paisa > 0 && queue[0]) {
    const match = queue[0]
    const paisa = Math.min(item.paisa, match.paisa)
    item.paisa -= paisa
    match.paisa -= paisa
    onMatch?.(match, paisa)
    if (match.paisa === 0) queue.shift()
  }
}
