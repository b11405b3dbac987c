/*
 * Shows one loan with its unit, its party, its dates and a badge for its state. Returning and
 * selling are only reported through onEnd, so the parent carries them out, while cancelling is
 * sent from here. What the card offers depends on the status: a loan that is no longer out keeps
 * just its links.
 */
import { useNavigate } from 'react-router'
import type { Loan } from '../../../contract/stock/loans.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { Badge, ChipButton, DeviceIcon, DotSeparated, ListRow, tints } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** The loan that the user is ending, because the phone came back or was sold. */
export interface LoanEnding {
  /**
   * The whole loan is passed on, so the receiver doesn't have to look it up by its id.
   */
  loan: Loan
  outcome: 'back' | 'sell'
}

export function LoanCard({ loan, onEnd }: { loan: Loan; onEnd: (ending: LoanEnding) => void }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Decides only whether the cancel action is shown.
  const mayCancel = useIsOwnerOrManager()
  // The reason that the user enters in RowActions is sent as the body of this request.
  const cancelMutation = useShopMutation('POST', () => `/api/v1/loans/${loan.id}/cancel`)
  // Guards the expected return date and all actions that end the loan. The link to the bill
  // depends on invoice_id instead.
  const isHandedOut = loan.status === 'out'
  const renderDate = (value: string) => <span className="number whitespace-nowrap">{formatDate(value)}</span>
  return (
    <div>
      <ListRow
        wrap
        icon={<DeviceIcon />}
        iconTone={tints[loan.overdue ? 'payable' : 'stock']}
        title={loan.device_label}
        sub={<span className="number">{loan.imei1}</span>}
        right={<LoanBadge loan={loan} />}
        onClick={() => navigate(`/stock/${loan.device_id}`)}
      />
      <div className="space-y-2 px-4 pb-3">
        <div className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <p className="font-semibold">
              <bdi>{loan.party_name}</bdi>
            </p>
            <p className="text-xs text-muted">
              <DotSeparated>
                {loan.party_phone_or_city && <bdi>{loan.party_phone_or_city}</bdi>}
                {renderDate(loan.out_at)}
                {isHandedOut && loan.expected_back_at && (
                  <>
                    {pick('loan.backBy')} {renderDate(loan.expected_back_at)}
                  </>
                )}
                {loan.settled_at && renderDate(loan.settled_at)}
              </DotSeparated>
            </p>
          </div>
          <ChipButton text="loan.shopPage" onClick={() => navigate(`/parties/${loan.party_id}`)} />
        </div>
        {isHandedOut && (
          <div className="flex items-center gap-2">
            <div className="grid flex-1 grid-cols-2 gap-2">
              <ChipButton text="loan.markReturned" onClick={() => onEnd({ loan, outcome: 'back' })} />
              <ChipButton
                text="loan.sellToShop"
                tone={`border-transparent ${tints.sell}`}
                onClick={() => onEnd({ loan, outcome: 'sell' })}
              />
            </div>
            {mayCancel && (
              <RowActions
                canDelete
                reason
                title="del.cancelLoan"
                warn="loan"
                name={loan.device_label || loan.party_name}
                onDelete={(reason) => cancelMutation.mutateAsync({ reason })}
              />
            )}
          </div>
        )}
        {loan.invoice_id && (
          <ChipButton text="exchange.viewBill" onClick={() => navigate(`/sales/${loan.invoice_id}`)} />
        )}
      </div>
    </div>
  )
}

/**
 * Counts full periods of 24 hours, not calendar days: 36 hours give 1. A moment slightly ahead of
 * this device's clock gives 0 instead of -1.
 */
const daysSince = (moment: string) => Math.max(0, Math.floor((Date.now() - Date.parse(moment)) / 86_400_000))

/**
 * Overdue matters here only while the loan is out, so a returned or sold loan never gets the
 * overdue badge, whatever its flag says.
 */
function LoanBadge({ loan: { status, overdue, out_at } }: { loan: Loan }) {
  switch (status) {
    case 'sold':
      return <Badge tone="ink" text="loan.sold" />
    case 'cancelled':
      return <Badge text="del.deleted" />
    case 'returned':
      return <Badge tone="ok" text="loan.returned" />
    case 'out':
      // A loan that is out but not overdue shows how many days ago it was handed over.
      return overdue ? (
        <Badge tone="bad" text="loan.overdue" />
      ) : (
        <Badge text={withValues('loan.since', { n: daysSince(out_at) })} />
      )
    // A status added to the contract without a case here fails the type check at this line.
    default:
      return status satisfies never
  }
}
