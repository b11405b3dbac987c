import { sumOf, toRupees } from '../../../contract/money.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import type { Database, Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { anonymous, defineRoutes, type RequestTo, type Visitor } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { countOrRefuseAttempt } from '../../users/attempts.ts'
import { readIssuedBill } from './bill.ts'
import { findSaleByToken } from './codes.ts'

/** The page that a customer opens with the QR code on his receipt. */
export const publicBills = defineRoutes((on) => {
  on.get('/public/bill/:token', { who: anonymous, prepare: limitRequests }, readPublicBill)
})

// Allow many requests, because all customers of a mobile network in a bazaar may share one IP address.
function limitRequests(database: Database, { browser }: Visitor) {
  return countOrRefuseAttempt(database, [
    { key: `bill checks from ${browser.ip}`, freeAttempts: 120, hours: 1, maxWaitMinutes: 5 },
  ])
}

const publicStates = {
  paid: 'paid',
  partially_paid: 'partial',
  open: 'unpaid',
  void: 'void',
  returned: 'returned',
} as const

async function readPublicBill(
  tx: Transaction,
  _visitor: Visitor,
  { token }: RequestTo<'GET /public/bill/:token'>,
): Promise<PublicBill> {
  const sale = await findSaleByToken(tx, token)
  if (!sale) throw new Refusal('not_found')
  const settings = await readShopSettings(tx, sale.shop_id)
  const { name, name_ur, city, phone, default_locale: locale, currency } = settings
  const bill = await readIssuedBill(tx, sale.shop_id, sale.id)
  const paidFromKhata = sumOf(bill.from_khata, ({ paisa }) => paisa)
  return {
    shop: { name, name_ur, city, phone, locale },
    currency,
    no: bill.no,
    corrects: bill.corrects,
    date: bill.day,
    state: publicStates[bill.status],
    lines: bill.lines.map(({ label, qty, unit_price_paisa: price, unit, ...line }) => ({
      label,
      qty,
      unit_price: toRupees(price),
      line_total: toRupees(qty * price),
      imei_last4: unit?.imei1.slice(-4) ?? null,
      warranty_days: line.warranty_until ? line.warranty_days : null,
    })),
    subtotal: toRupees(bill.subtotal_paisa),
    discount: toRupees(bill.discount_paisa),
    tax: toRupees(bill.tax_paisa),
    total: toRupees(bill.total_paisa),
    returned: toRupees(bill.returned_paisa),
    paid: toRupees(bill.trade_in_paisa + bill.at_counter_paisa + paidFromKhata + bill.paid_later_paisa),
    held: toRupees(bill.free_money_paisa),
    due: toRupees(bill.due_paisa),
    fbr_invoice_no: bill.fbr?.no ?? null,
  }
}
