/*
 * Shows the tax on the bills of the audit's period: four figures, then a row for each bill that
 * the server sends, then the server's notes. The period comes from the URL through
 * `useAuditPeriodState`, and its `query` is part of the request path, so another period leads to
 * another request. No totals are calculated here: the figures are the server's, and the tab only
 * formats and arranges them. A click on a row opens that bill under `/sales/`.
 */
import { Coins, Landmark, Percent, Receipt } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import {
  DotSeparated,
  Figures,
  HelpButton,
  ListRow,
  LoadState,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditFigureTile,
  AuditNotes,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  useAuditPeriodState,
} from '../frame/index.ts'

export function TaxTab() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Without any parameters in the URL, `query` is `preset=this_month`.
  const { query } = useAuditPeriodState()
  const { data: tax, error, refetch } = useShopQuery(`/api/v1/shop-audit/tax?${query}`)
  // Only missing data leads to this early return, so an error doesn't hide figures that are still
  // there. The hooks must stay above it, because React needs them in the same order on every
  // render.
  if (!tax) return <LoadState error={error} retry={refetch} />
  // In a row, `Number` removes trailing zeros from the rate: "17.00" appears as 17%. A bill
  // without a party name gets the walk-in text, and the returns are left out when their total is
  // 0.
  return (
    <>
      <Figures>
        <AuditFigureTile
          label="audit.fin.taxedBills"
          help="audit.finance.taxedBills"
          tone="sell"
          icon={<Receipt />}
          value={`${tax.taxed_invoices} / ${tax.invoices}`}
        />
        <AuditFigureTile
          label="audit.fin.taxable"
          help="audit.finance.taxable"
          tone="sell"
          icon={<Coins />}
          value={formatReportNumber(tax.taxable_sales)}
        />
        <AuditFigureTile
          label="counter.taxCollected"
          help="audit.finance.taxOnBills"
          tone="gold"
          icon={<Percent />}
          value={formatReportNumber(tax.tax_on_invoices)}
        />
        <AuditFigureTile
          label="audit.fin.taxNet"
          help="audit.finance.taxNet"
          tone="dark"
          icon={<Landmark />}
          value={formatReportNumber(tax.tax_net_of_returns)}
        />
      </Figures>
      <div>
        {tax.rows.length > 0 && (
          <div className="flex justify-end">
            <HelpButton term="audit.finance.taxRows" size="sm" />
          </div>
        )}
        <VirtualRows rows={tax.rows} empty="audit.fin.noTax" keyOf={(bill) => bill.invoice_id}>
          {(bill) => (
            <ListRow
              wrap
              title={
                <DotSeparated>
                  {bill.party_name ?? pick('audit.fin.walkIn')}
                  <InlineNumber className="font-normal text-muted">{bill.no}</InlineNumber>
                </DotSeparated>
              }
              sub={
                <DotSeparated>
                  <InlineNumber>{formatDate(bill.date)}</InlineNumber>
                  <span dir="ltr">
                    <InlineNumber>{`${formatReportNumber(bill.taxable)} @ ${Number(bill.tax_rate)}%`}</InlineNumber>{' '}
                    {pick(bill.tax_inclusive ? 'audit.fin.inclusive' : 'audit.fin.exclusive')}
                  </span>
                  {bill.returned_total !== 0 && (
                    <LabelledNumber label="counter.salesReturns" value={bill.returned_total} />
                  )}
                </DotSeparated>
              }
              right={<InlineNumber className="font-bold">{bill.tax_amount}</InlineNumber>}
              onClick={() => navigate(`/sales/${bill.invoice_id}`)}
            />
          )}
        </VirtualRows>
      </div>
      <AuditNotes notes={tax.notes} />
    </>
  )
}
