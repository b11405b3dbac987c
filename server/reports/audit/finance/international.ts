import { sumRupees } from '../../../../contract/money.ts'
import type { AuditInternational } from '../../../../contract/reports/audit-finance.ts'
import { listViaJson, sql, type Transaction } from '../../../core/database/database.ts'
import { column, table } from '../../../core/documents/content.ts'
import { type Asker, canManage } from '../../../core/http/requests.ts'
import { idOfPaymentSavedWithSaleSql } from '../../../trade/bill-sql.ts'
import { isLiveBillInPeriodSql } from '../../figures/by-bill.ts'
import { dayInPeriodSql, type Period } from '../../figures/periods.ts'
import { listTitle, withTotal } from '../section.ts'

type Remittance = AuditInternational['rows'][number]

/** Lists money from and to abroad, the newest first. */
export async function readRemittances(
  tx: Transaction,
  asker: Asker,
  period: Period,
): Promise<AuditInternational> {
  const { shop } = asker
  const rows = await listViaJson<Remittance>(
    tx,
    sql`
    with advance as (
      select sale.id as sale_id, payment.id, amount_paisa
      from sale join payment on payment.shop_id = sale.shop_id and payment.id = ${idOfPaymentSavedWithSaleSql('advance_payment_id')}
      where sale.shop_id = ${shop} and sale.voided_at is null and advance_payment_id is not null
    ),
    abroad (document_type, id, no, party_id, direction, paisa, day, created_at, details) as (
      select 'sale', id, no, party_id, 'in', paid_paisa + coalesce((select amount_paisa from advance where sale_id = sale.id), 0),
        day, created_at, payment from sale
      where ${isLiveBillInPeriodSql('sale', shop, period)} and payment->>'method' = 'remittance'
      union all
      select 'purchase', id, no, party_id, 'out', paid_paisa, day, created_at, payment from purchase
      where ${isLiveBillInPeriodSql('purchase', shop, period)} and payment->>'method' = 'remittance' and ${canManage(asker)}
      union all
      select 'payment', id, no, party_id, direction, amount_paisa, day, created_at, details from payment
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and voided_at is null and method = 'remittance'
        -- Leave out advances: each is already counted with its sale, even if an edit has put the two into different periods.
        and id not in (select id from advance)
    )
    select document_type, id as document_id, no as document_no, direction, day as date, rupees(paisa) as pkr_amount,
      (select name from party where shop_id = ${shop} and id = abroad.party_id) as party_name,
      sender_name, currency, foreign_amount, rate, service, country, reference, fee,
      rupees(paisa - round(coalesce(fee, 0) * 100)::bigint) as net, coalesce(status, 'received') as status
    from abroad, jsonb_to_record(details) sent (
      sender_name text, currency text, foreign_amount numeric, rate numeric, service text, country text, reference text, fee numeric, status text
    )
    where paisa > 0 order by day desc, created_at desc`,
  )
  return {
    rows,
    by_currency: [...new Set(rows.map(({ currency }) => currency))].sort().map((currency) => {
      const remittances = rows.filter((row) => row.currency === currency)
      const sum = (amountOf: (row: Remittance) => number) => sumRupees(remittances.map(amountOf))
      return {
        currency,
        foreign_amount: sum((row) => directionSign(row) * row.foreign_amount),
        pkr_amount: sum((row) => directionSign(row) * row.pkr_amount),
        fees: sum((row) => row.fee ?? 0),
        net: sum((row) => directionSign(row) * row.pkr_amount - (row.fee ?? 0)),
        count: remittances.length,
      }
    }),
    notes: [
      'The service fee is only noted: the khata and the account took the full rupee amount.',
      ...(rows.some((row) => row.direction === 'out')
        ? ['Money sent abroad is taken off the sum of its currency.']
        : []),
    ],
  }
}

const directionSign = ({ direction }: Remittance) => (direction === 'in' ? 1 : -1)

export async function remittanceTable(tx: Transaction, asker: Asker, period: Period, maxRows: number) {
  const { rows } = await readRemittances(tx, asker, period)
  return (
    rows.length > 0 &&
    table(
      rows.slice(0, maxRows),
      [
        column('day', 'Date', 'تاریخ', (row) => row.date),
        column('code', 'No.', 'نمبر', (row) => row.document_no),
        column('text', 'Person', 'نام', (row) => row.party_name ?? row.sender_name),
        column(
          'code',
          'Sent',
          'بھیجی گئی رقم',
          (row) => `${row.currency} ${row.foreign_amount} @ ${row.rate}`,
        ),
        column('rupees', 'Amount', 'رقم', (row) => directionSign(row) * row.pkr_amount, withTotal),
        column('rupees', 'Service fee', 'سروس فیس', (row) => row.fee, withTotal),
      ],
      { title: listTitle('From abroad (remittances)', 'بیرونِ ملک سے آئی رقم', maxRows, rows.length) },
    )
  )
}
