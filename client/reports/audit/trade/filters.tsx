/*
 * Keeps the filters for the bills (status, user and search text) in the URL and draws the controls
 * that change them. `useTradeFilters` is called separately by the status cards and by the search
 * part, so the two share state through the URL alone and need no common parent. A click or a typed
 * letter goes into the URL through `changeFilters`, and the next render reads it back and builds
 * the query for the request from it.
 */
import { useState } from 'react'
import type { AuditPayStatus, AuditSales } from '../../../../contract/reports/audit-trade.ts'
import {
  ChoiceChips,
  DotSeparated,
  Figure,
  Figures,
  HelpBefore,
  SearchBox,
  type Tone,
} from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  findChoice,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  useAuditSearchParams,
} from '../frame/index.ts'

/**
 * `Record` makes the compiler demand an entry for each status. The keys also serve as the list of
 * statuses that the URL is checked against.
 */
const statusColours: Record<AuditPayStatus, { tone: Tone; textClass: string }> = {
  paid: { tone: 'ok', textClass: 'text-emerald-deep' },
  partial: { tone: 'receivable', textClass: 'text-receivable' },
  unpaid: { tone: 'payable', textClass: 'text-payable' },
  returned: { tone: 'plain', textClass: 'text-muted' },
}
/**
 * `Object.keys` is typed as `string[]`, so the cast restores the narrower type. It holds because
 * the table can have no other keys.
 */
const statuses = Object.keys(statusColours) as AuditPayStatus[]

/**
 * Returns the filters for the bills, which are stored in the URL. `filterQuery` is appended to the query of a request, after the
 * period.
 */
export function useTradeFilters() {
  const [params, changeFilters] = useAuditSearchParams()
  // The URL can contain whatever text somebody typed, so the status is looked up among the known
  // ones instead of being cast.
  const status = findChoice(statuses, params.get('status'))
  const [userId, q] = [params.get('user') ?? '', params.get('q') ?? '']
  // Filters without a value are left out, and each remaining one brings its own `&`, so the result
  // can follow the period directly. With the status `paid`, no user and the search text `a b`, it
  // is `&status=paid&q=a%20b`. The user is called `user` in the URL of the page, but `user_id` in
  // the request.
  const filterQuery = Object.entries({ status, user_id: userId, q })
    .map(([name, value]) => (value ? `&${name}=${encodeURIComponent(value)}` : ''))
    .join('')
  return { status, user: userId, q, filterQuery, changeFilters }
}

export const StatusLabel = ({ status }: { status: AuditPayStatus }) => (
  <span className={`font-semibold ${statusColours[status].textClass}`}>
    {useUiLanguage().pick(`audit.trade.st.${status}`)}
  </span>
)

/**
 * Each card works as a switch. A click on the chosen status passes null for it, and a click on
 * another one replaces it, so at most one status is active. The card for returned bills gets no
 * tone, although the table has one. The due amount is hidden only if it is exactly 0, so a
 * negative one still shows.
 */
export function StatusCards({ rows }: { rows: AuditSales['by_status'] }) {
  const { status: chosenStatus, changeFilters } = useTradeFilters()
  return (
    <div data-testid="trade-status">
      <Figures>
        {rows.map(({ status, count, amount, due }) => (
          <Figure
            key={status}
            label={`audit.trade.st.${status}`}
            help={`audit.trade.st.${status}`}
            {...(status !== 'returned' && { tone: statusColours[status].tone })}
            value={formatReportNumber(count)}
            note={
              <DotSeparated>
                <InlineNumber>{formatReportMoney(amount)}</InlineNumber>
                {due !== 0 && <LabelledNumber label="audit.doc.due" value={due} />}
              </DotSeparated>
            }
            isFilterActive={status === chosenStatus}
            onClick={() => changeFilters({ status: status === chosenStatus ? null : status })}
          />
        ))}
      </Figures>
    </div>
  )
}

interface Props {
  placeholder: TextValue
  /**
   * Entries without a `user_id` may occur in the list. They count towards its length, but get no
   * chip, as there is no id to filter by.
   */
  users: { user_id: string | null; user_name: string | null }[]
}

/** Filters the bills by a search text, and by the user who has entered them. */
export function SearchAndUsers({ placeholder, users }: Props) {
  const { user: userId, q, changeFilters } = useTradeFilters()
  // The URL follows a moment later. If the field read its text from there, letters would be lost while the user types.
  const [search, setSearch] = useState(q)
  // The state feeds the field and the URL feeds the request, so both must be set. `useState` takes
  // `q` only at the first render. After that, text flows from the field to the URL and not back.
  const changeSearch = (text: string) => {
    setSearch(text)
    changeFilters({ q: text })
  }
  // The chips appear if there are at least two entries, or if a user is chosen already. Without
  // the second condition, a chosen user could not be deselected here once the list has shrunk to a
  // single entry.
  return (
    <div className="space-y-2">
      <SearchBox value={search} onChange={changeSearch} placeholder={placeholder} help="common.search" />
      {(users.length > 1 || userId) && (
        <div data-testid="trade-users">
          <HelpBefore help="audit.trade.userFilter">
            <ChoiceChips
              options={[
                { value: '', text: 'common.all' },
                ...users.flatMap(({ user_id, user_name }) =>
                  user_id ? { value: user_id, text: { en: user_name ?? '—' } } : [],
                ),
              ]}
              value={userId}
              onChange={(userId) => changeFilters({ user: userId })}
            />
          </HelpBefore>
        </div>
      )}
    </div>
  )
}
