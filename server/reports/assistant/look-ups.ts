import type { Day } from '../../../contract/days.ts'
import { type Rupees, sumOf, toRupees } from '../../../contract/money.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { type DeviceStatus, normalizeSerial } from '../../../contract/stock/values.ts'
import { isItemListedSql, itemLabelSql, searchedItemColumns } from '../../accessories/item-sql.ts'
import { sumKhatas } from '../../books/khata.ts'
import { matchesGoodsSearchSql } from '../../catalogue/goods-search.ts'
import { emptySql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { isPartyListedSql, partySoundsLikeSql, phoneOrCitySql } from '../../parties/parties.ts'
import { countStock } from '../../stock/devices.ts'
import {
  cameInOnSql,
  displayStatusSql,
  isNotRemovedSql,
  isOnShelfSql,
  partyNameSql,
  unitLabelSql,
} from '../../stock/unit-sql.ts'
import { matchesNumbersSql } from '../../stock/units.ts'
import { isUnreturnedLineSql } from '../../trade/bill-sql.ts'
import { countDueInstallments } from '../../trade/installments/plans.ts'
import { sumBills } from '../figures/by-bill.ts'
import { readProfit } from '../figures/by-book.ts'
import { sumMoneyOn } from '../figures/money.ts'
import { oneDay, type Period } from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'
import { listTopGoods } from '../tabs/top-sellers.ts'

/** What a look-up is about. Each look-up uses only the fields that it needs. */
interface LookUpFilter {
  period: Period
  /** The name of a person, model or item, or an IMEI. */
  text: string
}

/** Reads the facts for one look-up. Salesmen and technicians get only today's trade, and nothing from `for_managers`. */
export async function lookUp(tx: Transaction, asker: Asker, lookUpName: LookUpName, filter: LookUpFilter) {
  if (canManage(asker)) return lookUps[lookUpName](tx, asker, filter)
  const facts = await lookUps[lookUpName](tx, asker, { ...filter, period: oneDay(asker.day) })
  return { ...facts, for_managers: undefined }
}

const lookUps = {
  hisaab: readHisaab,
  khata: readKhatas,
  phone_by_imei: findPhones,
  stock: readStock,
  best_sellers: listBestSellers,
  today_overview: readTodayOverview,
  rate: readPrices,
} satisfies Record<LookUpName, (tx: Transaction, asker: Asker, filter: LookUpFilter) => Promise<object>>

async function readHisaab(tx: Transaction, { shop }: Asker, { period }: LookUpFilter) {
  const sales = await sumBills(tx, 'sale', shop, period)
  const purchases = await sumBills(tx, 'purchase', shop, period)
  const profit = await readProfit(tx, shop, period)
  return {
    ...period,
    sales_total: toRupees(sales.total_paisa),
    bills: sales.bills,
    phones_sold: sales.phones,
    udhaar_given: toRupees(sales.on_credit_paisa),
    for_managers: {
      purchases_total: toRupees(purchases.total_paisa),
      expenses: toRupees(profit.total_expenses_paisa),
      net_profit: toRupees(profit.net_profit_paisa),
    },
  }
}

/** Finds the khatas that match a name or number. Without one, lists the largest. A positive balance is owed to the shop. */
async function readKhatas(tx: Transaction, { shop }: Asker, { text }: LookUpFilter) {
  const listPeople = (filter: Sql) =>
    tx.list<{ name: string; phone_or_city: string | null; balance: Rupees }>(sql`
      select name, ${phoneOrCitySql} as phone_or_city, rupees(balance_paisa) as balance from party
      where shop_id = ${shop} and ${isPartyListedSql} and ${filter} order by abs(balance_paisa) desc, name, id limit 10`)
  const khataSums = await sumKhatas(tx, shop)
  return {
    to_get: toRupees(khataSums.receivable_paisa),
    to_give: toRupees(khataSums.payable_paisa),
    ...(text
      ? { named: await listPeople(partySoundsLikeSql(text)) }
      : {
          owe_most: await listPeople(sql`balance_paisa > 0`),
          are_owed_most: await listPeople(sql`balance_paisa < 0`),
        }),
  }
}

interface FoundPhone {
  label: string
  imei: string
  /**
   * `written_off`: the phone is missing. In the database it has the status "used for parts", which would be wrong in the answer.
   */
  status: DeviceStatus | 'written_off'
  came_in_on: Day
  /** The buyer, or whoever has the phone on amanat. */
  holder: string | null
  asking_price: Rupees | null
}

/** Finds phones by a whole IMEI or serial number, or by the last digits of an IMEI. */
async function findPhones(tx: Transaction, { shop }: Asker, { text }: LookUpFilter) {
  const number = normalizeSerial(text)
  const isImeiEnd = /^\d{4,14}$/.test(number)
  const rows = await tx.list<FoundPhone & { cost: Rupees; seller: string | null }>(sql`
    select ${unitLabelSql} as label, imei1 as imei, ${displayStatusSql} as status, ${cameInOnSql} as came_in_on,
      ${partyNameSql('current_party_id')} as holder,
      rupees(asking_paisa) as asking_price, rupees(cost_paisa) as cost, ${partyNameSql('source_party_id')} as seller
    from device
    where shop_id = ${shop} and ${isNotRemovedSql}
      and ${isImeiEnd ? sql`(imei1 like ${`%${number}`} or imei2 like ${`%${number}`})` : matchesNumbersSql(shop, [number])}
    order by last_event_at desc limit 3`)
  return {
    phones: rows.map(({ cost, seller, ...phone }) => phone),
    for_managers: rows.map(({ imei, cost, seller }) => ({ imei, cost, seller })),
  }
}

interface ShelfRow {
  label: string
  count: number
  lowest_price: Rupees | null
  highest_price: Rupees | null
  total_count: number
}

/** Lists the units (by model) and items that match the text. Without a text, lists the models with the most units. */
async function listOnShelf(tx: Transaction, asker: Asker, { text }: LookUpFilter) {
  const units = await tx.list<ShelfRow>(sql`
    select ${unitLabelSql} as label, count(*) as count, sum(count(*)) over () as total_count,
      rupees(min(asking_paisa)) as lowest_price, rupees(max(asking_paisa)) as highest_price
    from device where shop_id = ${asker.shop} and ${isOnShelfSql} ${text ? sql`and ${matchesGoodsSearchSql(text, { words: sql`device.words` })}` : emptySql}
    group by brand_id, model_id, storage_id order by count desc, label limit ${text ? 20 : 5}`)
  const items = !text
    ? []
    : await tx.list<ShelfRow>(sql`
    select ${itemLabelSql} as label, qty as count, sum(greatest(qty, 0)) over () as total_count,
      rupees(price_paisa) as lowest_price, rupees(price_paisa) as highest_price
    from item where shop_id = ${asker.shop} and ${isItemListedSql} and ${matchesGoodsSearchSql(text, searchedItemColumns)} order by qty desc, name limit 5`)
  return {
    // The number of pieces in all matching rows, including rows that the list leaves out.
    total_count: sumOf([units, items], ([firstRow]) => firstRow?.total_count ?? 0),
    on_shelf: [...units, ...items].map(({ total_count, ...row }) => row),
  }
}

async function readStock(tx: Transaction, asker: Asker, filter: LookUpFilter) {
  const { units, items, value_cost } = await countStock(tx, asker)
  // Count the stock as the home screen and the reports do: without units that are in repair or out on amanat.
  const [shelfCounts] = await tx.list<{ devices: number; phones: number }>(sql`
    select count(*) as devices, count(*) filter (where category = 'phone') as phones
    from device where shop_id = ${asker.shop} and ${isOnShelfSql}`)
  return {
    devices: shelfCounts!.devices,
    of_them_phones: shelfCounts!.phones,
    ready_to_sell: units.available,
    item_pieces: items.on_hand,
    items_running_low: items.low,
    ...(await listOnShelf(tx, asker, filter)),
    for_managers: { stock_value: value_cost ?? 0 },
  }
}

const sixMonthsInDays = 183

async function readPrices(tx: Transaction, asker: Asker, filter: LookUpFilter) {
  const { text } = filter
  const last_sold = await tx.list<{ label: string; day: Day; price: Rupees }>(sql`
    select label, day, rupees(unit_price_paisa) as price from sale_line line
    where shop_id = ${asker.shop} and day > ${asker.day}::date - ${sixMonthsInDays}::int and ${isUnreturnedLineSql}
      and device_id in (
        select id from device where shop_id = ${asker.shop} and ${matchesGoodsSearchSql(text, { words: sql`words` })}
      )
    order by day desc, id limit 1`)
  const { on_shelf } = await listOnShelf(tx, asker, filter)
  return { on_shelf, last_sold }
}

async function listBestSellers(tx: Transaction, { shop }: Asker, { period }: LookUpFilter) {
  const goods = await listTopGoods(tx, 'sale', shop, period)
  return {
    ...period,
    goods: goods.map(({ kind, name, qty, amount_paisa }) => ({
      kind,
      name,
      qty,
      amount: toRupees(amount_paisa),
    })),
  }
}

async function readTodayOverview(tx: Transaction, asker: Asker, filter: LookUpFilter) {
  const { shop, day } = asker
  const { for_managers, ...today } = await readHisaab(tx, asker, { ...filter, period: oneDay(day) })
  const khataSums = await sumKhatas(tx, shop)
  const money = await sumMoneyOn(tx, shop, day)
  return {
    ...today,
    to_get: toRupees(khataSums.receivable_paisa),
    to_give: toRupees(khataSums.payable_paisa),
    ...inRupees(await countDueInstallments(tx, shop, day)),
    for_managers: {
      ...for_managers,
      cash_in_drawer: toRupees(money.in_drawers),
      in_bank_and_wallets: toRupees(money.in_banks),
      cheques_and_money_on_its_way: toRupees(money.on_its_way),
    },
  }
}
