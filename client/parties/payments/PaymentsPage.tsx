/*
 * Shows the payments in a paginated, virtualized list, or a single one if the address has an `id`.
 * The address is the only store of that filter: removing the chip clears it, and a correction
 * replaces it with the id of the new payment. Both replace the history entry, so the back button
 * does not return to the old filter. A row reports the payment to edit to the page, which holds it
 * in state for the one shared edit sheet.
 */
import { memo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Payment } from '../../../contract/money/payments.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions, PaymentEditSheet } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Badge,
  DotSeparated,
  FilterChip,
  ListRow,
  MoneyAmount,
  PageHeader,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists all payments that were entered apart from a bill, including len-den. */
export function PaymentsPage() {
  const [params, setParams] = useSearchParams()
  // If a link leads to a single payment: its id.
  const id = params.get('id')
  const payments = usePaginatedList(`/api/v1/payments${queryString({ id })}`)
  // The chip shows the payment number, which is known only after the row has loaded. Until then,
  // and if nothing is found, there is no chip.
  const filterText = id && payments.rows?.[0]?.no
  // `undefined` means that no payment is being edited.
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
      <PaymentEditSheet
        p={editedPayment}
        onClose={() => setEditedPayment(undefined)}
        // A list of one payment would only show the old entry, crossed out, and the user might enter the payment again.
        onDone={(newPayment) => id && setParams({ id: newPayment.id }, { replace: true })}
      />
    </>
  )
}

// Memoized, so that scrolling through a long list renders each row only once.
const PaymentRow = memo(({ payment, onEdit }: { payment: Payment; onEdit: (payment: Payment) => void }) => {
  // The memo above works only while the props stay the same. `onEdit` is a state setter, which
  // React keeps stable; an inline function would render each row again.
  const { pick, dir } = useUiLanguage()
  const navigate = useNavigate()
  // Governs both deleting and editing. Without this right, the row passes no `onEdit`.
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
  // Money paid out is shown as negative: 500 with direction `out` becomes -500. A voided payment
  // stays in the list with a badge, but offers no actions.
  return (
    <ListRow
      wrap
      voided={status === 'voided'}
      title={
        <span dir={dir}>
          <bdi>{party_name}</bdi>{' '}
          <bdi className="text-xs font-normal whitespace-nowrap text-muted">{party_phone_or_city}</bdi>
        </span>
      }
      sub={
        <DotSeparated>
          <span className="number whitespace-nowrap">{no}</span>
          <span className="number whitespace-nowrap">{formatDate(date)}</span>
          <span className="whitespace-nowrap">{pick(buildTextKey('pay.', method))}</span>
          {status === 'voided' && <Badge text="sale.status.void" />}
        </DotSeparated>
      }
      right={<MoneyAmount value={direction === 'in' ? amount : -amount} />}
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
