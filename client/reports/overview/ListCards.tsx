/*
 * Turns a loaded business overview into cards of rows: people who owe or are owed money, people
 * behind the payments, the top goods, and recent activity. The rows keep the order of the server,
 * and nothing is sorted or cut off here. `show_cost` decides whether the cards for payments out,
 * top purchases and recent activity are there. The rows sit in CardRows, which puts a text in
 * place of an empty list.
 */
import { translateLoggedName } from '../../../contract/money/account-names.ts'
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { formatDateTime, formatReportMoney, formatReportNumber } from '../../foundation/format/index.ts'
import { DotSeparated, ListRow } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { activityLabel, entityLabel } from '../../settings/staff/activityLabel.ts'
import { InlineNumber, RowFigure } from '../books/figures.tsx'
import { CardRows, OverviewCard, OverviewPeopleList } from './OverviewCard.tsx'

/* Cards with lists. A card is hidden if the user may not see its data, because an empty card would say that nothing happened. */

interface Props {
  overview: BusinessOverview
}

/**
 * The two lists of dues name their own text for an empty list. The two payment lists pass none, so
 * CardRows falls back to its default, `ov.nothing`.
 */
export const PeopleCards = ({ overview: { show_cost, dues, payments } }: Props) => (
  <>
    <OverviewCard id="get" title="ov.remindGet" help="ov.remind" to="/khata?f=get">
      <OverviewPeopleList people={dues.to_get_list} amountClass="text-receivable" empty="ov.nobody" />
    </OverviewCard>
    <OverviewCard id="give" title="ov.remindGive" help="ov.remind" to="/khata?f=give">
      <OverviewPeopleList people={dues.to_give_list} amountClass="text-payable" empty="ov.nobody" />
    </OverviewCard>
    <OverviewCard id="from" title="ov.receivedFrom" help="ov.whom" to="/payments">
      <OverviewPeopleList people={payments.in.people} amountClass="text-emerald-deep" />
    </OverviewCard>
    {show_cost && (
      <OverviewCard id="to" title="ov.paidTo" help="ov.whom" to="/payments">
        <OverviewPeopleList people={payments.out.people} amountClass="text-payable" />
      </OverviewCard>
    )}
  </>
)

/**
 * The card of sold goods stays for users without `show_cost`, under another title. Whether a row
 * in it has a profit is decided per row by GoodsList.
 */
export const GoodsCards = ({ overview }: Props) => (
  <>
    <OverviewCard
      id="top-sold"
      title={overview.show_cost ? 'ov.topSold' : 'ov.mostSold'}
      help="ov.top"
      to="/audit/products"
    >
      <GoodsList goods={overview.top_sold} />
    </OverviewCard>
    {overview.show_cost && (
      <OverviewCard id="top-bought" title="ov.topBought" help="ov.top" to="/purchases">
        <GoodsList goods={overview.purchases.top} />
      </OverviewCard>
    )}
  </>
)

function GoodsList({
  goods,
}: {
  /**
   * Sold and bought goods share this type, so the profit may be absent as well as null.
   */
  goods: { name: string; qty: number; amount: number; profit?: number | null }[]
}) {
  const { pick, cls } = useUiLanguage()
  // The loose comparison `!= null` covers both null and undefined, so goods without a profit show
  // just their amount. A profit of 0 is still shown, in the emerald class. The index is the key
  // because the type holds no identifier and a name may occur twice.
  return (
    <CardRows>
      {goods.map(({ name, qty, amount, profit }, index) => (
        <ListRow
          key={index}
          wrap
          title={
            <>
              {name}{' '}
              <InlineNumber className="font-normal text-muted">{`× ${formatReportNumber(qty)}`}</InlineNumber>
            </>
          }
          right={
            <span className="flex flex-col items-end">
              <RowFigure>{formatReportMoney(amount)}</RowFigure>
              {profit != null && (
                <span className={`${cls('sm')} ${profit < 0 ? 'text-payable' : 'text-emerald-deep'}`}>
                  {pick('ov.profit')} <InlineNumber>{profit}</InlineNumber>
                </span>
              )}
            </span>
          }
        />
      ))}
    </CardRows>
  )
}

export function RecentCard({ overview }: Props) {
  const { pick } = useUiLanguage()
  // Only the owner gets a link to the activity log, because nobody else may open it.
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  // This return must stay below the hooks, because React needs the same hooks in the same order on
  // every render, and `show_cost` can change when another overview arrives.
  if (!overview.show_cost) return null
  // Without a path OverviewCard leaves out the details link, so a manager can still read the list.
  // Entity and action arrive as codes and are translated while rendering, which lets the rows
  // follow a change of language. An entry without a reference ends after the action.
  return (
    <OverviewCard
      id="recent"
      title="ov.recent"
      help="ov.recent"
      to={isOwner ? '/more/staff?tab=activity' : undefined}
    >
      <CardRows>
        {overview.recent.map(({ who, entity, action, ref, at }, index) => (
          <div
            key={index}
            className="flex flex-wrap items-baseline justify-between gap-x-3 px-4 py-2.5 text-sm"
          >
            <span className="min-w-0 break-words">
              <DotSeparated>
                <b className="font-semibold">{who}</b>
                {pick(entityLabel({ action, entity }))}
                {pick(activityLabel('action', action))}
                {ref && pick(translateLoggedName({ action, entity }, ref))}
              </DotSeparated>
            </span>
            <InlineNumber className="text-xs text-muted">{formatDateTime(at)}</InlineNumber>
          </div>
        ))}
      </CardRows>
    </OverviewCard>
  )
}
