import { HandCoins, Wallet } from 'lucide-react'
import { Link } from 'react-router'
import type { PartyUnitChoice, PartyUnitRow } from '../../../contract/reports/parties.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import { Badge, DeviceIcon, SquareButton, Text, VirtualRows } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { phoneRoleTexts, unpaidAmount } from './phones.ts'

export interface PhonesProps {
  partyId: string
  /** Opens the payment form for one phone, or for all phones of a brand or model. */
  onPay: (phones: PartyUnitChoice) => void
}

/** Lists phones, or only those of one model. Phones whose bills aren't fully paid come first. */
export const PhoneRows = ({ partyId, onPay, modelId }: PhonesProps & { modelId?: string }) => (
  <VirtualRows
    {...usePaginatedList(`/api/v1/parties/${partyId}/units/rows${queryString({ model_id: modelId })}`)}
    keyOf={(row) => row.id}
  >
    {(row) => <PartyPhoneRow row={row} onPay={() => onPay({ role: row.role, line_id: row.id })} />}
  </VirtualRows>
)

function PartyPhoneRow({ row, onPay }: { row: PartyUnitRow; onPay: () => void }) {
  const isBought = row.role === 'bought_from'
  const seesFigures = useIsOwnerOrManager() || !isBought
  const roleTexts = phoneRoleTexts[row.role]
  const isUnpaid = unpaidAmount(row) > 0
  return (
    <div>
      <Link
        to={`/stock/${row.device_id}`}
        className="flex items-start gap-2.5 p-3 -outline-offset-2 hover:bg-ground"
      >
        <DeviceIcon size={20} className={`mt-0.5 shrink-0 ${isBought ? 'text-ink' : 'text-emerald-deep'}`} />
        <span className="min-w-0 flex-1">
          <bdi className="font-semibold">{[row.label, row.storage_name].filter(Boolean).join(' · ')}</bdi>
          <span className="flex flex-wrap gap-x-1 text-xs text-muted">
            {[row.imei1, row.no, formatDate(row.date)].filter(Boolean).map((fact, index) => (
              <span key={fact} className="whitespace-nowrap">
                {index > 0 && '· '}
                <span className="number">{fact}</span>
              </span>
            ))}
          </span>
        </span>
        <span className="flex shrink-0 flex-col items-end gap-1">
          <Badge text={roleTexts.shortLabel} tone={isBought ? 'ink' : 'ok'} />
          {row.returned_at ? (
            <Badge text="unit.returned" tone="bad" />
          ) : (
            // Salesmen and technicians must not see whether the shop has paid for a phone.
            seesFigures && (
              <Badge text={isUnpaid ? roleTexts.owes : 'unit.settled'} tone={isUnpaid ? 'gold' : 'ok'} />
            )
          )}
        </span>
      </Link>
      {seesFigures ? (
        <div className="flex items-center gap-2 px-3 pb-3">
          <div className="grid min-w-0 flex-1 grid-cols-3 gap-2">
            <LabelledAmount label="unit.agreed" amount={row.agreed} />
            <LabelledAmount label={roleTexts.paid} amount={row.paid} />
            <LabelledAmount
              label={roleTexts.unpaid}
              amount={row.remaining}
              colour={isUnpaid ? roleTexts.colour : ''}
            />
          </div>
          {isUnpaid && (
            <SquareButton
              icon={isBought ? <HandCoins size={20} /> : <Wallet size={20} />}
              text={roleTexts.action}
              label={roleTexts.title}
              tone={isBought ? 'bg-surface text-payable' : 'bg-emerald text-white'}
              onClick={onPay}
            />
          )}
        </div>
      ) : (
        <Text text="unit.costHidden" size="sm" tone="muted" className="px-3 pb-3" />
      )}
    </div>
  )
}

const LabelledAmount = ({
  label,
  amount,
  colour = '',
}: {
  label: TextValue
  amount?: number
  colour?: string
}) => (
  <div className="flex flex-col items-start justify-between">
    <Text text={label} size="sm" tone="muted" />
    <span className={`number text-sm font-bold ${colour}`}>
      {amount === undefined ? '—' : formatWhole(amount)}
    </span>
  </div>
)
