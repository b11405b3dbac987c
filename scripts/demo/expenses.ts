/*
 * Plans the shop's running costs, from daily tea to rent and salaries, and posts them as expenses.
 * Amounts and hours are drawn while a day is planned, but the requests are sent only when the
 * planned hour comes. All of them go through `spend`, which first fills the drawer for larger
 * amounts. Two monthly mistakes, a wrong amount and a double entry, are made on purpose and then
 * corrected, so that the books contain corrections too.
 */
import type {
  Expense,
  ExpenseCategory,
  ExpenseCorrection,
  ExpenseRequest,
} from '../../contract/money/expenses.ts'
import { ensureCash } from './accounts.ts'
import type { DemoPart } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'
import type { Colleague } from './staff.ts'

/** The electricity bill of each month, from January. In summer, the air conditioner runs all day. */
const electricity = [
  14_200, 13_600, 16_900, 26_400, 41_800, 53_500, 61_200, 58_700, 46_300, 29_900, 17_800, 14_900,
]
/**
 * `month` counts from 1, but `Date` counts months from 0. The year doesn't matter for the name.
 */
const monthName = (month: number) => new Date(0, month - 1).toLocaleString('en', { month: 'long' })

/**
 * Looked up by the role of a colleague. The owner isn't in the payroll loop below, so his 0 is not
 * posted.
 */
const salaries = { owner: 0, manager: 55_000, salesman: 35_000, technician: 42_000 }

const errands = [
  'Rickshaw Hafeez Centre tak',
  'Bike ka petrol',
  'Bykea, maal Township bheja',
  'TCS Karachi',
  'Kasur bus par maal rakhwaya',
]
const supplies = ['Shopper aur tape', 'Bill book', 'Glue aur tissue', 'شاپر اور رسید رول', 'Price stickers']
const treats = {
  hot: ['Lassi sab ke liye', 'Cold drink', 'ٹھنڈی بوتلیں'],
  cold: ['Doodh patti aur biscuit', 'Samose', 'چائے اور پکوڑے'],
}

export const expenses: DemoPart = async ({ owner, manager, salesmen, technician }) => {
  const random = createSeededRandom('expenses')
  const categories = await owner.get<ExpenseCategory[]>('/expenses/categories')
  // The code below names categories by their key, but a request needs the id.
  const categoryIds = Object.fromEntries(categories.map(({ key, id }) => [key, id]))

  // Returns the saved expense, because the two planned mistakes need its id to correct or void it.
  const spend = async (colleague: Colleague, category: string, amount: number, description: string) => {
    // The manager fills the drawer, whoever spends. Amounts up to and including 5,000 skip this
    // and rely on the cash that is ensured every morning.
    if (amount > 5_000) await ensureCash(manager, amount)
    const request = { category_id: categoryIds[category]!, amount, description }
    return colleague.post<Expense>('/expenses', request satisfies ExpenseRequest)
  }
  /** Enters an expense with a zero too many, and corrects it immediately. */
  const spendWrongly = async (colleague: Colleague) => {
    const wrongExpense = await spend(colleague, 'tea', 4_500, 'Chai')
    // The correction sends these fields back as the server returned them, so that only the amount
    // changes, from 4,500 to 450.
    const { category_id, cash_account_id, date, description } = wrongExpense
    await manager.put(`/expenses/${wrongExpense.id}`, {
      category_id,
      cash_account_id,
      date,
      description,
      amount: 450,
    } satisfies ExpenseCorrection)
  }
  // Both entries are identical. Only the second is voided, so 600 rupees remain in the books.
  const spendTwice = async (colleague: Colleague) => {
    await spend(colleague, 'transport', 600, 'Bike ka petrol')
    const duplicate = await spend(colleague, 'transport', 600, 'Bike ka petrol')
    await manager.post(`/expenses/${duplicate.id}/void`, { reason: 'Do dafa likha gaya' })
  }

  return (day) => {
    const pickColleague = () => random.pick([manager, ...salesmen])
    const isHot = day.month >= 4 && day.month <= 9
    // The amount and description are fixed at planning time. The colleague is picked only when the
    // action runs.
    const planExpense = (hour: number, ...expense: [category: string, amount: number, description: string]) =>
      day.planAt(hour, () => spend(pickColleague(), ...expense))

    planExpense(random.between(11.5, 12.5), 'tea', random.wholeNumber(280, 520, 20), 'Chai')
    if (random.chance(0.6))
      planExpense(
        random.between(16, 18),
        'tea',
        random.wholeNumber(350, 900, 50),
        random.pick(treats[isHot ? 'hot' : 'cold']),
      )
    if (random.chance(0.5))
      planExpense(random.between(13, 19), 'transport', random.wholeNumber(250, 900, 50), random.pick(errands))
    if (isHot && day.month > 4 && random.chance(0.25))
      planExpense(15, 'bills', random.wholeNumber(1_200, 2_400, 100), 'Generator ka petrol')
    if (day.weekday === 'Mon')
      planExpense(12, 'supplies', random.wholeNumber(300, 1_500, 50), random.pick(supplies))
    if (day.weekday === 'Fri') {
      planExpense(13, 'charity', random.wholeNumber(200, 600, 100), 'Jumme ka sadqa')
      planExpense(14.5, 'tea', random.wholeNumber(1_400, 2_200, 100), 'Biryani, jumme ke baad')
    }
    // The amount is above 5,000, so `spend` fills the drawer first. At 21, this still comes before
    // the evening's cash count at 21.8.
    if (day.weekday === 'Sat') {
      const household = random.wholeNumber(12_000, 22_000, 1_000)
      day.planAt(21, () => spend(owner, 'owner_drawing', household, 'Ghar ka kharcha'))
    }

    // Salaries and the electricity bill are paid for the month before. In January, that is
    // December.
    const lastMonth = day.month === 1 ? 12 : day.month - 1
    const planMonthlyExpense = (
      dayOfMonth: number,
      ...expense: [category: string, amount: number, description: string]
    ) => {
      // If the date falls on a closed Sunday, the expense is paid on Monday.
      if (day.coversDayOfMonth(dayOfMonth)) day.planAt(12.6, () => spend(manager, ...expense))
    }
    planMonthlyExpense(2, 'rent', 95_000, `Dukan ka kiraya, ${monthName(day.month)}`)
    for (const { name, role } of [manager, ...salesmen, technician])
      planMonthlyExpense(4, 'salary', salaries[role], `${name}, ${monthName(lastMonth)}`)
    planMonthlyExpense(8, 'mobile', 3_850, 'PTCL internet')
    planMonthlyExpense(11, 'taxes', 1_000, 'Market union')
    // The list starts at index 0 for January. In July, `lastMonth` is 6, so index 5 gives June's
    // bill of 53,500.
    planMonthlyExpense(14, 'bills', electricity[lastMonth - 1]!, `Bijli ka bill, ${monthName(lastMonth)}`)
    planMonthlyExpense(20, 'salary', 5_000, `${salesmen[0]!.name}, advance`)
    // Runs in March, June, September and December.
    if (day.month % 3 === 0) planMonthlyExpense(22, 'advertising', 8_500, 'Facebook par ishtihar')
    if (day.month === 5 || day.month === 8) planMonthlyExpense(6, 'repairs', 4_500, 'AC ki service')

    if (day.coversDayOfMonth(9)) day.planAt(18.2, () => spendWrongly(salesmen[0]!))
    if (day.coversDayOfMonth(23)) day.planAt(17.4, () => spendTwice(salesmen[1]!))
  }
}
