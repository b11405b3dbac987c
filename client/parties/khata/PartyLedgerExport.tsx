import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { Card, DateField, Text } from '../../foundation/kit/index.ts'

/** Exports the khata with the goods of each bill, for a period or from its beginning. */
export function PartyLedgerExport({ party }: { party: Party }) {
  const [from, setFrom] = useState('')
  const [to, setTo] = useState('')
  const period = queryString({ date_from: from, date_to: to })
  return (
    <Card
      addsTitleToButtonNames
      title="ledgerRep.title"
      right={
        <ExportButtons
          path={`/api/v1/exports/parties/${party.id}/ledger${period}`}
          name={`ledger-${party.name}`}
        />
      }
    >
      <Text text="ledgerRep.hint" size="sm" tone="muted" />
      <div className="grid grid-cols-2 gap-3">
        <DateField label="ledgerRep.from" max={to} value={from} onChange={setFrom} />
        <DateField label="ledgerRep.to" min={from} value={to} onChange={setTo} />
      </div>
    </Card>
  )
}
