import { useState } from 'react'
import { remainingRupees, sumOf } from '../../../contract/money.ts'
import { groupIntoLots } from '../../../contract/trade/lots.ts'
import { minPinLength } from '../../../contract/users/secrets.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { formatLongDate, formatReportMoney, formatReportNumber } from '../../foundation/format/index.ts'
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
import { nonPhoneText } from '../../foundation/text/otherGoods.ts'
import { fill, type TextValue, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { NamedParty } from '../../parties/partyFacts.tsx'
import { deviceTitle } from '../../stock/units/labels.ts'
import { useSaleRules } from '../saleRules.ts'
import { type Bill, type CartLine, newAskingOf } from './bill.ts'
import type { BillFigures } from './figures.ts'
import { planSummary } from './money/InstallmentPanel.tsx'
import { approvalFor } from './rules.ts'

interface Props {
  bill: Bill
  figures: BillFigures
  /** Why the sale could not be saved, if the user has tried it. */
  error: unknown
  isBusy: boolean
  onConfirm: (pin?: string) => void
  onHold: () => void
  onClose: () => void
}

const codeOf = (error: unknown) => (error instanceof ApiError ? error.code : undefined)
const wantsPin = (error: unknown) => codeOf(error) === 'pin_required' || codeOf(error) === 'pin_wrong'
/** Whether the sale was refused because its prices need an approval. */
export const wantsApproval = (error: unknown) =>
  wantsPin(error) || ['approval_required', 'pin_later'].includes(codeOf(error) ?? '')

/** Shows the bill once more before it is saved, with a field for the owner's PIN if the prices need his approval. */
export function SaleConfirmDialog({ bill, figures, error, isBusy, onConfirm, onHold, onClose }: Props) {
  const user = useSession(({ me }) => me?.user.name)
  const [pin, setPin] = useState('')
  // The field for the PIN stays visible, even if the next try fails for another reason.
  const [asksPin, setAsksPin] = useState(false)
  if (!asksPin && wantsPin(error)) setAsksPin(true)
  const rules = useSaleRules()
  const isRefused = approvalFor(bill, figures, rules) === 'manager' || codeOf(error) === 'approval_required'

  const items = sumOf(bill.misc, ({ qty, unit_price }) => Number(qty) * Number(unit_price))
  const back = remainingRupees(figures.change, figures.kept)
  const checks = bill.lines.map((line, at): Check => ({ line, under: figures.under[at]! }))
  const isMarked = checks.some(({ line, under }) => newAskingOf(line) !== undefined || under > 0)
  const { ur, dir, pick } = useUiLanguage()
  const promised = bill.inst.on ? bill.inst.firstDue : bill.payment.method === 'udhaar' && bill.dueDate
  const figure = (text: string) => <span className="number">{text}</span>
  return (
    <BottomSheet open onClose={onClose} title="confirm.title">
      <Form onSubmit={() => onConfirm(asksPin ? pin : undefined)}>
        <WithHelp help="sale.confirm">
          <Text
            text={bill.lines.length ? 'confirm.hint' : nonPhoneText('confirm.hint')}
            size="sm"
            tone="muted"
          />
        </WithHelp>
        {groupIntoLots(checks, likeness).map((lot) => (
          <UnitCheck key={lot[0]!.line.device.id} lot={lot} />
        ))}
        <div className="card divide-y divide-line px-4 py-1">
          {items > 0 && <KeyValueRow k="confirm.items" v={figure(formatReportNumber(items))} />}
          {bill.party && <KeyValueRow k="party.one" v={<NamedParty party={bill.party} />} />}
          <KeyValueRow
            k="common.total"
            help="sale.total"
            v={<span className="number text-2xl font-extrabold">{formatReportMoney(figures.total)}</span>}
          />
          {figures.fromKhata > 0 && (
            <KeyValueRow k="repair.onKhata" v={figure(`− ${formatReportNumber(figures.fromKhata)}`)} />
          )}
          <KeyValueRow k="confirm.paidNow" help="common.paid" v={figure(formatReportNumber(figures.paid))} />
          {bill.inst.on ? (
            <KeyValueRow k="inst.title" v={<span dir={dir}>{planSummary(bill, figures, pick)}</span>} />
          ) : (
            figures.rest > 0 && (
              <KeyValueRow k="counter.remaining" v={figure(formatReportNumber(figures.rest))} />
            )
          )}
          {promised && (
            <KeyValueRow
              k={bill.inst.on ? 'inst.firstDue' : 'counter.promiseDate'}
              v={formatLongDate(promised, ur)}
            />
          )}
          {back > 0 && <KeyValueRow k="sale.change" v={<MoneyAmount value={back} tone="ink" size="lg" />} />}
          {figures.toTake > 0 && (
            <KeyValueRow
              k="counter.leftToTake"
              v={<MoneyAmount value={figures.toTake} tone="ink" size="lg" />}
            />
          )}
          <KeyValueRow k="confirm.soldBy" v={bill.replaces?.seller ?? user} />
        </div>
        {isRefused ? (
          // Give no reason: the price may be below the cost, which must stay secret.
          <Alert text="confirm.priceNotAllowed" />
        ) : (
          isMarked && <Text text="confirm.flagsNote" size="sm" tone="muted" />
        )}
        <BottomBar>
          <div className="flex-1 space-y-3">
            {isRefused ? (
              <Button type="button" full text="hold.button" loading={isBusy} onClick={onHold} />
            ) : (
              <>
                {asksPin && (
                  <OwnerPinField
                    help="sale.ownerPin"
                    wasWrong={codeOf(error) === 'pin_wrong'}
                    value={pin}
                    onChange={setPin}
                  />
                )}
                {!wantsPin(error) && <ErrorNote error={error} />}
                <Button
                  full
                  autoFocus={!asksPin}
                  text={asksPin ? 'confirm.withPin' : 'confirm.go'}
                  missing={asksPin && pin.length < minPinLength ? 'confirm.ownerPin' : undefined}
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

interface Check {
  line: CartLine
  /** How far the price is below the asking price. */
  under: number
}

const likeness = ({ line, under }: Check) => {
  const { cost_price, asking_price } = line.device
  return [
    deviceTitle(line.device),
    line.price,
    cost_price,
    asking_price,
    newAskingOf(line),
    line.asking_reason,
    formatReportNumber(under),
  ]
}

/** Shows identical phones as one entry in the check before the sale is saved. */
function UnitCheck({ lot }: { lot: Check[] }) {
  const { pick } = useUiLanguage()
  const { line, under } = lot[0]!
  const seesCost = useIsOwnerOrManager()
  const { device, asking_reason } = line
  const sold = Number(line.price)
  const newAsking = newAskingOf(line)
  const profit = seesCost && device.cost_price != null ? sold - device.cost_price : undefined
  const changed = fill(pick('confirm.askingChanged'), {
    a: formatReportNumber(device.asking_price ?? 0),
    b: formatReportNumber(newAsking ?? 0),
  })
  return (
    <div className="card space-y-2 p-3">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <bdi className="font-bold break-words">{deviceTitle(device)}</bdi>
          {lot.length > 1 && <b className="number ms-1">× {lot.length}</b>}
        </div>
        <span className="number shrink-0 text-lg font-bold">{formatReportMoney(sold)}</span>
      </div>
      <div className="flex flex-wrap gap-x-3 text-sm text-muted">
        {lot.map(({ line: { device } }) => (
          <span key={device.id} className="number">
            {device.imei1}
          </span>
        ))}
      </div>
      <div className="flex gap-2">
        {seesCost && <Box label="confirm.cost" help="cost" amount={device.cost_price} />}
        <Box label="confirm.asking" help="asking" amount={device.asking_price || undefined} />
        {newAsking !== undefined ? (
          <Box label="confirm.newAsking" help="sale.newAsking" amount={newAsking} tone="text-receivable" />
        ) : (
          profit !== undefined && (
            <Box
              label="confirm.profit"
              help="sale.lineProfit"
              amount={profit}
              tone={profit < 0 ? 'text-payable' : 'text-emerald-deep'}
            />
          )
        )}
      </div>
      {newAsking !== undefined && (
        <Text
          text={{ en: asking_reason ? `${changed} · ${asking_reason}` : changed }}
          size="sm"
          tone="receivable"
        />
      )}
      {under > 0 && (
        <WithHelp help="sale.underAsking">
          <Text
            text={withValues('confirm.underAsking', { n: formatReportNumber(under) })}
            size="sm"
            tone="payable"
            bold
          />
        </WithHelp>
      )}
      {newAsking !== undefined && profit !== undefined && (
        <Text
          text={{ en: fill(`${pick('confirm.profit')} {{n}}`, { n: formatReportNumber(profit) }) }}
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

const Box = ({ label, help, amount, tone = 'text-ink' }: BoxProps) => (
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
