import { ArrowDownLeft, ArrowUpRight, History, PackagePlus, Printer, ShoppingBag, Undo2 } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { Link } from 'react-router'
import type { UnitTimelineEntry } from '../../../../contract/stock/unit-page.ts'
import { translateUnitNote } from '../../../../contract/words/stored-texts.ts'
import { formatDate, formatMoney, formatNumber } from '../../../foundation/format/index.ts'
import { DotSeparated, IconButton, LabelledByContext, tints } from '../../../foundation/kit/index.ts'
import { buildTextKey, fillIn, type TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { faultList } from '../../units/labels.ts'

const iconsByKind = {
  purchase: [PackagePlus, tints.buy],
  sale: [ShoppingBag, tints.sell],
  payment_out: [ArrowUpRight, tints.payable],
  payment_in: [ArrowDownLeft, tints.ok],
  return_sale: [Undo2, tints.receivable],
  return_purchase: [Undo2, tints.receivable],
  event: [History, tints.plain],
} as const

/** An event in the history of a unit, with a link to its bill, repair or party. */
export function UnitTimelineRow({
  entry,
  onPrint,
}: {
  entry: UnitTimelineEntry
  onPrint: (paymentId: string) => void
}) {
  const { pick, cls } = useUiLanguage()
  const titleId = useId()
  const { kind, event, party_id, payment_id, amount } = entry
  const [Icon, tint] = iconsByKind[kind]
  const linkedPage = findLinkedPage(entry)
  const isWriteOff = event === 'used_for_parts' && !entry.data?.parts
  const eventLabel = event ? (`stock.events.${event}` as const) : buildTextKey('unit.k.', kind)
  const title = (
    <DotSeparated>
      {pick(isWriteOff ? 'stock.status.written_off' : eventLabel)}
      {entry.no && <span className="whitespace-nowrap">{entry.no}</span>}
    </DotSeparated>
  )
  return (
    <li className={`relative flex gap-3 px-4 py-3 ${linkedPage ? 'transition-colors hover:bg-ground' : ''}`}>
      <span className={`grid size-10 shrink-0 place-items-center rounded-control ${tint}`}>
        <Icon size={18} />
      </span>
      <div className={`min-w-0 flex-1 space-y-0.5 self-center break-words text-muted ${cls('sm')}`}>
        <div id={titleId} className="flex items-baseline justify-between gap-3">
          <span className={`font-semibold text-ink ${cls('md')}`}>
            {/*
             * This link covers the whole row. The party's name and the print button lie above it, so that they can be tapped.
             */}
            {linkedPage ? (
              <Link to={linkedPage} className="after:absolute after:inset-0">
                {title}
              </Link>
            ) : (
              title
            )}
          </span>
          <span className="number shrink-0 text-xs">{formatDate(entry.date ?? entry.at)}</span>
        </div>
        {party_id && (
          <Link
            to={`/parties/${party_id}`}
            className="relative inline-flex min-h-6 items-center font-semibold text-emerald-deep hover:underline"
          >
            <bdi>{entry.party_name}</bdi>
          </Link>
        )}
        {amount !== undefined && (
          <div className="flex items-center justify-between gap-2">
            <p>
              <DotSeparated>
                <span className="number text-sm font-bold text-ink">{formatMoney(amount)}</span>
                {listPaidAndUnpaid(entry, pick)}
              </DotSeparated>
            </p>
            {payment_id && (
              <LabelledByContext value={titleId}>
                <IconButton
                  icon={<Printer size={18} />}
                  label="unit.printReceipt"
                  tone="relative -my-2 text-muted"
                  onClick={() => onPrint(payment_id)}
                />
              </LabelledByContext>
            )}
          </div>
        )}
        {event === 'transferred_in' && (
          <Link
            to={idCheckPath(entry)}
            className="relative flex min-h-6 items-center font-semibold text-emerald-deep hover:underline"
          >
            {pick('stock.verify')}
          </Link>
        )}
        {listDetailLines(entry, pick).map((facts, index) => (
          <p key={index} className="empty:hidden">
            <DotSeparated>{facts}</DotSeparated>
          </p>
        ))}
      </div>
    </li>
  )
}

function findLinkedPage(entry: UnitTimelineEntry) {
  const { payment_id, party_id, doc_type, doc_id, event } = entry
  if (payment_id) return party_id ? `/parties/${party_id}` : '/payments'
  if (doc_type === 'loan') return '/loans'
  const pages: Record<string, string> = {
    invoice: 'sales',
    purchase: 'purchases',
    repair: 'repairs',
    branch_transfer: 'transfers',
  }
  if (doc_type && doc_id && pages[doc_type]) return `/${pages[doc_type]}/${doc_id}`
  return event === 'verified' ? idCheckPath(entry) : null
}

const idCheckPath = ({ device_id, check }: UnitTimelineEntry) => `/stock/${device_id}/verify?at=${check}`

type TextLookup = (text: TextValue) => string

function listPaidAndUnpaid(
  { kind, upfront = 0, payable_after, receivable_after }: UnitTimelineEntry,
  pick: TextLookup,
) {
  const renderFigure = (label: TextValue, rupees?: number) =>
    rupees !== undefined && (
      <span className="whitespace-nowrap">{`${pick(label)} ${formatNumber(rupees)}`}</span>
    )
  return [
    kind === 'purchase' && renderFigure('unit.upfrontPaid', upfront),
    kind === 'sale' && renderFigure('unit.upfrontReceived', upfront),
    renderFigure('unit.leftToPay', payable_after),
    renderFigure('unit.leftToGet', receivable_after),
  ]
}

type EventData = NonNullable<UnitTimelineEntry['data']>

/** For each event in a unit's history, the facts that are shown besides its reason and its note. */
const factsByEvent: {
  [Event in NonNullable<UnitTimelineEntry['event']>]?: (data: EventData, pick: TextLookup) => ReactNode[]
} = {
  price_changed: ({ from, to, source, reason, approved_by }, pick) => [
    <OldAndNewValue key="change" from={from ?? 0} to={to ?? 0} />,
    source === 'checkout' && pick('unit.atCheckout'),
    reason,
    Boolean(approved_by) && pick('unit.approved'),
  ],
  corrected: ({ field, from, to }, pick) => [
    field && (
      <span key="change">
        {pick(buildTextKey('stock.fixImei.field.', field))}: <OldAndNewValue from={from} to={to} />
      </span>
    ),
  ],
  transferred_out: (data, pick) => [fillIn(pick('transfer.sentTo'), { shop: otherShopName(data) })],
  transferred_in: (data, pick) => [fillIn(pick('transfer.cameFrom'), { shop: otherShopName(data) })],
  marked_faulty: ({ faults = [] }) => [faultList(faults)],
  verified: ({ override, result }, pick) => [
    pick(override ? 'audit.sec.k.bypass' : buildTextKey('stock.verification.', `${result}`)),
  ],
  pta_checked: ({ result }, pick) => [result && pick(buildTextKey('ptachk.r.', result))],
  used_for_parts: ({ parts = [] }) => parts,
}

const otherShopName = ({ to_shop, from_shop }: EventData) => to_shop ?? from_shop ?? '—'

/** Returns the lines below the title of an event. Each line is a list of facts. A line without facts is hidden. */
function listDetailLines(
  { kind, event, amount, refund = 0, reason, data = {}, user_name }: UnitTimelineEntry,
  pick: TextLookup,
): ReactNode[][] {
  const translateNote = (text?: string | null) => text && pick(translateUnitNote(text))
  const isReturn = kind === 'return_sale' || kind === 'return_purchase'
  return [
    (event && factsByEvent[event]?.(data, pick)) ?? [],
    // Without an `amount`, the user may not see the refund. Don't show it as 0.
    isReturn ? [amount !== undefined && `${pick('unit.refund')} ${formatNumber(refund)}`, reason] : [],
    [data.lock_removed && pick('locked.opened')],
    [translateNote(data.note)],
    [event !== 'price_changed' && translateNote(data.reason)],
    [user_name],
  ]
}

type ChangedValue = string | number | null | undefined

/** Shows a change as "old → new". The text runs from left to right in Urdu, too, so that the arrow points to the new value. */
function OldAndNewValue({ from, to }: { from: ChangedValue; to: ChangedValue }) {
  const renderValue = (value: ChangedValue) => (
    <bdi>{typeof value === 'number' ? formatNumber(value) : (value ?? '—')}</bdi>
  )
  return (
    <bdi dir="ltr" className="font-semibold text-ink">
      {renderValue(from)} → {renderValue(to)}
    </bdi>
  )
}
