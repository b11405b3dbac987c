import { Pencil, Plus, Trash2 } from 'lucide-react'
import type { ComponentProps } from 'react'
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
import { blankDeviceLine, type DeviceFormLine, upsertDeviceLine } from '../../stock/form/line.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { ScrollableLines } from '../ScrollableLines.tsx'
import type { DraftProps } from './draft.ts'

/** The units of a purchase, and the sheet in which one of them is described. */
export function DeviceLines({ draft, changeDraft }: DraftProps) {
  const tradeLines = useTradeLines()
  const { devices, kind } = draft
  const addLockedPhone = () =>
    changeDraft({
      editing: {
        ...blankDeviceLine('', kind),
        lock_type: 'icloud',
        condition: 'used',
        pta_status: 'unknown',
      },
    })
  return (
    <>
      {devices.length > 0 && (
        <ScrollableLines>
          <CardList>
            {devices.map((line) => (
              <DeviceLine
                key={line.key}
                line={line}
                onEdit={() => changeDraft({ editing: line })}
                onRemove={() => changeDraft({ devices: devices.filter((other) => other !== line) })}
              />
            ))}
          </CardList>
        </ScrollableLines>
      )}
      {!devices.length && (tradeLines.devices || !draft.misc.length) && (
        <EmptyNote text="purchase.noDevices" {...(tradeLines.devices && { icon: <DeviceIcon /> })} />
      )}
      {tradeLines.devices && (
        <WithHelp help="purchase.lines">
          <Button
            full
            variant={devices.length ? 'ghost' : 'primary'}
            icon={<Plus size={20} />}
            text="purchase.addDevice"
            onClick={() => changeDraft({ editing: blankDeviceLine('', kind) })}
          />
        </WithHelp>
      )}
      {tradeLines.mobiles && (
        <WithHelp help="locked.lock">
          <Button full variant="secondary" size="md" text="locked.add" onClick={addLockedPhone} />
        </WithHelp>
      )}
      {draft.editing && (
        <DeviceLineSheet
          key={draft.editing.key}
          line={draft.editing}
          draft={draft}
          changeDraft={changeDraft}
        />
      )}
    </>
  )
}

function DeviceLine({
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
      wrap
      subUsesFullWidth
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

function DeviceLineSheet({ line, draft, changeDraft }: DraftProps & { line: DeviceFormLine }) {
  const isExistingLine = draft.devices.some(({ key }) => key === line.key)
  const formProps = {
    initialLine: line,
    isExistingLine,
    otherLines: draft.devices.filter(({ key }) => key !== line.key),
    onSave: (savedLine: DeviceFormLine) =>
      changeDraft({ devices: upsertDeviceLine(draft.devices, savedLine), editing: null }),
    // Without `satisfies`, a misspelled property would be dropped silently.
  } satisfies ComponentProps<typeof LockedPhoneForm>
  const title = isExistingLine ? 'purchase.editDevice' : line.lock_type ? 'locked.add' : 'purchase.addDevice'
  return (
    <BottomSheet open onClose={() => changeDraft({ editing: null })} title={title}>
      {line.lock_type ? (
        <LockedPhoneForm {...formProps} />
      ) : (
        <DeviceForm {...formProps} draftKey="purchase-line" allowsFurtherUnits />
      )}
    </BottomSheet>
  )
}
