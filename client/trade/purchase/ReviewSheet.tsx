import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { toRupees } from '../../../contract/money.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import { groupIntoLots } from '../../../contract/trade/lots.ts'
import { useColoursQuery, useStoragesQuery } from '../../foundation/connection/reads.ts'
import { formatLongDate, formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  BottomSheet,
  CardList,
  Checkbox,
  ChipButton,
  focusMissingField,
  KeyValueRow,
  ListRow,
  MoneyAmount,
  SaveButton,
  Text,
  WithHelp,
  type Write,
} from '../../foundation/kit/index.ts'
import { nonPhoneText } from '../../foundation/text/otherGoods.ts'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { NamedParty } from '../../parties/partyFacts.tsx'
import { type DeviceFormLine, deviceLinePayload } from '../../stock/form/line.ts'
import { deviceTitle, faultList, simLockLabel } from '../../stock/units/labels.ts'
import type { DraftProps, PurchaseDraft } from './draft.ts'
import { billedLines, linePaisa, packSize, qtyOf, totalsOf } from './request.ts'
import { sellerLabel } from './SellerStep.tsx'

interface Props extends DraftProps {
  write: Write
  onSave: () => void
  onClose: () => void
}

/** Shows the purchase once more before it is saved, because a wrong digit in an IMEI is hard to notice later. */
export function ReviewSheet({ draft, set, write, onSave, onClose }: Props) {
  const { pick } = useUiLanguage()
  // The draft that the user has checked. After any change, he must check it again.
  const [checked, setChecked] = useState<PurchaseDraft>()
  const isChecked = checked === draft
  const others = billedLines(draft)
  // The fields for accessories are on the page under this sheet, so close the sheet first.
  const editCounted = (key: string) => {
    flushSync(onClose)
    focusMissingField(key)
  }
  return (
    <BottomSheet open onClose={onClose} title="purchase.review.title">
      <div className="space-y-3">
        <WithHelp help="purchase.review">
          <Text
            text={draft.devices.length ? 'purchase.review.hint' : nonPhoneText('purchase.review.hint')}
            size="sm"
            tone="muted"
          />
        </WithHelp>
        <div className="card px-4 py-3">
          <Text text={sellerLabel(draft)} size="sm" tone="muted" />
          {draft.party && <NamedParty party={draft.party} />}
        </div>
        {groupIntoLots(draft.devices, likeness).map((lot) => (
          <Lot
            key={lot[0]!.key}
            lot={lot}
            placeOf={(line) => draft.devices.indexOf(line) + 1}
            isBusy={write.isPending}
            onEdit={(line) => {
              onClose()
              set({ editing: line })
            }}
          />
        ))}
        {others.length > 0 && (
          <CardList>
            {others.map((line) => (
              <ListRow
                key={line.key}
                whole
                title={line.description}
                sub={`× ${qtyOf(line)} ${packSize(line) > 1 ? pick(`acc.units.${line.unit!}`) : ''}`}
                right={<MoneyAmount value={toRupees(linePaisa(line))} tone="ink" />}
                actions={
                  <ChipButton
                    icon={<Pencil size={16} />}
                    text="common.edit"
                    disabled={write.isPending}
                    onClick={() => editCounted(line.key)}
                  />
                }
              />
            ))}
          </CardList>
        )}
        <Sums draft={draft} />
        <BottomBar>
          <div className="w-full space-y-2">
            <div data-part="checked">
              <Checkbox
                text="purchase.review.ok"
                value={isChecked}
                onChange={(isTicked) => setChecked(isTicked ? draft : undefined)}
              />
            </div>
            <SaveButton
              write={write}
              text="counter.putInStock"
              missing={isChecked ? undefined : 'checked'}
              onClick={onSave}
            />
          </div>
        </BottomBar>
      </div>
    </BottomSheet>
  )
}

/** Returns everything about a phone except its own numbers. Phones with equal results are shown together. */
function likeness(line: DeviceFormLine) {
  const { device, ...priced } = deviceLinePayload(line)
  return { ...device, ...priced, imei1: null, imei2: null, serial: null, barcode: null }
}

interface LotProps {
  lot: DeviceFormLine[]
  placeOf: (line: DeviceFormLine) => number
  isBusy: boolean
  onEdit: (line: DeviceFormLine) => void
}

