import {
  BadgeCheck,
  Banknote,
  Barcode,
  BatteryMedium,
  CalendarDays,
  CardSim,
  Coins,
  HandCoins,
  HardDrive,
  Hash,
  IdCard,
  Lock,
  MapPin,
  MemoryStick,
  Package,
  Palette,
  ReceiptText,
  RefreshCw,
  ShieldCheck,
  Sparkles,
  Tag,
  Timer,
  TrendingUp,
  Truck,
  User,
} from 'lucide-react'
import type { Device, DeviceAccessory } from '../../../contract/stock/devices.ts'
import { daysInStock } from '../../../contract/stock/lists.ts'
import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { Badge } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { joinFacts } from '../list/specLine.ts'
import { FaultChip } from '../units/Faults.tsx'
import { lockCheckState } from '../units/LockCheckFields.tsx'
import { gradeLabel, simLockLabel } from '../units/labels.ts'
import { type DeviceAction, findAction } from './actions.ts'
import { DeviceRowGroup, DeviceInfoRow as Row } from './DeviceInfoRow.tsx'
import { useUnitMoneyQuery } from './money/unitMoney.ts'

/* The rows of the table on a unit's page, in groups. */

interface Props {
  d: Device
  acts: DeviceAction[]
}

const hasLockRow = (d: Device) => d.condition !== 'box_pack' && !d.lock_type
const hasHolderRow = (d: Device) =>
  d.status === 'sold' || (Boolean(d.current_party_name) && d.status !== 'in_stock')

/** Lists the actions whose buttons are in the rows of this unit's table. */
export const keysInRows = (d: Device): DeviceAction['key'][] => [
  ...(['price', 'fixCost', 'fixImei', 'edit', 'sticker', 'faulty', 'faultEdit', 'verify'] as const),
  ...(hasLockRow(d) ? (['lock'] as const) : []),
  ...(d.source_party_name ? (['changeSeller'] as const) : []),
  ...(hasHolderRow(d) ? (['changeBuyer'] as const) : []),
]

/** Finds an action of the page, and gives it a shorter label for its button in a row. */
function named(acts: DeviceAction[], key: DeviceAction['key'], label: TextKey) {
  const action = findAction(acts, key)
  return action && { ...action, label }
}

const code = (text: string | null) => text && <span className="number select-all">{text}</span>
const coloured = (text: string, colour: string) => text && <span className={colour}>{text}</span>
const amount = (rupees: number | null | undefined, colour = '') =>
  rupees != null && <span className={`number ${colour}`}>{formatMoney(Math.round(rupees))}</span>

export function IdentityRows({ d, acts }: Props) {
  const hasImei = takesImei(d)
  const second = d.imei2 ? 'dview.edit' : 'dview.add'
  return (
    <>
      <DeviceRowGroup text="dview.g.identity" />
      <Row
        icon={Hash}
        label={hasImei ? 'dview.imei1' : 'stock.serial'}
        value={code(d.imei1)}
        action={findAction(acts, 'fixImei')}
        help={hasImei ? 'imei' : 'device.serial'}
      />
      {d.category === 'phone' && (
        <Row
          icon={Hash}
          label="stock.imei2"
          value={code(d.imei2)}
          action={named(acts, 'fixImei', second) ?? named(acts, 'edit', second)}
          help="device.imei2"
        />
      )}
      {hasImei && (
        <Row
          icon={Hash}
          label="stock.serial"
          value={code(d.serial)}
          action={named(acts, 'edit', d.serial ? 'dview.edit' : 'dview.add')}
          help="device.serial"
        />
      )}
      <Row
        icon={Barcode}
        label="barcode.label"
        value={code(d.barcode)}
        action={named(acts, 'sticker', 'dview.sticker')}
        help="label.barcode"
      />
    </>
  )
}

