/*
 * Turns an amount into payment details by asking one chance after another, where the first hit
 * decides and undefined is left at the end. Money going out has a single branch and ignores the
 * amount and the day.
 */
import type { Day } from '../../contract/days.ts'
import type { Direction, PaymentDetails } from '../../contract/money/payments.ts'
import type { SeededRandom } from './seeded-random.ts'

/**
 * Chooses how money is paid: mostly in cash, sometimes with a wallet app, and large amounts through a bank. `undefined`: cash.
 */
export function choosePaymentDetails(
  random: SeededRandom,
  { amount, direction, day }: { amount: number; direction: Direction; day: Day },
): PaymentDetails | undefined {
  // Drawn before the choice, so a cash payment uses up this draw, too.
  const reference = String(random.wholeNumber(10_000_000, 99_999_999))
  if (direction === 'out')
    return random.chance(0.6) ? { method: 'online', bank: 'Meezan Bank', reference } : undefined
  if (random.chance(0.02)) return createRemittance(random, amount, reference)
  // Each chance applies to what is left. From 8,000 rupees, that makes 2 percent remittance, 19.6
  // cheque, about 23.5 bank, 13.7 wallet and 41.2 cash.
  if (amount >= 8_000 && random.chance(0.2))
    return {
      method: 'cheque',
      bank: random.pick(['HBL', 'MCB', 'Bank Alfalah']),
      reference,
      cheque_date: day,
    }
  if (amount >= 8_000 && random.chance(0.3))
    return { method: 'online', bank: random.pick(['Meezan Bank', 'HBL', 'Raast']), reference }
  if (random.chance(0.25))
    return { method: 'online', bank: random.pick(['Easypaisa', 'JazzCash']), reference }
  return undefined
}

/**
 * 10,000 rupees become 134.77 riyals, rounded to two decimals.
 */
const rupeesPerRiyal = 74.2

/** A relative in Saudi Arabia pays the debt. */
const createRemittance = (random: SeededRandom, amount: number, reference: string): PaymentDetails => ({
  method: 'remittance',
  currency: 'SAR',
  country: 'Saudi Arabia',
  foreign_amount: Math.round((amount / rupeesPerRiyal) * 100) / 100,
  rate: rupeesPerRiyal,
  sender_name: random.pick(['Asghar Ali', 'Muhammad Boota', 'Riaz Ahmed']),
  service: 'Western Union',
  reference,
  status: 'pending',
})
