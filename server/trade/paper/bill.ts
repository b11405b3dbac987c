import { addDays, type Day } from '../../../contract/days.ts'
import type { PaymentDetails } from '../../../contract/money/payments.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import type { SaleStatus } from '../../../contract/trade/values.ts'
import { type Sql, sql, type Transaction } from '../../core/database/database.ts'
import type { BilingualText } from '../../core/documents/paper.ts'
import { khataSourceNames, listKhataPayments } from '../../money/khata-payments.ts'
import { readLeftToPay } from '../../money/left-to-pay.ts'
import type { BoxItemHandover } from '../../stock/box-items.ts'
import {
  duePaisaSql,
  idOfPaymentSavedWithSaleSql,
  lineBoxItemsSql,
  paidLaterPaisaSql,
  saleStatusSql,
  withDebt,
} from '../bill-sql.ts'

/**
 * A sale as people outside the shop see it: on the customer's receipt, behind its QR code, and at the tax authority. It contains
 * no costs.
 */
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
  /**
   * The next four fields say how the bill was paid: immediately, with the old phone of an exchange, with the customer's money on
   * his khata, and later.
   */
  at_counter_paisa: Paisa
  trade_in_paisa: Paisa
  from_khata: NamedAmount[]
  paid_later_paisa: Paisa
  returned_paisa: Paisa
  /** How the value of returned goods was given back. The parts add up to `returned_paisa`. */
  refund: NamedAmount[]
  /** Free money on the khata that covers this bill, so the customer isn't asked for it again. */
  free_money_paisa: Paisa
  /** What the customer still has to pay. */
  due_paisa: Paisa
  due_date: Day | null
  payment: PaymentDetails | null
  tendered_paisa: Paisa | null
  /**
   * `change_for_udhaar_paisa`: change that the customer left to pay old udhaar. `advance_paisa`: the part of a transfer from
   * abroad that exceeds the bill's total.
   */
  change_for_udhaar_paisa: Paisa
  advance_paisa: Paisa
  public_token: string
  replaced_by: string | null
  /** The numbers of the bill's earlier versions, oldest first. */
  corrects: string[]
  plan_id: string | null
  fbr: { no: string | null; is_test: boolean } | null
}

interface NamedAmount {
  name: BilingualText & { roman: string }
  paisa: Paisa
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
  /** `null`: no warranty. Returned goods and deleted bills have none anymore. */
  warranty_until: Day | null
  warranty_terms: string | null
  is_returned: boolean
  unit: { category: DeviceCategory; imei1: string; imei2: string | null; cpu: string | null } | null
  accessories: BoxItemHandover | null
  is_faulty: boolean
  lock_type: string | null
}

export async function readIssuedBill(tx: Transaction, shop: string, id: string): Promise<IssuedBill> {
  const { back: returnAmounts, ...bill } = await readBillRow(tx, shop, id)
  const leftToPay = await readLeftToPay(tx, shop, id)
  const free_money_paisa = bill.due_paisa - leftToPay
  const khataPayments = await listKhataPayments(tx, shop, [id])
  // The receipt lists money from the khata separately, as `from_khata`. Don't count this money as paid later, too.
  bill.paid_later_paisa -= sumOf(khataPayments, ({ paisa }) => paisa)
  if (free_money_paisa && bill.status !== 'returned') bill.status = leftToPay ? 'partially_paid' : 'paid'
  const lines = await listLines(tx, shop, id)
  return {
    ...bill,
    free_money_paisa,
    due_paisa: leftToPay,
    from_khata: khataPayments.map(({ source, paisa }) => ({ name: khataSourceNames[source], paisa })),
    lines: lines.map((line) => ({
      ...line,
      warranty_until:
        bill.status === 'void' || line.is_returned || !line.warranty_days
          ? null
          : addDays(bill.day, line.warranty_days),
    })),
    refund: listRefundParts(bill.returned_paisa, returnAmounts),
  }
}

/** The numbers of a sale's earlier versions, oldest first. */
const earlierNumbersSql = sql`(
  with recursive earlier as (
    select sale.replaces_id as id, 0 as age
    union all
    select old.replaces_id, age + 1 from earlier join sale old on old.shop_id = sale.shop_id and old.id = earlier.id
  )
  select coalesce(json_agg(no order by age desc), '[]') from earlier join sale old on old.shop_id = sale.shop_id and old.id = earlier.id
)`

const paymentAmountSql = (paymentId: Sql) =>
  sql`coalesce((select amount_paisa from payment where shop_id = sale.shop_id and id = ${paymentId}), 0)`

type BillRow = Omit<IssuedBill, 'lines' | 'refund' | 'from_khata' | 'free_money_paisa'> & {
  back: ReturnAmounts
}

