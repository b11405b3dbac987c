/*
 * Draws the three lists of single debts in the udhaar report: the parties with the largest
 * balances, the phones that aren't fully paid, and the installment plans. Each gets its rows ready
 * from the page and makes no request of its own. They share the small parts at the top for due
 * dates and side colours, and a click on a row opens the page of that party, phone or plan.
 */
import { useNavigate } from 'react-router'
import type { AuditUdhaar } from '../../../../contract/reports/audit-people.ts'
import { useShouldShowPhoneCount } from '../../../foundation/connection/session.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import { Badge, EmptyNote, Figure, Figures, ListRow, Section, Text } from '../../../foundation/kit/index.ts'
import { fillIn, nameOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  DotSeparatedLines,
  formatReportMoney,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NameWithNumber,
  NumberWithNoun,
  ShortList,
} from '../frame/index.ts'

/**
 * The keys also define which sides `LargestBalances` accepts, so a side can't be used there
 * without a colour.
 */
const amountClasses = { receivable: 'text-receivable', payable: 'text-payable' }

/**
 * The translated sentence contains a place for the number, which `fillIn` fills. This lets each
 * language put the number where its grammar needs it.
 */
const Overdue = ({ days }: { days: number }) => (
  <b className="text-payable">{fillIn(useUiLanguage().pick('audit.udhaar.overdueBy'), { n: days })}</b>
)
/**
 * Expects a day. Callers test for null first, since not every debt has a due date.
 */
const DueDate = ({ day }: { day: string }) => (
  <LabelledNumber label="audit.udhaar.dueOn" value={formatDate(day)} />
)

/** Shows by how many days the debt is overdue. If it isn't, shows when it is due. */
const renderDueStatus = ({ overdue_days, due_date }: { overdue_days: number; due_date: string | null }) =>
  overdue_days > 0 ? <Overdue days={overdue_days} /> : due_date && <DueDate day={due_date} />

/** Lists the parties with the largest balances today, whatever period the user has chosen. */
export function LargestBalances({
  side,
  rows,
}: {
  /**
   * Sets the title and the colour of the amounts. The rows themselves don't say which side they
   * belong to, so the caller must pass the side that matches them.
   */
  side: keyof typeof amountClasses
  rows: AuditUdhaar['receivable_rows']
}) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // The same key serves as title and as help term, so each side needs both texts.
  const title = side === 'receivable' ? 'audit.udhaar.owesUs' : 'audit.udhaar.weOwe'
  // The badge says that the balances are those of today, because the page around the list shows a
  // period. An age of 0 days is still shown as a number: only null means that there is no bill to
  // count from. A party without a last payment gets a text instead of an empty place.
  return (
    <Section addsTitleToButtonNames title={title} help={title} right={<Badge text="audit.now" />}>
      <ShortList rows={rows} keyOf={(row) => row.party_id}>
        {(row) => (
          <ListRow
            wrap
            title={pick(nameOf(row))}
            sub={
              <DotSeparatedLines>
                {renderDueStatus(row)}
                {row.age_days === null ? (
                  pick('audit.udhaar.noBill')
                ) : (
                  <NumberWithNoun label="audit.days" value={row.age_days} />
                )}
                {row.last_payment ? (
                  <LabelledNumber label="audit.udhaar.lastPaid" value={formatDate(row.last_payment)} />
                ) : (
                  pick('audit.udhaar.neverPaid')
                )}
              </DotSeparatedLines>
            }
            right={<InlineNumber className={`font-bold ${amountClasses[side]}`}>{row.amount}</InlineNumber>}
            onClick={() => navigate(`/parties/${row.party_id}`)}
          />
        )}
      </ShortList>
    </Section>
  )
}

/**
 * Unlike the largest balances, this list mixes both sides. Each row carries its own `side`, which
 * selects the colour and the words under the amount.
 */
