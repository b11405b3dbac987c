import type { Day } from '../../../contract/days.ts'
import type { Paisa } from '../../../contract/money.ts'
import type { PaymentDetails } from '../../../contract/payments.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import type { SaleStatus } from '../../../contract/trade/values.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { HandedOver } from '../../stock/box-items.ts'
import { duePaisa, paidPaisa, saleStatus, withDebt } from '../bill-sql.ts'

/** A sale as those outside the shop get it: the customer, his QR code, the tax authority. No cost is in it. */
export interface IssuedBill {
  no: string
  day: Day
  at: Date
  status: SaleStatus
  sold_by: string
  customer: Customer | null
  lines: IssuedLine[]
  subtotal_paisa: Paisa
  discount_paisa: Paisa
  tax_rate: number
  tax_paisa: Paisa
  total_paisa: Paisa
  /** All that was paid; and of that with the bill, by an exchanged phone, and later. */
  paid_paisa: Paisa
  at_counter_paisa: Paisa
  set_off_paisa: Paisa
  later_paisa: Paisa
  returned_paisa: Paisa
  refunded_paisa: Paisa
  due_paisa: Paisa
  due_date: Day | null
  payment: PaymentDetails | null
  tendered_paisa: Paisa | null
  /** Of the change, against old udhaar; of money from abroad, above the bill. */
  kept_paisa: Paisa
  advance_paisa: Paisa
  public_token: string
  replaced_by: string | null
  plan_id: string | null
  fbr: { no: string | null; is_test: boolean } | null
}

interface Customer {
  name: string
  name_ur: string | null
  phone: string | null
  cnic: string | null
  address: string | null
  city: string | null
}

export interface IssuedLine {
  label: string
  qty: number
  unit_price_paisa: Paisa
  discount_paisa: Paisa
  tax_rate: number
  tax_inclusive: boolean
  tax_paisa: Paisa
  net_total_paisa: Paisa
  warranty_days: number
  is_returned: boolean
  unit: { category: DeviceCategory; imei1: string; imei2: string | null; cpu: string | null } | null
  accessories: HandedOver | null
  is_faulty: boolean
  lock_type: string | null
}

export async function readIssuedBill(tx: Transaction, shop: string, id: string): Promise<IssuedBill> {
  const amountOf = (payment: typeof duePaisa) => sql`coalesce((
    select amount_paisa from payment where shop_id = sale.shop_id and id = ${payment} and voided_at is null), 0)`
  const bill = await tx.find<IssuedBill>(sql`
    select no, sale.day, at, ${saleStatus} as status, (select name from app_user where id = user_id) as sold_by,
      subtotal_paisa, discount_paisa, tax_rate, tax_paisa, total_paisa, ${paidPaisa('sale')} as paid_paisa,
      sale.paid_paisa as at_counter_paisa, set_off_paisa, coalesce(settled_paisa, 0) as later_paisa, returned_paisa,
      ${duePaisa} as due_paisa, due_date, payment, tendered_paisa, public_token,
      ${amountOf(sql`change_payment_id`)} as kept_paisa, ${amountOf(sql`advance_payment_id`)} as advance_paisa,
      (select coalesce(sum(refund_paisa), 0) from bill_return
        where shop_id = sale.shop_id and sale_id = sale.id and voided_at is null) as refunded_paisa,
      (select no from sale next where next.shop_id = sale.shop_id and next.replaces_id = sale.id) as replaced_by,
      (select id from installment_plan where shop_id = sale.shop_id and sale_id = sale.id and cancelled_at is null) as plan_id,
      (select json_build_object('no', fbr_invoice_no, 'is_test', env = 'sandbox') from fbr_submission
        where shop_id = sale.shop_id and sale_id = sale.id and (corrected_at is null or fbr_invoice_no is not null)) as fbr,
      (select json_build_object('name', name, 'name_ur', name_ur, 'phone', phone, 'cnic', cnic, 'address', address, 'city', city)
        from party where shop_id = sale.shop_id and id = sale.party_id) as customer
    from sale ${withDebt('sale')} where sale.shop_id = ${shop} and sale.id = ${id}`)
  if (!bill) throw new Refusal('not_found')
  // A phone that came back damaged is faulty before anybody has written down what is wrong with it.
  const isFaulty = sql`(cardinality(faults) > 0 or exists (
    select from device_event sold
    where sold.shop_id = line.shop_id and document_id = sale_id and sold.device_id = line.device_id and type = 'sold' and from_status = 'faulty'
  ))`
  const lines = await tx.list<IssuedLine>(sql`
    select label, qty, unit_price_paisa, discount_paisa, tax_rate, tax_inclusive, tax_paisa, net_total_paisa, warranty_days,
      return_id is not null as is_returned, accessories, ${isFaulty} as is_faulty, lock_type,
      (select json_build_object('category', category, 'imei1', imei1, 'imei2', imei2, 'cpu', specs ->> 'cpu')
        from device where shop_id = line.shop_id and id = device_id) as unit
    from sale_line line where shop_id = ${shop} and sale_id = ${id} order by position`)
  return { ...bill, lines }
}
