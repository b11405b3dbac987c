/*
 * Turns a unit and its list of actions into groups of table rows: identity, details, money, people
 * and box contents. A row looks up its action by key and shows a button only if the list has it,
 * so the user's rights are decided where the list is built. Most values come straight from the
 * unit, while part of the money group waits for a separate query. Missing values are passed on as
 * empty and the row draws them as a dash. The conditions for the lock and holder rows are shared
 * with `listActionKeysInRows`, so that the list of row buttons matches the rows that are drawn.
 */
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
  unit: Device
  actions: DeviceAction[]
}

/**
 * Used both to draw the lock row and to list its button. Change the condition here and not in one
 * of those places, or the `lock` key would be listed without a row, or the other way round.
 */
const hasLockRow = (unit: Device) => unit.condition !== 'box_pack' && !unit.lock_type
/**
 * A sold unit has this row even if no buyer's name is known. Any other unit needs a name and a
 * status other than `in_stock`: a name left on a unit that is back in stock shows no row.
 */
const hasHolderRow = (unit: Device) =>
  unit.status === 'sold' || (Boolean(unit.current_party_name) && unit.status !== 'in_stock')

/** Lists the actions whose buttons are in the rows of this unit's table. */
export const listActionKeysInRows = (unit: Device): DeviceAction['key'][] => [
  ...(['price', 'fixCost', 'fixImei', 'edit', 'sticker', 'faulty', 'faultEdit', 'verify'] as const),
  ...(hasLockRow(unit) ? (['lock'] as const) : []),
  ...(unit.source_party_name ? (['changeSeller'] as const) : []),
  ...(hasHolderRow(unit) ? (['changeBuyer'] as const) : []),
]

/** Finds an action of the page, and gives it a shorter label for its button in a row. */
function findActionWithLabel(actions: DeviceAction[], key: DeviceAction['key'], label: TextKey) {
  const action = findAction(actions, key)
  // Makes a copy, so the action in the page's list keeps its own label for other places. If the
  // action is absent, the result is empty too, which lets callers fall back with `??`.
  return action && { ...action, label }
}

/**
 * Passes an empty code through unchanged, so that the row shows a dash and not an empty span.
 * `select-all` selects the whole number with one tap, ready to copy.
 */
const renderCode = (text: string | null) => text && <span className="number select-all">{text}</span>
const renderColouredText = (text: string, colourClass: string) =>
  text && <span className={colourClass}>{text}</span>
/**
 * Tests for null and not for falsy, because 0 is a real amount and must be shown. Amounts are
 * rounded to whole rupees: 1499.6 becomes 1500 before it is formatted.
 */
const renderAmount = (rupees: number | null | undefined, colourClass = '') =>
  rupees != null && <span className={`number ${colourClass}`}>{formatMoney(Math.round(rupees))}</span>

export function IdentityRows({ unit, actions }: Props) {
  // `imei1` holds the main number of every unit. If the unit takes no IMEI, that number is shown
  // under the serial label, and the separate row for `serial` is left out so that there are not
  // two serial rows.
  const hasImei = takesImei(unit)
  // Shared by two possible buttons: the second IMEI is changed with `fixImei` if the user has that
  // action, otherwise through the edit form.
  const imei2ButtonText = unit.imei2 ? 'dview.edit' : 'dview.add'
  return (
    <>
      <DeviceRowGroup text="dview.g.identity" />
      <Row
        icon={Hash}
        label={hasImei ? 'dview.imei1' : 'stock.serial'}
        value={renderCode(unit.imei1)}
        action={findAction(actions, 'fixImei')}
        help={hasImei ? 'imei' : 'device.serial'}
      />
      {unit.category === 'phone' && (
        <Row
          icon={Hash}
          label="stock.imei2"
          value={renderCode(unit.imei2)}
          action={
            findActionWithLabel(actions, 'fixImei', imei2ButtonText) ??
            findActionWithLabel(actions, 'edit', imei2ButtonText)
          }
          help="device.imei2"
        />
      )}
      {hasImei && (
        <Row
          icon={Hash}
          label="stock.serial"
          value={renderCode(unit.serial)}
          action={findActionWithLabel(actions, 'edit', unit.serial ? 'dview.edit' : 'dview.add')}
          help="device.serial"
        />
      )}
      <Row
        icon={Barcode}
        label="barcode.label"
        value={renderCode(unit.barcode)}
        action={findActionWithLabel(actions, 'sticker', 'dview.sticker')}
        help="label.barcode"
      />
    </>
  )
}

