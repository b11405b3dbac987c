import { Microscope, Plus } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { RepairRow } from '../../contract/repairs/repairs.ts'
import { repairAmount, repairStage } from '../../contract/repairs/values.ts'
import { usePaginatedList } from '../foundation/connection/paginatedLists.ts'
import { queryString, useShopQuery } from '../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'
import { BillActions } from '../foundation/corrections/index.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import { ExportButtons } from '../foundation/documents/index.ts'
import { formatDate } from '../foundation/format/index.ts'
import { useHistoryState } from '../foundation/historyState.ts'
import {
  Button,
  Card,
  Column,
  Columns,
  DotSeparated,
  LabelledByContext,
  ListRow,
  PageHeader,
  SearchBox,
  SegmentedChoice,
  SquareButton,
  Text,
  VirtualRows,
  WithHelp,
} from '../foundation/kit/index.ts'
import { PeriodPicker, rangeOfPreset, rangeQuery, useCurrentPeriodState } from '../foundation/periods.tsx'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { isChangeable, LtrText, RepairStatusChip, WholeNumber } from './record.tsx'

const isReady = ({ status }: RepairRow) => repairStage(status) === 'ready'
/** Returns the position in the list. Phones whose owners must be called come first. */
const sortRank = (repair: RepairRow) => (isReady(repair) ? 0 : 1)

/** Lists the open repairs. Those that are ready come first, so that the shop calls their customers. */
export function RepairsPage() {
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const [showsOnlyOpen, setShowsOnlyOpen] = useHistoryState('open', true)
  const [search, setSearch] = useHistoryState('q', '')
  const q = useDebouncedText(search.trim())
  const { rows, ...listProps } = useRepairs(showsOnlyOpen, q)
  const openNewRepair = () => navigate('/repairs/new')
  return (
    <div className="space-y-4">
      <PageHeader
        title="repair.title"
        help="repair.page"
        right={
          <SquareButton
            icon={<Plus size={20} />}
            text="counter.rTitleNew"
            tone="bg-ink text-white"
            onClick={openNewRepair}
          />
        }
      />
      <Columns split="narrow-wide">
        <Column isSticky>
          <div className="grid gap-x-2 gap-y-4 max-wide:grid-cols-2">
            <Button
              type="button"
              full
              variant="secondary"
              size="md"
              className="border-transparent! bg-repair! text-surface!"
              icon={<Plus size={20} />}
              text="counter.rTitleNew"
              onClick={openNewRepair}
            />
            <WithHelp help="rlab.labs">
              <Button
                type="button"
                full
                variant="secondary"
                size="md"
                icon={<Microscope size={18} />}
                text="rlab.labs"
                onClick={() => navigate('/repairs/labs')}
              />
            </WithHelp>
          </div>
          {mayManage && <RepairReportsCard />}
        </Column>
        <Column>
          {rows?.some((repair) => isReady(repair) && repair.party_name) && (
            <Text text="counter.readyCall" tone="emerald-deep" bold />
          )}
          <WithHelp help="repair.view">
            <SegmentedChoice
              options={[
                { value: true, text: 'repair.open' },
                { value: false, text: 'repair.all' },
              ]}
              value={showsOnlyOpen}
              onChange={setShowsOnlyOpen}
            />
          </WithHelp>
          <SearchBox
            value={search}
            onChange={setSearch}
            placeholder="repair.searchPlaceholder"
            help="common.search"
          />
          <VirtualRows
            {...listProps}
            rows={rows && [...rows].sort((a, b) => sortRank(a) - sortRank(b))}
            empty={search ? 'common.nothingFound' : 'repair.none'}
            keyOf={({ id }) => id}
          >
            {(repair) => <RepairListRow repair={repair} mayDelete={mayManage} />}
          </VirtualRows>
        </Column>
      </Columns>
    </div>
  )
}

/** Loads the open repairs in one request. The list of all repairs is paginated, because it grows for years. */
function useRepairs(showsOnlyOpen: boolean, q: string) {
  const listPath = (open_only: boolean) =>
    `/api/v1/repairs${queryString({ open_only: String(open_only), q })}` as const
  const queryOptions = { search: q !== '' }
  const openRepairs = useShopQuery(showsOnlyOpen || !q ? listPath(true) : null, queryOptions)
  const allRepairs = usePaginatedList(showsOnlyOpen ? null : listPath(false), queryOptions)
  if (showsOnlyOpen) return { rows: openRepairs.data, error: openRepairs.error, retry: openRepairs.refetch }
  // A phone that has been ready for months isn't on the first page, so take the ready ones from the open repairs.
  const readyRepairs = q ? [] : (openRepairs.data ?? []).filter(isReady)
  const readyIds = new Set(readyRepairs.map(({ id }) => id))
  const otherRepairs = allRepairs.rows?.filter(({ id }) => !readyIds.has(id))
  return { ...allRepairs, rows: otherRepairs && [...readyRepairs, ...otherRepairs] }
}

function RepairListRow({ repair, mayDelete }: { repair: RepairRow; mayDelete: boolean }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const { id, no, at_lab, promised_at } = repair
  return (
    <ListRow
      wrap
      subUsesFullWidth
      title={repair.device_desc}
      voided={repair.status === 'cancelled'}
      sub={
        <DotSeparated>
          <bdi>{repair.party_name ?? pick('repair.ownStock')}</bdi>
          <LtrText>{no}</LtrText>
          {promised_at && <LtrText>{formatDate(promised_at)}</LtrText>}
          {at_lab && (
            <b className={at_lab.late ? 'text-payable' : 'text-repair'}>
              {pick('rlab.atLabShort')}: <bdi>{at_lab.lab_name}</bdi>
            </b>
          )}
          {repair.party_phone_or_city}
        </DotSeparated>
      }
      right={
        <span className="flex flex-col items-end gap-1">
          <RepairStatusChip {...repair} />
          <WholeNumber value={repairAmount(repair)} />
        </span>
      }
      onClick={() => navigate(`/repairs/${id}`)}
      actions={isChangeable(repair) && <BillActions kind="repair" id={id} no={no} canDelete={mayDelete} />}
    />
  )
}

const repairReports = [
  { text: 'rwho.jobsReport', path: '/api/v1/repairs/report', file: 'repairs' },
  { text: 'rwho.labsReport', path: '/api/v1/repairs/labs/report', file: 'repair-labs' },
] as const

/** The reports about repairs. */
function RepairReportsCard() {
  const [period, setPeriod] = useCurrentPeriodState(useState(() => rangeOfPreset('month')))
  return (
    <Card title="rwho.reports" help="rwho.reports">
      <PeriodPicker size="sm" value={period} onChange={setPeriod} />
      {repairReports.map(({ text, path, file }) => (
        <div key={file} className="flex items-center justify-between gap-2">
          <span id={`${file}-words`} className="min-w-0 flex-1">
            <Text text={text} size="sm" />
          </span>
          <LabelledByContext value={`${file}-words`}>
            <ExportButtons
              compact
              formats={['pdf', 'xlsx']}
              path={`${path}?${rangeQuery(period)}`}
              name={`${file}-${period.from}-${period.to}`}
            />
          </LabelledByContext>
        </div>
      ))}
    </Card>
  )
}
