/*
 * Shows one side of a unit's trade, its purchase or its sale, as a card with the amounts and
 * payments. `doc_type` selects an entry of `dealConfigs`, which supplies the texts, the colour and
 * the direction of the money, so both sides share the same markup. Two values steer the rest:
 * whether the user may see the figures, and whether something is still unpaid. The payment button
 * opens a sheet that loads the party first and then hands the payment form a single allocation for
 * this unit.
 */
import { Printer } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { Link } from 'react-router'
import type { UnitDealSide } from '../../../../contract/stock/unit-page.ts'
import { useFreshParty } from '../../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { formatDate, formatWhole } from '../../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  Button,
  DotSeparated,
  HelpButton,
  IconButton,
  LabelledByContext,
  LoadState,
  Text,
} from '../../../foundation/kit/index.ts'
import { fillIn, type TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import { PaymentForm } from '../../../parties/payments/PaymentForm.tsx'

/**
 * Indexed by `deal.doc_type`, so a new kind of document needs an entry here with the same keys.
 * `direction` is seen from the shop: `out` pays the seller, `in` collects from the buyer. The card
 * and the sheet read the same entry, so the button, the sheet's title and the direction can't
 * drift apart.
 */
const dealConfigs = {
  purchase: {
    heading: 'unit.boughtFrom',
    owing: 'unit.weOwe',
    paid: 'unit.paidOut',
    paidHelp: 'stock.unit.paidOut',
    remaining: 'unit.stillToPay',
    remainingHelp: 'stock.unit.stillToPay',
    upfront: 'unit.upfrontPaid',
    payButtonText: 'unit.payForThis',
    direction: 'out',
    colour: 'text-payable',
    help: 'stock.unit.bought',
  },
  invoice: {
    heading: 'unit.soldTo',
    owing: 'unit.theyOwe',
    paid: 'unit.receivedIn',
    paidHelp: 'stock.unit.receivedIn',
    remaining: 'unit.stillToGet',
    remainingHelp: 'stock.unit.stillToGet',
    upfront: 'unit.upfrontReceived',
    payButtonText: 'unit.receiveForThis',
    direction: 'in',
    colour: 'text-receivable',
    help: 'stock.unit.sold',
  },
} as const

interface Props {
  deal: UnitDealSide
  deviceId: string
  /**
   * Gets the id of the payment, not of the bill. Payments with the method `other` and the upfront
   * amount have no print button, so it isn't called for them.
   */
  onPrint: (paymentId: string) => void
}

/** Shows the purchase or the sale of a unit, with a button to pay or collect what is still unpaid. */
export function UnitDealCard({ deal, deviceId, onPrint }: Props) {
  const { pick, cls } = useUiLanguage()
  // The sheet is mounted only while this is true, so each opening starts with a new form.
  const [isPaymentOpen, setPaymentOpen] = useState(false)
  const config = dealConfigs[deal.doc_type]
  // The hook has to stay on the left of `||`. On the right it would be skipped for a sale, and
  // React needs the same hooks in each render. A sale shows its figures to everyone, a purchase
  // only to the owner and managers.
  const showsFigures = useIsOwnerOrManager() || deal.doc_type === 'invoice'
  // False for a returned deal, even if `remaining` is still 9,000, and false if `remaining` is
  // null. It controls the badge, the colour of the amount and the payment button together.
  const hasUnpaidAmount = !deal.returned_at && (deal.remaining ?? 0) > 0
  return (
    <div className="card space-y-3 p-4">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <div className="flex items-center gap-1">
            <h3>
              <Text text={config.heading} size="sm" tone="muted" />
            </h3>
            <HelpButton term={config.help} size="sm" />
          </div>
          <p className={`font-bold text-ink ${cls('lg')}`}>
            {deal.party_id ? (
              <Link
                to={`/parties/${deal.party_id}`}
                className="underline decoration-current/30 underline-offset-4 hover:decoration-current"
              >
                <bdi>{deal.party_name}</bdi>
              </Link>
            ) : (
              pick('sale.cashCustomer')
            )}
          </p>
        </div>
        {deal.returned_at ? (
          <Badge text="unit.returned" tone="bad" />
        ) : (
          // Salesmen and technicians must not see whether the shop has paid for a unit.
          showsFigures && (
            <Badge
              text={hasUnpaidAmount ? config.owing : 'unit.settled'}
              tone={hasUnpaidAmount ? 'gold' : 'ok'}
            />
          )
        )}
      </div>
      <p className={`text-muted ${cls('sm')}`}>
        <DotSeparated>
          {deal.no}
          {formatDate(deal.date)}
          {deal.shared_bill &&
            deal.doc_total !== null &&
            fillIn(pick('unit.sharedBill'), { t: formatWhole(deal.doc_total) })}
          {deal.asking_at_sale !== null && `${pick('confirm.asking')} ${formatWhole(deal.asking_at_sale)}`}
        </DotSeparated>
      </p>
      {showsFigures ? (
        <>
          <dl className="grid grid-cols-3 gap-2 rounded-control bg-ground p-3">
            <DealAmount label="unit.agreed" help="stock.unit.agreed" value={deal.line_total} />
            <DealAmount label={config.paid} help={config.paidHelp} value={deal.paid} />
            <DealAmount
              label={config.remaining}
              help={config.remainingHelp}
              value={deal.remaining}
              colourClass={hasUnpaidAmount ? config.colour : undefined}
            />
          </dl>
          <ul>
            <PaymentRow amount={deal.upfront} help="stock.unit.upfront">
              {pick(config.upfront)}
              {formatDate(deal.date)}
            </PaymentRow>
            {deal.payments?.map(({ payment_id, no, date, method, amount }) => (
              <PaymentRow
                key={payment_id}
                amount={amount}
                {...(method !== 'other' && { onPrint: () => onPrint(payment_id) })}
              >
                {no}
                {formatDate(date)}
                {method !== 'cash' && pick(`pay.m.${method}`)}
              </PaymentRow>
            ))}
          </ul>
          {hasUnpaidAmount && deal.party_id && (
            <Button
              type="button"
              full
              size="md"
              variant="ghost"
              text={config.payButtonText}
              onClick={() => setPaymentOpen(true)}
            />
          )}
        </>
      ) : (
        <Text text="unit.costHidden" size="sm" tone="muted" />
      )}
      {isPaymentOpen && (
        <DealPaymentSheet deal={deal} deviceId={deviceId} onClose={() => setPaymentOpen(false)} />
      )}
    </div>
  )
}

/**
 * Null means that there is no figure and gives a dash, while 0 is a real amount and is formatted
 * as a number.
 */
const formatAmount = (rupees: number | null) => (rupees === null ? '—' : formatWhole(rupees))

const DealAmount = ({
  label,
  help,
  value,
  colourClass = 'text-ink',
}: {
  label: TextValue
  help: HelpTerm
  value: number | null
  /**
   * The explicit `undefined` lets the card pass its condition straight through; the default
   * `text-ink` applies then.
   */
  colourClass?: string | undefined
}) => (
  <div className="flex flex-col justify-between gap-1">
    <dt className="flex flex-wrap items-center gap-x-1">
      <Text text={label} size="sm" tone="muted" />
      <HelpButton term={help} size="sm" />
    </dt>
    <dd>
      <span className={`number text-lg font-extrabold ${colourClass}`}>{formatAmount(value)}</span>
    </dd>
  </div>
)

/**
 * Used for the upfront amount and for each later payment. A row without a print button gets an
 * empty box in its place, so that the amounts stay in one column.
 */
function PaymentRow({
  amount,
  help,
  onPrint,
  children,
}: {
  amount: number | null
  help?: HelpTerm
  onPrint?: () => void
  children: ReactNode
}) {
  const { cls } = useUiLanguage()
  // Ties the print button to the text of its row. The buttons all have the same label, so the
  // payment's number and date are what tells them apart.
  const labelId = useId()
  return (
    <li className="flex min-h-10 items-center gap-2">
      <span id={labelId} className={`min-w-0 flex-1 text-muted ${cls('sm')}`}>
        <DotSeparated>{children}</DotSeparated> {help && <HelpButton term={help} size="sm" />}
      </span>
      <span className="number text-sm font-semibold text-ink">{formatAmount(amount)}</span>
      {onPrint ? (
        <LabelledByContext value={labelId}>
          <IconButton icon={<Printer size={18} />} label="unit.printReceipt" onClick={onPrint} />
        </LabelledByContext>
      ) : (
        <span className="w-10" />
      )}
    </li>
  )
}

/** The payment form for one unit. If its bill has several units, the money pays this one first. */
function DealPaymentSheet({ deal, deviceId, onClose }: Omit<Props, 'onPrint'> & { onClose: () => void }) {
  // A cash customer has no `party_id`, but the card shows the payment button only when there is
  // one. The form waits for the party, because it works with the current balance; a failed read
  // shows a retry instead.
  const { party, error, refetch } = useFreshParty(deal.party_id)
  const { payButtonText, direction } = dealConfigs[deal.doc_type]
  // Combined with `device_id` below, this limits the allocation to one unit of the bill.
  // `remaining` and `held` are passed separately: 9,000 remaining with 1,000 held leads to a
  // payment of 8,000.
  const bill = { document_type: deal.doc_type, document_id: deal.doc_id, document_no: deal.no }
  return (
    <BottomSheet open onClose={onClose} title={payButtonText}>
      {party ? (
        <PaymentForm
          party={party}
          direction={direction}
          allocations={[{ ...bill, device_id: deviceId, remaining: deal.remaining ?? 0, held: deal.held }]}
          onDone={onClose}
        />
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </BottomSheet>
  )
}