/** Shows the details of identical phones once, followed by their numbers. */
function Lot({ lot, placeOf, isBusy, onEdit }: LotProps) {
  const [first] = lot as [DeviceFormLine]
  const title = deviceTitle(first)
  const isOne = lot.length === 1
  const head = (line: DeviceFormLine, words: string, look: string) => (
    <div key={line.key} className="flex items-center justify-between gap-3">
      <bdi className={`min-w-0 break-words ${look}`}>{`${placeOf(line)}. ${words}`}</bdi>
      <ChipButton
        icon={<Pencil size={16} />}
        text="common.edit"
        disabled={isBusy}
        onClick={() => onEdit(line)}
      />
    </div>
  )
  return (
    <div className="card px-4 py-3">
      {isOne ? (
        head(first, title, 'font-bold')
      ) : (
        <bdi className="font-bold">{`${title} × ${lot.length}`}</bdi>
      )}
      <DeviceFacts line={first} withNumbers={isOne} />
      {!isOne && (
        <div className="space-y-1">
          {lot.map((line) => head(line, numbersOf(line).filter(Boolean).join(' / '), 'number font-semibold'))}
        </div>
      )}
    </div>
  )
}

function numbersOf(line: DeviceFormLine) {
  const { imei1, imei2, serial } = deviceLinePayload(line).device
  return [imei1, imei2, serial]
}

type Row = [TextValue, string | number | false | null | undefined]

const Rows = ({ rows }: { rows: Row[] }) =>
  rows.map(
    ([label, value], index) => (value || value === 0) && <KeyValueRow key={index} k={label} v={value} />,
  )

/** Shows the values that will be saved. They can differ from the typed ones, because the form may have hidden a field since. */
function DeviceFacts({ line, withNumbers }: { line: DeviceFormLine; withNumbers: boolean }) {
  const { pick } = useUiLanguage()
  const { device, cost, asking_price } = deviceLinePayload(line)
  const storage = useStoragesQuery().data?.find(({ id }) => id === device.storage_id)
  const colour = useColoursQuery().data?.find(({ id }) => id === device.colour_id)
  const rows: Row[] = [
    ['stock.imei', withNumbers && device.imei1],
    ['stock.imei2', withNumbers && device.imei2],
    ['devcat.serial', withNumbers && device.serial],
    ['stock.storageShort', storage?.name],
    ['devx.ram', device.ram_gb !== null && `${device.ram_gb} GB`],
    ['stock.col.colour', colour && pick(nameOf(colour))],
    ['stock.conditionShort', pick(`stock.condition.${device.condition}`)],
    ['stock.ptaShort', takesImei(device) && pick(`stock.pta.${device.pta_status}`)],
    ['stock.simTime', device.sim_time_months],
    ['stock.col.battery', device.battery_health !== null && `${device.battery_health}%`],
    ['stock.col.cycles', device.battery_cycles],
    ['devx.region', device.region_code],
    ['faulty.chip', faultList(device.faults)],
    ['simlock.label', simLockLabel(device)],
    ['purchase.cost', formatMoney(cost)],
    ['stock.asking', asking_price !== null && formatMoney(asking_price)],
  ]
  return <Rows rows={rows} />
}

function Sums({ draft }: { draft: PurchaseDraft }) {
  const { ur, pick } = useUiLanguage()
  const { discount, freight, total, paid, stillToGive } = totalsOf(draft)
  const { payment, partPay } = draft
  const partWay = partPay.method === 'cash' ? [] : [partPay.bank, partPay.reference]
  const partBy = [pick(`purchase.review.method.${partPay.method}`), ...partWay].filter(Boolean).join(' · ')
  return (
    <div className="card px-4 py-2">
      {discount > 0 && (
        <KeyValueRow k="common.discount" v={<MoneyAmount value={-discount} tone="ink" size="sm" />} />
      )}
      {freight > 0 && <KeyValueRow k="purchase.extraCosts" v={formatMoney(freight)} />}
      <KeyValueRow k="common.total" v={<MoneyAmount value={total} tone="ink" size="lg" />} />
      <Rows
        rows={[
          ['counter.paidHowBuy', pick(`purchase.review.method.${payment.method}`)],
          ['purchase.review.paidNow', formatMoney(paid)],
          ['paym.partBy', payment.method === 'udhaar' && paid > 0 && partBy],
          ['counter.stillToGive', stillToGive > 0 && formatMoney(stillToGive)],
          [
            'counter.promiseDate',
            payment.method === 'udhaar' && draft.dueDate && formatLongDate(draft.dueDate, ur),
          ],
          [
            'purchase.when',
            draft.earlier
              ? `${formatLongDate(draft.when.slice(0, 10), ur)} · ${draft.when.slice(11)}`
              : pick('purchase.whenNow'),
          ],
        ]}
      />
    </div>
  )
}
