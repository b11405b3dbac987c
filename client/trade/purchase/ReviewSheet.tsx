import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { toRupees } from '../../../contract/money.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import { useColoursQuery, useStoragesQuery } from '../../foundation/connection/reads.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  BottomSheet,
  CardList,
  Checkbox,
  ChipButton,
  KeyValueRow,
  ListRow,
  MoneyAmount,
  type MutationState,
  SaveButton,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PartyNameWithDetails } from '../../parties/partyFacts.tsx'
import { type DeviceFormLine, deviceLinePayload } from '../../stock/form/line.ts'
import { deviceTitle, faultList, simLockLabel } from '../../stock/units/labels.ts'
import type { DraftProps, PurchaseDraft } from './draft.ts'
import { billedMiscLines, calculateTotals, lineQuantity, lineTotalPaisa, packSize } from './request.ts'
import { sellerLabel } from './SellerStep.tsx'

interface Props extends DraftProps {
  saveState: MutationState
  onSave: () => void
  onClose: () => void
}

/** Shows the purchase once more before it is saved, because a wrong digit in an IMEI is hard to notice later. */
export function ReviewSheet({ draft, changeDraft, saveState, onSave, onClose }: Props) {
  const { pick } = useUiLanguage()
  // The draft that the user has checked. After any change, he must check it again.
  const [checkedDraft, setCheckedDraft] = useState<PurchaseDraft>()
  const isChecked = checkedDraft === draft
  const itemLines = billedMiscLines(draft)
  return (
    <BottomSheet open onClose={onClose} title="purchase.review.title">
      <div className="space-y-3">
        <WithHelp help="purchase.review">
          <Text text="purchase.review.hint" size="sm" tone="muted" />
        </WithHelp>
        <div className="card space-y-1 px-4 py-3">
          <Text text={sellerLabel(draft)} size="sm" tone="muted" />
          {draft.party && <PartyNameWithDetails party={draft.party} />}
        </div>
        {draft.devices.map((line, index) => (
          <DeviceCard
            key={line.key}
            line={line}
            position={index + 1}
            isBusy={saveState.isPending}
            onEdit={() => {
              onClose()
              changeDraft({ editing: line })
            }}
          />
        ))}
        {itemLines.length > 0 && (
          <CardList>
            {itemLines.map((line) => (
              <ListRow
                key={line.key}
                wrap
                title={line.description}
                sub={`× ${lineQuantity(line)} ${packSize(line) > 1 ? pick(`acc.units.${line.unit!}`) : ''}`}
                right={<MoneyAmount value={toRupees(lineTotalPaisa(line))} tone="ink" />}
              />
            ))}
          </CardList>
        )}
        <PurchaseTotals draft={draft} />
        <BottomBar>
          <div className="w-full space-y-2">
            <div data-part="checked">
              <Checkbox
                text="purchase.review.ok"
                value={isChecked}
                onChange={(isTicked) => setCheckedDraft(isTicked ? draft : undefined)}
              />
            </div>
            <SaveButton
              mutation={saveState}
              text="counter.putInStock"
              missingField={isChecked ? undefined : 'checked'}
              onClick={onSave}
            />
          </div>
        </BottomBar>
      </div>
    </BottomSheet>
  )
}

interface DeviceCardProps {
  line: DeviceFormLine
  position: number
  isBusy: boolean
  onEdit: () => void
}

/** Shows the values that will be saved. They can differ from the typed ones, because the form may have hidden a field since. */
function DeviceCard({ line, position, isBusy, onEdit }: DeviceCardProps) {
  const { pick } = useUiLanguage()
  const { device, cost, asking_price } = deviceLinePayload(line)
  const storage = useStoragesQuery().data?.find(({ id }) => id === device.storage_id)
  const colour = useColoursQuery().data?.find(({ id }) => id === device.colour_id)
  return (
    <div className="card px-4 py-3">
      <div className="flex items-center justify-between gap-3">
        <bdi className="min-w-0 font-bold break-words">{`${position}. ${deviceTitle(line)}`}</bdi>
        <ChipButton icon={<Pencil size={16} />} text="common.edit" disabled={isBusy} onClick={onEdit} />
      </div>
      <FactRows
        rows={[
          ['stock.imei', device.imei1],
          ['stock.imei2', device.imei2],
          ['devcat.serial', device.serial],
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
        ]}
      />
    </div>
  )
}

type FactRow = [TextValue, string | number | false | null | undefined]

const FactRows = ({ rows }: { rows: FactRow[] }) =>
  rows.map(
    ([label, value], index) => (value || value === 0) && <KeyValueRow key={index} k={label} v={value} />,
  )

function PurchaseTotals({ draft }: { draft: PurchaseDraft }) {
  const { pick } = useUiLanguage()
  const { discount, extraCosts, total, paid, unpaid } = calculateTotals(draft)
  const { payment, partPay } = draft
  const partPaymentDetails = partPay.method === 'cash' ? [] : [partPay.bank, partPay.reference]
  const partPaymentText = [pick(`purchase.review.method.${partPay.method}`), ...partPaymentDetails]
    .filter(Boolean)
    .join(' · ')
  return (
    <div className="card px-4 py-2">
      {discount > 0 && (
        <KeyValueRow k="common.discount" v={<MoneyAmount value={-discount} tone="ink" size="sm" />} />
      )}
      {extraCosts > 0 && <KeyValueRow k="purchase.extraCosts" v={formatMoney(extraCosts)} />}
      <KeyValueRow k="common.total" v={<MoneyAmount value={total} tone="ink" size="lg" />} />
      <FactRows
        rows={[
          ['counter.paidHowBuy', pick(`purchase.review.method.${payment.method}`)],
          ['purchase.review.paidNow', formatMoney(paid)],
          ['paym.partBy', payment.method === 'udhaar' && paid > 0 && partPaymentText],
          ['counter.stillToGive', unpaid > 0 && formatMoney(unpaid)],
          ['purchase.when', draft.earlier ? draft.when.replace('T', ' ') : pick('purchase.whenNow')],
        ]}
      />
    </div>
  )
}
