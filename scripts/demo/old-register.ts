import type { OpeningBalanceRequest, PartyRequest } from '../../contract/parties.ts'
import { dealers, generatePeople, shops, technicians } from './names.ts'
import type { SeededRandom } from './seeded-random.ts'

/** A khata from the old paper register: the party, the balance, and how the balance is paid off. */
export interface OldKhata {
  person: PartyRequest
  balance: Omit<OpeningBalanceRequest, 'as_of'>
  habit: Habit
}

/** How a party pays off an old debt: every `days` days he pays a `share` of it. */
export interface Habit {
  days: number
  share: number
  /** The party stops paying after this number of payments, so his udhaar grows old. */
  stopsAfter?: number
}

const customerHabits: Habit[] = [
  { days: 7, share: 0.08 },
  { days: 7, share: 0.15 },
  { days: 14, share: 0.15 },
  { days: 14, share: 0.5 },
  { days: 30, share: 0.2 },
  { days: 30, share: 0.34 },
  { days: 10, share: 1 },
  { days: 21, share: 0.15, stopsAfter: 2 },
  { days: 30, share: 0.2, stopsAfter: 1 },
  { days: 30, share: 0, stopsAfter: 0 },
]

type Goods = [name: string, min: number, max: number]
const phones: Goods[] = [
  ['Samsung Galaxy A15', 38_000, 45_000],
  ['Samsung Galaxy A05s', 27_000, 32_000],
  ['Samsung Galaxy S21', 78_000, 95_000],
  ['Vivo Y17s', 30_000, 36_000],
  ['Infinix Hot 40i', 25_000, 30_000],
  ['Tecno Spark 20', 26_000, 31_000],
  ['Redmi 13C', 25_000, 30_000],
  ['Oppo A18', 31_000, 36_000],
  ['iPhone XR', 58_000, 72_000],
  ['iPhone 11', 82_000, 98_000],
]
const accessories: Goods[] = [
  ['Charger 25W', 900, 2_200],
  ['Power bank 20,000 mAh', 3_200, 5_500],
  ['Cover aur glass', 500, 1_200],
  ['Airpods copy', 1_800, 3_500],
  ['ڈیٹا کیبل', 300, 700],
]
const memos = [
  'Register safha 12',
  'Register safha 31',
  'Purana hisaab',
  'پرانے کھاتے سے',
  'Lal register',
  null,
  null,
]

export function* customerKhatas(random: SeededRandom): Generator<OldKhata> {
  for (const person of generatePeople(random)) {
    const debtFields = random.chance(0.35)
      ? { amount: random.wholeNumber(1_500, 38_000, 500) }
      : createSoldGoods(random)
    yield {
      person,
      balance: { party_owes: true, memo: random.pick(memos), ...debtFields },
      habit: random.pick(customerHabits),
    }
  }
}

/** What the customer had bought: a phone, sometimes accessories, and the part that he paid immediately. */
function createSoldGoods(random: SeededRandom): Pick<OpeningBalanceRequest, 'items' | 'settled'> {
  const createLine = ([description, min, max]: Goods, qty: number) => ({
    description,
    qty,
    rate: random.wholeNumber(min, max, 100),
  })
  const phone = createLine(random.pick(phones), 1)
  const accessoryLines = random.chance(0.3)
    ? [createLine(random.pick(accessories), random.wholeNumber(1, 2))]
    : []
  return {
    items: [phone, ...accessoryLines],
    settled: random.wholeNumber(phone.rate * 0.2, phone.rate * 0.7, 1_000),
  }
}

/** Returns the khatas of businesses. Other shops owe this shop. This shop owes its dealers and outside technicians. */
export function businessKhatas(random: SeededRandom): OldKhata[] {
  const createKhatas = (
    persons: PartyRequest[],
    party_owes: boolean,
    min: number,
    max: number,
    habits: Habit[],
  ) =>
    persons.map((person) => ({
      person,
      balance: { party_owes, memo: random.pick(memos), amount: random.wholeNumber(min, max, 500) },
      habit: random.pick(habits),
    }))
  // These parties pay 3.5 percent of the old balance every week, or 5 percent every two weeks.
  const steadyHabits = [
    { days: 7, share: 0.035 },
    { days: 14, share: 0.05 },
  ]
  return [
    ...createKhatas(shops(random), true, 80_000, 450_000, steadyHabits),
    ...createKhatas(dealers(random), false, 150_000, 640_000, steadyHabits),
    ...createKhatas(technicians(random), false, 8_000, 26_000, [{ days: 14, share: 0.1 }]),
  ]
}
