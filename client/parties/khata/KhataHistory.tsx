import { Printer } from 'lucide-react'
import { useState } from 'react'
import type { Party, StatementEntry } from '../../../contract/parties.ts'
import { usePartyStatementQuery } from '../../foundation/connection/reads.ts'
import { ExportButtons, printDocument } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { ErrorNote, IconButton, ListRow, Section, VirtualRows } from '../../foundation/kit/index.ts'
import { RunningAmount } from '../RunningAmount.tsx'

/** Every entry of the khata with the balance after it, the latest first. */
export function KhataHistory({ party }: { party: Party }) {
  const { data } = usePartyStatementQuery(party.id)
  const [printFailure, setPrintFailure] = useState<unknown>()
  const print = (payment: string) => {
    setPrintFailure(undefined)
    printDocument(`/api/v1/payments/${payment}/receipt?format=thermal`).catch(setPrintFailure)
  }
  const rows = data ? [...data.rows].reverse() : []
  return (
    <Section
      title="party.statement"
      help="party.statement"
      right={
        <ExportButtons path={`/api/v1/exports/parties/${party.id}/statement`} name={`khata-${party.name}`} />
      }
    >
      <ErrorNote error={printFailure} />
      {/* Counted from the oldest: an entry may touch the khata twice. */}
      <VirtualRows rows={rows} empty="common.nothingFound" keyOf={(_, i) => rows.length - i}>
        {(entry) => <HistoryRow entry={entry} onPrint={print} />}
      </VirtualRows>
    </Section>
  )
}

interface RowProps {
  entry: StatementEntry
  onPrint: (payment: string) => void
}

function HistoryRow({ entry, onPrint }: RowProps) {
  const { at, memo, document_type: type, document_id: document, debit, credit, balance, reversed } = entry
  const hasReceipt = document && (type === 'payment' || type === 'lending')
  return (
    <ListRow
      whole
      voided={reversed}
      title={memo ?? type}
      sub={<span className="number">{formatDate(at)}</span>}
      right={<RunningAmount amount={debit > 0 ? debit : -credit} balance={balance} />}
      actions={
        hasReceipt && (
          <IconButton
            icon={<Printer size={17} />}
            label="unit.printReceipt"
            onClick={() => onPrint(document)}
          />
        )
      }
    />
  )
}
