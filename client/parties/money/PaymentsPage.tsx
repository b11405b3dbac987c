import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Payment } from '../../../contract/payments.ts'
import { usePaymentsQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions, PaymentEditSheet } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Badge,
  CardList,
  EmptyNote,
  HelpButton,
  ListRow,
  LoadState,
  MoneyAmount,
  PageHeader,
} from '../../foundation/kit/index.ts'
import { keyOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** All money received from people and paid to them outside a bill, len-den included. */
export function PaymentsPage() {
  const { data: payments, error, refetch } = usePaymentsQuery()
  const mayCorrect = useIsOwnerOrManager()
  const [edited, setEdited] = useState<Payment>()
  return (
    <>
      <PageHeader title="more.payments" help={<HelpButton term="more.tile.payments" />} />
      {!payments && <LoadState error={error} retry={refetch} />}
      {payments?.length === 0 && <EmptyNote text="common.nothingFound" />}
      {Boolean(payments?.length) && (
        <CardList>
          {payments!.map((payment) => (
            <PaymentRow
              key={payment.id}
              payment={payment}
              actions={
                payment.status === 'voided' ? (
                  <Badge text="sale.status.void" />
                ) : (
                  <BillActions
                    kind={payment.purpose === 'lending' ? 'lending' : 'payment'}
                    id={payment.id}
                    no={payment.no}
                    canDelete={mayCorrect}
                    editTo={`/parties/${payment.party_id}`}
                    onEdit={mayCorrect ? () => setEdited(payment) : undefined}
                  />
                )
              }
            />
          ))}
        </CardList>
      )}
      <PaymentEditSheet p={edited} onClose={() => setEdited(undefined)} />
    </>
  )
}

function PaymentRow({ payment, actions }: { payment: Payment; actions: ReactNode }) {
  const { pick } = useUiLanguage()
  const goTo = useNavigate()
  const { party_id, party_name, no, date, method, direction, amount } = payment
  return (
    <ListRow
      title={party_name}
      sub={
        <>
          <span className="number">
            {no} · {formatDate(date)}
          </span>
          {` · ${pick(keyOf('pay.', method))}`}
        </>
      }
      right={<MoneyAmount value={direction === 'in' ? amount : -amount} />}
      onClick={() => goTo(`/parties/${party_id}`)}
      actions={actions}
    />
  )
}
