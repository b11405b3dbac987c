import { memo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Payment } from '../../../contract/money/payments.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions, PaymentEditSheet } from '../../foundation/corrections/index.ts'
import { formatDate, formatPeriod } from '../../foundation/format/index.ts'
import {
  Badge,
  DirectedAmount,
  DotSeparated,
  FilterChip,
  ListRow,
  PageHeader,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { usePeriodFromUrl } from '../../foundation/periodFromUrl.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists all payments that were entered apart from a bill, including len-den. */
export function PaymentsPage() {
  // Reports link to this page with their own period in the URL.
  const [params, setParams] = useSearchParams()
  const period = usePeriodFromUrl()
  // If a link leads to a single payment: its id.
  const id = params.get('id')
  const periodParams = id ? {} : { date_from: period?.from, date_to: period?.to }
  const payments = usePaginatedList(`/api/v1/payments${queryString({ id, ...periodParams })}`)
  const filterText = id ? payments.rows?.[0]?.no : period && formatPeriod(period.from, period.to)
  const [editedPayment, setEditedPayment] = useState<Payment>()
  return (
    <>
      <PageHeader title="more.payments" help="more.tile.payments" />
      {filterText && (
        <div className="mb-3">
          <FilterChip text={{ en: filterText }} onRemove={() => setParams({}, { replace: true })} />
        </div>
      )}
      <VirtualRows {...payments} empty="common.nothingFound" keyOf={({ id }) => id}>
        {(payment) => <PaymentRow payment={payment} onEdit={setEditedPayment} />}
      </VirtualRows>
      <PaymentEditSheet p={editedPayment} onClose={() => setEditedPayment(undefined)} />
    </>
  )
}

// Memoized, so that scrolling through a long list renders each row only once.
const PaymentRow = memo(({ payment, onEdit }: { payment: Payment; onEdit: (payment: Payment) => void }) => {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const mayCorrect = useIsOwnerOrManager()
  const {
    id,
    party_id,
    party_name,
    party_phone_or_city,
    no,
    date,
    method,
    status,
    direction,
    amount,
    purpose,
  } = payment
  const partyPath = `/parties/${party_id}`
  return (
    <ListRow
      wrap
      voided={status === 'voided'}
      title={party_name}
      sub={
        <DotSeparated>
          {party_phone_or_city && <bdi>{party_phone_or_city}</bdi>}
          <span className="number whitespace-nowrap">{no}</span>
          <span className="number whitespace-nowrap">{formatDate(date)}</span>
          <span className="whitespace-nowrap">{pick(buildTextKey('pay.', method))}</span>
          {status === 'voided' && <Badge text="sale.status.void" />}
        </DotSeparated>
      }
      right={
        direction === 'in' ? (
          <DirectedAmount value={amount} caption="wa.kind.received" />
        ) : (
          <DirectedAmount value={-amount} caption="wa.kind.paid" />
        )
      }
      onClick={() => navigate(partyPath)}
      actions={
        status !== 'voided' && (
          <BillActions
            kind={purpose === 'lending' ? 'lending' : 'payment'}
            id={id}
            no={no}
            canDelete={mayCorrect}
            editTo={partyPath}
            onEdit={mayCorrect ? () => onEdit(payment) : undefined}
          />
        )
      }
    />
  )
})