export function DetailRows({ unit, actions, onOpenPta }: Props & { onOpenPta: (() => void) | undefined }) {
  const { pick } = useUiLanguage()
  // One action serves many rows below, all of which open the same form. If the user may not edit,
  // it is absent and those rows have no button.
  const editAction = findActionWithLabel(actions, 'edit', 'dview.edit')
  // With 0 months this is `false`, which the row shows as a dash. With 6 months, the number and
  // its word come first, followed by who gives the warranty, if that is known.
  const warranty =
    unit.warranty_months > 0 &&
    joinFacts([
      `${unit.warranty_months} ${pick('stock.months', unit.warranty_months)}`,
      unit.warranty_by && pick(`devx.by.${unit.warranty_by}`),
    ])
  // Some groups depend on the kind of unit: a watch has no storage and memory rows, and the
  // network rows need a unit that takes an IMEI.
  return (
    <>
      <DeviceRowGroup text="dview.g.details" />
      {unit.category !== 'watch' && <MemoryRows unit={unit} editAction={editAction} />}
      <Row
        icon={Palette}
        label="dview.colour"
        value={unit.colour_name}
        action={editAction}
        help="device.colour"
      />
      <ConditionRows unit={unit} actions={actions} editAction={editAction} />
      {takesImei(unit) && <NetworkRows unit={unit} editAction={editAction} onOpenPta={onOpenPta} />}
      <CheckRows unit={unit} actions={actions} />
      <Row
        icon={ShieldCheck}
        label="stock.warranty"
        value={warranty}
        action={editAction}
        help="device.warrantyMonths"
      />
      <Row icon={MapPin} label="stock.shelf" value={unit.location} action={editAction} help="stock.shelf" />
      <Row
        icon={CalendarDays}
        label="dview.since"
        value={fillIn(pick('dview.days'), { n: daysInStock(unit) })}
      />
    </>
  )
}

interface EditableProps {
  unit: Device
  /** Opens the form with all details. Absent if the user may not edit them. */
  editAction: ReturnType<typeof findActionWithLabel>
}

/**
 * RAM of 0 or null gives a dash, so that "0 GB" or "null GB" never appears; 8 gives "8 GB".
 */
const MemoryRows = ({ unit, editAction }: EditableProps) => (
  <>
    <Row
      icon={HardDrive}
      label="stock.storage"
      value={unit.storage_name}
      action={editAction}
      help="device.storage"
    />
    <Row
      icon={MemoryStick}
      label="devx.ram"
      value={unit.ram_gb ? `${unit.ram_gb} GB` : null}
      action={editAction}
      help="device.ram"
    />
  </>
)

function ConditionRows({ unit, actions, editAction }: Props & EditableProps) {
  const { pick } = useUiLanguage()
  // Every condition except `box_pack` counts as used here. The battery health row then stays even
  // without a value, as a dash with an edit button, while the row for cycles disappears if they
  // are null. A count of 0 cycles is shown.
  const isUsed = unit.condition !== 'box_pack'
  const condition = (
    <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
      {pick(`stock.condition.${unit.condition}`)}
      {unit.grade && <Badge text={{ en: gradeLabel(unit.grade) }} />}
      <FaultChip faults={unit.faults} />
    </span>
  )
  // The condition row has space for one button, so the first action found wins: report a fault,
  // then edit the faults, then the general edit form.
  return (
    <>
      <Row
        icon={Sparkles}
        label="stock.conditionShort"
        value={condition}
        action={findAction(actions, 'faulty') ?? findAction(actions, 'faultEdit') ?? editAction}
        help="device.condition"
      />
      {isUsed && (
        <Row
          icon={BatteryMedium}
          label="devx.battery"
          value={unit.battery_health && renderCode(`${unit.battery_health}%`)}
          action={editAction}
          help="device.battery"
        />
      )}
      {isUsed && unit.battery_cycles !== null && (
        <Row
          icon={RefreshCw}
          label="devx.cycles"
          value={unit.battery_cycles}
          action={editAction}
          help="device.cycles"
        />
      )}
    </>
  )
}

