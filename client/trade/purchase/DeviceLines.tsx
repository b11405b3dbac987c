import { Pencil, Plus, Trash2 } from 'lucide-react'
import { useStoragesQuery } from '../../foundation/connection/reads.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import {
  Badge,
  BottomSheet,
  Button,
  CardList,
  DeviceIcon,
  EmptyNote,
  IconButton,
  ListRow,
  MoneyAmount,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { DeviceForm } from '../../stock/form/DeviceForm.tsx'
import { LockedPhoneForm } from '../../stock/form/LockedPhoneForm.tsx'
import { blankDeviceLine, type DeviceFormLine, withSavedLine } from '../../stock/form/line.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { GroupPrices } from '../GroupPrices.tsx'
import { LinesBox } from '../LinesBox.tsx'
import type { DraftProps } from './draft.ts'

/** The units of a purchase, and the sheet in which one of them is described. */
export function DeviceLines({ draft, set }: DraftProps) {
  const trades = useTradeLines()
  const storages = useStoragesQuery().data
  const { devices, kind } = draft
  const addLocked = () =>
    set({
      editing: {
        ...blankDeviceLine('', kind),
        lock_type: 'icloud',
        condition: 'used',
        pta_status: 'unknown',
      },
    })
  return (
    <>
      <GroupPrices
        tone="bg-buy-tint"
        lines={devices}
        unitOf={(line) => ({
          ...line,
          storage_name: storages?.find(({ id }) => id === line.storage_id)?.name,
        })}
        onSet={(alike, cost) =>
          set({ devices: devices.map((line) => (alike.includes(line) ? { ...line, cost } : line)) })
        }
      />
      {devices.length > 0 && (
        <LinesBox>
          <CardList>
            {devices.map((line) => (
              <Line
                key={line.key}
                line={line}
                onEdit={() => set({ editing: line })}
                onRemove={() => set({ devices: devices.filter((other) => other !== line) })}
              />
            ))}
          </CardList>
        </LinesBox>
      )}
      {!devices.length && !draft.misc.length && (
        <EmptyNote text="purchase.noDevices" {...(trades.devices && { icon: <DeviceIcon /> })} />
      )}
      {trades.devices && (
        <WithHelp help="purchase.lines">
          <Button
            full
            variant={devices.length ? 'ghost' : 'primary'}
            icon={<Plus size={20} />}
            text="purchase.addDevice"
            onClick={() => set({ editing: blankDeviceLine('', kind) })}
          />
        </WithHelp>
      )}
      {trades.mobiles && (
        <WithHelp help="locked.lock">
          <Button full variant="secondary" size="md" text="locked.add" onClick={addLocked} />
        </WithHelp>
      )}
      {draft.editing && <LineSheet key={draft.editing.key} line={draft.editing} draft={draft} set={set} />}
    </>
  )
}

function Line({
  line,
  onEdit,
  onRemove,
}: {
  line: DeviceFormLine
  onEdit: () => void
  onRemove: () => void
}) {
  const { dir } = useUiLanguage()
  return (
    <ListRow
      whole
      across
      title={deviceTitle(line)}
      sub={
        <span dir={dir} className="flex flex-wrap items-center gap-1.5">
          <span className="number">{line.imei1 || line.serial}</span>
          {line.lock_type ? (
            <Badge text={`locked.type.${line.lock_type}`} tone="bad" />
          ) : (
            <Badge text={`stock.condition.${line.condition}`} />
          )}
          {line.imei1 && line.pta_status !== 'pta_approved' && (
            <Badge text={`stock.pta.${line.pta_status}`} tone="gold" />
          )}
        </span>
      }
      right={<MoneyAmount value={line.cost} tone="ink" />}
      onClick={onEdit}
      actions={
        <>
          <IconButton icon={<Pencil size={18} />} label="common.edit" onClick={onEdit} />
          <IconButton icon={<Trash2 size={18} />} label="purchase.remove" onClick={onRemove} />
        </>
      }
    />
  )
}

function LineSheet({ line, draft, set }: DraftProps & { line: DeviceFormLine }) {
  const again = draft.devices.some(({ key }) => key === line.key)
  const form = {
    initial: line,
    again,
    others: draft.devices.filter(({ key }) => key !== line.key),
    onSave: (saved: DeviceFormLine) => set({ devices: withSavedLine(draft.devices, saved), editing: null }),
  }
  const title = again ? 'purchase.editDevice' : line.lock_type ? 'locked.add' : 'purchase.addDevice'
  return (
    <BottomSheet open onClose={() => set({ editing: null })} title={title}>
      {line.lock_type ? (
        <LockedPhoneForm {...form} />
      ) : (
        <DeviceForm {...form} draftKey="purchase-line" many />
      )}
    </BottomSheet>
  )
}
