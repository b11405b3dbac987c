import { Link } from 'react-router'
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import { useShowsPhones } from '../../foundation/connection/session.ts'
import { formatDate, formatReportMoney, formatReportNumber } from '../../foundation/format/index.ts'
import { withPeriod } from '../../foundation/periodFromUrl.ts'
import type { DateRange } from '../../foundation/periods.tsx'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import type { TextKey } from '../../texts/index.ts'
import { OverviewCard, OverviewTile, ProfitTile, type TileProps, Tiles } from './pieces.tsx'

/** Cards with what was sold, bought, paid and returned in the period. The last card shows the month in which the period ends. */
export function TradeCards({ overview, range }: { overview: BusinessOverview; range: DateRange }) {
  const { pick } = useUiLanguage()
  const showsPhones = useShowsPhones()
  const { show_cost, sales, purchases, payments, returns, month } = overview
  const isThisMonth = month.from.slice(0, 7) === useToday().slice(0, 7)
  const renderTotal = (bills: typeof sales | typeof purchases) => (
    <OverviewTile
      label="ov.total"
      value={formatReportMoney(bills.total)}
      counts={[[bills.count, 'ov.bills'], showsPhones(bills.phones) && [bills.phones, 'ov.phones']]}
    />
  )
  const renderPaid = (bills: typeof sales | typeof purchases) => (
    <OverviewTile
      label="ov.paidNow"
      value={formatReportMoney(bills.paid)}
      tone="ok"
      note={`${pick('ov.atOnceOrLater')} ${bills.exchanged ? fillIn(pick('ov.inGoods'), { n: formatReportNumber(bills.exchanged) }) : ''}`}
    />
  )
  const returnsTileProps = ({
    count,
    phones,
  }: {
    count: number
    phones: number
  }): Pick<TileProps, 'note' | 'counts'> =>
    showsPhones(phones)
      ? { note: fillIn(pick('ret.ovN'), { n: count, p: phones }) }
      : { counts: [[count, 'ov.returnsN']] }
  return (
    <>
      <OverviewCard id="sales" title="ov.sales" help="ov.sales" to={withPeriod('/invoices?kind=sale', range)}>
        <Tiles>
          {renderTotal(sales)}
          {show_cost ? (
            <ProfitTile label="ov.profit" profit={sales.profit} note={pick('ov.beforeExpenses')} />
          ) : (
            showsPhones(sales.phones) && <OverviewTile label="ov.phonesSold" value={sales.phones} />
          )}
          {renderPaid(sales)}
          <OverviewTile
            label="ov.onCredit"
            value={formatReportMoney(sales.credit)}
            tone="receivable"
            note={pick('ov.stillToCome')}
          />
        </Tiles>
        <BilledAndReturned bills={sales} text="ov.cameBackOfBilled" />
        <SalesInAudit sales={sales} range={range} />
      </OverviewCard>
      <OverviewCard
        id="purchases"
        title="ov.purchases"
        help="ov.purchases"
        // Salesmen and technicians see no purchases in the list of all bills.
        to={show_cost ? withPeriod('/invoices?kind=purchase', range) : '/purchases'}
      >
        <Tiles>
          {renderTotal(purchases)}
          {showsPhones(purchases.phones) && <OverviewTile label="ov.phonesBought" value={purchases.phones} />}
          {renderPaid(purchases)}
          <OverviewTile
            label="ov.onCredit"
            value={formatReportMoney(purchases.credit)}
            tone="payable"
            note={pick('ov.stillToGo')}
          />
        </Tiles>
        <BilledAndReturned bills={purchases} text="ov.wentBackOfBilled" />
      </OverviewCard>
      <OverviewCard id="money" title="ov.money" help="ov.money" to={withPeriod('/payments', range)}>
        <Tiles>
          <OverviewTile
            label="ov.received"
            value={formatReportMoney(payments.in.total)}
            tone="ok"
            counts={[[payments.in.people_count, 'ov.people']]}
            note={pick('ov.forSalesAndKhatas')}
          />
          <OverviewTile
            label="ov.paidOut"
            value={formatReportMoney(payments.out.total)}
            tone="payable"
            counts={[[payments.out.people_count, 'ov.people']]}
            note={pick('ov.forGoodsAndKhatas')}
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
            note={pick('ov.worthOfGoods')}
          />
        </Tiles>
      </OverviewCard>
      <OverviewCard id="returns" title="audit.nav.returns" help="ret.card" to={withPeriod('/returns', range)}>
        <Tiles>
          <OverviewTile
            label="ret.fromCustomers"
            value={formatReportMoney(returns.sale.amount)}
            {...returnsTileProps(returns.sale)}
          />
          <OverviewTile
            label="ret.toSuppliers"
            value={formatReportMoney(returns.purchase.amount)}
            {...returnsTileProps(returns.purchase)}
          />
          <OverviewTile label="ret.t.refund" value={formatReportMoney(returns.sale.refund)} />
          <OverviewTile
            label="ret.t.kept"
            value={formatReportMoney(returns.sale.kept)}
            tone={returns.sale.kept !== 0 && 'ok'}
          />
        </Tiles>
      </OverviewCard>
      {month.sales !== null && (
        <OverviewCard
          id="month"
          title={isThisMonth ? 'ov.month' : withValues('ov.monthUpTo', { date: formatDate(range.to) })}
          help="ov.month"
          to={withPeriod('/hisaab', { from: month.from, to: range.to })}
        >
          <Tiles>
            <OverviewTile label="ov.salesMonth" value={formatReportMoney(month.sales)} />
            <OverviewTile label="ov.expensesMonth" value={formatReportMoney(month.expenses)} tone="payable" />
            {show_cost && (
              <ProfitTile label="ov.profitMonth" profit={month.profit} note={pick('ov.afterExpenses')} />
            )}
          </Tiles>
        </OverviewCard>
      )}
    </>
  )
}

