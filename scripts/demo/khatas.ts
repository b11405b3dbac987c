import { addDays, type Day } from '../../contract/days.ts'
import type { PaymentCorrection, PaymentRequest, PaymentResult } from '../../contract/money/payments.ts'
import type { OpeningBalanceRequest, Party } from '../../contract/parties.ts'
import { ensureCash } from './accounts.ts'
import type { DemoPart, ShopDay } from './days.ts'
import { businessKhatas, customerKhatas, type Habit, type OldKhata } from './old-register.ts'
import { choosePaymentDetails } from './payment-ways.ts'
import { createSeededRandom } from './seeded-random.ts'

interface Khata {
  party: Party
  /** The amount that is still owed, by the party or by the shop. */
  unpaid: number
  usualPayment: number
  habit: Habit
  paymentCount: number
  /** The day of the next payment, counted like `ShopDay.number`. */
  nextPaymentDay: number
}

const remarks = [
  'Baqi agle hafte',
  'Bhai ke haath bheje',
  'باقی جمعے کو',
  'Dukan par aa kar diye',
  'Baqi tankhwah par',
]

/** Khatas from the old paper register. A party's khata is entered on his first visit, and he pays it off from then on. */
export const khatas: DemoPart = async ({ owner, manager, salesmen }) => {
  const random = createSeededRandom('khatas')
  const customers = customerKhatas(random)
  const khatas: Khata[] = []

  const enterKhata = async ({ person, balance, habit }: OldKhata, day: ShopDay) => {
    const { id } = await manager.post<Party>('/parties', person)
    const openingDay = addDays(day.date, -day.number - random.wholeNumber(3, 90))
    const request: OpeningBalanceRequest = { ...balance, as_of: openingDay }
    await manager.post(`/ledger/parties/${id}/opening-balance`, request)
    const party = await manager.get<Party>(`/parties/${id}`)
    const unpaid = Math.abs(party.balance)
    const usualPayment = Math.max(1_000, Math.round((unpaid * habit.share) / 500) * 500)
    khatas.push({
      party,
      unpaid,
      usualPayment,
      habit,
      paymentCount: 0,
      nextPaymentDay: day.number + random.wholeNumber(1, habit.days),
    })
  }

  const pay = async (khata: Khata, day: Day) => {
    const { party, unpaid, usualPayment } = khata
    const direction = party.balance > 0 ? 'in' : 'out'
    // If less than 1,000 rupees would be left, everything is paid.
    const amount = unpaid < usualPayment + 1_000 ? unpaid : usualPayment
    const payment = choosePaymentDetails(random, { amount, direction, day })
    if (direction === 'out' && !payment) await ensureCash(manager, amount)

    const notes = random.chance(0.12) ? random.pick(remarks) : null
    const colleague = direction === 'out' ? owner : random.pick([manager, ...salesmen])
    const savePayment = (party_id: string, amount: number) =>
      colleague.post<PaymentResult>('/payments', {
        party_id,
        direction,
        amount,
        payment,
        notes,
      } satisfies PaymentRequest)
    if (random.chance(0.006)) {
      const { id } = await savePayment(random.pick(khatas).party.id, amount)
      await manager.post(`/payments/${id}/void`, { reason: 'Kisi aur ke khate mein likha gaya' })
    }
    const hasTypo = random.chance(0.006)
    const { id, unallocated } = await savePayment(party.id, hasTypo ? amount * 10 : amount)
    const correction: PaymentCorrection = { amount, notes, reason: 'Ek zero zyada lag gaya' }
    if (hasTypo) await manager.put(`/payments/${id}`, correction)
    // If the payment was higher than the debt, the rest became an advance, and the khata is paid.
    khata.unpaid = unallocated && !hasTypo ? 0 : unpaid - amount
    khata.paymentCount++
  }

  return (day) => {
    if (day.number === 0)
      for (const oldKhata of businessKhatas(random)) day.planAt(10, () => enterKhata(oldKhata, day))
    const newcomerCount = day.number < 14 ? random.wholeNumber(4, 9) : random.wholeNumber(0, 2)
    for (let n = 0; n < newcomerCount; n++) {
      const oldKhata = customers.next().value
      if (oldKhata) day.planAt(random.between(11, 20), () => enterKhata(oldKhata, day))
    }
    for (const khata of khatas) {
      const { unpaid, habit, paymentCount, nextPaymentDay } = khata
      if (!unpaid || nextPaymentDay > day.number || paymentCount === habit.stopsAfter) continue
      // Few people pay exactly on the agreed day.
      khata.nextPaymentDay = day.number + habit.days + random.wholeNumber(-2, 3)
      day.planAt(random.between(11.5, 21), () => pay(khata, day.date))
    }
  }
}
