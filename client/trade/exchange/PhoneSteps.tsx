import { Plus, Search } from 'lucide-react'
import { useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  CardList,
  KeyValueRow,
  MoneyAmount,
  onEnter,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { DeviceForm } from '../../stock/form/DeviceForm.tsx'
import { blankDeviceLine, type DeviceFormLine } from '../../stock/form/line.ts'
import { DeviceRow } from '../../stock/list/DeviceRow.tsx'
import { InStockSearch } from '../../stock/list/InStockSearch.tsx'
import { deviceTitle } from '../../stock/units/labels.ts'

export function OldPhoneStep({
  line,
  onChange,
}: {
  line: DeviceFormLine | undefined
  onChange: (line: DeviceFormLine) => void
}) {
  const [editing, setEditing] = useState<DeviceFormLine>()
  function take(saved: DeviceFormLine) {
    onChange(saved)
    setEditing(undefined)
  }
  return (
    <>
      <WithHelp help="exchange.oldPhone">
        <Text text="exchange.oldHint" />
      </WithHelp>
      {line && <OldPhoneCard line={line} />}
      <Button
        full
        data-part="old-phone"
        {...(line
          ? { variant: 'secondary', size: 'md', text: 'exchange.changeOld' }
          : { icon: <Plus size={20} />, text: 'exchange.addOld' })}
        onClick={() => setEditing(line ?? blankDeviceLine('', 'trade_in'))}
      />
      {editing && (
        <BottomSheet open onClose={() => setEditing(undefined)} title="exchange.oldDevice">
          <DeviceForm initial={editing} again={Boolean(line)} onSave={take} />
        </BottomSheet>
      )}
    </>
  )
}

export const OldPhoneCard = ({ line }: { line: DeviceFormLine }) => (
  <div className="card px-4 pt-3 pb-2">
    <p className="font-semibold">
      <bdi>{deviceTitle(line)}</bdi>
    </p>
    <p className="text-xs text-muted">
      <span className="number">{line.imei1 || line.serial}</span>
    </p>
    <KeyValueRow
      k="exchange.tradeValue"
      help="exchange.tradeValue"
      v={<MoneyAmount value={line.cost} tone="ink" />}
    />
  </div>
)

interface NewProps {
  phone: Device | undefined
  onPick: (phone: Device) => void
  price: string
  onPrice: (typed: string) => void
  onEnter: () => void
}

export function NewPhoneStep({ phone, onPick, price, onPrice, onEnter: goOn }: NewProps) {
  const [isPicking, setPicking] = useState(false)
  function take(picked: Device) {
    onPick(picked)
    setPicking(false)
  }
  return (
    <>
      {phone ? (
        <>
          <CardList>
            <DeviceRow d={phone} onClick={() => setPicking(true)} />
          </CardList>
          <AmountField
            label="sale.price"
            help="exchange.newPrice"
            value={price}
            onChange={onPrice}
            onKeyDown={onEnter(goOn)}
          />
        </>
      ) : (
        <Button
          full
          data-part="new-phone"
          icon={<Search size={20} />}
          text="exchange.pickNew"
          onClick={() => setPicking(true)}
        />
      )}
      <BottomSheet open={isPicking} onClose={() => setPicking(false)} title="exchange.pickNew">
        <InStockSearch most={50} onPick={take} />
      </BottomSheet>
    </>
  )
}
