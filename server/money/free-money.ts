import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import type { SetOff } from './set-offs.ts'

/** An open amount on a khata: money that is allocated to no bill, or what is still owed on a document after its allocations. */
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
  existsSince?: string
  /** The promised day of a bill, an installment or len-den. */
  due_on?: Day | null
}

/**
 * The time from which an amount is due: its promised day, or else the time from which it exists. If two amounts are due on one
 * day, the older one comes first.
 */
const dueSince = ({ existsSince = '', due_on }: OpenAmount) =>
  due_on && due_on > existsSince ? `${due_on} ${existsSince}` : existsSince

/** A text that sorts after every timestamp and every day. */
export const latestPossibleTime = '~'

const compareBy = (keyOf: (amount: OpenAmount) => string) => (a: OpenAmount, b: OpenAmount) =>
  Number(keyOf(a) > keyOf(b)) - Number(keyOf(a) < keyOf(b))

/**
 * Sorts amounts by age, because free money pays the oldest first. So what it has covered stays covered when the customer buys
 * again.
 */
export const sortByAge = <Amount extends OpenAmount>(amounts: Amount[]): Amount[] =>
  amounts.toSorted(compareBy(({ existsSince = '' }) => existsSince))

/**
 * Sorts amounts in the order in which a payment pays them: first what is due on the day of the payment, the oldest first, and
 * then what is promised for later, by the promised day.
 */
const sortForPayment = (amounts: OpenAmount[], { existsSince: paidAt = '' }: OpenAmount): OpenAmount[] =>
  amounts.toSorted(
    compareBy((amount) =>
      amount.due_on && amount.due_on > paidAt ? dueSince(amount) : (amount.existsSince ?? ''),
    ),
  )

export interface CreditUse {
  document_id: string
  credit_id: string
  amount_paisa: Paisa
}

export interface Cover {
  document_id: string
  payment_id: string
  amount_paisa: Paisa
}

const oppositeDirection = (direction: Direction): Direction => (direction === 'in' ? 'out' : 'in')

/**
 * Replays one party's khata in chronological order to find out what its credits and its free money have paid. A credit pays the
 * party's other documents, the oldest first. A payment first pays charges, such as repairs, and pays back credits. The rest pays
 * back len-den and advances, except for the amount that open bills still need.
 */
export function replayFreeMoney(khataAmounts: OpenAmount[]) {
  const amountsByDirection = { in: createEmptyAmounts(), out: createEmptyAmounts() }
  const creditUses: CreditUse[] = []
  const covers: Cover[] = []
  /** Repaid len-den, with the payment that repaid it. */
  const lendingRepayments: { lending_id: string; payment_id: string; amount_paisa: Paisa }[] = []
  /** Pairs with equal amounts: an advance that was paid back, then the payment that paid it back. */
  const refunds: OpenAmount[] = []

  const addCreditUse = (credit: OpenAmount, document: OpenAmount, amount_paisa: Paisa) =>
    creditUses.push({ document_id: document.id, credit_id: credit.id, amount_paisa })

  const addCover = (charge: OpenAmount, payment: OpenAmount, amount_paisa: Paisa) =>
    covers.push({ document_id: charge.id, payment_id: payment.id, amount_paisa })

  const repayLendings = (amount: OpenAmount) => {
    const oppositeAmounts = amountsByDirection[oppositeDirection(amount.direction)]
    const earlierLendings = oppositeAmounts.openLendings.filter(
      ({ existsSince = '' }) => existsSince <= (amount.existsSince ?? ''),
    )
    offsetAgainstQueue(amount, sortForPayment(earlierLendings, amount), (lending, amount_paisa) =>
      lendingRepayments.push({ lending_id: lending.id, payment_id: amount.id, amount_paisa }),
    )
    oppositeAmounts.openLendings = oppositeAmounts.openLendings.filter((lending) => lending.paisa)
  }

  /** Pays back len-den and advances with free money, except for the amount that open bills still need. */
  const payBack = (payment: OpenAmount) => {
    const { billsAndCharges, advances } = amountsByDirection[payment.direction]
    const dueBills = billsAndCharges.filter(
      (document) => document.kind === 'bill' && dueSince(document) <= (payment.existsSince ?? ''),
    )
    const amountNeededForBills = Math.min(payment.paisa, Math.max(0, sumPaisa(dueBills) - sumPaisa(advances)))
    payment.paisa -= amountNeededForBills
    repayLendings(payment)
    offsetAgainstQueue(
      payment,
      amountsByDirection[oppositeDirection(payment.direction)].advances,
      (advance, paisa) => refunds.push({ ...advance, paisa }, { ...payment, paisa }),
    )
    payment.paisa += amountNeededForBills
    if (payment.paisa) advances.push(payment)
  }

  for (const amount of khataAmounts.map((amount) => ({ ...amount }))) {
    const sameDirectionAmounts = amountsByDirection[amount.direction]
    const oppositeAmounts = amountsByDirection[oppositeDirection(amount.direction)]
    if (amount.kind === 'lending') {
      repayLendings(amount)
      if (amount.paisa) sameDirectionAmounts.openLendings.push(amount)
    } else if (amount.kind === 'payment') {
      offsetAgainstQueue(amount, sameDirectionAmounts.chargesAndCredits, (charge, paisa) =>
        addCover(charge, amount, paisa),
      )
      payBack(amount)
    } else {
      if (amount.kind !== 'bill') {
        offsetAgainstQueue(amount, sameDirectionAmounts.advances, (payment, paisa) =>
          addCover(amount, payment, paisa),
        )
        sameDirectionAmounts.chargesAndCredits.push(amount)
      }
      if (amount.kind === 'credit') {
        offsetAgainstQueue(amount, oppositeAmounts.billsAndCharges, (document, paisa) =>
          addCreditUse(amount, document, paisa),
        )
        sameDirectionAmounts.credits.push(amount)
        // The credit may have paid a bill for which free money was kept. This money can now repay len-den.
        if (sameDirectionAmounts.openLendings.length)
          for (const payment of oppositeAmounts.advances.splice(0)) payBack(payment)
      } else {
        offsetAgainstQueue(amount, oppositeAmounts.credits, (credit, paisa) =>
          addCreditUse(credit, amount, paisa),
        )
        sameDirectionAmounts.billsAndCharges.push(amount)
      }
    }
  }

  const toPaisaById = (amounts: OpenAmount[]) => new Map(amounts.map(({ id, paisa }) => [id, paisa]))
  return {
    creditUses,
    covers,
    lendingRepayments,
    /** What is still open of each len-den entry, by payment id. */
    openLendings: toPaisaById([
      ...amountsByDirection.in.openLendings,
      ...amountsByDirection.out.openLendings,
    ]),
    /** How much of each payment is left as an advance, by payment id. Len-den is not included. */
    advances: toPaisaById([...amountsByDirection.in.advances, ...amountsByDirection.out.advances]),
    refunds,
  }
}

