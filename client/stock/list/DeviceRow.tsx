import type { Device } from '../../../contract/stock/devices.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import { Badge, DotSeparated, ListRow, MoneyAmount, Text, tints } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FaultChip } from '../units/Faults.tsx'
import { deviceStatusLabel, deviceTitle } from '../units/labels.ts'
import { deviceSpecLine, joinFacts } from './specLine.ts'

/** A unit in a list or picker. Put it into a `CardList` or `VirtualRows`. */
export function DeviceRow({ unit, onClick }: { unit: Device; onClick?: (() => void) | undefined }) {
  const { pick } = useUiLanguage()
  // Don't warn if the PTA status of a locked phone is unknown, because nobody can find it out.
  const showsPtaWarning =
    takesImei(unit) &&
    unit.pta_status !== 'pta_approved' &&
    !(unit.lock_type && unit.pta_status === 'unknown')
  return (
    <ListRow
      wrap
      subUsesFullWidth
      {...(onClick && { onClick })}
      title={<SpecLine text={joinFacts([deviceTitle(unit), deviceSpecLine(unit, pick)])} />}
      sub={
        <span className="mt-0.5 inline-flex flex-wrap items-center gap-1.5">
          <span className="number">{unit.imei1}</span>
          <Badge text={`stock.condition.${unit.condition}`} />
          {showsPtaWarning && <Badge tone="gold" text={`stock.pta.${unit.pta_status}`} />}
          <IdCheckBadge status={unit.verification_status} />
          <FaultChip faults={unit.faults} />
          <LockBadge type={unit.lock_type} />
        </span>
      }
      right={
        <span className="flex flex-col items-end">
          {unit.asking_price != null && <MoneyAmount value={unit.asking_price} tone="ink" />}
          <Text text={deviceStatusLabel(unit)} size="sm" tone="muted" align="end" className="max-w-24" />
        </span>
      }
    />
  )
}

/** Shows the details of a unit in the right order, even if an Urdu text contains English names. */
export function SpecLine({ text }: { text: string }) {
  if (!useUiLanguage().ur) return text
  return (
    <>
      {'\u200f'}
      <DotSeparated>{text.split(' · ')}</DotSeparated>
    </>
  )
}

/** Shows for whom a unit is reserved, so that the user sees it before he agrees on a price with somebody else. */
export function ReservedBadge({ unit }: { unit: Device }) {
  const { reserved_party_id: id, reserved_party_name: name } = unit
  return id && <Badge tone="gold" text={withValues('reserve.keptFor', { name: name ?? '' })} />
}

const idCheckTones = { flagged: 'bad', pending: 'gold', clear: 'ok' } as const

export const IdCheckBadge = ({ status }: { status: Device['verification_status'] }) =>
  status !== 'not_required' && <Badge tone={idCheckTones[status]} text={`stock.verification.${status}`} />

export const LockBadge = ({ type }: { type: Device['lock_type'] }) =>
  type && <Badge tone="bad" text={`locked.type.${type}`} />

/** Shows where a unit is, unless it is in stock. */
export const NotInStockBadge = ({ unit }: { unit: Device }) =>
  unit.status !== 'in_stock' && (
    <Badge tone={unit.status === 'faulty' ? 'bad' : 'muted'} text={deviceStatusLabel(unit)} />
  )

export const BrandInitials = ({ name }: { name: string }) => (
  <span
    aria-hidden
    className={`grid size-9 shrink-0 place-items-center rounded-full text-xs font-extrabold @max-[19rem]/list:hidden ${tints.stock}`}
  >
    {name.slice(0, 2).toUpperCase()}
  </span>
)