/**
 * Expects a unit that takes an IMEI; `DetailRows` checks this before it draws these rows.
 */
function NetworkRows({
  unit,
  editAction,
  onOpenPta,
}: EditableProps & { onOpenPta: (() => void) | undefined }) {
  const { pick } = useUiLanguage()
  // The PTA button opens the check only if the page passed `onOpenPta` and `imei1` is a valid
  // IMEI. Otherwise the button falls back to the edit form. The SIM time row is left out when the
  // months are 0 or missing, instead of showing a dash.
  return (
    <>
      <Row
        icon={BadgeCheck}
        label="stock.ptaShort"
        value={pick(`stock.pta.${unit.pta_status}`)}
        action={onOpenPta && isImei(unit.imei1) ? { label: 'dview.ptaCheck', run: onOpenPta } : editAction}
        help="device.pta"
      />
      {Boolean(unit.sim_time_months) && (
        <Row
          icon={Timer}
          label="stock.simTime"
          value={unit.sim_time_months}
          action={editAction}
          help="device.simTime"
        />
      )}
      <Row
        icon={CardSim}
        label="simlock.label"
        value={renderColouredText(
          simLockLabel(unit),
          unit.sim_lock === 'locked' ? 'text-gold' : 'text-emerald-deep',
        )}
        action={editAction}
        help="device.simLock"
      />
    </>
  )
}

/**
 * Indexed by the result of `lockCheckState`, which also forms the text key in `CheckRows`. A new
 * state needs both a colour here and a text.
 */
const lockColourClasses = { ok: 'text-emerald-deep', bad: 'text-payable', none: 'text-gold' }
/**
 * Needs an entry for each verification status, because `CheckRows` looks up the colour by the
 * status itself. Only `pending` and `flagged` stand out from the normal text.
 */
const idCheckColourClasses = { not_required: '', clear: '', pending: 'text-gold', flagged: 'text-payable' }

/** The lock check, and the ID check of the person who sold the unit. */
function CheckRows({ unit, actions }: Props) {
  const { pick } = useUiLanguage()
  const lockState = lockCheckState(unit.lock_checks)
  // Looked up before the rows because it also decides whether the ID row is drawn. A unit with
  // status `not_required` has no such row, unless the user can start a verification; then the row
  // must be there to hold the button.
  const verifyAction = findAction(actions, 'verify')
  return (
    <>
      {hasLockRow(unit) && (
        <Row
          icon={Lock}
          label="devx.lock.title"
          value={renderColouredText(pick(`devx.lock.${lockState}`), lockColourClasses[lockState])}
          action={findAction(actions, 'lock')}
          help="device.lock"
        />
      )}
      {(unit.verification_status !== 'not_required' || verifyAction) && (
        <Row
          icon={IdCard}
          label="dview.idCheck"
          value={renderColouredText(
            pick(`stock.verification.${unit.verification_status}`),
            idCheckColourClasses[unit.verification_status],
          )}
          action={verifyAction}
          help="purchase.idCheck"
        />
      )}
    </>
  )
}

