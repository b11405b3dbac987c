import { Pencil } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { Badge, ChipButton, Column, Columns, HelpButton } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { SpecLine } from '../list/DeviceRow.tsx'
import { deviceSpecLine } from '../list/specLine.ts'
import { deviceStatusLabel, deviceTitle } from '../units/labels.ts'
import { ActionGrid, MoreActions } from './ActionButtons.tsx'
import { type DeviceAction, findAction } from './actions.ts'
import { BoxRows, DetailRows, IdentityRows, keysInRows, MoneyRows, PeopleRows } from './DeviceRows.tsx'

const besideTheMainAction: DeviceAction['key'][] = ['loan', 'repair', 'faultyCleared']

interface Props {
  d: Device
  acts: DeviceAction[]
  canSeeCost: boolean
  /** Opens the PTA check. Absent for units without an IMEI. */
  onPta?: (() => void) | undefined
  /** Shown beside the table on a desk, and below it on a phone. */
  aside?: ReactNode
  /** Shown below the actions. */
  extra?: ReactNode
}

/** Shows everything about a unit as a table. Each row has the button that changes its value. */
export function DeviceTableView({ d, acts, canSeeCost, onPta, aside, extra }: Props) {
  const { pick } = useUiLanguage()
  const placed = [...besideTheMainAction, ...keysInRows(d)]
  const rows = { d, acts }
  return (
    <Columns split="wide-narrow">
      <Column>
        <div className="card @container/table overflow-hidden">
          <Head d={d} edit={findAction(acts, 'edit')} />
          <div
            role="table"
            aria-label={pick('dview.table')}
            className="divide-y divide-line border-t border-line"
          >
            <IdentityRows {...rows} />
            <DetailRows {...rows} onPta={onPta} />
            <MoneyRows {...rows} canSeeCost={canSeeCost} />
            <PeopleRows {...rows} />
            <BoxRows d={d} />
          </div>
        </div>
        <ActionGrid acts={besideTheMainAction.flatMap((key) => findAction(acts, key) ?? [])} />
        <MoreActions acts={acts.filter(({ key }) => !placed.includes(key))} />
        {extra}
      </Column>
      <Column stays>{aside}</Column>
    </Columns>
  )
}

function Head({ d, edit }: { d: Device; edit: DeviceAction | undefined }) {
  const { pick, cls } = useUiLanguage()
  const tone = d.status === 'in_stock' ? 'ok' : d.status === 'sold' ? 'ink' : 'gold'
  return (
    <div className="grid grid-cols-[auto_minmax(0,1fr)] items-center gap-3 p-4 @lg/table:grid-cols-[auto_minmax(0,1fr)_auto]">
      <span
        aria-hidden
        className="grid size-14 place-items-center rounded-control bg-stock-tint text-xl font-extrabold text-stock"
      >
        {d.brand_name.slice(0, 2).toUpperCase()}
      </span>
      <div className="space-y-0.5">
        <h2 className="text-lg leading-tight font-bold break-words text-ink">
          <bdi>{deviceTitle(d)}</bdi>
        </h2>
        <p className={`text-muted ${cls('sm')}`}>
          <SpecLine text={deviceSpecLine(d, pick) || '—'} />
        </p>
        <div className="flex items-center gap-1">
          <Badge text={deviceStatusLabel(d)} tone={tone} />
          <HelpButton term="device.status" size="sm" />
        </div>
      </div>
      {edit && (
        <div className="col-span-full grid @lg/table:col-span-1">
          <ChipButton
            icon={<Pencil size={18} />}
            text="dview.editAll"
            tone="min-h-12! border-line bg-surface text-ink"
            onClick={edit.run}
          />
        </div>
      )}
    </div>
  )
}
