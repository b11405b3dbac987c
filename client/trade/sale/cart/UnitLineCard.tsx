/*
 * Shows one unit of the bill with the fields to sell it: asking price, sale price, warranty and
 * included accessories. It holds no state of its own; edits become partial lines that
 * createLinesChange turns into a change of the draft. Two things bypass that path: removing the
 * unit filters the lines of the draft, and accepting a loss sets lossOk on the draft itself. The
 * loss notice and the hint about the asking price depend on figures that the parent passes in.
 */
import { memo, useId } from 'react'
import { warrantyDays } from '../../../../contract/trade/values.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { formatMoney, formatReportNumber } from '../../../foundation/format/index.ts'
import {
  AmountField,
  Badge,
  Checkbox,
  ChoiceChips,
  HelpButton,
  Notice,
  Text,
  TextField,
} from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { IdCheckBadge, ReservedBadge } from '../../../stock/list/DeviceRow.tsx'
import { AccessoriesWithDevice } from '../../../stock/units/BoxItemsField.tsx'
import { FaultChip } from '../../../stock/units/Faults.tsx'
import { deviceTitle } from '../../../stock/units/labels.ts'
import { PriceHintCard } from '../../../stock/units/PriceHintCard.tsx'
import {
  type CartLine,
  type ChangeSaleDraft,
  createLinesChange,
  revisedAskingPrice,
  toAmountFieldText,
} from '../draft.ts'
import { LineCard } from './LineCard.tsx'

interface LineProps {
  line: CartLine
  /** How far the price is below the asking price. */
  amountBelowAsking: number
  /**
   * Gets only the changed fields of this line. AskingPrice shares it with the main card, so both
   * edit the line in the same way.
   */
  onChange: (changes: Partial<CartLine>) => void
}

interface LossProps {
  /** Whether the user has confirmed selling below cost, with one checkbox for the whole bill. */
  isLossAccepted: boolean
  /**
   * Gets the new state, not a toggle signal. It applies to the whole bill, so the other cards with
   * a loss change too.
   */
  onAcceptLoss: (ok: boolean) => void
}

/**
 * The values are strings, to match warranty_days of the line. A choice of 30 days would become the
 * value "30" with the text key "accx.w30".
 */
const warrantyChoices = warrantyDays.map((days) => ({ value: String(days), text: `accx.w${days}` as const }))

interface Props extends Pick<LineProps, 'line' | 'amountBelowAsking'>, Pick<LossProps, 'isLossAccepted'> {
  /**
   * May be true only if the cost price of the unit is known, because the card then reads
   * cost_price as present.
   */
  isAtLoss: boolean
  changeDraft: ChangeSaleDraft
}

/**
 * memo skips a render while all props are identical. This works only if changeDraft stays the same
 * function between renders and an edit of one line keeps the objects of the others. A mutated line
 * object would leave the card showing old values.
 */
export const UnitLineCard = memo((props: Props) => {
  const { line, amountBelowAsking, isAtLoss, isLossAccepted, changeDraft } = props
  const { device } = line
  // The helper takes a list of lines, as it also serves the price for a whole group in CartLines.
  // Here the list holds just this line.
  const onChange: LineProps['onChange'] = (changes) => changeDraft(createLinesChange([line], changes))
  // The asking price block is left out if the price is missing or 0. The notice about a changed
  // asking price tests for undefined only, so an asked_before of null still shows it, with 0 as
  // the old price. Only the sale price is marked data-first, so LineCard focuses it even though
  // the fields for a new asking price can come before it. A price taken from the hint is a number
  // and is turned into text, the form the line keeps it in.
  return (
    <LineCard
      onRemove={() =>
        changeDraft(({ lines }) => ({ lines: lines.filter((other) => other.device.id !== device.id) }))
      }
      head={
        <>
          <div className="text-lg font-bold break-words text-ink">
            <bdi>{deviceTitle(device)}</bdi>
          </div>
          <div className="text-sm text-muted">
            <UnitFacts device={device} />
          </div>
        </>
      }
    >
      {Boolean(device.asking_price) && (
        <AskingPrice line={line} amountBelowAsking={amountBelowAsking} onChange={onChange} />
      )}
      {line.asked_before !== undefined && (
        <Notice
          title={withValues('confirm.askingChanged', {
            a: formatReportNumber(line.asked_before ?? 0),
            b: formatReportNumber(device.asking_price ?? 0),
          })}
        />
      )}
      <AmountField
        id={useId()}
        data-first
        label="counter.soldFor"
        help="sale.soldFor"
        value={line.price}
        onChange={(price) => onChange({ price })}
      />
      <PriceHintCard
        modelId={device.model_id}
        storageId={device.storage_id}
        condition={device.condition}
        excludeDeviceId={device.id}
        onUse={(price) => onChange({ price: String(price) })}
      />
      {isAtLoss && (
        <BelowCostNotice
          cost={device.cost_price!}
          isLossAccepted={isLossAccepted}
          onAcceptLoss={(ok) => changeDraft({ lossOk: ok })}
        />
      )}
      <ChoiceChips
        label="accx.warranty"
        help="warranty"
        options={warrantyChoices}
        value={line.warranty_days}
        onChange={(warranty_days) => onChange({ warranty_days })}
      />
      <AccessoriesWithDevice
        mode="sell"
        category={device.category}
        value={line.acc}
        onChange={(acc) => onChange({ acc })}
      />
    </LineCard>
  )
})

