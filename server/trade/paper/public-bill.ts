import { toRupees } from '../../../contract/money.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import type { Database, Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { anonymous, type RequestTo, subject, type Visitor } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { countAttempt } from '../../users/attempts.ts'
import { readIssuedBill } from './bill.ts'
import { findSaleOfLink } from './codes.ts'

/** Where a bill's QR code leads. */
export const publicBills = subject((on) => {
  on.get('/public/bill/:token', { who: anonymous, before: slowFloods }, readPublicBill)
})

// Generous: a mobile network gives a whole bazaar one address.
function slowFloods(database: Database, { browser }: Visitor) {
  return countAttempt(database, [
    { of: `bill checks from ${browser.ip}`, free: 120, hours: 1, longestWait: 5 },
  ])
}

const states = {
  paid: 'paid',
  partially_paid: 'partial',
  open: 'unpaid',
  void: 'void',
  returned: 'returned',
} as const

async function readPublicBill(
  tx: Transaction,
  _: Visitor,
  { token }: RequestTo<'GET /public/bill/:token'>,
): Promise<PublicBill> {
  const sale = await findSaleOfLink(tx, token)
  if (!sale) throw new Refusal('not_found')
  const { name, name_ur, city, phone, default_locale: locale } = await readShopSettings(tx, sale.shop_id)
  const bill = await readIssuedBill(tx, sale.shop_id, sale.id)
  return {
    shop: { name, name_ur, city, phone, locale },
    no: bill.no,
    corrects: bill.corrects,
    date: bill.day,
    state: states[bill.status],
    lines: bill.lines.map(({ label, qty, unit_price_paisa: price, unit, is_returned, ...line }) => ({
      label,
      qty,
      unit_price: toRupees(price),
      line_total: toRupees(qty * price),
      imei_last4: unit?.imei1.slice(-4) ?? null,
      // What is back in the shop has none any more.
      warranty_days: (!is_returned && line.warranty_days) || null,
      warranty_terms: (!is_returned && line.warranty_days && line.warranty_terms) || null,
      returned: is_returned,
    })),
    subtotal: toRupees(bill.subtotal_paisa),
    discount: toRupees(bill.discount_paisa),
    tax: toRupees(bill.tax_paisa),
    total: toRupees(bill.total_paisa),
    returned: toRupees(bill.returned_paisa),
    refund: bill.refund.map(({ name, paisa }) => ({ name, amount: toRupees(paisa) })),
    paid: toRupees(bill.at_counter_paisa + bill.set_off_paisa + bill.later_paisa),
    due: toRupees(bill.due_paisa),
    fbr_invoice_no: bill.fbr?.no ?? null,
  }
}
