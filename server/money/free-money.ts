import type { Paisa } from '../../contract/money.ts'
import type { Direction } from '../../contract/payments.ts'

/** Money that is set against no bill, or what a document still owes, as far as no payment names it. */
export interface Open {
  id: string
  /** `charge`: what free money lowers by itself (a repair, a lab's charge, the credit of a return). */
  kind: 'payment' | 'loan' | 'bill' | 'charge'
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
  /** Of each plain payment: what neither lowered a charge nor brought back a loan. */
  const spare = new Map<string, Paisa>()
  /** Advances that were given back: so much of the spare money of each side cancels out. */
  let givenBack = 0

  const cover = (charge: Open, payment: Open, amount_paisa: Paisa) => {
    covers.push({ document_id: charge.id, payment_id: payment.id, amount_paisa })
    spare.set(payment.id, spare.get(payment.id)! - amount_paisa)
  }

  for (const item of oldestFirst.map((open) => ({ ...open }))) {
    const own = sides[item.direction]
    const other = sides[opposite(item.direction)]
    if (item.kind === 'bill') own.billed += item.paisa
    else if (item.kind === 'charge') {
      cancel(item, own.advances, (payment, paisa) => cover(item, payment, paisa))
      if (item.paisa) own.charges.push(item)
    } else if (item.kind === 'loan') {
      cancel(item, other.loans)
      if (item.paisa) own.loans.push(item)
    } else {
      spare.set(item.id, item.paisa)
      cancel(item, own.charges, (charge, paisa) => cover(charge, item, paisa))
      const forBills = own.billed && Math.min(item.paisa, Math.max(0, own.billed - total(own.advances)))
      item.paisa -= forBills
      cancel(item, other.loans, (_, paisa) => spare.set(item.id, spare.get(item.id)! - paisa))
      cancel(item, other.advances, (_, paisa) => (givenBack += paisa))
      item.paisa += forBills
      if (item.paisa) own.advances.push(item)
    }
  }

  const byId = (items: Open[]) => new Map(items.map(({ id, paisa }) => [id, paisa]))
  return {
    covers,
    /** The len-den that is still open. */
    loans: byId([...sides.in.loans, ...sides.out.loans]),
    /** What plain payments have left as an advance. */
    advances: byId([...sides.in.advances, ...sides.out.advances]),
    spare,
    givenBack,
  }
}

const newSide = () => ({ billed: 0, charges: [] as Open[], loans: [] as Open[], advances: [] as Open[] })

const total = (items: Open[]) => items.reduce((sum, { paisa }) => sum + paisa, 0)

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