/**
 * The general badge for a faulty unit appears only if the list of faults is missing or empty.
 * Verification gets a badge for any status except clear.
 */
const UnitFacts = ({ device }: Pick<CartLine, 'device'>) => (
  <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
    <span className="number">{device.imei1}</span>
    <ReservedBadge unit={device} />
    {device.verification_status !== 'clear' && <IdCheckBadge status={device.verification_status} />}
    {/* A phone that was returned damaged is faulty, even if nobody has recorded its faults. */}
    {device.status === 'faulty' && !device.faults?.length && <Badge tone="bad" text="stock.status.faulty" />}
    <FaultChip faults={device.faults} />
  </span>
)

/**
 * Ticking the checkbox fills the new asking price with the current one, so the user edits a number
 * instead of starting from an empty field. Unticking empties it again in the same change as
 * revise, so no leftover price stays on the line. The warning about a price below asking waits for
 * a sale price above 0, which keeps it away while the field is still empty.
 */
function AskingPrice({ line, amountBelowAsking, onChange }: LineProps) {
  const { pick, cls } = useUiLanguage()
  const id = useId()
  const { asking_price } = line.device
  // If this is null or undefined, the asking price of the device is shown instead. A result of 0
  // would be shown as 0, because ?? replaces only missing values.
  const revisedAsking = revisedAskingPrice(line)
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-3">
        <span className={`flex items-center gap-1 rounded-full bg-ground ps-3 pe-1 text-muted ${cls('sm')}`}>
          {pick('confirm.asking')}:{' '}
          <b className="number text-ink">{formatMoney(revisedAsking ?? asking_price)}</b>
          <HelpButton term="asking" size="sm" />
        </span>
        <Checkbox
          text="confirm.reviseAsking"
          help="sale.reviseAsking"
          value={Boolean(line.revise)}
          onChange={(revise) =>
            onChange({ revise, new_asking: revise ? toAmountFieldText(asking_price) : '' })
          }
        />
        {Number(line.price) > 0 && amountBelowAsking > 0 && (
          <Text text="confirm.underAskingShort" size="sm" tone="receivable" bold />
        )}
      </div>
      {line.revise && (
        <div className="grid grid-cols-2 items-end gap-2">
          <AmountField
            compact
            id={`${id}asking`}
            label="confirm.newAsking"
            help="sale.newAsking"
            value={line.new_asking ?? ''}
            onChange={(new_asking) => onChange({ new_asking })}
          />
          <TextField
            id={`${id}reason`}
            label="confirm.reason"
            help="sale.askingReason"
            maxLength={300}
            value={line.asking_reason ?? ''}
            onChange={(asking_reason) => onChange({ asking_reason })}
          />
        </div>
      )}
    </>
  )
}

/**
 * There is a single choice with the value true, so the value passed to onChange can't say whether
 * it was switched on or off. The handler ignores it and sends the opposite of isLossAccepted, and
 * a second tap withdraws the confirmation.
 */
function BelowCostNotice({ cost, isLossAccepted, onAcceptLoss }: LossProps & { cost: number }) {
  // Other users see the cost and a text that the sale is blocked, but get no control to accept the
  // loss.
  const mayAcceptLoss = useIsOwnerOrManager()
  return (
    <div data-part="loss">
      <Notice
        tone="payable"
        help="sale.belowCost"
        title={withValues('field.belowCost', { cost: formatMoney(cost) })}
      >
        {mayAcceptLoss ? (
          <ChoiceChips
            options={[{ value: true, text: 'field.belowCostOk' }]}
            value={isLossAccepted}
            onChange={() => onAcceptLoss(!isLossAccepted)}
          />
        ) : (
          <Text text="field.belowCostBlocked" tone="inherit" />
        )}
      </Notice>
    </div>
  )
}
