/*
 * Prepares one shop for repeated timing and defines the requests that are timed on it. `openTill`
 * reads devices, parties, items, repairs and accounts once, and returns the shop client together
 * with pickers and two writes that work on those lists. Each entry in `measures` gets that object,
 * picks a record if it needs one, and returns the promise of its requests. The lists stay as they
 * were read, except that `sell` takes phones off the shelf.
 */
import type { ItemRow } from '../../contract/accessories/items.ts'
import { shopDay } from '../../contract/days.ts'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { Party } from '../../contract/parties.ts'
import type { RepairRow } from '../../contract/repairs/repairs.ts'
import type { Device } from '../../contract/stock/devices.ts'
import type { PurchaseRequest } from '../../contract/trade/purchases.ts'
import type { SaleRequest } from '../../contract/trade/sales.ts'
import { createSeededRandom } from '../demo/seeded-random.ts'
import { openParty, savePayment } from './khatas.ts'
import type { Shop } from './shop.ts'
import type { Measure } from './timing.ts'
import { newPhone, onePieceLine } from './trade.ts'

export type Till = Awaited<ReturnType<typeof openTill>>

/**
 * Reads the shop's records before anything is measured, so that the measured requests can use their ids. The functions that begin
 * with `some` return a random record, or its id.
 */
export async function openTill(shop: Shop) {
  // The fixed seed makes the sequence of picks repeatable for the same data and the same order of
  // calls.
  const random = createSeededRandom('counter')
  const units = await shop.read<Device[]>('/devices?limit=1000')
  // Only phones that are in stock and not pending may be sold, so `sell` takes its phones from
  // this list and not from `units`.
  const sellablePhones = units.filter(
    ({ status, verification_status }) => status === 'in_stock' && verification_status !== 'pending',
  )
  const parties = await shop.read<Party[]>('/parties')
  const customers = parties.filter(({ kinds }) => kinds.includes('customer'))
  const dealer = parties.find(({ kinds }) => kinds.includes('supplier'))!
  // A large stock keeps the items available while many sales each take a piece of two of them.
  const items = (await shop.read<ItemRow[]>('/accessories')).filter(({ qty }) => qty > 1_000)
  const repairs = await shop.read<RepairRow[]>('/repairs')
  const [drawer] = await shop.read<CashAccount[]>('/ledger/accounts')
  // There is one entry per unit, not per model: a model with ten units is in the list ten times,
  // which gives it more weight in a random pick.
  const models = units.map(({ model_id, brand_id }) => ({ id: model_id, brand_id }))
  return {
    ...shop,
    drawer: drawer!.id,
    dealer: dealer.id,
    somePartyId: () => random.pick(customers).id,
    // The name is already encoded for a query here, so the measures must not encode it again. The
    // pickers that return whole records leave the encoding to the caller.
    someName: () => encodeURIComponent(random.pick(customers).name),
    someUnit: () => random.pick(units),
    someItem: () => random.pick(items),
    someRepair: () => random.pick(repairs),
    // The count falls by one with each call of `sell`. Phones bought with `buy` don't raise it,
    // because the list isn't read again.
    countShelf: () => sellablePhones.length,
    /** Sells a phone and two items, partly on udhaar. */
    sell() {
      // Sell the newest phones. The import of sales needs the older ones.
      const unit = sellablePhones.shift()
      // `shift` has removed the phone before the request is sent, so parallel sales never offer
      // the same one. A phone whose sale fails doesn't come back to the list.
      if (!unit) throw new Error('The shelf is empty')
      // The payment covers exactly the asking price of the phone, so the price of the two items is
      // what stays owed. Shuffling and taking two gives two different entries of the list, which
      // two separate picks wouldn't guarantee.
      return shop.ask('/sales', {
        party_id: random.pick(customers).id,
        devices: [{ device_id: unit.id, price: unit.asking_price!, accessories_given: ['box', 'charger'] }],
        misc: random.shuffle(items).slice(0, 2).map(onePieceLine),
        paid: unit.asking_price!,
      } satisfies SaleRequest)
    },
    // Every purchase goes to the same dealer, so his khata grows with each run of this measure.
    buy: () =>
      shop.ask('/purchases', {
        kind: 'supplier',
        party_id: dealer.id,
        devices: Array.from({ length: 20 }, () => newPhone(random, models)),
        paid: 100_000,
      } satisfies PurchaseRequest),
  }
}

/**
 * The day is fixed when the module is loaded. A run that goes past midnight keeps asking for the
 * day on which it began.
 */
const today = shopDay(new Date())

