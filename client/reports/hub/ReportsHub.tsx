/*
 * Shows the reports start page: with a `tab` parameter it hands over to the report tabs, otherwise
 * it lists the reports open to the signed-in user. The catalogue is cut down twice, first by
 * visibility and then by the search words, and the rest is split into sections by group. One date
 * range lives in the hub's state and is passed down to each section, where it goes into both the
 * links and the downloads. The daily group is drawn as tiles, the other groups as rows.
 */
import { useState } from 'react'
import { Link, useNavigate, useSearchParams } from 'react-router'
import { normalizeText, splitSearch } from '../../../contract/search.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { CardWithHelp, wholeCardLinkClass } from '../../foundation/home/CardWithHelp.tsx'
import {
  CardList,
  EmptyNote,
  FieldLabel,
  LabelledByContext,
  ListRow,
  PageHeader,
  SearchBox,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import {
  type DateRange,
  PeriodPicker,
  rangeOfPreset,
  useCurrentPeriodState,
} from '../../foundation/periods.tsx'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { darkCardClass } from '../day/DayTiles.tsx'
import { exportButtonProps } from './downloads.ts'
import { ReportTabs } from './ReportTabs.tsx'
import { type ReportEntry, type ReportGroup, reportGroups, visibleReports } from './reportCatalogue.ts'

/** Shows the list of all reports, or with `?tab=` those that have no page of their own. */
export function ReportsHome() {
  const tab = useSearchParams()[0].get('tab')
  // The key makes React mount a new `ReportTabs` when the `tab` parameter changes, so no component
  // state of the previous tab is carried over. An empty `?tab=` is falsy and shows the hub.
  return tab ? <ReportTabs key={tab} initialTab={tab} /> : <ReportsHub />
}

/**
 * The text key follows from the id alone: `day` gives `hub.r.day.t`. Renaming an id therefore
 * means renaming its two texts as well.
 */
const reportTitle = ({ id }: ReportEntry) => buildTextKey('hub.r.', `${id}.t`)
const reportDescription = ({ id }: ReportEntry) => buildTextKey('hub.r.', `${id}.d`)

/** Lists all reports. One choice of the period applies to all of them. */
export function ReportsHub() {
  const { pick } = useUiLanguage()
  const me = useSession((session) => session.me)
  const [search, setSearch] = useState('')
  // The start value is passed as a function, so the range for today is worked out on the first
  // render only.
  const [range, setRange] = useCurrentPeriodState(useState(() => rangeOfPreset('today')))

  const searchWords = splitSearch(search)
  // Visibility is applied before the search, so no search can bring up a report that the user
  // isn't offered.
  const matchingReports = visibleReports(me).filter((report) => {
    // Title and description are joined in the language of the user, so one word may match in the
    // title and another in the description.
    const text = normalizeText(`${pick(reportTitle(report))} ${pick(reportDescription(report))}`)
    // Words match as parts of the text and in any order: "BILL sales" finds "Sales bills". With no
    // words, `every` is true and the whole list stays.
    return searchWords.every((word) => text.includes(word))
  })
  return (
    <div className="space-y-4">
      <div>
        <PageHeader title="hub.title" help="hub.page" />
        <Text text="hub.hint" tone="muted" />
      </div>
      <SearchBox value={search} onChange={setSearch} placeholder="hub.search" />
      <div>
        <FieldLabel label="hub.dates" help="hub.dates" />
        <PeriodPicker size="sm" value={range} onChange={setRange} />
      </div>
      {!matchingReports.length && <EmptyNote text="hub.none" />}
      {reportGroups.map((group) => (
        <ReportGroupSection
          key={group}
          group={group}
          reports={matchingReports.filter((report) => report.group === group)}
          range={range}
        />
      ))}
    </div>
  )
}

/**
 * `daily` has no tone here because its reports are drawn as tiles with `tileTones`. Any other
 * group added to `reportGroups` needs an entry, since its rows look up their icon tone by group.
 */
const groupTones = {
  sales: tints.sell,
  stock: tints.stock,
  people: tints.khata,
  money: tints.ok,
  staff: tints.plain,
}

function ReportGroupSection({
  group,
  reports,
  range,
}: {
  group: ReportGroup
  reports: ReportEntry[]
  range: DateRange
}) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // This return must stay below the hooks: a search can empty or refill the group between two
  // renders, and React needs the same hooks to run each time.
  if (!reports.length) return null
  // Rows work out their address when clicked, tiles while rendering; both use the range that the
  // hub passes down. A row gets its `actions` wrapper only if the report has a download.
  return (
    <section data-testid={`hub-${group}`} className="space-y-2 pt-2">
      <div className="flex items-center gap-2">
        <h2>
          <Text text={`hub.g.${group}`} size="lg" bold />
        </h2>
        <span className="number rounded-full bg-line px-2 py-0.5 text-xs font-bold">{reports.length}</span>
      </div>
      {group === 'daily' ? (
        <div className="grid two-across gap-2.5 wide:grid-cols-3">
          {reports.map((report) => (
            <ReportTile key={report.id} report={report} range={range} />
          ))}
        </div>
      ) : (
        <CardList>
          {reports.map((report) => (
            <ListRow
              key={report.id}
              wrap
              icon={<report.icon size={20} />}
              iconTone={groupTones[group]}
              title={pick(reportTitle(report))}
              sub={pick(reportDescription(report))}
              onClick={() => navigate(report.to(range))}
              actions={
                report.download && (
                  <div className="py-2 pe-1 *:gap-1.5 @max-xl/list:*:flex-col">
                    <DownloadButtons report={report} range={range} />
                  </div>
                )
              }
            />
          ))}
        </CardList>
      )}
    </section>
  )
}

interface ReportProps {
  report: ReportEntry
  range: DateRange
}

/**
 * Renders nothing for a report without a download. The range is always handed on, but
 * `exportButtonProps` adds it to the path only for files marked `isForPeriod`.
 */
const DownloadButtons = ({ report: { download }, range }: ReportProps) =>
  download && <ExportButtons compact {...exportButtonProps(download, range)} />

/**
 * Keyed by report id, not by group. The type hides that a lookup can miss, so `ReportTile` falls
 * back to the plain `card` class for an id that isn't listed.
 */
const tileTones: Record<string, string> = {
  day: darkCardClass,
  tally: tints.stock,
  khata: tints.khata,
  lending: tints.khata,
  sales: tints.sell,
  purchases: tints.buy,
  cash: tints.ok,
  expenses: tints.expense,
  returns: tints.return,
}

/**
 * The link's id and the value given to `LabelledByContext` must stay the same string, because the
 * export buttons are tied to the report title through it. The buttons are siblings of the link,
 * not children, since interactive elements may not be nested in an anchor.
 */
const ReportTile = ({ report, range }: ReportProps) => (
  <CardWithHelp tinted className={`space-y-1 p-3 ${tileTones[report.id] ?? 'card'}`}>
    <div className="mb-2 flex flex-wrap items-start justify-between gap-1">
      <span className="grid size-10 place-items-center rounded-control shade">
        <report.icon size={22} />
      </span>
      <div className="relative z-1">
        <LabelledByContext value={`report-${report.id}`}>
          <DownloadButtons report={report} range={range} />
        </LabelledByContext>
      </div>
    </div>
    <Link
      id={`report-${report.id}`}
      to={report.to(range)}
      className={`block font-extrabold ${wholeCardLinkClass}`}
    >
      <Text text={reportTitle(report)} size="lg" tone="inherit" />
    </Link>
    <Text text={reportDescription(report)} size="sm" tone="inherit" />
  </CardWithHelp>
)
