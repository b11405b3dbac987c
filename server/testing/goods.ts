import { expect } from 'vitest'
import type { AccessoryItem, NewItemRequest } from '../../contract/accessories/items.ts'
import { sumOf, toPaisa, toRupees } from '../../contract/money.ts'
import type { Party, PartyRequest } from '../../contract/parties.ts'
import type { Device, DeviceDetails, DeviceLine, OpeningStockRequest } from '../../contract/stock/devices.ts'
import { luhnValid } from '../../contract/stock/values.ts'
import type { Purchase, PurchaseRequest } from '../../contract/trade/purchases.ts'
import type { Sale, SaleRequest, SavedSale } from '../../contract/trade/sales.ts'
import { sql } from '../core/database/database.ts'
import { startShop, type TestUser, testApp } from './shop.ts'

/*
 * Creates goods for tests through the real routes. A test names only the values that matter to it. If the server refuses a
 * request, the test fails.
 */

/** Returns the body of an answer. Fails if the server has refused the request. */
export async function expectOk<Body>(request: ReturnType<TestUser['post']>): Promise<Body> {
  const { body, status } = await request
  expect(status, JSON.stringify(body)).toBeLessThan(300)
  return body
}

let imeiCount = 0
export function newImei() {
  const firstDigits = `35693803${String(++imeiCount).padStart(6, '0')}`
  return [...'0123456789'].map((digit) => firstDigits + digit).find(luhnValid)!
}

export async function findModel(name = 'Galaxy A15') {
  const { database } = await testApp()
  return database.snapshot((tx) =>
    tx.one<{ brand_id: string; model_id: string }>(
      sql`select brand_id, id as model_id from model where shop_id is null and name = ${name} limit 1`,
    ),
  )
}

/** A sealed Samsung Galaxy A15 with a new IMEI. */
export const aPhone = async (details: Partial<DeviceDetails> = {}): Promise<DeviceDetails> => ({
  ...(await findModel()),
  imei1: newImei(),
  condition: 'box_pack',
  pta_status: 'pta_approved',
  ...details,
})

/** A phone as a line of a purchase or an exchange. */
export const phoneLine = async (
  cost = 40_000,
  details: Partial<DeviceDetails> = {},
  changes: Partial<DeviceLine> = {},
): Promise<DeviceLine> => ({
  device: await aPhone(details),
  cost,
  ...changes,
})

export const addParty = (user: TestUser, name = 'Ali', changes: Partial<PartyRequest> = {}) =>
  expectOk<Party>(user.post('/parties', { name, kinds: ['customer', 'supplier'], ...changes }))

/** Adds a phone to the old stock. It cost 40,000 and its asking price is 45,000. */
export const enterPhone = async (manager: TestUser, changes: Partial<OpeningStockRequest> = {}) =>
  expectOk<Device>(
    manager.post('/devices/opening-stock', {
      ...(await aPhone()),
      cost_price: 40_000,
      asking_price: 45_000,
      ...changes,
    }),
  )

/** Adds ten cables that cost 150 each and sell for 300. */
export const enterItem = (user: TestUser, changes: Partial<NewItemRequest> = {}) =>
  expectOk<AccessoryItem>(
    user.post('/accessories', {
      name: 'Cable',
      category: 'cable',
      price: 300,
      opening_qty: 10,
      opening_cost: 150,
      ...changes,
    }),
  )

/** Creates a shop that has a customer, a phone and ten cables, but no bill yet. */
export async function startStockedShop() {
  const shop = await startShop()
  const { owner } = shop
  return {
    ...shop,
    ali: await addParty(owner),
    phone: await enterPhone(owner),
    cable: await enterItem(owner),
  }
}

/** Buys goods from a new dealer on udhaar, unless `purchase` says otherwise. */
export const buy = async (user: TestUser, purchase: Partial<PurchaseRequest>) =>
  expectOk<Purchase>(
    user.post('/purchases', {
      kind: 'supplier',
      paid: 0,
      ...purchase,
      party_id: purchase.party_id ?? (await addParty(user, 'Hamza')).id,
    }),
  )

export const unitLine = ({ id }: { id: string }, price: number) => ({ device_id: id, price })
export const itemLine = ({ id, name }: { id: string; name: string }, qty: number, price: number) => ({
  accessory_id: id,
  description: name,
  qty,
  // Sales read `unit_price`, and purchases read `unit_cost`.
  unit_price: price,
  unit_cost: price,
})

/** A sale to a walk-in customer who pays the full price in cash, unless `sale` says otherwise. */
export const aSale = (sale: Partial<SaleRequest>): SaleRequest => ({
  paid:
    sumOf(sale.devices ?? [], (line) => Number(line.price)) +
    sumOf(sale.misc ?? [], (line) => line.qty * Number(line.unit_price)) -
    Number(sale.discount ?? 0),
  ...sale,
})
export const sell = (user: TestUser, sale: Partial<SaleRequest>) =>
  expectOk<SavedSale>(user.post('/sales', aSale(sale)))

/** What the sale screen sends if a user opens a saved bill for editing and changes nothing. */
export function unchangedEdit(sale: Sale) {
  const { party_id, tax_rate, payment, due_date, bill_token, override_reason, paid_for_rest: paid } = sale
  const lines = sale.lines.filter((line) => !line.returned_at)
  const sumLines = (amountOf: (line: Sale['lines'][number]) => number) =>
    toRupees(sumOf(lines, (line) => toPaisa(amountOf(line))))
  return {
    party_id,
    devices: lines.flatMap(({ device_id, unit_price: price, ...line }) =>
      device_id ? { ...line, device_id, price } : [],
    ),
    misc: lines.flatMap(({ device_id, description, ...line }) =>
      device_id ? [] : { ...line, description: description!, sold_line_id: line.id },
    ),
    discount: sumLines((line) => line.discount),
    total: sumLines((line) => line.net_total),
    ...{ paid, tax_rate, payment, due_date, bill_token, override_reason, reason: 'A word was missing' },
  }
}

/** The balances of the ledger's accounts, in rupees. Positive: debit. Accounts with the balance 0 are left out. */
export async function readLedger(shopId: string): Promise<Record<string, number>> {
  const { database } = await testApp()
  const rows = await database.snapshot((tx) =>
    tx.list<{ account: string; paisa: number }>(sql`
      select account, sum(debit_paisa - credit_paisa) as paisa from journal_line where shop_id = ${shopId}
      group by account having sum(debit_paisa - credit_paisa) <> 0`),
  )
  return Object.fromEntries(rows.map(({ account, paisa }) => [account, toRupees(paisa)]))
}
