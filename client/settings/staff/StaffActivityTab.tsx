/*
 * Shows one card per user with figures for the chosen period, and opens a user's log in a bottom
 * sheet. The period starts from the URL or from today, and is turned into one query string that
 * feeds both the cards and the log, so they cover the same days. The sheet is driven by a stored
 * user id, which is matched against the loaded rows on each render. The log is a separate
 * paginated request that starts when the sheet is drawn.
 */
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { translateLoggedName } from '../../../contract/money/account-names.ts'
import type { StaffActivityRow } from '../../../contract/reports/staff-activity.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { formatDateTime, formatWhole } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  CardList,
  EmptyNote,
  ListRow,
  LoadMoreOnScroll,
  LoadState,
} from '../../foundation/kit/index.ts'
import { usePeriodFromUrl } from '../../foundation/periodFromUrl.ts'
import { PeriodPicker, rangeOfPreset, rangeQuery, useCurrentPeriodState } from '../../foundation/periods.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { activityLabel, entityLabel } from './activityLabel.ts'
import { AttendanceBadge, PersonCard, PersonCards } from './PersonCard.tsx'

/** Shows what each user did in a period. A tap opens the log of that user. */
export function StaffActivityTab() {
  const { pick } = useUiLanguage()
  const periodFromUrl = usePeriodFromUrl()
  // The state hook uses its initial value on the first render only. A period in the URL wins, and
  // without one the range is today.
  const [range, setRange] = useCurrentPeriodState(useState(periodFromUrl ?? rangeOfPreset('today')))
  // Changing the range changes this string, and with it the addresses of both requests.
  const periodQuery = rangeQuery(range)
  const activity = useShopQuery(`/api/v1/staff-activity?${periodQuery}`)
  // Read the user from the URL only once. Otherwise new data would open his log again after it was closed.
  const [params] = useSearchParams()
  // Without `who` in the URL this is `null`, which matches no row, so no sheet opens. Closing the
  // sheet sets it back to `null`.
  const [openedUserId, setOpenedId] = useState(params.get('who'))
  // The row is looked up again on each render instead of being stored, so the open sheet follows
  // refreshed data. While the rows are loading, or when the id is not among them, this is
  // `undefined` and no sheet is drawn. A linked log therefore opens once the rows arrive.
  const openedUser = activity.data?.find(({ user_id }) => user_id === openedUserId)
  return (
    <>
      <PeriodPicker size="sm" value={range} onChange={setRange} />
      <PersonCards query={activity} empty="activity.none">
        {(row) => (
          <PersonCard
            key={row.user_id}
            person={row}
            note={
              row.last_login_at ? (
                <>
                  {pick('activity.lastLogin')}{' '}
                  <span className="number whitespace-nowrap">{formatDateTime(row.last_login_at)}</span>
                </>
              ) : (
                pick('activity.never')
              )
            }
            badge={row.today && <AttendanceBadge status={row.today} />}
            figures={[
              ['activity.sales', `${row.sales_count} · ${formatWhole(row.sales_total)}`],
              ['activity.received', formatWhole(row.received)],
              ['activity.purchases', `${row.purchases_count} · ${formatWhole(row.purchases_total)}`],
              ['activity.expenses', formatWhole(row.expenses_total)],
              ['activity.repairs', row.repairs_count],
              ['activity.actions', row.actions],
            ]}
            onClick={() => setOpenedId(row.user_id)}
          />
        )}
      </PersonCards>
      {openedUser && (
        <BottomSheet
          open
          onClose={() => setOpenedId(null)}
          title={{ en: `${openedUser.user_name} · ${pick('activity.log')}` }}
        >
          <ActivityLog user={openedUser} periodQuery={periodQuery} />
        </BottomSheet>
      )}
    </>
  )
}

/**
 * Loads the log of one user for the same days as the cards.
 */
function ActivityLog({ user: { user_id }, periodQuery }: { user: StaffActivityRow; periodQuery: string }) {
  const { pick } = useUiLanguage()
  const { rows, error, retry, nextPage } = usePaginatedList(
    `/api/v1/staff-activity/${user_id}/log?${periodQuery}`,
  )
  // Missing rows mean that the first page is loading or has failed. An empty array means that the
  // user did nothing in the period, and gets the note below.
  if (!rows) return <LoadState error={error} retry={retry} />
  if (!rows.length) return <EmptyNote text="activity.none" />
  // The amount is compared with `null` and not tested for truth, so an entry of 0 still shows its
  // figure. `ref` is tested for truth, so a null or empty one also drops the separator. The scroll
  // loader is present only while there is a next page.
  return (
    <CardList>
      {rows.map(({ id, action, entity, ref, at, amount }) => (
        <ListRow
          key={id}
          wrap
          title={
            <>
              {pick(activityLabel('action', action))} · {pick(entityLabel({ action, entity }))}
              {ref && (
                <span className="font-normal text-muted">
                  {' · '}
                  <bdi className="inline-block">{pick(translateLoggedName({ action, entity }, ref))}</bdi>
                </span>
              )}
            </>
          }
          sub={<span className="number">{formatDateTime(at)}</span>}
          right={amount !== null && <span className="number font-bold">{formatWhole(amount)}</span>}
        />
      ))}
      {nextPage && <LoadMoreOnScroll nextPage={nextPage} />}
    </CardList>
  )
}
