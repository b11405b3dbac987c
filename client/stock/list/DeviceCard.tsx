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
  d: Device
  /** The values to show. Default: storage, PTA status, condition and days in stock. */
  fields?: StockColumnKey[]
  /** Shows the buttons to edit and delete. */
  actions?: boolean
  onOpen: () => void
  onSell?: () => void
  selected?: boolean | undefined
  /** Set while the user is selecting units. */
  onSelect?: (() => void) | undefined
}

/** A smaller line height for Urdu, so that a small phone shows three units without scrolling. */
const lowOnPhone = 'max-wide:rtl:leading-[1.55]'

export function DeviceCard({ d, fields, actions, onOpen, onSell, selected = false, onSelect }: Props) {
  const { pick, cls } = useUiLanguage()
  const name = useId()
  const isFlagged = d.verification_status === 'flagged'
  const shows = (key: StockColumnKey) => !fields || fields.includes(key)
  const figures = fields ? chosenFigures(d, fields, pick) : fixedFigures(d, pick)
  return (
    <article
      data-testid="device-card"
      className={`card @container flex h-full flex-col gap-2.5 p-4 max-wide:gap-0.5 max-wide:px-3 max-wide:pt-1.5 max-wide:pb-0 ${selected ? 'ring-2 ring-ink' : ''}`}
    >
      {onSelect && <Checkbox text="label.pick" value={selected} onChange={onSelect} />}
      <button
        type="button"
        onClick={onOpen}
        className="-m-2 flex flex-wrap items-start gap-x-3 rounded-control p-2 text-start hover:bg-ground max-wide:-mb-1 max-wide:pb-1"
      >
        <span className="min-w-0 flex-1 basis-24 break-words">
          <span id={`${name}title`} className="block font-bold">
            <bdi>{deviceTitle(d)}</bdi>
          </span>
          <span className={`block text-muted ${cls('sm')} ${lowOnPhone}`}>
            <SpecLine text={joinFacts([d.colour_name, deviceSpecLine(d, pick, false)]) || '—'} />
          </span>
        </span>
        <span className="text-end">
          {d.asking_price != null && (
            <span className="number block text-xl font-extrabold whitespace-nowrap max-wide:leading-6">
              {formatMoney(d.asking_price)}
            </span>
          )}
          <CostLine d={d} fields={fields} />
        </span>
      </button>
      {figures.length > 0 && (
        <dl className="grid grid-flow-col justify-between gap-2 wide:rounded-control wide:bg-ground wide:px-3 wide:auto-cols-fr wide:py-2 @max-[16rem]:grid-flow-row @max-[16rem]:grid-cols-2">
          {figures.map(([label, value]) => (
            <div key={label} className={`min-w-0 ${cls('sm')}`}>
              <dt className={`text-muted ${lowOnPhone}`}>{pick(label)}</dt>
              <dd className="font-semibold break-words">
                <bdi>{value}</bdi>
              </dd>
            </div>
          ))}
        </dl>
      )}
      <div className="mt-auto flex flex-wrap items-center justify-end gap-2 max-wide:-mt-1.5">
        <div className="flex min-w-0 flex-1 basis-28 flex-wrap items-center gap-1.5 max-wide:py-1.5">
          {shows('imei') && (
            <span id={`${name}imei`} className="number text-xs text-muted">
              {d.imei1}
            </span>
          )}
          {(shows('verification') || isFlagged) && <IdCheckBadge status={d.verification_status} />}
          <NotInStockBadge unit={d} />
          <FaultChip faults={d.faults} />
          <LockBadge type={d.lock_type} />
          {d.reserved_party_id && (
            <Badge tone="gold" text={{ en: `${pick('reserve.chip')} ${d.reserved_party_name}` }} />
          )}
        </div>
        <LabelledByContext value={shows('imei') ? `${name}title ${name}imei` : `${name}title`}>
          {actions && <DeviceRowActions d={d} />}
          {onSell && isOnShelf(d.status) && !isFlagged && (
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

const chosenFigures = (d: Device, fields: StockColumnKey[], pick: TextLookup) =>
  columnValues(d, fields, pick, ['asking', 'cost', 'imei', 'status', 'verification'])
    .slice(0, 4)
    .map(({ column, value }): CardFigure => [column.label, value])

function fixedFigures(d: Device, pick: TextLookup): CardFigure[] {
  const isWatch = d.category === 'watch'
  const withoutImei: CardFigure =
    d.category === 'laptop'
      ? ['devx.ram', d.ram_gb ? `${d.ram_gb}GB` : '—']
      : ['devx.simLabel', pick(isWatch ? 'devx.gpsShort' : 'devx.wifiShort')]
  return [
    isWatch
      ? ['devx.sizeShort', d.size_mm ? `${d.size_mm}mm` : '—']
      : ['stock.storageShort', d.storage_name ?? '—'],
    takesImei(d) ? ['stock.ptaShort', pick(`stock.pta.${d.pta_status}`)] : withoutImei,
    ['stock.conditionShort', pick(`stock.condition.${d.condition}`)],
    ['stock.daysIn', daysInStock(d)],
  ]
}

/** Shows the cost if the user has chosen to see it. The server sends the cost only to those who may see it. */
export function CostLine({ d, fields }: { d: Device; fields: StockColumnKey[] | undefined }) {
  const { pick, cls } = useUiLanguage()
  if (!fields?.includes('cost') || d.cost_price == null) return null
  return (
    <span className={`block text-muted ${cls('sm')} ${lowOnPhone}`}>
      {pick('stock.col.cost')} <span className="number whitespace-nowrap">{formatMoney(d.cost_price)}</span>
    </span>
  )
}

/** The buttons to edit and delete. Both open the unit's page, where the user can go on. */
export function DeviceRowActions({ d, small = false }: { d: Pick<Device, 'id'>; small?: boolean }) {
  const navigate = useNavigate()
  const mayDelete = useIsOwnerOrManager()
  const ask = (action: string) => () => navigate(`/stock/${d.id}?${action}=1`)
  return (
    <span className={`flex shrink-0 items-center ${small ? '*:size-9' : ''}`}>
      <IconAction action="edit" label="del.rowEdit" testid="row-edit" onClick={ask('edit')} />
      {mayDelete && (
        <IconAction action="delete" label="del.rowDelete" testid="row-delete" onClick={ask('delete')} />
      )}
    </span>
  )
}
