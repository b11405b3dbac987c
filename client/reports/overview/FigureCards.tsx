/*
 * Turns a loaded business overview into cards of figures about repairs, people, stock alerts and
 * the numbers of records. Nothing is fetched here: the caller passes the overview, and the cards
 * arrange its fields as tiles. Part of the output depends on the data and the session: the repairs
 * card needs repairs in the overview, the repair profit also needs `show_cost`, and the tiles
 * about units need the consent of the phone count hook.
 */
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import { useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { formatReportMoney, formatReportNumber } from '../../foundation/format/index.ts'
import { OverviewCard, OverviewTile, ProfitTile, Tiles } from './OverviewCard.tsx'

/** Cards about repairs, people and stock. */
export function ShopCards({
  overview: { show_cost, repairs, people, dues, alerts },
}: {
  overview: BusinessOverview
}) {
  // Splits the alerts into items and units. The two item counts have tiles in either case, so they
  // must not influence whether the unit tiles appear. A field added to `alerts` lands among the
  // unit counts unless it is named here.
  const { items_low, items_out, ...unitCounts } = alerts
  // The hook returns a function, which is called at once with the unit counts as separate
  // arguments. Its one answer governs the unit tiles, the help text, the link and the number of
  // columns, so these can't disagree within the card.
  const showsUnits = useShouldShowPhoneCount()(...Object.values(unitCounts))
  // An alert count of 0 makes a condition such as `alerts.faulty > 0 && 'payable'` false, and
  // OverviewTile takes false as no tone. The faulty tile therefore stays visible with a plain 0,
  // whereas the tile for locked units disappears at 0. New customers and dealers are passed as
  // strings to carry a plus sign, so 3 new customers read "+3".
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
            <OverviewTile label="ov.rDelivered" value={repairs.delivered} />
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
        to={showsUnits ? '/stock' : '/accessories'}
      >
        <Tiles threeColumns={showsUnits}>
          {showsUnits && (
            <>
              <OverviewTile label="ov.onHand" value={alerts.on_hand} />
              <OverviewTile label="ov.available" value={alerts.available} />
              <OverviewTile label="ov.faulty" value={alerts.faulty} tone={alerts.faulty > 0 && 'payable'} />
              <OverviewTile
                label="ov.idPending"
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

/**
 * This card has no path of its own, so it gets no details link; its tiles lead to the pages
 * instead. The numbers of customers and dealers come from `people`, the same fields that ShopCards
 * shows, and not from `counts`.
 */
export const CountsCard = ({ overview: { counts, people } }: { overview: BusinessOverview }) => (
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