const readBillRow = (tx: Transaction, shop: string, id: string) =>
  tx.read<BillRow>(sql`
    select no, sale.day, at, ${saleStatusSql} as status, (select name from app_user where id = user_id) as sold_by,
      subtotal_paisa, discount_paisa, tax_rate, tax_paisa, total_paisa,
      sale.paid_paisa as at_counter_paisa, trade_in_paisa, ${paidLaterPaisaSql} as paid_later_paisa, returned_paisa,
      json_build_object(
        'refunded', refunded, 'cut', cut, 'spent', spent, 'paid_out', paid_out, 'credit', coalesce(credit_paisa, 0)
      ) as back,
      ${duePaisaSql} as due_paisa, due_date, payment, tendered_paisa, public_token,
      ${paymentAmountSql(idOfPaymentSavedWithSaleSql('change_payment_id'))} as change_for_udhaar_paisa, ${paymentAmountSql(idOfPaymentSavedWithSaleSql('advance_payment_id'))} as advance_paisa,
      (select no from sale next where next.shop_id = sale.shop_id and next.replaces_id = sale.id) as replaced_by,
      ${earlierNumbersSql} as corrects,
      -- After a return, the plan is shown only if something is still due.
      (select id from installment_plan where shop_id = sale.shop_id and sale_id = sale.id and cancelled_at is null and sale.voided_at is null
        and (returned_paisa = 0 or ${duePaisaSql} > 0)) as plan_id,
      -- An empty number: a user has entered the bill at the tax authority himself, so there is no number to print.
      (select json_build_object('no', fbr_invoice_no, 'is_test', env = 'sandbox') from fbr_submission
        where shop_id = sale.shop_id and sale_id = sale.id and fbr_invoice_no is distinct from '') as fbr,
      (select json_build_object('name', name, 'name_ur', name_ur, 'phone', phone, 'cnic', cnic, 'address', address, 'city', city)
        from party where shop_id = sale.shop_id and id = sale.party_id) as customer
    from sale ${withDebt('sale')} left join party on party.shop_id = sale.shop_id and party.id = sale.party_id
      cross join lateral (
        select coalesce(sum(refund_paisa), 0) as refunded, coalesce(sum(cut_paisa), 0) as cut
        from bill_return where shop_id = sale.shop_id and sale_id = sale.id and voided_at is null
      ) returns
      cross join lateral (
        select coalesce(sum(part.amount_paisa) filter (where document_type <> 'payment'), 0)::bigint as spent,
          coalesce(sum(part.amount_paisa) filter (where document_type = 'payment'), 0)::bigint as paid_out
        from settlement part join debt paid on paid.shop_id = part.shop_id and paid.document_id = debit_id
        where part.shop_id = sale.shop_id and credit_id = sale.id
      ) used_credit
    where sale.shop_id = ${shop} and sale.id = ${id}`)

/** Whether a phone was faulty when it was sold, even if nobody has recorded its faults. */
const isFaultySql = sql`(cardinality(faults) > 0 or exists (
  select from device_event sold
  where sold.shop_id = line.shop_id and document_id = sale_id and sold.device_id = line.device_id and type = 'sold' and from_status = 'faulty'
))`

const listLines = (tx: Transaction, shop: string, id: string) =>
  tx.list<Omit<IssuedLine, 'warranty_until'>>(sql`
    select label, qty, unit_price_paisa, discount_paisa, tax_rate, tax_inclusive, tax_paisa, net_total_paisa, warranty_days,
      warranty_terms, return_id is not null as is_returned, ${lineBoxItemsSql} as accessories, ${isFaultySql} as is_faulty, lock_type,
      (select json_build_object('category', category, 'imei1', imei1, 'imei2', imei2, 'cpu', specs ->> 'cpu')
        from device where shop_id = line.shop_id and id = device_id) as unit
    from sale_line line where shop_id = ${shop} and sale_id = ${id} order by position`)

interface ReturnAmounts {
  refunded: Paisa
  cut: Paisa
  /**
   * What became of the credit for returned goods: the part that paid other bills, the part that was paid out, and the part that
   * is still on the khata.
   */
  spent: Paisa
  paid_out: Paisa
  credit: Paisa
}

function listRefundParts(
  returnedPaisa: Paisa,
  { refunded, cut, spent: spentCredit, paid_out: paidOutCredit, credit: remainingCredit }: ReturnAmounts,
): NamedAmount[] {
  const handedBackAmount = refunded + paidOutCredit
  const parts: [NamedAmount['name'], Paisa][] = [
    [{ en: 'Money handed back', roman: 'Raqam wapas di', ur: 'رقم واپس کی' }, handedBackAmount],
    [{ en: 'Kept by the shop', roman: 'Dukaan ne kaati', ur: 'دکان نے کاٹی' }, cut],
    [
      {
        en: 'Taken off what was left to pay',
        roman: 'Baqi raqam mein se kam ki',
        ur: 'باقی رقم میں سے کم کی',
      },
      returnedPaisa - handedBackAmount - cut - spentCredit - remainingCredit,
    ],
    [
      {
        en: 'Set against your other bills',
        roman: 'Aap ke doosre bills mein lagi',
        ur: 'آپ کے دوسرے بلوں میں لگی',
      },
      spentCredit,
    ],
    [
      { en: 'Kept for you on your khata', roman: 'Aap ke khate mein jama', ur: 'آپ کے کھاتے میں جمع' },
      remainingCredit,
    ],
  ]
  return parts.flatMap(([name, paisa]) => (paisa > 0 ? { name, paisa } : []))
}
