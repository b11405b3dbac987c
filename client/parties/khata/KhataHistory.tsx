import { Printer } from 'lucide-react'
import { useState } from 'react'
import type { Party, StatementEntry } from '../../../contract/parties.ts'
import { usePartyStatementQuery } from '../../foundation/connection/reads.ts'
import { ExportButtons, printDocument } from '../../foundation/documents/index.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import { ErrorNote, MoneyAmount, Section, VirtualRows } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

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
  const { pick, cls } = useUiLanguage()
  const { at, memo, document_type: type, document_id: document, debit, credit, balance, reversed } = entry
  const hasReceipt = document && (type === 'payment' || type === 'lending')
  return (
    <div
      className={`flex min-h-16 items-center gap-3 px-4 py-2.5 ${reversed ? 'line-through opacity-50' : ''}`}
    >
      <div className="min-w-0 flex-1">
        <p className={`font-semibold break-words ${cls('md')}`}>
          <bdi>{memo ?? type}</bdi>
        </p>
        <p className="text-xs text-muted">
          <span className="number">{formatDate(at)}</span>
        </p>
      </div>
      {hasReceipt && (
        <button
          type="button"
          aria-label={pick('unit.printReceipt')}
          title={pick('unit.printReceipt')}
          onClick={() => onPrint(document)}
          className="relative grid size-9 shrink-0 place-items-center rounded-full border border-line text-muted before:absolute before:-inset-1.5"
        >
          <Printer size={16} />
        </button>
      )}
      <div className="shrink-0 text-end">
        {debit > 0 ? <MoneyAmount value={debit} tone="ink" /> : <MoneyAmount value={-credit} />}
        <p className="number text-xs text-muted">= {formatNumber(balance)}</p>
      </div>
    </div>
  )
}