export function MoneyRows({ unit, actions, canSeeCost }: Props & { canSeeCost: boolean }) {
  // Undefined until the query has answered. The asking price and cost come from the unit and
  // appear at once; the rows that need the summary are added when it arrives.
  const summary = useUnitMoneyQuery(unit.id).data?.summary
  // `canSeeCost` hides the cost, what is still to pay and the margin, since each of them tells
  // something about the purchase. The first asking price appears only if it differs: 50,000 at
  // first and 45,000 now adds a row, 50,000 both times does not. While `sold_for` is null, the
  // amount still to get is a dash and not 0, because nothing has been sold. A margin of 0 has the
  // colour of a profit, and a null margin has no row.
  return (
    <>
      <DeviceRowGroup text="dview.g.money" />
      <Row
        icon={Tag}
        label="stock.asking"
        value={renderAmount(unit.asking_price)}
        action={findActionWithLabel(actions, 'price', 'dview.change')}
        help="asking"
        strong
      />
      {summary?.original_asking != null && summary.original_asking !== summary.asking_price && (
        <Row
          icon={Tag}
          label="unit.askingFirst"
          value={renderAmount(summary.original_asking, 'text-muted')}
          help="stock.unit.askingFirst"
        />
      )}
      {canSeeCost && (
        <Row
          icon={Coins}
          label="stock.cost"
          value={renderAmount(unit.cost_price)}
          action={findActionWithLabel(actions, 'fixCost', 'dview.correct')}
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
              value={renderAmount(summary.payable, summary.payable ? 'text-payable' : '')}
              help="stock.unit.stillToPay"
            />
          )}
          <Row
            icon={ReceiptText}
            label="unit.soldFor"
            value={renderAmount(summary.sold_for)}
            help="stock.unit.soldFor"
          />
          <Row
            icon={Banknote}
            label="unit.stillToGet"
            value={
              summary.sold_for !== null &&
              renderAmount(summary.receivable, summary.receivable ? 'text-receivable' : '')
            }
            help="stock.unit.stillToGet"
          />
          {canSeeCost && summary.margin !== null && (
            <Row
              icon={TrendingUp}
              label="unit.margin"
              value={renderAmount(summary.margin, summary.margin < 0 ? 'text-payable' : 'text-emerald-deep')}
              help="stock.unit.margin"
            />
          )}
        </>
      )}
    </>
  )
}

export function PeopleRows({ unit, actions }: Props) {
  const { pick } = useUiLanguage()
  // The seller row is always drawn, but its button needs a name, the same condition as in
  // `listActionKeysInRows`. In the holder row, the text for a missing name can only appear for a
  // sold unit, because for other statuses `hasHolderRow` already requires a name.
  return (
    <>
      <DeviceRowGroup text="dview.g.people" />
      <Row
        icon={Truck}
        label="dview.boughtFrom"
        value={unit.source_party_name}
        action={
          unit.source_party_name ? findActionWithLabel(actions, 'changeSeller', 'dview.change') : undefined
        }
        help="stock.unit.bought"
      />
      {hasHolderRow(unit) && (
        <Row
          icon={User}
          label={unit.status === 'sold' ? 'dview.customer' : 'stock.withParty'}
          value={unit.current_party_name ?? pick('inv.noName')}
          action={findActionWithLabel(actions, 'changeBuyer', 'dview.change')}
          help="stock.unit.sold"
        />
      )}
    </>
  )
}

/**
 * Returns the first state that fits, so the order of the tests matters. An item with `came_with`
 * set and `pending_from` equal to `shop` is reported as pending from the shop, not as present;
 * once `given_at_sale` is set, it is reported as given, whatever the other fields say.
 */
function describeBoxItemState({
  given_at_sale,
  pending_from,
  came_with,
}: DeviceAccessory): [text: TextKey, colour: string] {
  if (given_at_sale) return ['stock.accGiven', '']
  if (pending_from === 'vendor') return ['stock.accPendingVendor', 'text-gold']
  if (pending_from === 'shop') return ['stock.accPendingShop', 'text-payable']
  return came_with ? ['dview.accHave', 'text-emerald-deep'] : ['dview.accNo', 'text-muted']
}

export function BoxRows({ unit }: { unit: Device }) {
  const { pick } = useUiLanguage()
  // A unit without any listed items still gets one row with a dash, so that the heading does not
  // stand above nothing.
  return (
    <>
      <DeviceRowGroup text="stock.accessories" />
      {!unit.accessories.length && (
        <Row icon={Package} label="stock.accessories" value={null} help="stock.accessories" />
      )}
      {unit.accessories.map((boxItem) => {
        const [text, colourClass] = describeBoxItemState(boxItem)
        // An item of kind `other` shows the label stored with it, which has no translation and is
        // passed as plain text. Without such a label it uses the translated name of its kind, like
        // the rest.
        const label =
          boxItem.kind === 'other' && boxItem.label
            ? { en: boxItem.label }
            : (`stock.acc.${boxItem.kind}` as const)
        return (
          <Row
            key={boxItem.id}
            icon={Package}
            label={label}
            value={renderColouredText(pick(text), colourClass)}
            help="stock.accessories"
          />
        )
      })}
    </>
  )
}