/**
 * Chooses the bills for a payment if the user chose none. What the payment would pay automatically, such as repairs and len-den,
 * gets no allocation: that part stays free money.
 */
export function planAllocations(
  khataAmounts: OpenAmount[],
  { direction, paisa }: Pick<OpenAmount, 'direction' | 'paisa'>,
  day: Day,
) {
  const amountById = new Map(khataAmounts.map((amount) => [amount.id, amount]))
  // Add a huge payment as a trial, to see what free money would pay automatically. It does so after the bills that are due today.
  const trialPayment: OpenAmount = {
    id: 'new',
    kind: 'payment',
    direction,
    paisa: Number.MAX_SAFE_INTEGER,
    existsSince: `${day}${latestPossibleTime}`,
  }
  const { covers, lendingRepayments, refunds } = replayFreeMoney([...khataAmounts, trialPayment])
  const automaticClaims: OpenAmount[] = [
    ...covers.map((part) => ({ ...trialPayment, id: part.payment_id, paisa: part.amount_paisa })),
    ...lendingRepayments.map((part) => {
      const { due_on = null } = amountById.get(part.lending_id)!
      return { ...trialPayment, id: part.payment_id, paisa: part.amount_paisa, due_on }
    }),
    ...refunds,
  ].filter(({ id }) => id === trialPayment.id)

  // Money that is already on the khata covers the oldest bills, so this payment pays them last.
  const openBills = sortByAge(filterOpenBills(khataAmounts, direction)).map((bill) => ({ ...bill }))
  const coveredBills: OpenAmount[] = []
  const coveredPaisa = sumPaisa([...openBills, ...automaticClaims]) - sumOwed(khataAmounts, direction)
  offsetAgainstQueue({ ...trialPayment, paisa: coveredPaisa }, [...openBills], (bill, paisa) =>
    coveredBills.push({ ...bill, paisa }),
  )

  let remainingAmount = paisa
  const claims = [[...openBills, ...automaticClaims], coveredBills].flatMap((amounts) =>
    sortForPayment(amounts, trialPayment),
  )
  return claims.flatMap((claim) => {
    const amount_paisa = Math.min(remainingAmount, claim.paisa)
    remainingAmount -= amount_paisa
    return claim.kind === 'bill' && amount_paisa ? [{ document_id: claim.id, amount_paisa }] : []
  })
}

