import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'

/** Money that is set against no bill, or what a document still owes, as far as no payment names it. */
export interface Open {
  id: string
  /** Free money lowers a `charge` (a repair, a lab's charge) and a `credit` (of a return) by itself. */
  kind: 'payment' | 'loan' | 'bill' | 'charge' | 'credit'
  /** Of money the way it went, of a document the way of the money that pays it. */
  direction: Direction
  paisa: Paisa
}

export interface Cover {
  document_id: string
  payment_id: string
  amount_paisa: Paisa
}

const opposite = (direction: Direction): Direction => (direction === 'in' ? 'out' : 'in')

/**
 * What has become of one party's free money. It is followed in the order in which things happened, so that nothing is
 * closed by money that came before it, and what was closed stays so when a new bill is made.
 *
 * Len-den cancels len-den of the other way. A plain payment lowers charges; then waits for open bills, as far as they can
 * take it; then brings back loans, and then advances, that went the other way. The rest is an advance.
 */
export function followFreeMoney(oldestFirst: Open[]) {
  const sides = { in: newSide(), out: newSide() }
  const covers: Cover[] = []
  /** Len-den that came back, by which money. */
  const returned: { loan_id: string; payment_id: string; amount_paisa: Paisa }[] = []
  /** Advances that went back, and the money by which they did: as much each way. */
  const givenBack: Open[] = []

  const cover = (charge: Open, payment: Open, amount_paisa: Paisa) =>
    covers.push({ document_id: charge.id, payment_id: payment.id, amount_paisa })

  const bringBack = (item: Open, loans: Open[]) =>
    cancel(item, loans, (loan, amount_paisa) =>
      returned.push({ loan_id: loan.id, payment_id: item.id, amount_paisa }),
    )

  for (const item of oldestFirst.map((open) => ({ ...open }))) {
    const own = sides[item.direction]
    const other = sides[opposite(item.direction)]
    if (item.kind === 'bill') own.billed += item.paisa
    else if (item.kind === 'charge' || item.kind === 'credit') {
      cancel(item, own.advances, (payment, paisa) => cover(item, payment, paisa))
      if (item.paisa) own.charges.push(item)
    } else if (item.kind === 'loan') {
      bringBack(item, other.loans)
      if (item.paisa) own.loans.push(item)
    } else {
      cancel(item, own.charges, (charge, paisa) => cover(charge, item, paisa))
      const forBills = own.billed && Math.min(item.paisa, Math.max(0, own.billed - total(own.advances)))
      item.paisa -= forBills
      bringBack(item, other.loans)
      cancel(item, other.advances, (advance, paisa) =>
        givenBack.push({ ...advance, paisa }, { ...item, paisa }),
      )
      item.paisa += forBills
      if (item.paisa) own.advances.push(item)
    }
  }

  const byId = (items: Open[]) => new Map(items.map(({ id, paisa }) => [id, paisa]))
  return {
    covers,
    returned,
    /** The len-den that is still open. */
    loans: byId([...sides.in.loans, ...sides.out.loans]),
    /** What plain payments have left as an advance. */
    advances: byId([...sides.in.advances, ...sides.out.advances]),
    givenBack,
  }
}

/** The credit of one document pays another. */
export interface CreditUse {
  document_id: string
  credit_id: string
  amount_paisa: Paisa
}

/** What is left of a credit pays the party's other documents, the oldest first: no bill is open for more than he owes on them all. */
export function planCredits(oldestFirst: Open[], covers: Cover[]) {
  const open = new Map(oldestFirst.map((item) => [item.id, { ...item }]))
  for (const { document_id, amount_paisa } of covers) open.get(document_id)!.paisa -= amount_paisa
  const items = [...open.values()].filter(({ paisa }) => paisa > 0)
  const uses: CreditUse[] = []
  for (const credit of items.filter(({ kind }) => kind === 'credit')) {
    const owed = items.filter(
      (item) =>
        (item.kind === 'bill' || item.kind === 'charge') &&
        item.direction !== credit.direction &&
        item.paisa > 0,
    )
    cancel(credit, owed, (bill, amount_paisa) =>
      uses.push({ document_id: bill.id, credit_id: credit.id, amount_paisa }),
    )
  }
  return uses
}

/** What a new charge of that side finds on the khata: the money and credits that pay it by themselves. */
export function findAhead(oldestFirst: Open[], direction: Direction): Paisa {
  const items: Open[] = [
    ...oldestFirst,
    { id: 'new', kind: 'charge', direction, paisa: Number.MAX_SAFE_INTEGER },
  ]
  const { covers } = followFreeMoney(items)
  const paid = [...covers, ...planCredits(items, covers)].filter(({ document_id }) => document_id === 'new')
  return sumOf(paid, ({ amount_paisa }) => amount_paisa)
}

/**
 * Which free money pays which bills when it is adjusted: the oldest money the first bill. An advance that was given back pays
 * none, unless the money that went back pays one on its side.
 */
export function planAdjusting(oldestFirst: Open[]) {
  const items = new Map(oldestFirst.map((item) => [item.id, { ...item }]))
  const plan = { in: [] as Cover[], out: [] as Cover[] }
  const billsOf = (direction: Direction) =>
    [...items.values()].filter(
      (item) => item.kind === 'bill' && item.direction === direction && item.paisa > 0,
    )

  const pay = (direction: Direction, money: Open[], most = Number.POSITIVE_INFINITY) => {
    const open = billsOf(direction)
    let left = most
    for (const part of money.filter((item) => item.direction === direction)) {
      cancel({ ...part, paisa: Math.min(part.paisa, left) }, open, (bill, paisa) => {
        plan[direction].push({ document_id: bill.id, payment_id: part.id, amount_paisa: paisa })
        items.get(part.id)!.paisa -= paisa
        left -= paisa
      })
    }
  }

  // A bill that is paid lets go of other money that waited for it: again, until a second press would find nothing.
  for (let planned = -1; planned < plan.in.length + plan.out.length; ) {
    planned = plan.in.length + plan.out.length
    const { loans, advances, givenBack } = followFreeMoney([...items.values()])
    const free = [...items.values()].map((item) => ({
      ...item,
      paisa: loans.get(item.id) ?? advances.get(item.id) ?? 0,
    }))
    for (const direction of directions) pay(direction, free)
    const bothWays = Math.min(total(billsOf('in')), total(billsOf('out')))
    for (const direction of directions) pay(direction, givenBack, bothWays)
  }
  return plan
}

const directions = ['in', 'out'] as const

const newSide = () => ({ billed: 0, charges: [] as Open[], loans: [] as Open[], advances: [] as Open[] })

const total = (items: Open[]) => sumOf(items, ({ paisa }) => paisa)

/** Uses up `item` on those who wait, the oldest first. Who has had all of his leaves the queue. */
function cancel(item: Open, queue: Open[], tell?: (met: Open, paisa: Paisa) => unknown) {
  while (item.paisa > 0 && queue[0]) {
    const met = queue[0]
    const paisa = Math.min(item.paisa, met.paisa)
    item.paisa -= paisa
    met.paisa -= paisa
    tell?.(met, paisa)
    if (met.paisa === 0) queue.shift()
  }
}
