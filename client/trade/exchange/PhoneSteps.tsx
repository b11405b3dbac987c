import { Plus, Search, ShieldAlert } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  CardList,
  ChipButton,
  clickMainButton,
  KeyValueRow,
  MoneyAmount,
  Notice,
  onEnter,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { DeviceForm } from '../../stock/form/DeviceForm.tsx'
import { blankDeviceLine, type DeviceFormLine } from '../../stock/form/line.ts'
import { DeviceRow } from '../../stock/list/DeviceRow.tsx'
import { InStockSearch } from '../../stock/list/InStockSearch.tsx'
import { isUnavailableTo, UnavailableNotice } from '../../stock/reservations/UnavailableNotice.tsx'
import { deviceTitle } from '../../stock/units/labels.ts'

export function OldPhoneStep({
  line,
  onChange,
}: {
  line: DeviceFormLine | null
  onChange: (line: DeviceFormLine) => void
}) {
  const [editedLine, setEditedLine] = useState<DeviceFormLine>()
  function saveLine(savedLine: DeviceFormLine) {
    onChange(savedLine)
    setEditedLine(undefined)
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
        onClick={() => setEditedLine(line ?? blankDeviceLine('', 'trade_in'))}
      />
      {editedLine && (
        <BottomSheet open onClose={() => setEditedLine(undefined)} title="exchange.oldDevice">
          <DeviceForm initialLine={editedLine} isExistingLine={Boolean(line)} onSave={saveLine} />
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

/** A phone without a passed ID check can't be sold in an exchange, because it may be stolen. */
const isBlockedByIdCheck = ({ verification_status: idCheckStatus }: Device) =>
  idCheckStatus === 'pending' || idCheckStatus === 'flagged'

/**
 * Returns the part of the step that prevents this phone from being sold at this price. `kept`: the phone is locked, or reserved for
 * somebody else.
 */
export function findPartBlockingNewPhone(phone: Device | null, price: string, party: Party | null) {
  if (!phone) return 'new-phone'
  if (isUnavailableTo(phone, party?.id)) return 'kept'
  if (isBlockedByIdCheck(phone)) return 'check'
  if (!(Number(price) > 0)) return 'sale.price'
}

interface NewPhoneProps {
  party: Party | null
  phone: Device | null
  onPick: (phone: Device) => void
  price: string
  onPriceChange: (price: string) => void
}

export function NewPhoneStep({ party, phone, onPick, price, onPriceChange }: NewPhoneProps) {
  const navigate = useNavigate()
  const [isPicking, setPicking] = useState(false)
  function pickPhone(pickedPhone: Device) {
    onPick(pickedPhone)
    setPicking(false)
  }
  return (
    <>
      {phone ? (
        <>
          <CardList>
            <DeviceRow unit={phone} onClick={() => setPicking(true)} />
          </CardList>
          {isUnavailableTo(phone, party?.id) && <UnavailableNotice unit={phone} />}
          {isBlockedByIdCheck(phone) && (
            <div data-part="check">
              <Notice
                tone={phone.verification_status === 'flagged' ? 'payable' : 'gold'}
                icon={<ShieldAlert size={20} />}
                title={phone.verification_status === 'flagged' ? 'exchange.suspected' : 'counter.pendingSale'}
              >
                <ChipButton text="counter.checkNow" onClick={() => navigate(`/stock/${phone.id}/verify`)} />
              </Notice>
            </div>
          )}
          <AmountField
            label="sale.price"
            help="exchange.newPrice"
            value={price}
            onChange={onPriceChange}
            onKeyDown={onEnter(clickMainButton)}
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
        <InStockSearch maxRows={50} onPick={pickPhone} />
      </BottomSheet>
    </>
  )
}
