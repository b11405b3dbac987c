/*
 * Provides the pair of tiles for paid and udhaar amounts and the row for one bill. Both take
 * neutral props instead of a sale or a purchase, so each view maps its own fields, such as `due`
 * or `owed`, before passing them in.
 */
import { Banknote } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { AuditPayStatus } from '../../../../contract/reports/audit-trade.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import { DotSeparated, Figures, ListRow } from '../../../foundation/kit/index.ts'
import { AuditFigureTile, formatReportMoney, InlineNumber, NumberWithNoun } from '../frame/index.ts'
import { StatusLabel } from './filters.tsx'

/* Components that the lists of sales and purchases share. */

type TileProps = Omit<ComponentProps<typeof AuditFigureTile>, 'value' | 'children'>

interface PaidAndUdhaarProps {
  /**
   * Names only the four fields that the tiles read, so the totals of sales and of purchases both
   * fit.
   */
  totals: Record<'at_counter' | 'cash_bills' | 'on_credit' | 'credit_bills', number>
  paidTile: TileProps
  /**
   * The label is excluded because `PaidAndUdhaar` sets it itself, the same for both reports.
   */
  udhaarTile: Omit<TileProps, 'label'>
  /** How much of the udhaar is still unpaid. */
  unpaid: ReactNode
}

/** Shows how much was paid immediately, and how much was left on udhaar. */
export function PaidAndUdhaar({ totals, paidTile, udhaarTile, unpaid }: PaidAndUdhaarProps) {
  // The order of the props matters: `icon` follows the spread of `paidTile` and so wins over an
  // icon in it, whereas the icon of the udhaar tile comes from the caller.
  return (
    <div data-testid="trade-counter">
      <Figures columns={2}>
        <AuditFigureTile {...paidTile} icon={<Banknote />} value={formatReportMoney(totals.at_counter)}>
          <NumberWithNoun value={totals.cash_bills} label="audit.bills" />
        </AuditFigureTile>
        <AuditFigureTile
          {...udhaarTile}
          label="audit.trade.onCredit"
          value={formatReportMoney(totals.on_credit)}
        >
          <DotSeparated>
            <NumberWithNoun value={totals.credit_bills} label="audit.bills" />
            {unpaid}
          </DotSeparated>
        </AuditFigureTile>
      </Figures>
    </div>
  )
}

interface BillProps {
  bill: { no: string; date: string; user_name: string | null; pay_status: AuditPayStatus }
  party: string
  /** The number that the seller has given the bill. */
  reference?: string | null
  amount: number
  /**
   * Built by the caller, which passes `false` when nothing is open.
   */
  unpaid: ReactNode
  to: string
}

/**
 * `reference` and `user_name` may be null, and React then renders nothing for them. The row does
 * not know its target; the caller gives the path in `to`.
 */
export function BillRow({ bill, party, reference, amount, unpaid, to }: BillProps) {
  const navigate = useNavigate()
  return (
    <ListRow
      wrap
      title={
        <DotSeparated>
          <InlineNumber>{bill.no}</InlineNumber>
          {party}
        </DotSeparated>
      }
      sub={
        <DotSeparated>
          <InlineNumber>{formatDate(bill.date)}</InlineNumber>
          {reference}
          {bill.user_name}
          <StatusLabel status={bill.pay_status} />
          {unpaid}
        </DotSeparated>
      }
      right={<InlineNumber className="font-bold">{amount}</InlineNumber>}
      onClick={() => navigate(to)}
    />
  )
}
