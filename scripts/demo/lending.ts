import { addDays } from '../../contract/days.ts'
import type {
  Direction,
  LendingSummary,
  PaymentRequest,
  PaymentResult,
  SettleResult,
} from '../../contract/money/payments.ts'
import type { Party, PartyKind } from '../../contract/parties.ts'
import type { NotificationMessage } from '../../contract/settings/messages.ts'
import { ensureCash } from './accounts.ts'
import type { DemoPart, ShopDay } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'

interface CashLoan {
  id: string
  party: Party
  /** `out`: the shop lent the money. */
  direction: Direction
  unpaid: number
  endDayNumber: number
}

const reasons = [
  '2 din ke liye',
  'Maal uthana hai',
  'Bijli ka bill dena tha',
  'ہفتے کے اندر واپس',
  'Committee ke paise',
]

/** Len-den with other shops: cash that is lent for some days and then returned, usually on the promised date. */
export const lending: DemoPart = async ({ owner, manager }) => {
  const random = createSeededRandom('lending')
  const loans: CashLoan[] = []

  const moveMoney = async (
    party: Party,
    direction: Direction,
    amount: number,
    paymentFields: Partial<PaymentRequest>,
  ) => {
    if (direction === 'out') await ensureCash(manager, amount)
    return owner.post<PaymentResult>('/payments', {
      party_id: party.id,
      purpose: 'lending',
      direction,
      amount,
      ...paymentFields,
    } satisfies PaymentRequest)
  }

  const lend = async (day: ShopDay, kind: PartyKind, direction: Direction) => {
    const parties = await owner.get<Party[]>(`/parties?kind=${kind}`)
    // Sort by name, so that the demo is the same every time. The server's order depends on random ids.
    const availableParties = parties
      .filter((party) => !loans.some((loan) => loan.unpaid && loan.party.id === party.id))
      .sort((a, b) => (a.name < b.name ? -1 : 1))
    if (!availableParties.length) return
    const party = random.pick(availableParties)
    const amount = random.wholeNumber(10_000, 60_000, 5_000)
    const days = random.wholeNumber(2, 12)
    const terms = { due_date: addDays(day.date, days), notes: random.pick(reasons) }
    const { id } = await moveMoney(party, direction, amount, terms)
    // Most parties repay the money on time, and some late. A few never repay it, and get reminders.
    const daysLate =
      direction === 'in' || random.chance(0.7) ? 0 : random.chance(0.75) ? random.wholeNumber(2, 12) : 400
    loans.push({ id, party, direction, unpaid: amount, endDayNumber: day.number + days + daysLate })
  }
  const repay = async (loan: CashLoan) => {
    const { party, direction, unpaid } = loan
    // If both shops owe each other money, they can offset the debts instead of paying in cash.
    const owesEachOther =
      direction === 'out' ? party.kinds.includes('supplier') : party.kinds.includes('shop')
    if (owesEachOther && random.chance(0.5)) {
      const { total } = await owner.post<SettleResult>(`/payments/settle/${party.id}`)
      loan.unpaid = Math.max(0, unpaid - total)
      return
    }
    const amount = random.chance(0.85) ? unpaid : Math.round(unpaid / 10_000) * 5_000
    await moveMoney(party, direction === 'in' ? 'out' : 'in', amount, {})
    loan.unpaid -= amount
    loan.endDayNumber += 5
  }
  const remind = async ({ party }: CashLoan) => {
    // Don't remind a dealer to whom the shop owes more than he has borrowed.
    const { lending, bills } = await manager.get<LendingSummary>(`/payments/lending/${party.id}`)
    if (lending <= 0 || lending + bills <= 0) return
    const { id } = await manager.post<NotificationMessage>(`/payments/lending/${party.id}/remind`)
    await manager.post(`/notifications/${id}/mark-sent`)
  }

  return (day) => {
    if (day.number > 1 && random.chance(0.35)) {
      const kind = random.chance(0.8) ? 'shop' : 'supplier'
      const direction = random.chance(0.8) ? 'out' : 'in'
      day.planAt(random.between(12, 19), () => lend(day, kind, direction))
    }
    for (const loan of loans) {
      if (loan.unpaid && loan.endDayNumber <= day.number)
        day.planAt(random.between(13, 20), () => repay(loan))
      else if (loan.unpaid && loan.endDayNumber > day.number + 100 && day.weekday === 'Wed')
        day.planAt(12, () => remind(loan))
    }
  }
}