/** Shows the total of the bills before returns, as the shop audit does, and how much of it was returned. */
function BilledAndReturned({
  bills: { billed, total },
  text,
}: {
  bills: { billed: number | null; total: number | null }
  text: TextKey
}) {
  const { pick, cls } = useUiLanguage()
  const returnedAmount = (billed ?? 0) - (total ?? 0)
  if (returnedAmount === 0) return null
  return (
    <p className={`mt-2 text-muted ${cls('sm')}`}>
      {fillIn(pick(text), { billed: formatReportNumber(billed), n: formatReportNumber(returnedAmount) })}
    </p>
  )
}

function SalesInAudit({
  sales: { total, profit, net_sales, profit_on_sales },
  range,
}: {
  sales: BusinessOverview['sales']
  range: DateRange
}) {
  const { pick, cls } = useUiLanguage()
  if (net_sales === null || (net_sales === total && profit_on_sales === profit)) return null
  return (
    <Link
      to={withPeriod('/audit/finance?preset=custom', range)}
      className={`mt-2 block text-muted hover:underline ${cls('sm')}`}
    >
      {fillIn(pick('ov.inTheAudit'), {
        sales: formatReportNumber(net_sales),
        profit: formatReportNumber(profit_on_sales),
      })}
    </Link>
  )
}

