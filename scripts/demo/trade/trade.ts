/*
 * Sets up the people and goods of the demo trade once, then returns a function that plans the
 * trade of one day. That function only hands callbacks to day.planAt; the work is in the imported
 * actions. All days share one context, so the random generator and the list of paid sales carry
 * over from day to day. Frequent sales get random times, while the rarer events follow the table
 * of hours and intervals.
 */
import type { Party, PartyKind } from '../../../contract/parties.ts'
import type { DemoPart, ShopDay } from '../days.ts'
import { createSeededRandom } from '../seeded-random.ts'
import { buyFromCustomer, restock, returnToDealer } from './buying.ts'
import { enterGoods } from './goods.ts'
import {
  endOverdueAmanat,
  giveAmanat,
  markFaulty,
  reservePhone,
  sellInBranch,
  supplyBranch,
  writeOffPiece,
} from './keeping.ts'
import {
  acceptReturn,
  collectDues,
  correctWrongSale,
  exchange,
  sell,
  sellOnInstallments,
  sellToCustomerWithCredit,
} from './selling.ts'
import type { TradeContext } from './trade-context.ts'

/** Events that don't happen every day. `every`: the number of days between two of them. `first`: the day of the first one. */
const events: [
  action: (context: TradeContext, day: ShopDay) => Promise<unknown>,
  hour: number,
  every: number,
  first: number,
][] = [
  [buyFromCustomer, 14.2, 4, 1],
  [returnToDealer, 13.1, 23, 4],
  [sellToCustomerWithCredit, 15.8, 1000, 3],
  [sellOnInstallments, 18.3, 16, 0],
  [collectDues, 16.6, 3, 2],
  [exchange, 17.4, 8, 1],
  [acceptReturn, 19.6, 11, 2],
  [correctWrongSale, 15.3, 29, 3],
  [giveAmanat, 13.5, 10, 1],
  [endOverdueAmanat, 19.2, 5, 4],
  [reservePhone, 18.8, 13, 2],
  [markFaulty, 12.5, 45, 3],
  [writeOffPiece, 20.2, 31, 5],
  [supplyBranch, 12.4, 12, 1],
  [sellInBranch, 17.8, 4, 2],
]

/** Buying and selling, in the shop and in its branch. */
export const trade: DemoPart = async (staff) => {
  // The fixed seed makes the demo repeatable, as long as the draws happen in the same order.
  const random = createSeededRandom('goods')
  const addParty = (name: string, phone: string, kind: PartyKind) =>
    staff.manager.post<Party>('/parties', { name, phone, kinds: [kind], city: 'Lahore' })
  const regulars: Party[] = []
  // Steps of 37 give each customer a different number: the endings run from 0510 and 0547 up to
  // 0917. The order matters, because selling.ts treats the first four as the installment buyers.
  for (const [index, name] of customers.entries())
    regulars.push(await addParty(name, `0321440${String(510 + index * 37).padStart(4, '0')}`, 'customer'))
  const context: TradeContext = {
    ...staff,
    random,
    regulars,
    goods: await enterGoods(staff.manager, random),
    dealer: await addParty('Sheikh Traders, Hafeez Centre', '03008400411', 'supplier'),
    neighbour: await addParty('Butt Cell Zone', '03008400455', 'shop'),
    sales: [],
  }

  return (day) => {
    if (day.weekday === 'Tue' || day.weekday === 'Fri') day.planAt(12.2, () => restock(context, day))
    // The number of sales is drawn once, when the loop starts, and then counted down.
    for (let remainingSales = random.wholeNumber(4, 7); remainingSales > 0; remainingSales--) {
      // The last two rounds sell a phone, three on Saturday. With five sales on a weekday, three
      // are accessories only. The random times below mix them over the day.
      const withPhone = remainingSales <= (day.weekday === 'Sat' ? 3 : 2)
      day.planAt(random.between(12.7, 20), () => sell(context, day, withPhone))
    }
    // An interval of 1000 makes an event happen just once in any shorter demo, as for
    // sellToCustomerWithCredit.
    for (const [action, hour, interval, firstDayNumber] of events)
      if (day.matchesInterval(firstDayNumber, interval)) day.planAt(hour, () => action(context, day))
  }
}

/**
 * Stands below its use, which works because trade reads it only when called, after the module has
 * loaded.
 */
const customers = [
  'Kashif Mehmood',
  'Sadia Anwar',
  'Rana Waqas',
  'Tayyab Gujjar',
  'Mehwish Ilyas',
  'Danish Qureshi',
  'Haris Cheema',
  'Noman Dar',
  'Areeba Saleem',
  'Junaid Warraich',
  'Talha Rasheed',
  'Zeeshan Bhatti',
]
