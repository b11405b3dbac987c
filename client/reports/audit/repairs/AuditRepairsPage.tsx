/*
 * Shows the audit of repairs from a single request for the period. `RepairFigures` turns the
 * counts and the money into tiles by walking two tables of field names. `ChartsAndLists` draws the
 * repairs per bucket, the labs and the faults, and adds `LateRepairs` if something is late. Rows
 * of labs and late repairs lead to their own pages.
 */
import { Clock, FlaskConical } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditRepairs } from '../../../../contract/reports/audit-repairs.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDate, formatWhole, formatWithMinus } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  DotSeparated,
  EmptyNote,
  Figure,
  Figures,
  ListRow,
  LoadState,
  Section,
  tints,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditLayout,
  AuditMainFigure,
  AuditPanel,
  bucketLabel,
  formatReportMoney,
  InlineNumber,
  LabelledNumber,
  NumberWithNoun,
  SectionDownload,
  useAuditPeriodState,
} from '../frame/index.ts'

/** Shows the repairs of the period, and those that are open or late now. */
export function AuditRepairsPage() {
  const { query } = useAuditPeriodState()
  const { data: repairs, error, refetch } = useShopQuery(`/api/v1/shop-audit/repairs?${query}`)
  return (
    <AuditLayout right={<SectionDownload sections={['repairs']} fileName="repairs" />}>
      {repairs ? (
        <>
          <RepairFigures {...repairs} />
          <ChartsAndLists {...repairs} />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </AuditLayout>
  )
}

// The fields of the answer, each with the name of its label and help text.
const countTiles = [
  ['came', 'came'],
  ['given', 'given'],
  ['not_fixed', 'notFixed'],
  ['open_now', 'openNow'],
  ['ready_now', 'readyNow'],
  ['late_now', 'lateNow'],
  ['at_lab_now', 'atLabNow'],
  ['late_at_lab', 'lateAtLab'],
] as const
/**
 * Pairs as in `countTiles`: `lab_customer` is read from the answer, and `labCustomer` completes
 * the key "audit.repairs.labCustomer" for both label and help. The order here is the order on
 * screen. `as const` keeps the names as literals, so the compiler can check each one against the
 * fields of `money`.
 */
const moneyTiles = [
  ['income', 'income'],
  ['parts', 'parts'],
  ['lab_customer', 'labCustomer'],
  ['profit', 'profit'],
  ['lab_stock', 'labStock'],
  ['lab_waiting', 'labWaiting'],
  ['avg_bill', 'avgBill'],
] as const

/**
 * A `profit` of null hides the whole second group of tiles, not just the profit. The income in the
 * main figure stays visible even then.
 */
function RepairFigures({ counts, money }: AuditRepairs) {
  // Just `late_now` and `late_at_lab` begin with "late", and they get the `payable` tone when
  // above 0. With 2 late repairs the tile is marked, and with 0 the spread gets `false`, which
  // adds no props. Profit is the one money tile formatted with a minus sign and given a tone: -300
  // is `payable`, 0 is `repair`. The null check around the tiles has already passed there, so `??
  // 0` doesn't alter a figure.
  return (
    <>
      <AuditMainFigure
        tone="repair"
        label="audit.repairs.income"
        help="audit.repairs.income"
        value={formatReportMoney(money.income)}
      >
        <NumberWithNoun value={counts.given} label="audit.repairs.given" />
      </AuditMainFigure>
      <Figures>
        {countTiles.map(([field, textKeySuffix]) => (
          <Figure
            key={field}
            label={`audit.repairs.${textKeySuffix}`}
            help={`audit.repairs.${textKeySuffix}`}
            value={String(counts[field])}
            {...(field.startsWith('late') && counts[field] > 0 && { tone: 'payable' })}
          />
        ))}
      </Figures>
      {money.profit !== null && (
        <Figures columns={3}>
          {moneyTiles.map(([field, textKeySuffix]) => (
            <Figure
              key={field}
              label={`audit.repairs.${textKeySuffix}`}
              help={`audit.repairs.${textKeySuffix}`}
              value={field === 'profit' ? formatWithMinus(money.profit) : formatWhole(money[field])}
              {...(field === 'profit' && { tone: (money.profit ?? 0) < 0 ? 'payable' : 'repair' })}
            />
          ))}
        </Figures>
      )}
    </>
  )
}

/**
 * Takes the answer whole, because `LateRepairs` gets it spread again further down.
 */
function ChartsAndLists(repairs: AuditRepairs) {
  const { pick } = useUiLanguage()
  const { series, granularity, labs, late_at_lab, late_jobs, faults } = repairs
  // The bars show how many repairs came in, and the number given back is only in the hint. Empty
  // parts behave differently: without labs a note appears under the title, but without late
  // repairs or faults their sections vanish with their titles. One entry in either late list is
  // enough to show that section. Fault names arrive in both languages with the answer, so `pick`
  // gets the pair instead of a text key.
  return (
    <Columns>
      <Column>
        <Section
          title={granularity === 'day' ? 'audit.repairs.series' : 'audit.repairs.came'}
          help="audit.repairs.series"
        >
          <AuditPanel>
            <BarChart
              empty="audit.noData"
              data={series.map(({ bucket, came, given }) => ({
                key: bucket,
                label: bucketLabel(bucket, granularity),
                value: came,
                hint: `${pick('audit.repairs.given')} ${given}`,
              }))}
            />
          </AuditPanel>
        </Section>
        <Section title="rlab.labs" help="audit.repairs.labs">
          {labs.length ? <Labs labs={labs} /> : <EmptyNote text="audit.noData" />}
        </Section>
      </Column>
      <Column>
        {late_at_lab.length + late_jobs.length > 0 && <LateRepairs {...repairs} />}
        {faults.length > 0 && (
          <Section title="audit.repairs.faults" help="audit.repairs.faults">
            <AuditPanel>
              <BarChart
                empty="audit.noData"
                data={faults.map(({ code, en, ur, count }) => ({
                  key: code,
                  label: pick({ en, ur }),
                  value: count,
                }))}
              />
            </AuditPanel>
          </Section>
        )}
      </Column>
    </Columns>
  )
}

function Labs({ labs }: Pick<AuditRepairs, 'labs'>) {
  const navigate = useNavigate()
  // A `fix_rate` of null shows a dash, so that it can't be mistaken for a real rate of "0%".
  // Unknown average days and an empty `at_lab` are left out, while the sent, fixed and not fixed
  // counts also show 0.
  return (
    <CardList>
      {labs.map((lab) => (
        <ListRow
          key={lab.party_id}
          wrap
          icon={<FlaskConical size={20} />}
          iconTone={tints.repair}
          title={lab.name}
          sub={
            <DotSeparated>
              <LabelledNumber label="rlab.sent" value={lab.sent} />
              <LabelledNumber label="rlab.o.fixed" value={lab.fixed} />
              <LabelledNumber label="rlab.o.not_fixed" value={lab.not_fixed} />
              {lab.avg_days !== null && <LabelledNumber label="rlab.avgDays" value={String(lab.avg_days)} />}
              {lab.at_lab > 0 && <LabelledNumber label="rlab.atLabShort" value={lab.at_lab} />}
            </DotSeparated>
          }
          right={
            <span className="flex flex-col items-end">
              <InlineNumber className="font-bold">
                {lab.fix_rate === null ? '—' : `${lab.fix_rate}%`}
              </InlineNumber>
              <InlineNumber className="text-xs text-muted">{lab.cost}</InlineNumber>
            </span>
          }
          onClick={() => navigate(`/repairs/labs/${lab.party_id}`)}
        />
      ))}
    </CardList>
  )
}

function LateRepairs({ late_at_lab, late_jobs }: AuditRepairs) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  // Gives the rows of both lists the same look and click. The id must be that of the repair,
  // because it goes into the `/repairs/` path. A lab trip therefore passes `job_id` and keeps its
  // own `id` just as the React key, while a late repair passes its own `id`.
  const lateRowProps = (repairId: string, days: number) => ({
    wrap: true,
    iconTone: tints.payable,
    right: (
      <span className={`font-bold text-payable ${cls('sm')}`}>
        <NumberWithNoun value={days} label="audit.days" />
      </span>
    ),
    onClick: () => navigate(`/repairs/${repairId}`),
  })
  // Lab trips come first and late repairs after them, each in the order of the answer. The lists
  // aren't merged or sorted by days, so a repair that is in both appears twice. A missing customer
  // shows as a dash, and a trip without an expected date leaves that entry out.
  return (
    <Section title="audit.repairs.needsLook" help="audit.repairs.needsLook">
      <CardList>
        {late_at_lab.map((trip) => (
          <ListRow
            key={trip.id}
            {...lateRowProps(trip.job_id, trip.days)}
            icon={<FlaskConical size={20} />}
            title={trip.device_desc}
            sub={
              <DotSeparated>
                {`${pick('rlab.atLabShort')}: ${trip.lab_name}`}
                <InlineNumber>{trip.job_no}</InlineNumber>
                {trip.expected_back && (
                  <LabelledNumber label="rlab.expected" value={formatDate(trip.expected_back)} />
                )}
              </DotSeparated>
            }
          />
        ))}
        {late_jobs.map((repair) => (
          <ListRow
            key={repair.id}
            {...lateRowProps(repair.id, repair.days_late)}
            icon={<Clock size={20} />}
            title={repair.device_desc}
            sub={
              <DotSeparated>
                {repair.customer ?? '—'}
                <InlineNumber>{repair.no}</InlineNumber>
              </DotSeparated>
            }
          />
        ))}
      </CardList>
    </Section>
  )
}