/** Cards about repairs, people and stock. */
export function ShopCards({
  overview: { show_cost, repairs, people, dues, alerts },
}: {
  overview: BusinessOverview
}) {
  const { pick } = useUiLanguage()
  const { items_low, items_out, ...unitCounts } = alerts
  const showsUnits = useShowsPhones()(...Object.values(unitCounts))
  return (
    <>
      {repairs && (
        <OverviewCard id="repairs" title="ov.repairs" help="ov.repairs" to="/repairs">
          <Tiles>
            <OverviewTile
              label="ov.rCame"
              value={repairs.came}
              counts={[
                [repairs.customer, 'ov.rCustomer'],
                [repairs.own, 'ov.rOwn'],
              ]}
            />
            <OverviewTile label="ov.rDelivered" value={repairs.delivered} note={pick('ov.repaired')} />
            <OverviewTile label="ov.rOpen" value={repairs.open} counts={[[repairs.at_lab, 'ov.rAtLab']]} />
            <OverviewTile label="ov.rIncome" value={formatReportMoney(repairs.income)} tone="ok" />
            {show_cost && <ProfitTile label="ov.rProfit" profit={repairs.profit} />}
          </Tiles>
        </OverviewCard>
      )}
      <OverviewCard id="people" title="ov.customersDealers" help="ov.people" to="/parties">
        <Tiles>
          <OverviewTile
            label="ov.customers"
            value={people.customers}
            counts={[[`+${people.new_customers}`, 'ov.new']]}
          />
          <OverviewTile
            label="ov.dealers"
            value={people.dealers}
            counts={[[`+${people.new_dealers}`, 'ov.new']]}
          />
          <OverviewTile
            label="ov.customerDue"
            value={formatReportMoney(dues.to_get)}
            tone="receivable"
            counts={[[dues.to_get_count, 'ov.people']]}
          />
          <OverviewTile
            label="ov.weOwe"
            value={formatReportMoney(dues.to_give)}
            tone="payable"
            counts={[[dues.to_give_count, 'ov.people']]}
          />
        </Tiles>
      </OverviewCard>
      <OverviewCard
        id="alerts"
        title="ov.alerts"
        help={showsUnits ? 'ov.alerts' : 'ov.itemAlerts'}
        to="/stock"
      >
        <Tiles threeColumns={showsUnits}>
          {showsUnits && (
            <>
              <OverviewTile label="ov.onHand" value={alerts.on_hand} />
              <OverviewTile label="ov.available" value={alerts.available} />
              <OverviewTile label="ov.faulty" value={alerts.faulty} tone={alerts.faulty > 0 && 'payable'} />
              <OverviewTile
                // Includes units that are still locked.
                label="stock.card.inspection"
                value={alerts.inspection}
                tone={alerts.inspection > 0 && 'gold'}
              />
              <OverviewTile label="ov.inRepair" value={alerts.in_repair} />
              <OverviewTile label="ov.old60" value={alerts.old_60d} tone={alerts.old_60d > 0 && 'gold'} />
              <OverviewTile label="ov.reserved" value={alerts.reserved} />
              {alerts.locked > 0 && <OverviewTile label="ov.locked" value={alerts.locked} tone="payable" />}
            </>
          )}
          <OverviewTile label="ov.itemsLow" value={items_low} tone={items_low > 0 && 'gold'} />
          <OverviewTile label="ov.itemsOut" value={items_out} tone={items_out > 0 && 'payable'} />
        </Tiles>
      </OverviewCard>
    </>
  )
}

export const ModulesCard = ({ overview: { counts, people } }: { overview: BusinessOverview }) => (
  <OverviewCard id="modules" title="ov.modules" help="ov.modules">
    <Tiles threeColumns>
      <OverviewTile label="ov.sales" value={formatReportNumber(counts.sales)} to="/sales" />
      <OverviewTile label="ov.purchases" value={formatReportNumber(counts.purchases)} to="/purchases" />
      <OverviewTile label="ov.returnsN" value={formatReportNumber(counts.returns)} to="/returns" />
      <OverviewTile label="ov.transfers" value={formatReportNumber(counts.transfers)} to="/transfers" />
      <OverviewTile label="ov.payments" value={formatReportNumber(counts.payments)} to="/payments" />
      <OverviewTile label="ov.customers" value={formatReportNumber(people.customers)} to="/parties" />
      <OverviewTile label="ov.dealers" value={formatReportNumber(people.dealers)} to="/parties" />
    </Tiles>
  </OverviewCard>
)