const lockColours = { ok: 'text-emerald-deep', bad: 'text-payable', none: 'text-gold' }
const checkColours = { not_required: '', clear: '', pending: 'text-gold', flagged: 'text-payable' }

export function DetailRows({ d, acts, onPta }: Props & { onPta: (() => void) | undefined }) {
  const { pick } = useUiLanguage()
  const edit = named(acts, 'edit', 'dview.edit')
  const verify = findAction(acts, 'verify')
  const isUsed = d.condition !== 'box_pack'
  const locks = lockCheckState(d.lock_checks)
  const condition = (
    <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
      {pick(`stock.condition.${d.condition}`)}
      {d.grade && <Badge text={{ en: gradeLabel(d.grade) }} />}
      <FaultChip faults={d.faults} />
    </span>
  )
  const warranty =
    d.warranty_months > 0 &&
    joinFacts([
      `${d.warranty_months} ${pick('stock.months', d.warranty_months)}`,
      d.warranty_by && pick(`devx.by.${d.warranty_by}`),
    ])
  return (
    <>
      <DeviceRowGroup text="dview.g.details" />
      {d.category !== 'watch' && (
        <>
          <Row
            icon={HardDrive}
            label="stock.storage"
            value={d.storage_name}
            action={edit}
            help="device.storage"
          />
          <Row
            icon={MemoryStick}
            label="devx.ram"
            value={d.ram_gb ? `${d.ram_gb} GB` : null}
            action={edit}
            help="device.ram"
          />
        </>
      )}
      <Row icon={Palette} label="dview.colour" value={d.colour_name} action={edit} help="device.colour" />
      <Row
        icon={Sparkles}
        label="stock.conditionShort"
        value={condition}
        action={findAction(acts, 'faulty') ?? findAction(acts, 'faultEdit') ?? edit}
        help="device.condition"
      />
      {isUsed && (
        <Row
          icon={BatteryMedium}
          label="devx.battery"
          value={d.battery_health && code(`${d.battery_health}%`)}
          action={edit}
          help="device.battery"
        />
      )}
      {isUsed && d.battery_cycles !== null && (
        <Row
          icon={RefreshCw}
          label="devx.cycles"
          value={d.battery_cycles}
          action={edit}
          help="device.cycles"
        />
      )}
      {takesImei(d) && (
        <>
          <Row
            icon={BadgeCheck}
            label="stock.ptaShort"
            value={pick(`stock.pta.${d.pta_status}`)}
            action={onPta && isImei(d.imei1) ? { label: 'dview.ptaCheck', run: onPta } : edit}
            help="device.pta"
          />
          {Boolean(d.sim_time_months) && (
            <Row
              icon={Timer}
              label="stock.simTime"
              value={d.sim_time_months}
              action={edit}
              help="device.simTime"
            />
          )}
          <Row
            icon={CardSim}
            label="simlock.label"
            value={coloured(simLockLabel(d), d.sim_lock === 'locked' ? 'text-gold' : 'text-emerald-deep')}
            action={edit}
            help="device.simLock"
          />
        </>
      )}
      {hasLockRow(d) && (
        <Row
          icon={Lock}
          label="devx.lock.title"
          value={coloured(pick(`devx.lock.${locks}`), lockColours[locks])}
          action={findAction(acts, 'lock')}
          help="device.lock"
        />
      )}
      {(d.verification_status !== 'not_required' || verify) && (
        <Row
          icon={IdCard}
          label="dview.idCheck"
          value={coloured(
            pick(`stock.verification.${d.verification_status}`),
            checkColours[d.verification_status],
          )}
          action={verify}
          help="device.verification"
        />
      )}
      <Row
        icon={ShieldCheck}
        label="stock.warranty"
        value={warranty}
        action={edit}
        help="device.warrantyMonths"
      />
      <Row icon={MapPin} label="stock.shelf" value={d.location} action={edit} help="stock.shelf" />
      <Row
        icon={CalendarDays}
        label="dview.since"
        value={fillIn(pick('dview.days'), { n: daysInStock(d) })}
      />
    </>
  )
}

