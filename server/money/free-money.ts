import type { Day } from '../../contract/days.ts'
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
  /** Day and moment from which it is there. */
  began?: string
  /** The day for which a bill, a due of it or len-den is promised. Until then nobody owes it. */
  due_on?: Day | null
}

const isLater = ({ due_on }: Open, day: Day) => due_on != null && due_on > day

/** The order in which money pays: what is due by that day, the oldest first, then what is promised for later, the next first. */
function dueFirst<Item extends Open>(items: Item[], day: Day): Item[] {
  const placeOf = (item: Open) => `${isLater(item, day) ? item.due_on : ''} ${item.began}`
  return items.toSorted((a, b) => Number(placeOf(a) > placeOf(b)) - Number(placeOf(a) < placeOf(b)))
}

export interface Cover {
  document_id: string
  payment_id: string
  amount_paisa: Paisa
}

const opposite = (direction: Direction): Direction => (direction === 'in' ? 'out' : 'in')

/**
 * What has become of one party's free money. It is followed in the order in which things happened, so that nothing is
 * closed by money that came before it, and what was closed stays so when a new bill is made. A promised bill happens on its day.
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

  const bringBack = (item: Open, side: Side) => {
    cancel(item, dueFirst(side.loans, item.began?.slice(0, 10) ?? ''), (loan, amount_paisa) =>
      returned.push({ loan_id: loan.id, payment_id: item.id, amount_paisa }),
    )
    side.loans = side.loans.filter((loan) => loan.paisa)
  }

  for (const item of oldestFirst.map((open) => ({ ...open }))) {
    const own = sides[item.direction]
    const other = sides[opposite(item.direction)]
    if (item.kind === 'bill') own.billed += item.paisa
    else if (item.kind === 'charge' || item.kind === 'credit') {
      cancel(item, own.advances, (payment, paisa) => cover(item, payment, paisa))
      if (item.paisa) own.charges.push(item)
    } else if (item.kind === 'loan') {
      bringBack(item, other)
      if (item.paisa) own.loans.push(item)
    } else {
      cancel(item, own.charges, (charge, paisa) => cover(charge, item, paisa))
      const forBills = own.billed && Math.min(item.paisa, Math.max(0, own.billed - total(own.advances)))
      item.paisa -= forBills
      bringBack(item, other)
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

/**
 * What is left of a credit pays the party's other documents, what is due first: no bill is open for more than he owes on them all.
 * Cash pays off a credit only as far as no such document was there when it came. What it had paid off before, `settled`, stays so.
 */
export function planCredits(oldestFirst: Open[], covers: Cover[], day: Day, settled: Cover[]) {
  const open = oldestFirst.map((item) => ({ ...item }))
  const byId = new Map(open.map((item) => [item.id, item]))
  const keyOf = ({ document_id, payment_id }: Cover) => `${document_id} ${payment_id}`
  const before = new Map(settled.map((cover) => [keyOf(cover), cover.amount_paisa]))
  /** What cash would pay off, though a document may have been there first. */
  const contested: (Open & { cash?: Open })[] = []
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
    cancel(credit, owed, (bill, amount_paisa) =>
      uses.push({ document_id: bill.id, credit_id: credit.id, amount_paisa }),
    )
  }
  return uses
}

const isAfter = (one: Open, other: Open) => (one.began ?? '') > (other.began ?? '')

/**
 * The bills that a payment pays when it names none. What is due comes first: bills, then all that free money pays by itself. Only
 * then comes what was promised for later.
 */
export function planPayment(
  oldestFirst: Open[],
  { direction, paisa }: Pick<Open, 'direction' | 'paisa'>,
  day: Day,
) {
  const items = new Map(oldestFirst.map((item) => [item.id, item]))
  // It comes after everything, and is enough for all.
  const money: Open = { id: 'new', kind: 'payment', direction, paisa: Number.MAX_SAFE_INTEGER, began: '~' }
  const { covers, returned, givenBack } = followFreeMoney([...oldestFirst, money])
  const byItself: Open[] = [
    ...covers.map((part) => ({ ...money, id: part.payment_id, paisa: part.amount_paisa })),
    ...returned.map((part) => {
      const { due_on = null } = items.get(part.loan_id)!
      return { ...money, id: part.payment_id, paisa: part.amount_paisa, due_on }
    }),
    ...givenBack,
  ].filter(({ id }) => id === money.id)

  let left = paisa
  return dueFirst([...billsOf(oldestFirst, direction), ...byItself], day).flatMap((claim) => {
    const amount_paisa = Math.min(left, claim.paisa)
    left -= amount_paisa
    return claim.kind === 'bill' && amount_paisa ? [{ document_id: claim.id, amount_paisa }] : []
  })
}

const billsOf = (items: Open[], direction: Direction) =>
  items.filter((item) => item.kind === 'bill' && item.direction === direction && item.paisa > 0)

/**
 * Which free money pays which bills when it is adjusted: the oldest money the first bill. An advance that was given back pays
 * none, unless the money that went back pays one on its side.
 */
export function planAdjusting(oldestFirst: Open[], day: Day) {
  const items = oldestFirst.map((item) => ({ ...item }))
  const plan = { in: [] as Cover[], out: [] as Cover[] }
  const byId = new Map(items.map((item) => [item.id, item]))

  const pay = (direction: Direction, money: Open[], most = Number.POSITIVE_INFINITY) => {
    const open = dueFirst(billsOf(items, direction), day)
    let left = most
    for (const part of money.filter((item) => item.direction === direction)) {
      cancel({ ...part, paisa: Math.min(part.paisa, left) }, open, (bill, paisa) => {
        plan[direction].push({ document_id: bill.id, payment_id: part.id, amount_paisa: paisa })
        byId.get(part.id)!.paisa -= paisa
        left -= paisa
      })
    }
  }

  // A bill that is paid lets go of other money that waited for it: again, until a second press would find nothing. Where that is a
  // rupee at a time, the rest is left to the second press.
  for (let planned = -1, round = 0; planned < plan.in.length + plan.out.length && round < 200; round++) {
    planned = plan.in.length + plan.out.length
    const { loans, advances, givenBack } = followFreeMoney(items)
    const free = items.map((item) => ({
      ...item,
      paisa: loans.get(item.id) ?? advances.get(item.id) ?? 0,
    }))
    for (const direction of directions) pay(direction, free)
    const bothWays = Math.min(total(billsOf(items, 'in')), total(billsOf(items, 'out')))
    for (const direction of directions) pay(direction, givenBack, bothWays)
  }
  return plan
}

const directions = ['in', 'out'] as const

type Side = ReturnType<typeof newSide>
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
