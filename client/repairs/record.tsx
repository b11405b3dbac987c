import { Phone } from 'lucide-react'
import type { FaultCode, RepairRow } from '../../contract/repairs/repairs.ts'
import { type RepairStatus, repairStage } from '../../contract/repairs/values.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { formatWhole } from '../foundation/format/index.ts'
import { Badge, ButtonLink } from '../foundation/kit/index.ts'
import type { TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'

/* Components and texts that all screens with repairs use. */

export const useFaultCodesQuery = () => useShopQuery('/api/v1/repairs/fault-codes')

/** Returns the names of a fault. If the list doesn't contain the fault, its code is shown. */
export const findFaultNames = (code: string, faults: FaultCode[] = []): FaultCode =>
  faults.find((fault) => fault.code === code) ?? { code, en: code, ur: code }

export const statusLabel = (status: RepairStatus): TextValue =>
  status === 'cancelled' ? 'sale.status.void' : `repair.status.${status}`

/** Whether the repair can still be edited or deleted. This includes repairs that failed. */
export const isChangeable = ({ status }: RepairRow) => status !== 'delivered' && status !== 'cancelled'

export function RepairStatusChip({ status, overdue }: Pick<RepairRow, 'status' | 'overdue'>) {
  const stage = repairStage(status)
  if (status === 'cancelled') return <Badge text="sale.status.void" />
  if (status === 'returned_unrepaired') return <Badge text="counter.cantFix" />
  const tone = stage === 'given' ? 'muted' : stage === 'ready' ? 'ok' : overdue ? 'bad' : 'repair'
  return <Badge text={`counter.rStage.${stage}`} tone={tone} />
}

export function FaultChips({ faults, faultText }: { faults: FaultCode[]; faultText: string | null }) {
  const { pick, cls } = useUiLanguage()
  const faultNames = [...faults.map(({ en, ur }) => pick({ en, ur })), ...(faultText ? [faultText] : [])]
  return (
    <ul className="flex flex-wrap gap-1.5">
      {faultNames.map((name, index) => (
        <li
          key={index}
          className={`min-w-0 rounded-control border border-line bg-surface px-3 py-1 font-semibold break-words text-ink ${cls('sm')}`}
        >
          <bdi>{name}</bdi>
        </li>
      ))}
    </ul>
  )
}

/** Shows an amount in whole rupees, without the currency. */
export function WholeNumber({
  value,
  isDeducted,
  isEmphasized,
}: {
  value: number
  isDeducted?: boolean
  isEmphasized?: boolean
}) {
  return (
    <span dir="ltr" className={`number ${isEmphasized ? 'text-xl font-extrabold' : 'text-sm font-semibold'}`}>
      {isDeducted && '− '}
      {formatWhole(value)}
    </span>
  )
}

/** Shows a date, repair number or phone number from left to right, without line breaks. */
export const LtrText = ({ children }: { children: string }) => (
  <span dir="ltr" className="number whitespace-nowrap">
    {children}
  </span>
)

export const CallButton = ({ phone }: { phone: string }) => (
  <div className="shrink-0">
    <ButtonLink
      href={`tel:${phone}`}
      text="counter.call"
      variant="secondary"
      size="sm"
      icon={<Phone size={16} />}
    />
  </div>
)
