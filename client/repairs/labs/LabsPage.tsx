import { Plus } from 'lucide-react'
import { useState } from 'react'
import { Link } from 'react-router'
import type { RepairLab } from '../../../contract/repairs/labs.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  EmptyNote,
  LoadState,
  PageHeader,
  SquareButton,
  Text,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { PartyForm } from '../../parties/PartyForm.tsx'
import { LtrText } from '../record.tsx'
import { amountOwedTo, formatRepairSuccessRate } from './trips.tsx'

/** Lists the labs, with how many phones each has repaired. */
export function LabsPage() {
  const { data: labs, error, refetch } = useShopQuery('/api/v1/repairs/labs')
  const [isAdding, setAdding] = useState(false)
  return (
    <div className="space-y-4">
      <PageHeader
        title="rlab.labs"
        help="rlab.labs"
        right={
          <>
            <ExportButtons
              compact
              formats={['pdf', 'xlsx']}
              path="/api/v1/repairs/labs/report"
              name="repair-labs"
            />
            <SquareButton
              icon={<Plus size={20} />}
              text="rlab.addLab"
              tone="bg-ink text-white"
              onClick={() => setAdding(true)}
            />
          </>
        }
      />
      <Text text="rlab.labsHint" size="sm" tone="muted" />
      {!labs && <LoadState error={error} retry={refetch} />}
      {labs?.length === 0 && <EmptyNote text="rlab.noLabs" />}
      <div className="grid gap-3 wide:grid-cols-2">
        {labs?.map((lab) => (
          <LabCard key={lab.party_id} lab={lab} />
        ))}
      </div>
      <BottomSheet open={isAdding} onClose={() => setAdding(false)} title="rlab.addLab">
        <PartyForm defaultKinds={['technician']} onDone={() => setAdding(false)} />
      </BottomSheet>
    </div>
  )
}

function LabCard({ lab }: { lab: RepairLab }) {
  const amountOwed = amountOwedTo(lab)
  const figures = [
    ['rlab.sent', String(lab.sent)],
    ['rlab.atLabShort', String(lab.at_lab)],
    ['rlab.fixRate', formatRepairSuccessRate(lab)],
    ['rlab.owe', formatWhole(amountOwed)],
  ] as const
  return (
    <Link
      to={`/repairs/labs/${lab.party_id}`}
      className="card @container block min-w-0 space-y-3 p-4 hover:shade"
    >
      <div className="flex items-start justify-between gap-2">
        <div className="min-w-0 text-sm text-muted">
          <Text text={{ en: lab.name }} bold />
          {lab.phone && <LtrText>{lab.phone}</LtrText>}
        </div>
        {lab.late > 0 && <Badge tone="bad" text={withValues('rlab.lateN', { n: lab.late })} />}
      </div>
      <div className="grid grid-cols-4 gap-2 text-center @max-[16rem]:grid-cols-2">
        {figures.map(([label, value]) => (
          <div key={label}>
            <b className={`number text-lg ${label === 'rlab.owe' && amountOwed ? 'text-payable' : ''}`}>
              {value}
            </b>
            <Text text={label} size="sm" tone="muted" align="center" />
          </div>
        ))}
      </div>
    </Link>
  )
}
