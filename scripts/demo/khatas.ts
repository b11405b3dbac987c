import { addDays, type Day } from '../../contract/days.ts'
import type { PaymentCorrection, PaymentRequest, PaymentResult } from '../../contract/ledger/payments.ts'
import type { OpeningBalanceRequest, Party } from '../../contract/parties.ts'
import { ensureCash } from './accounts.ts'
import type { ShopDay, Subject } from './days.ts'
import { businessKhatas, customerKhatas, type Habit, type OldKhata } from './old-register.ts'
import { choosePaymentDetails } from './payment-ways.ts'
import { createSeededRandom } from './seeded-random.ts'

interface Khata {
  party: Party
  /** The amount that is still owed, by the party or by the shop. */
  open: number
  instalment: number
  habit: Habit
  payments: number
  /** The day of the next payment, counted like `ShopDay.number`. */
  nextOn: number
}

const remarks = [
  'Baqi agle hafte',
  'Bhai ke haath bheje',
  'باقی جمعے کو',
  'Dukan par aa kar diye',
  'Baqi tankhwah par',
]

/** Khatas from the old paper register. A party's khata is entered on his first visit, and he pays it off from then on. */
export const khatas: Subject = async ({ owner, manager, salesmen }) => {
  const random = createSeededRandom('khatas')
  const customers = customerKhatas(random)
  const khatas: Khata[] = []

  const enterKhata = async ({ person, balance, habit }: OldKhata, day: ShopDay) => {
    const { id } = await manager.post<Party>('/parties', person)
    const beforeThisShop = addDays(day.date, -day.number - random.round(3, 90))
    const request: OpeningBalanceRequest = { ...balance, as_of: beforeThisShop }
    await manager.post(`/ledger/parties/${id}/opening-balance`, request)
    const party = await manager.get<Party>(`/parties/${id}`)
    const open = Math.abs(party.balance)
    const instalment = Math.max(1_000, Math.round((open * habit.share) / 500) * 500)
    khatas.push({
      party,
      open,
      instalment,
      habit,
      payments: 0,
      nextOn: day.number + random.round(1, habit.days),
    })
  }

  const pay = async (khata: Khata, day: Day) => {
    const { party, open, instalment } = khata
    const direction = party.balance > 0 ? 'in' : 'out'
    // If less than 1,000 rupees would be left, everything is paid.
    const amount = open < instalment + 1_000 ? open : instalment
    const payment = choosePaymentDetails(random, { amount, direction, day })
    if (direction === 'out' && !payment) await ensureCash(manager, amount)

    const notes = random.chance(0.12) ? random.pick(remarks) : null
    const who = direction === 'out' ? owner : random.pick([manager, ...salesmen])
    const book = (party_id: string, amount: number) =>
      who.post<PaymentResult>('/payments', {
        party_id,
        direction,
        amount,
        payment,
        notes,
      } satisfies PaymentRequest)
    if (random.chance(0.006)) {
      const { id } = await book(random.pick(khatas).party.id, amount)
      await manager.post(`/payments/${id}/void`, { reason: 'Kisi aur ke khate mein likha gaya' })
    }
    const slipped = random.chance(0.006)
    const { id, unallocated } = await book(party.id, slipped ? amount * 10 : amount)
    const correction: PaymentCorrection = { amount, notes, reason: 'Ek zero zyada lag gaya' }
    if (slipped) await manager.put(`/payments/${id}`, correction)
    // If the payment was higher than the debt, the rest became an advance, and the khata is paid.
    khata.open = unallocated && !slipped ? 0 : open - amount
    khata.payments++
  }

  return (day) => {
    if (day.number === 0) for (const page of businessKhatas(random)) day.at(10, () => enterKhata(page, day))
    const newcomers = day.number < 14 ? random.round(4, 9) : random.round(0, 2)
    for (let n = 0; n < newcomers; n++) {
      const page = customers.next().value
      if (page) day.at(random.between(11, 20), () => enterKhata(page, day))
    }
    for (const khata of khatas) {
      const { open, habit, payments, nextOn } = khata
      if (!open || nextOn > day.number || payments === habit.stopsAfter) continue
      // Few people pay exactly on the agreed day.
      khata.nextOn = day.number + habit.days + random.round(-2, 3)
      day.at(random.between(11.5, 21), () => pay(khata, day.date))
    }
  }
}
