import { useState } from 'react'
import { sumOf } from '../../../contract/money.ts'
import { minPinLength } from '../../../contract/users/secrets.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { formatReportMoney, formatReportNumber } from '../../foundation/format/index.ts'
import {
  Alert,
  BottomBar,
  BottomSheet,
  Button,
  ErrorNote,
  Form,
  HelpButton,
  KeyValueRow,
  MoneyAmount,
  OwnerPinField,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { fillIn, type TextValue, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { useSaleRules } from '../saleRules.ts'
import { type CartLine, revisedAskingPrice, type SaleDraft } from './draft.ts'
import type { SaleFigures } from './figures.ts'
import { findNeededApproval } from './rules.ts'
import type { SaleSubmission } from './sending.ts'

interface Props {
  draft: SaleDraft
  figures: SaleFigures
  submission: SaleSubmission
  onConfirm: (pin?: string) => void
  /** `undefined`: the bill can't be put aside. */
  onHold: (() => void) | undefined
  onClose: () => void
}

const errorCode = (error: unknown) => (error instanceof ApiError ? error.code : undefined)
const isPinError = (error: unknown) => errorCode(error) === 'pin_required' || errorCode(error) === 'pin_wrong'
/** Whether the sale was refused because its prices need an approval. */
export const isApprovalError = (error: unknown) =>
  isPinError(error) || errorCode(error) === 'approval_required'

/** Shows the bill once more before it is saved, with a field for the owner's PIN if the prices need his approval. */
export function SaleConfirmDialog({ draft, figures, submission, onConfirm, onHold, onClose }: Props) {
  const { error, isBusy } = submission
  const userName = useSession(({ me }) => me?.user.name)
  const [pin, setPin] = useState('')
  // The field for the PIN stays visible, even if the next try fails for another reason.
  const [showsPinField, setShowsPinField] = useState(false)
  if (!showsPinField && isPinError(error)) setShowsPinField(true)
  const rules = useSaleRules()
  const neededApproval = findNeededApproval(draft, figures, rules)
  const needsManager = neededApproval === 'manager' || errorCode(error) === 'approval_required'

  const itemsTotal = sumOf(draft.misc, ({ qty, unit_price }) => Number(qty) * Number(unit_price))
  const hasUnusualPrice = draft.lines.some(
    (line, index) => revisedAskingPrice(line) !== undefined || figures.amountsBelowLimit[index]! > 0,
  )
  const renderNumber = (text: string) => <span className="number">{text}</span>
  return (
    <BottomSheet open onClose={onClose} title="confirm.title">
      <Form onSubmit={() => onConfirm(showsPinField ? pin : undefined)}>
        <WithHelp help="sale.confirm">
          <Text text="confirm.hint" size="sm" tone="muted" />
        </WithHelp>
        {draft.lines.map((line, index) => (
          <PricedUnitCard
            key={line.device.id}
            line={line}
            amountBelowAsking={figures.amountsBelowLimit[index]!}
          />
        ))}
        <div className="card divide-y divide-line px-4 py-1">
          {itemsTotal > 0 && (
            <KeyValueRow k="confirm.items" v={renderNumber(formatReportNumber(itemsTotal))} />
          )}
          {draft.party && <KeyValueRow k="party.one" v={draft.party.name} />}
          <KeyValueRow
            k="common.total"
            help="sale.total"
            v={<span className="number text-2xl font-extrabold">{formatReportMoney(figures.total)}</span>}
          />
          {/* Without this row, the amount paid now would seem to be too low. */}
          {figures.fromKhata > 0 && (
            <KeyValueRow k="repair.onKhata" v={renderNumber(`− ${formatReportNumber(figures.fromKhata)}`)} />
          )}
          <KeyValueRow
            k="confirm.paidNow"
            help="common.paid"
            v={renderNumber(formatReportNumber(figures.paid))}
          />
          {/* Without internet, no page follows that shows the change. */}
          {figures.changeToGive > 0 && (
            <KeyValueRow
              k="sale.change"
              v={<MoneyAmount value={figures.changeToGive} tone="ink" size="lg" />}
            />
          )}
          <KeyValueRow k="confirm.soldBy" v={draft.replaces?.seller ?? userName} />
        </div>
        {needsManager ? (
          // Give no reason: the price may be below the cost, which must stay secret.
          <Alert text={onHold ? 'confirm.priceNotAllowed' : 'confirm.blocked'} />
        ) : (
          hasUnusualPrice && <Text text="confirm.flagsNote" size="sm" tone="muted" />
        )}
        {/* The field isn't a part of the bar, because the bar would be too tall to stay visible on a small phone. */}
        {showsPinField && !needsManager && (
          <OwnerPinField
            help="sale.ownerPin"
            wasPinRefused={errorCode(error) === 'pin_wrong'}
            value={pin}
            onChange={setPin}
          />
        )}
        <BottomBar>
          <div className="flex-1 space-y-3">
            {needsManager ? (
              onHold && <Button type="button" full text="hold.button" loading={isBusy} onClick={onHold} />
            ) : (
              <>
                {/* Without internet, the server checks the price only after the customer has left with the goods. */}
                {!showsPinField && neededApproval === 'pin' && (
                  <Text text="confirm.pinLater" size="sm" tone="receivable" bold />
                )}
                {!isPinError(error) && <ErrorNote error={error} />}
                <Button
                  full
                  autoFocus={!showsPinField}
                  text={showsPinField ? 'confirm.withPin' : 'confirm.go'}
                  missingField={showsPinField && pin.length < minPinLength ? 'confirm.ownerPin' : undefined}
                  loading={isBusy}
                />
              </>
            )}
          </div>
        </BottomBar>
      </Form>
    </BottomSheet>
  )
}

interface PricedUnitProps {
  line: CartLine
  /** How far the price is below the asking price. */
  amountBelowAsking: number
}

function PricedUnitCard({ line, amountBelowAsking }: PricedUnitProps) {
  const { pick } = useUiLanguage()
  const seesCost = useIsOwnerOrManager()
  const { device, asking_reason } = line
  const salePrice = Number(line.price)
  const revisedAsking = revisedAskingPrice(line)
  const profit = seesCost && device.cost_price != null ? salePrice - device.cost_price : undefined
  const askingChangeText = fillIn(pick('confirm.askingChanged'), {
    a: formatReportNumber(device.asking_price ?? 0),
    b: formatReportNumber(revisedAsking ?? 0),
  })
  return (
    <div className="card space-y-2 p-3">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <bdi className="font-bold break-words">{deviceTitle(device)}</bdi>
          <p className="number text-sm text-muted">{device.imei1}</p>
        </div>
        <span className="number shrink-0 text-lg font-bold">{formatReportMoney(salePrice)}</span>
      </div>
      <div className="flex gap-2">
        {seesCost && <FigureBox label="confirm.cost" help="cost" amount={device.cost_price} />}
        <FigureBox label="confirm.asking" help="asking" amount={device.asking_price || undefined} />
        {revisedAsking !== undefined ? (
          <FigureBox
            label="confirm.newAsking"
            help="sale.newAsking"
            amount={revisedAsking}
            tone="text-receivable"
          />
        ) : (
          profit !== undefined && (
            <FigureBox
              label="confirm.profit"
              help="sale.lineProfit"
              amount={profit}
              tone={profit < 0 ? 'text-payable' : 'text-emerald-deep'}
            />
          )
        )}
      </div>
      {revisedAsking !== undefined && (
        <Text
          text={{ en: asking_reason ? `${askingChangeText} · ${asking_reason}` : askingChangeText }}
          size="sm"
          tone="receivable"
        />
      )}
      {amountBelowAsking > 0 && (
        <WithHelp help="sale.underAsking">
          <Text
            text={withValues('confirm.underAsking', { n: formatReportNumber(amountBelowAsking) })}
            size="sm"
            tone="payable"
            bold
          />
        </WithHelp>
      )}
      {revisedAsking !== undefined && profit !== undefined && (
        <Text
          text={{ en: fillIn(`${pick('confirm.profit')} {{n}}`, { n: formatReportNumber(profit) }) }}
          size="sm"
          tone="muted"
        />
      )}
    </div>
  )
}

interface BoxProps {
  label: TextValue
  help: HelpTerm
  amount: number | undefined
  tone?: string
}

const FigureBox = ({ label, help, amount, tone = 'text-ink' }: BoxProps) => (
  <div className="flex min-w-0 flex-1 flex-col items-center rounded-control bg-ground px-1 py-1.5">
    <span className="flex items-center">
      <Text text={label} size="sm" tone="muted" />
      <HelpButton term={help} size="sm" />
    </span>
    <span className={`number font-bold ${tone}`}>
      {amount === undefined ? '—' : formatReportNumber(amount)}
    </span>
  </div>
)
