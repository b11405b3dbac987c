import { useMutation } from '@tanstack/react-query'
import { Printer } from 'lucide-react'
import { useState } from 'react'
import type { Party, StatementEntry } from '../../../contract/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { IconAction, PaymentEditSheet } from '../../foundation/corrections/index.ts'
import { ExportButtons, printDocument } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  DotSeparated,
  ErrorNote,
  IconButton,
  ListRow,
  Section,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { AmountWithBalance } from '../AmountWithBalance.tsx'

/** Lists the entries of a khata with the balance after each, newest first. */
export function KhataHistory({ party }: { party: Party }) {
  const { data, error, refetch } = useShopQuery(`/api/v1/ledger/parties/${party.id}/statement`)
  const mayCorrect = useIsOwnerOrManager()
  const loadPaymentMutation = useMutation({
    mutationFn: async (paymentId: string) => (await apiGet(`/api/v1/payments?id=${paymentId}`))[0],
  })
  const [printFailure, setPrintFailure] = useState<unknown>()
  const printReceipt = (paymentId: string) => {
    setPrintFailure(undefined)
    printDocument(`/api/v1/payments/${paymentId}/receipt?format=thermal`).catch(setPrintFailure)
  }
  const rows = data && [...data.rows].reverse()
  return (
    <Section
      addsTitleToButtonNames
      title="party.statement"
      help="party.statement"
      right={
        <ExportButtons path={`/api/v1/exports/parties/${party.id}/statement`} name={`khata-${party.name}`} />
      }
    >
      <ErrorNote error={printFailure ?? loadPaymentMutation.error} />
      <VirtualRows
        rows={rows}
        error={error}
        retry={refetch}
        empty="common.nothingFound"
        // The id of a document can't be the key, because a document can have two entries on a khata.
        keyOf={(_, index) => rows!.length - index}
      >
        {(entry) => (
          <HistoryRow
            entry={entry}
            onPrint={printReceipt}
            onEdit={mayCorrect ? loadPaymentMutation.mutate : undefined}
          />
        )}
      </VirtualRows>
      <PaymentEditSheet p={loadPaymentMutation.data} onClose={loadPaymentMutation.reset} />
    </Section>
  )
}

interface RowProps {
  entry: StatementEntry
  onPrint: (paymentId: string) => void
  onEdit: ((paymentId: string) => void) | undefined
}

function HistoryRow({ entry, onPrint, onEdit }: RowProps) {
  const {
    at,
    memo,
    memo_ur,
    memo_roman,
    document_type: documentType,
    document_id: documentId,
    debit,
    credit,
    balance,
    reversed,
  } = entry
  const { pick, dir } = useUiLanguage()
  const hasReceipt = documentId && (documentType === 'payment' || documentType === 'lending')
  return (
    <ListRow
      wrap
      voided={reversed && 'del.deleted'}
      title={
        <span dir={dir}>
          <DotSeparated>{pick({ en: memo, roman: memo_roman, ur: memo_ur }).split(' · ')}</DotSeparated>
        </span>
      }
      sub={<span className="number">{formatDate(at)}</span>}
      right={
        balance !== undefined && (
          <AmountWithBalance amount={debit > 0 ? debit : -credit} balance={balance} tone="ink" />
        )
      }
      actions={
        hasReceipt && (
          <div className="flex items-center">
            {onEdit && !reversed && (
              <IconAction
                action="edit"
                label="bill.edit"
                testid="bill-edit"
                onClick={() => onEdit(documentId)}
              />
            )}
            <IconButton
              icon={<Printer size={17} />}
              label="unit.printReceipt"
              onClick={() => onPrint(documentId)}
            />
          </div>
        )
      }
    />
  )
}
