import { CalendarClock } from 'lucide-react'
import { memo } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { InstallmentRow } from '../../../contract/trade/installments.ts'
import { installmentViews } from '../../../contract/trade/values.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  Badge,
  DotSeparated,
  ListRow,
  PageHeader,
  SearchBox,
  Tabs,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { buildTextKey, fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists the customers who pay in installments, sorted by their next due date. */
export function InstallmentsPage() {
  const [params, setParams] = useSearchParams()
  const view = installmentViews.find((candidate) => candidate === params.get('view')) ?? 'active'
  const [search, setSearch] = useHistoryState('q', '')
  const q = useDebouncedText(search)
  const { data, error, refetch } = useShopQuery(`/api/v1/installments${queryString({ view, q })}`, {
    search: q !== '',
  })
  return (
    <div className="space-y-3">
      <PageHeader title="inst.title" help="inst.page" />
      <Tabs
        help={`inst.view.${view}`}
        options={installmentViews.map((value) => ({ value, text: buildTextKey('inst.view.', value) }))}
        value={view}
        onChange={(chosenView) =>
          setParams(chosenView === 'active' ? {} : { view: chosenView }, { replace: true })
        }
      />
      <SearchBox value={search} onChange={setSearch} placeholder="inst.search" help="common.search" />
      <VirtualRows rows={data} error={error} retry={refetch} empty="inst.none" keyOf={({ id }) => id}>
        {(plan) => <PlanRow plan={plan} />}
      </VirtualRows>
    </div>
  )
}

const planTones = { active: 'warn', closed: 'ok', cancelled: 'bad', void: 'bad' } as const

export const PlanStatus = ({ status }: Pick<InstallmentRow, 'status'>) => (
  <Badge text={buildTextKey('inst.status.', status)} tone={planTones[status]} />
)

const PlanRow = memo(({ plan }: { plan: InstallmentRow }) => {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  const { status, next_due, days_late, overdue_count: overdueCount } = plan
  return (
    <ListRow
      wrap
      icon={<CalendarClock size={20} />}
      iconTone={tints[overdueCount ? 'payable' : 'khata']}
      title={
        <DotSeparated>
          {plan.party_name}
          {plan.item}
        </DotSeparated>
      }
      sub={
        <>
          <DotSeparated>
            {plan.party_phone_or_city && <bdi>{plan.party_phone_or_city}</bdi>}
            <span className="number whitespace-nowrap">{plan.invoice_no}</span>
            <span className="number">
              {plan.paid_count}/{plan.months}
            </span>
            <span className="whitespace-nowrap">
              {pick('inst.remaining')} <span className="number">{formatWhole(plan.remaining)}</span>
            </span>
          </DotSeparated>
          <span className="block">
            {status !== 'active' || !next_due ? (
              <PlanStatus status={status} />
            ) : days_late > 0 ? (
              <b className="text-payable">{fillIn(pick('inst.lateBy'), { n: days_late })}</b>
            ) : (
              <>
                {pick('inst.nextDue')} <span className="number">{formatDate(next_due)}</span>
              </>
            )}
          </span>
        </>
      }
      right={
        <span className="flex flex-col items-end">
          <span className="number font-semibold">{formatWhole(plan.next_amount ?? plan.monthly)}</span>
          {overdueCount > 1 && (
            <b className={`text-payable ${cls('sm')}`}>
              {fillIn(pick('inst.overdueN'), { n: overdueCount })}
            </b>
          )}
        </span>
      }
      onClick={() => navigate(`/installments/${plan.id}`)}
    />
  )
})
