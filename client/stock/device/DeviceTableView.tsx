/*
 * Renders a unit as a heading and a table of rows, followed by the buttons that have no place in
 * the rows. The caller passes in the actions that are possible now, and the heading, the rows and
 * both groups of buttons pick theirs from that one list by key. Nothing here decides whether an
 * action is allowed, so a button is missing when its action isn't in the list.
 */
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
import {
  BoxRows,
  DetailRows,
  IdentityRows,
  listActionKeysInRows,
  MoneyRows,
  PeopleRows,
} from './DeviceRows.tsx'

/**
 * These keys go to the main grid and are also kept out of `MoreActions`. Adding a key here
 * therefore moves its button, and doesn't show it twice.
 */
const mainActionKeys: DeviceAction['key'][] = [
  'sell',
  'return',
  'loan',
  'repair',
  'repairBack',
  'approvalBack',
  'faultyCleared',
  'turnedUp',
]

interface Props {
  unit: Device
  actions: DeviceAction[]
  /**
   * Only the money rows receive this. The other rows are rendered the same way whatever its value
   * is.
   */
  canSeeCost: boolean
  /** Opens the PTA check. Absent for units without an IMEI. */
  onOpenPta?: (() => void) | undefined
  /** Shown beside the table on a desk, and below it on a phone. */
  besideTable?: ReactNode
  /** Shown below the actions. */
  belowActions?: ReactNode
}

/** Shows everything about a unit as a table. Each row has the button that changes its value. */
export function DeviceTableView({ unit, actions, canSeeCost, onOpenPta, besideTable, belowActions }: Props) {
  const { pick } = useUiLanguage()
  // Holds the keys that already have a button in the grid or in a row of this unit. Everything
  // else ends up in `MoreActions`, so a newly added action shows up there without a change here.
  // For example, 'sell' is left out because it is in `mainActionKeys`, and a key that the rows
  // list for one unit but not for another moves between the row and `MoreActions`.
  const visibleActionKeys = [...mainActionKeys, ...listActionKeysInRows(unit)]
  const rowsProps = { unit, actions }
  return (
    <Columns split="wide-narrow">
      <Column>
        <div className="card @container/table overflow-hidden">
          <UnitHeading unit={unit} editAction={findAction(actions, 'edit')} />
          <div
            role="table"
            aria-label={pick('dview.table')}
            className="divide-y divide-line border-t border-line"
          >
            <IdentityRows {...rowsProps} />
            <DetailRows {...rowsProps} onOpenPta={onOpenPta} />
            <MoneyRows {...rowsProps} canSeeCost={canSeeCost} />
            <PeopleRows {...rowsProps} />
            <BoxRows unit={unit} />
          </div>
        </div>
        <ActionGrid actions={actions} keys={mainActionKeys} />
        <MoreActions actions={actions.filter(({ key }) => !visibleActionKeys.includes(key))} />
        {belowActions}
      </Column>
      <Column isSticky>{besideTable}</Column>
    </Columns>
  )
}

/**
 * Shows the first two letters of the brand in place of a picture. The edit button is rendered only
 * if the list of actions has an `edit` entry, since `findAction` returns undefined otherwise.
 */
function UnitHeading({ unit, editAction }: { unit: Device; editAction: DeviceAction | undefined }) {
  const { pick, cls } = useUiLanguage()
  // Every status other than 'in_stock' and 'sold' gets the gold tone, so 'in_repair' and 'faulty'
  // look alike here and differ only in the text of the badge.
  const tone = unit.status === 'in_stock' ? 'ok' : unit.status === 'sold' ? 'ink' : 'gold'
  return (
    <div className="grid grid-cols-[auto_minmax(0,1fr)] items-center gap-3 p-4 @lg/table:grid-cols-[auto_minmax(0,1fr)_auto]">
      <span
        aria-hidden
        className="grid size-14 place-items-center rounded-control bg-stock-tint text-xl font-extrabold text-stock"
      >
        {unit.brand_name.slice(0, 2).toUpperCase()}
      </span>
      <div className="space-y-0.5">
        <h2 className="text-lg leading-tight font-bold break-words text-ink">
          <bdi>{deviceTitle(unit)}</bdi>
        </h2>
        <p className={`text-muted ${cls('sm')}`}>
          <SpecLine text={deviceSpecLine(unit, pick) || '—'} />
        </p>
        <div className="flex items-center gap-1">
          <Badge text={deviceStatusLabel(unit)} tone={tone} />
          <HelpButton term="device.status" size="sm" />
        </div>
      </div>
      {editAction && (
        <div className="col-span-full grid @lg/table:col-span-1">
          <ChipButton
            icon={<Pencil size={18} />}
            text="dview.editAll"
            tone="min-h-12! border-line bg-surface text-ink"
            onClick={editAction.run}
          />
        </div>
      )}
    </div>
  )
}