/**
 * `satisfies` checks each entry but keeps the group names as exact keys. Entries can destructure
 * `ask`, `open`, `sell` or `buy`, because these functions use the variables around them and not
 * `this`.
 */
export const measures = {
  money: [
    {
      name: "a person's page (4 requests)",
      mustNotGrow: true,
      work: (shop) => openParty(shop, shop.somePartyId()),
    },
    { name: 'the page of a dealer of all those years', work: (shop) => openParty(shop, shop.dealer) },
    { name: 'a search for a person', target: 25, work: (shop) => shop.ask(`/parties?q=${shop.someName()}`) },
    {
      name: "a search for a person's bills",
      target: 150,
      work: (shop) => shop.ask(`/invoices?q=${shop.someName()}`),
    },
    { name: 'the list of payments', mustNotGrow: true, work: ({ ask }) => ask('/payments') },
    {
      name: "the drawer's book",
      mustNotGrow: true,
      work: ({ ask, drawer }) => ask(`/ledger/accounts/${drawer}/book`),
    },
    { name: 'open balances', target: 200, work: ({ ask }) => ask('/balances') },
    {
      name: 'the whole home screen (8 requests)',
      target: 80,
      // The eight requests start together, so the work ends when the slowest one has answered, not
      // after the sum of their times. If one fails, the whole measure fails.
      work: ({ open }) =>
        open(
          '/reports/dashboard',
          `/reports/day?date_from=${today}&date_to=${today}`,
          '/shop-audit/overview?preset=today',
          '/reports/trends?days=7',
          '/attendance/today',
          '/security',
          '/staff-access/stock_tally',
          '/ai/status',
        ),
    },
  ],
  stock: [
    {
      name: 'a scanned code',
      target: 5,
      mustNotGrow: true,
      work: (shop) => shop.ask(`/barcodes/lookup?code=${shop.someUnit().imei1}`),
    },
    {
      name: 'a search by the last digits of an IMEI',
      target: 25,
      // Only the end of the number is sent: 490154203237518 becomes 37518. The server therefore
      // can't find the unit by comparing the whole IMEI.
      work: (shop) => shop.ask(`/devices?q=${shop.someUnit().imei1.slice(-5)}`),
    },
    {
      name: 'a search for a phone to sell',
      target: 40,
      // The model comes from any unit that was read, also from sold ones, so the search may find
      // few phones in stock or none.
      work: (shop) =>
        shop.ask(`/devices?status=in_stock&q=${encodeURIComponent(shop.someUnit().model_name)}`),
    },
    {
      name: 'a search for an item by its name',
      target: 40,
      work: (shop) => shop.ask(`/accessories?q=${encodeURIComponent(shop.someItem().name)}`),
    },
    {
      name: 'a search for what somebody brings back',
      target: 60,
      work: (shop) => shop.ask(`/returns/sold?q=${shop.someName()}`),
    },
    { name: 'the same by a single letter', target: 60, work: ({ ask }) => ask('/returns/sold?q=a') },
    {
      name: 'the stock page: 500 units and its counts',
      target: 60,
      mustNotGrow: true,
      work: ({ open }) => open('/devices?statuses=in_stock&limit=500', '/devices/stock-status'),
    },
    {
      name: "a unit's page (3 requests)",
      target: 25,
      mustNotGrow: true,
      work(shop) {
        // The unit is picked once and its path is shared. Three calls of `someUnit` would mix the
        // pages of different units.
        const unit = `/devices/${shop.someUnit().id}`
        return shop.open(unit, `${unit}/history`, `${unit}/money`)
      },
    },
  ],
  repairs: [
    {
      name: 'the open repairs',
      target: 25,
      mustNotGrow: true,
      work: ({ ask }) => ask('/repairs?open_only=true'),
    },
    {
      name: 'a search for a repair by its phone',
      target: 60,
      // The description is free text, so it has to be encoded before it goes into the query.
      work: (shop) => shop.ask(`/repairs?q=${encodeURIComponent(shop.someRepair().device_desc)}`),
    },
    {
      name: "a repair's page",
      target: 15,
      mustNotGrow: true,
      work: (shop) => shop.ask(`/repairs/${shop.someRepair().id}`),
    },
  ],
  writes: [
    {
      name: 'a payment is saved',
      mustNotGrow: true,
      work: savePayment,
    },
    { name: 'a sale of a phone and two items', target: 25, mustNotGrow: true, work: ({ sell }) => sell() },
    { name: 'a purchase of 20 phones', target: 150, mustNotGrow: true, work: ({ buy }) => buy() },
  ],
} satisfies Record<string, Measure<Till>[]>
