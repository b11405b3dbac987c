import { Printer } from 'lucide-react'
import { useState } from 'react'
import type { Party, StatementEntry } from '../../../contract/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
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
  const [printError, setPrintError] = useState<unknown>()
  const printReceipt = (paymentId: string) => {
    setPrintError(undefined)
    printDocument(`/api/v1/payments/${paymentId}/receipt?format=thermal`).catch(setPrintError)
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
      <ErrorNote error={printError} />
      <VirtualRows
        rows={rows}
        error={error}
        retry={refetch}
        empty="common.nothingFound"
        // The id of a document can't be the key, because a document can have two entries on a khata.
        keyOf={(_, index) => rows!.length - index}
      >
        {(entry) => <HistoryRow entry={entry} onPrint={printReceipt} />}
      </VirtualRows>
    </Section>
  )
}

interface RowProps {
  entry: StatementEntry
  onPrint: (paymentId: string) => void
}

function HistoryRow({ entry, onPrint }: RowProps) {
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
        balance !== undefined && <AmountWithBalance amount={debit > 0 ? debit : -credit} balance={balance} />
      }
      actions={
        hasReceipt && (
          <IconButton
            icon={<Printer size={17} />}
            label="unit.printReceipt"
            onClick={() => onPrint(documentId)}
          />
        )
      }
    />
  )
}