export function UnpaidPhones({ phones }: Pick<AuditUdhaar, 'phones'>) {
  const navigate = useNavigate()
  // The hook returns a function that decides by the number of phones. As it may also allow a count
  // of 0, the list has a note for the empty case.
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // Stands after the hooks, which must run in the same order at each render.
  if (!shouldShowPhoneCount(phones.length)) return null
  // The key joins the bill number and the device, so neither has to be unique by itself: a bill
  // may list several phones, and a phone may appear on several bills.
  return (
    <Section addsTitleToButtonNames title="audit.udhaar.phones" help="audit.udhaar.phones">
      <ShortList
        rows={phones}
        keyOf={(row) => `${row.no} ${row.device_id}`}
        empty={<EmptyNote text="common.nothingFound" />}
      >
        {(row) => (
          <ListRow
            wrap
            title={<NameWithNumber name={row.label} no={row.imei1} />}
            sub={
              <DotSeparatedLines>
                {row.party_name}
                <InlineNumber>{row.no}</InlineNumber>
                <InlineNumber>{formatDate(row.date)}</InlineNumber>
                <NumberWithNoun label="audit.days" value={row.age_days} />
                {renderDueStatus(row)}
              </DotSeparatedLines>
            }
            right={
              <span className={`text-end ${amountClasses[row.side]}`}>
                <InlineNumber className="font-bold">{row.doc_remaining}</InlineNumber>
                <Text
                  text={row.side === 'receivable' ? 'audit.udhaar.theyOwe' : 'audit.udhaar.weOweShort'}
                  size="sm"
                  tone="inherit"
                  align="end"
                />
              </span>
            }
            onClick={() => navigate(`/stock/${row.device_id}`)}
          />
        )}
      </ShortList>
    </Section>
  )
}

/**
 * The four figures come from the report and are not computed from `rows`, so they needn't match
 * the sum of the listed plans. `open` is renamed because it would hide the global function of that
 * name.
 */
export function Installments({
  open: openCount,
  remaining,
  late_plans,
  late_amount,
  rows,
}: AuditUdhaar['installments']) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // `as const` keeps the labels and tones as literal types, which a plain `string` would lose. The
  // counts are turned into text, so a count of 0 is passed on as `0`. Both figures about late
  // plans keep their warning tone even then.
  const figures = [
    { label: 'audit.udhaar.plansOpen', value: String(openCount) },
    { label: 'audit.udhaar.plansLeft', value: formatReportMoney(remaining) },
    { label: 'audit.udhaar.plansLate', value: String(late_plans), tone: 'payable' },
    { label: 'audit.udhaar.plansLateAmount', value: formatReportMoney(late_amount), tone: 'payable' },
  ] as const
  // A plan can show its next due date and its delay together, whereas the other lists show one or
  // the other. With a `next_due`, an `overdue_count` of 2 and `days_late` of 9, the row has the
  // date and 9 days overdue. The figures lead to the page of installments in general, the rows to
  // a single plan.
  return (
    <Section addsTitleToButtonNames title="audit.udhaar.plans" help="audit.udhaar.plans">
      <Figures>
        {figures.map((figure) => (
          <Figure
            key={figure.label}
            {...figure}
            help={figure.label}
            onClick={() => navigate('/installments')}
          />
        ))}
      </Figures>
      <ShortList rows={rows} keyOf={(plan) => plan.id}>
        {(plan) => (
          <ListRow
            wrap
            title={<NameWithNumber name={plan.party_name} no={plan.invoice_no} />}
            sub={
              <DotSeparatedLines>
                {plan.item}
                {plan.next_due && <DueDate day={plan.next_due} />}
                {plan.overdue_count > 0 && <Overdue days={plan.days_late} />}
              </DotSeparatedLines>
            }
            right={<InlineNumber className="font-bold text-receivable">{plan.remaining}</InlineNumber>}
            onClick={() => navigate(`/installments/${plan.id}`)}
          />
        )}
      </ShortList>
      <MutedLine>{pick('audit.udhaar.plansNote')}</MutedLine>
    </Section>
  )
}
