import { useId } from 'react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import { daysInStock, type StockColumnKey } from '../../../contract/stock/lists.ts'
import { isOnShelf, takesImei } from '../../../contract/stock/values.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { IconAction } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { Badge, Checkbox, ChipButton, LabelledByContext, tints } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { FaultChip } from '../units/Faults.tsx'
import { deviceTitle } from '../units/labels.ts'
import { columnValues } from './columns.ts'
import { IdCheckBadge, LockBadge, NotInStockBadge, SpecLine } from './DeviceRow.tsx'
import { deviceSpecLine, joinFacts, type TextLookup } from './specLine.ts'

interface Props {
  unit: Device
  /** The values to show. Default: storage, PTA status, condition and days in stock. */
  fields?: StockColumnKey[]
  /** Shows the buttons to edit and delete. */
  showsActions?: boolean
  onOpen: () => void
  onSell?: () => void
  isSelected?: boolean | undefined
  /** Set while the user is selecting units. */
  onSelect?: (() => void) | undefined
}

/** A smaller line height for Urdu, so that a small phone shows three units without scrolling. */
const compactLineClass = 'max-wide:rtl:leading-[1.55]'

export function DeviceCard({
  unit,
  fields,
  showsActions,
  onOpen,
  onSell,
  isSelected = false,
  onSelect,
}: Props) {
  const { pick, cls } = useUiLanguage()
  const idPrefix = useId()
  const isFlagged = unit.verification_status === 'flagged'
  const showsField = (key: StockColumnKey) => !fields || fields.includes(key)
  const figures = fields ? listChosenFigures(unit, fields, pick) : listDefaultFigures(unit, pick)
  return (
    <article
      data-testid="device-card"
      className={`card @container flex h-full flex-col gap-2.5 p-4 max-wide:gap-0.5 max-wide:px-3 max-wide:pt-1.5 max-wide:pb-0 ${isSelected ? 'ring-2 ring-ink' : ''}`}
    >
      {onSelect && <Checkbox text="label.pick" value={isSelected} onChange={onSelect} />}
      <button
        type="button"
        onClick={onOpen}
        className="-m-2 flex flex-wrap items-start gap-x-3 rounded-control p-2 text-start hover:bg-ground max-wide:-mb-1 max-wide:pb-1"
      >
        <span className="min-w-0 flex-1 basis-24 break-words">
          <span id={`${idPrefix}title`} className="block font-bold">
            <bdi>{deviceTitle(unit)}</bdi>
          </span>
          <span className={`block text-muted ${cls('sm')} ${compactLineClass}`}>
            <SpecLine text={joinFacts([unit.colour_name, deviceSpecLine(unit, pick, false)]) || '—'} />
          </span>
        </span>
        <span className="text-end">
          {unit.asking_price != null && (
            <span className="number block text-xl font-extrabold whitespace-nowrap max-wide:leading-6">
              {formatMoney(unit.asking_price)}
            </span>
          )}
          <CostLine unit={unit} fields={fields} />
        </span>
      </button>
      {figures.length > 0 && (
        <dl className="grid grid-flow-col justify-between gap-2 wide:rounded-control wide:bg-ground wide:px-3 wide:auto-cols-fr wide:py-2 @max-[16rem]:grid-flow-row @max-[16rem]:grid-cols-2">
          {figures.map(([label, value]) => (
            <div key={label} className={`min-w-0 ${cls('sm')}`}>
              <dt className={`text-muted ${compactLineClass}`}>{pick(label)}</dt>
              <dd className="font-semibold break-words">
                <bdi>{value}</bdi>
              </dd>
            </div>
          ))}
        </dl>
      )}
      <div className="mt-auto flex flex-wrap items-center justify-end gap-2 max-wide:-mt-1.5">
        <div className="flex min-w-0 flex-1 basis-28 flex-wrap items-center gap-1.5 max-wide:py-1.5">
          {showsField('imei') && (
            <span id={`${idPrefix}imei`} className="number text-xs text-muted">
              {unit.imei1}
            </span>
          )}
          {(showsField('verification') || isFlagged) && <IdCheckBadge status={unit.verification_status} />}
          <NotInStockBadge unit={unit} />
          <FaultChip faults={unit.faults} />
          <LockBadge type={unit.lock_type} />
          {unit.reserved_party_id && (
            <Badge tone="gold" text={{ en: `${pick('reserve.chip')} ${unit.reserved_party_name}` }} />
          )}
        </div>
        <LabelledByContext
          value={showsField('imei') ? `${idPrefix}title ${idPrefix}imei` : `${idPrefix}title`}
        >
          {showsActions && <DeviceRowActions unit={unit} />}
          {onSell && isOnShelf(unit.status) && !isFlagged && (
            <ChipButton
              text="stock.sell"
              tone={`border-transparent bg-clip-padding max-wide:border-y-4 ${tints.sell}`}
              onClick={onSell}
            />
          )}
        </LabelledByContext>
      </div>
    </article>
  )
}

type CardFigure = [label: TextKey, value: string | number]

/** Returns the first four chosen columns, without those that the card shows in other places. */
const listChosenFigures = (unit: Device, fields: StockColumnKey[], pick: TextLookup) =>
  columnValues(unit, fields, pick, ['asking', 'cost', 'imei', 'status', 'verification'])
    .slice(0, 4)
    .map(({ column, value }): CardFigure => [column.label, value])

function listDefaultFigures(unit: Device, pick: TextLookup): CardFigure[] {
  const isWatch = unit.category === 'watch'
  const figureInsteadOfPta: CardFigure =
    unit.category === 'laptop'
      ? ['devx.ram', unit.ram_gb ? `${unit.ram_gb}GB` : '—']
      : ['devx.simLabel', pick(isWatch ? 'devx.gpsShort' : 'devx.wifiShort')]
  return [
    isWatch
      ? ['devx.sizeShort', unit.size_mm ? `${unit.size_mm}mm` : '—']
      : ['stock.storageShort', unit.storage_name ?? '—'],
    takesImei(unit) ? ['stock.ptaShort', pick(`stock.pta.${unit.pta_status}`)] : figureInsteadOfPta,
    ['stock.conditionShort', pick(`stock.condition.${unit.condition}`)],
    ['stock.daysIn', daysInStock(unit)],
  ]
}

/** Shows the cost if the user has chosen to see it. The server sends the cost only to those who may see it. */
export function CostLine({ unit, fields }: { unit: Device; fields: StockColumnKey[] | undefined }) {
  const { pick, cls } = useUiLanguage()
  if (!fields?.includes('cost') || unit.cost_price == null) return null
  return (
    <span className={`block text-muted ${cls('sm')} ${compactLineClass}`}>
      {pick('stock.col.cost')}{' '}
      <span className="number whitespace-nowrap">{formatMoney(unit.cost_price)}</span>
    </span>
  )
}

/** The buttons to edit and delete. Both open the unit's page, where the user can go on. */
export function DeviceRowActions({ unit, small = false }: { unit: Pick<Device, 'id'>; small?: boolean }) {
  const navigate = useNavigate()
  const mayDelete = useIsOwnerOrManager()
  const openPageFor = (action: string) => () => navigate(`/stock/${unit.id}?${action}=1`)
  return (
    <span className={`flex shrink-0 items-center ${small ? '*:size-9' : ''}`}>
      <IconAction action="edit" label="del.rowEdit" testid="row-edit" onClick={openPageFor('edit')} />
      {mayDelete && (
        <IconAction
          action="delete"
          label="del.rowDelete"
          testid="row-delete"
          onClick={openPageFor('delete')}
        />
      )}
    </span>
  )
}