export function MoneyRows({ d, acts, canSeeCost }: Props & { canSeeCost: boolean }) {
  const summary = useUnitMoneyQuery(d.id).data?.summary
  return (
    <>
      <DeviceRowGroup text="dview.g.money" />
      <Row
        icon={Tag}
        label="stock.asking"
        value={amount(d.asking_price)}
        action={named(acts, 'price', 'dview.change')}
        help="asking"
        strong
      />
      {summary?.original_asking != null && summary.original_asking !== summary.asking_price && (
        <Row
          icon={Tag}
          label="unit.askingFirst"
          value={amount(summary.original_asking, 'text-muted')}
          help="stock.unit.askingFirst"
        />
      )}
      {canSeeCost && (
        <Row
          icon={Coins}
          label="stock.cost"
          value={amount(d.cost_price)}
          action={named(acts, 'fixCost', 'dview.correct')}
          help="cost"
          strong
        />
      )}
      {summary && (
        <>
          {canSeeCost && (
            <Row
              icon={HandCoins}
              label="unit.stillToPay"
              value={amount(summary.payable, summary.payable ? 'text-payable' : '')}
              help="stock.unit.stillToPay"
            />
          )}
          <Row
            icon={ReceiptText}
            label="unit.soldFor"
            value={amount(summary.sold_for)}
            help="stock.unit.soldFor"
          />
          <Row
            icon={Banknote}
            label="unit.stillToGet"
            value={
              summary.sold_for !== null &&
              amount(summary.receivable, summary.receivable ? 'text-receivable' : '')
            }
            help="stock.unit.stillToGet"
          />
          {canSeeCost && summary.margin !== null && (
            <Row
              icon={TrendingUp}
              label="unit.margin"
              value={amount(summary.margin, summary.margin < 0 ? 'text-payable' : 'text-emerald-deep')}
              help="stock.unit.margin"
            />
          )}
        </>
      )}
    </>
  )
}

export function PeopleRows({ d, acts }: Props) {
  const { pick } = useUiLanguage()
  return (
    <>
      <DeviceRowGroup text="dview.g.people" />
      <Row
        icon={Truck}
        label="dview.boughtFrom"
        value={d.source_party_name}
        action={d.source_party_name ? named(acts, 'changeSeller', 'dview.change') : undefined}
        help="device.seller"
      />
      {hasHolderRow(d) && (
        <Row
          icon={User}
          label={d.status === 'sold' ? 'dview.customer' : 'stock.withParty'}
          value={d.current_party_name ?? pick('inv.noName')}
          action={named(acts, 'changeBuyer', 'dview.change')}
          help="device.holder"
        />
      )}
    </>
  )
}

function stateOf({
  given_at_sale,
  pending_from,
  came_with,
}: DeviceAccessory): [text: TextKey, colour: string] {
  if (given_at_sale) return ['stock.accGiven', '']
  if (pending_from === 'vendor') return ['stock.accPendingVendor', 'text-gold']
  if (pending_from === 'shop') return ['stock.accPendingShop', 'text-payable']
  return came_with ? ['dview.accHave', 'text-emerald-deep'] : ['dview.accNo', 'text-muted']
}

export function BoxRows({ d }: { d: Device }) {
  const { pick } = useUiLanguage()
  return (
    <>
      <DeviceRowGroup text="stock.accessories" help="stock.accessories" />
      {!d.accessories.length && <Row icon={Package} label="stock.accessories" value={null} />}
      {d.accessories.map((thing) => {
        const [text, colour] = stateOf(thing)
        const label =
          thing.kind === 'other' && thing.label ? { en: thing.label } : (`stock.acc.${thing.kind}` as const)
        return <Row key={thing.id} icon={Package} label={label} value={coloured(pick(text), colour)} />
      })}
    </>
  )
}
