/*
 * Turns a loaded business overview into the cards for sales, purchases, money, returns and the
 * month. The overview goes to all five cards, but just the returns and month cards use the range,
 * to open their pages with matching dates. TotalTile and ReturnsTile hold what two kinds of bills
 * or returns have in common. Profit depends on `show_cost`, and numbers of phones depend on the
 * function that `useShouldShowPhoneCount` returns.
 */
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import { useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { formatDate, formatReportMoney } from '../../foundation/format/index.ts'
import { withPeriod } from '../../foundation/periodFromUrl.ts'
import type { DateRange } from '../../foundation/periods.tsx'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import type { TextKey } from '../../texts/index.ts'
import { OverviewCard, OverviewTile, ProfitTile, Tiles } from './OverviewCard.tsx'

interface Props {
  overview: BusinessOverview
  range: DateRange
}

/** Cards with what was sold, bought, paid and returned in the period. The last card shows the month in which the period ends. */
export const TradeCards = (props: Props) => (
  <>
    <SalesCard {...props} />
    <PurchasesCard {...props} />
    <MoneyCard {...props} />
    <ReturnsCard {...props} />
    <MonthCard {...props} />
  </>
)

/**
 * The second tile shows the profit with `show_cost` and otherwise the number of phones sold, so
 * the two never stand side by side. If the phone count isn't to be shown either, the card has one
 * tile fewer.
 */
function SalesCard({ overview: { show_cost, sales } }: Pick<Props, 'overview'>) {
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  return (
    <OverviewCard id="sales" title="ov.sales" help="ov.sales" to="/sales">
      <Tiles>
        <TotalTile bills={sales} />
        {show_cost ? (
          <ProfitTile label="ov.profit" profit={sales.profit} />
        ) : (
          shouldShowPhoneCount(sales.phones) && <OverviewTile label="ov.phonesSold" value={sales.phones} />
        )}
        <OverviewTile label="ov.paidNow" value={formatReportMoney(sales.paid)} tone="ok" />
        <OverviewTile label="ov.onCredit" value={formatReportMoney(sales.credit)} tone="receivable" />
      </Tiles>
    </OverviewCard>
  )
}

/**
 * Credit has the payable tone here because the shop owes it to the sellers; in SalesCard the same
 * label has the receivable tone, because customers owe it to the shop.
 */
function PurchasesCard({ overview: { purchases } }: Pick<Props, 'overview'>) {
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  return (
    <OverviewCard id="purchases" title="ov.purchases" help="ov.purchases" to="/purchases">
      <Tiles>
        <TotalTile bills={purchases} />
        {shouldShowPhoneCount(purchases.phones) && (
          <OverviewTile label="ov.phonesBought" value={purchases.phones} />
        )}
        <OverviewTile label="ov.paidNow" value={formatReportMoney(purchases.paid)} tone="ok" />
        <OverviewTile label="ov.onCredit" value={formatReportMoney(purchases.credit)} tone="payable" />
      </Tiles>
    </OverviewCard>
  )
}

/**
 * TotalTile may read just the fields that sales and purchases have in common, such as `total`,
 * `count` and `phones`.
 */
type Bills = BusinessOverview['sales' | 'purchases']

function TotalTile({ bills: { total, count, phones } }: { bills: Bills }) {
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // If phones aren't to be shown, the second entry is false and OverviewTile drops it together
  // with its dot. For 3 bills with 2 phones, the line is "3 bills · 2 phones" or just "3 bills".
  return (
    <OverviewTile
      label="ov.total"
      value={formatReportMoney(total)}
      counts={[[count, 'ov.bills'], shouldShowPhoneCount(phones) && [phones, 'ov.phones']]}
    />
  )
}

function MoneyCard({ overview }: Pick<Props, 'overview'>) {
  const { payments, returns } = overview
  // The returns tile adds up both directions. Sale returns of 500 and purchase returns of 200 give
  // 700, and their counts of 2 and 1 give 3. With a null purchase amount the tile shows 500 and 2,
  // so the amount and the count describe the same returns.
  return (
    <OverviewCard id="money" title="ov.money" help="ov.money" to="/payments">
      <Tiles>
        <OverviewTile
          label="ov.received"
          value={formatReportMoney(payments.in.total)}
          tone="ok"
          counts={[[payments.in.people_count, 'ov.people']]}
        />
        <OverviewTile
          label="ov.paidOut"
          value={formatReportMoney(payments.out.total)}
          tone="payable"
          counts={[[payments.out.people_count, 'ov.people']]}
        />
        <OverviewTile label="ov.udhaarGiven" value={formatReportMoney(overview.udhaar_given)} />
        <OverviewTile label="ov.udhaarCollected" value={formatReportMoney(overview.udhaar_collected)} />
        <OverviewTile label="ov.expenses" value={formatReportMoney(overview.expenses)} tone="payable" />
        <OverviewTile
          label="ov.returns"
          value={formatReportMoney(returns.sale.amount + (returns.purchase.amount ?? 0))}
          // If the user may not see the amount that was returned to sellers, leave these returns out of the count too.
          counts={[
            [
              returns.sale.count + (returns.purchase.amount === null ? 0 : returns.purchase.count),
              'ov.returnsN',
            ],
          ]}
        />
      </Tiles>
    </OverviewCard>
  )
}

/**
 * The refund and the kept amount are read from the sale returns alone, so goods sent back to
 * suppliers don't change these two tiles. A kept amount of 0 gets no tone.
 */
function ReturnsCard({ overview: { returns }, range }: Props) {
  return (
    <OverviewCard id="returns" title="audit.nav.returns" help="ret.card" to={withPeriod('/returns', range)}>
      <Tiles>
        <ReturnsTile label="ret.fromCustomers" returns={returns.sale} />
        <ReturnsTile label="ret.toSuppliers" returns={returns.purchase} />
        <OverviewTile label="ret.t.refund" value={formatReportMoney(returns.sale.refund)} />
        <OverviewTile
          label="ret.t.kept"
          value={formatReportMoney(returns.sale.kept)}
          tone={returns.sale.kept !== 0 && 'ok'}
        />
      </Tiles>
    </OverviewCard>
  )
}

interface ReturnsProps {
  label: TextKey
  returns: BusinessOverview['returns']['sale' | 'purchase']
}

function ReturnsTile({ label, returns: { amount, count, phones } }: ReturnsProps) {
  const { pick } = useUiLanguage()
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // The spread passes either `note` or `counts`, because OverviewTile ignores a note that comes
  // with counts. The note puts the number of returns in place of `n` and the number of phones in
  // place of `p` in one translated sentence.
  return (
    <OverviewTile
      label={label}
      value={formatReportMoney(amount)}
      {...(shouldShowPhoneCount(phones)
        ? { note: fillIn(pick('ret.ovN'), { n: count, p: phones }) }
        : { counts: [[count, 'ov.returnsN']] })}
    />
  )
}

function MonthCard({ overview: { show_cost, month }, range }: Props) {
  // The first seven characters of a date are its year and month, so 2026-03-01 and 2026-03-15 both
  // give 2026-03 and match. The year has to be part of it, or March of last year would pass for
  // this month.
  const isThisMonth = month.from.slice(0, 7) === useToday().slice(0, 7)
  // The link starts at the beginning of the month, even if the chosen range starts later, and
  // stops at the end of the range. For another month the title names that same last day.
  return (
    <OverviewCard
      id="month"
      title={isThisMonth ? 'ov.month' : withValues('ov.monthUpTo', { date: formatDate(range.to) })}
      help="ov.month"
      to={withPeriod('/hisaab', { from: month.from, to: range.to })}
    >
      <Tiles>
        <OverviewTile label="ov.salesMonth" value={formatReportMoney(month.sales)} />
        <OverviewTile label="ov.expensesMonth" value={formatReportMoney(month.expenses)} tone="payable" />
        {show_cost && <ProfitTile label="ov.profitMonth" profit={month.profit} />}
      </Tiles>
    </OverviewCard>
  )
}