/** What a party owes on balance, or what the shop owes it if `direction` is `out`. */
const sumOwed = (khataAmounts: OpenAmount[], direction: Direction) =>
  sumOf(khataAmounts, (amount) => {
    const isMoney = amount.kind === 'payment' || amount.kind === 'lending'
    return isMoney === (amount.direction === direction) ? -amount.paisa : amount.paisa
  })

const filterOpenBills = (amounts: OpenAmount[], direction: Direction) =>
  amounts.filter((amount) => amount.kind === 'bill' && amount.direction === direction && amount.paisa > 0)

export interface SettlementPlan {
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
export function planBillSettlement(
  khataAmounts: OpenAmount[],
  { usesLending }: { usesLending: boolean },
): SettlementPlan {
  const amounts = khataAmounts.map((amount) => ({ ...amount }))
  const settlementPlan: SettlementPlan = { in: [], out: [], setOffs: [] }
  const amountById = new Map(amounts.map((amount) => [amount.id, amount]))

  const payBills = (direction: Direction, freeMoney: OpenAmount[]) => {
    const openBills = sortByAge(filterOpenBills(amounts, direction))
    for (const payment of freeMoney.filter((amount) => amount.direction === direction)) {
      offsetAgainstQueue({ ...payment }, openBills, (bill, paisa) => {
        settlementPlan[direction].push({ document_id: bill.id, payment_id: payment.id, amount_paisa: paisa })
        amountById.get(payment.id)!.paisa -= paisa
      })
    }
  }

  /** Sets what the party owes against what the shop owes, as far as free money (`covers`) doesn't pay it already. */
  const setOffDebts = (covers: Cover[]) => {
    const coveredPaisaById = new Map<string, Paisa>()
    for (const { document_id, amount_paisa } of covers)
      coveredPaisaById.set(document_id, (coveredPaisaById.get(document_id) ?? 0) + amount_paisa)
    const originalAmountByDebt = new Map<OpenAmount, OpenAmount>()
    for (const amount of sortByAge(amounts)) {
      const paisa = amount.paisa - (coveredPaisaById.get(amount.id) ?? 0)
      if (/bill|charge/.test(amount.kind) && paisa > 0) originalAmountByDebt.set({ ...amount, paisa }, amount)
    }
    const [receivables, payables] = directions.map((direction) =>
      [...originalAmountByDebt.keys()].filter((debt) => debt.direction === direction),
    ) as [OpenAmount[], OpenAmount[]]
    for (const payable of payables)
      offsetAgainstQueue(payable, receivables, (receivable, amount_paisa) => {
        settlementPlan.setOffs.push({ receivable_id: receivable.id, payable_id: payable.id, amount_paisa })
        for (const debt of [receivable, payable]) originalAmountByDebt.get(debt)!.paisa -= amount_paisa
      })
  }

  // Paying one bill can free money for others, so repeat until nothing changes.
  const countPlannedPayments = () =>
    settlementPlan.in.length + settlementPlan.out.length + settlementPlan.setOffs.length
  for (let previousCount = -1, pass = 0; previousCount < countPlannedPayments() && pass < maxPasses; pass++) {
    previousCount = countPlannedPayments()
    const { openLendings, advances, covers } = replayFreeMoney(amounts)
    const freeMoney = amounts.map((amount) => ({
      ...amount,
      paisa: (usesLending && openLendings.get(amount.id)) || advances.get(amount.id) || 0,
    }))
    for (const direction of directions) payBills(direction, freeMoney)
    if (previousCount === countPlannedPayments()) setOffDebts(covers)
  }
  return settlementPlan
}

/** `planBillSettlement` stops after this many passes, because in rare cases each pass moves only one rupee. */
const maxPasses = 200

const directions = ['in', 'out'] as const

const createEmptyAmounts = () => ({
  billsAndCharges: [] as OpenAmount[],
  credits: [] as OpenAmount[],
  /** What free money pays automatically. */
  chargesAndCredits: [] as OpenAmount[],
  openLendings: [] as OpenAmount[],
  advances: [] as OpenAmount[],
})

const sumPaisa = (amounts: OpenAmount[]) => sumOf(amounts, ({ paisa }) => paisa)

/** Offsets one amount against those in `queue`, oldest first. An amount that is used up leaves the queue. */
function offsetAgainstQueue(
  amount: OpenAmount,
  queue: OpenAmount[],
  onMatch?: (match: OpenAmount, paisa: Paisa) => unknown,
) {
  while (amount.paisa > 0 && queue[0]) {
    const match = queue[0]
    const paisa = Math.min(amount.paisa, match.paisa)
    amount.paisa -= paisa
    match.paisa -= paisa
    if (paisa) onMatch?.(match, paisa)
    if (match.paisa === 0) queue.shift()
  }
}
