/*
 * Puts the reports behind one row of tabs, with a shared choice of period and export buttons. A
 * table describes each report: its component, who may see it, whether it has a download and
 * whether the period applies. The component filters that table for the current user, picks one
 * entry and derives a date range, which goes both to the chosen report and to its export. The
 * chosen tab, the preset and the custom dates are separate pieces of state, so the period survives
 * a change of report.
 */
import { ClipboardCheck, LayoutGrid } from 'lucide-react'
import { type ComponentType, useState } from 'react'
import { Link, useNavigate } from 'react-router'
import { managerRoles } from '../../../contract/users/roles.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import {
  CardList,
  ChipLine,
  HelpButton,
  ListRow,
  PageHeader,
  Tabs,
  Text,
} from '../../foundation/kit/index.ts'
import {
  type DateRange,
  PeriodDateFields,
  rangeOfPreset,
  useCurrentPeriodState,
} from '../../foundation/periods.tsx'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useVisibilityFilter, type Visibility } from '../../foundation/visibility.ts'
import type { HelpTermSuffix } from '../../help/terms.ts'
import { BooksView } from '../books/BooksView.tsx'
import { type Download, downloads, exportButtonProps } from './downloads.ts'
import { PricesTab } from './tabs/PricesTab.tsx'
import { ProfitTab } from './tabs/ProfitTab.tsx'
import { SalesForecastTab, TopSellersTab } from './tabs/SalesTabs.tsx'
import { StockAgeTab, StockTypesTab } from './tabs/StockTabs.tsx'

interface Tab extends Visibility {
  /**
   * Identifies the tab, and is also the ending of its help term, so a new report needs a term
   * `report.tab.` with the same ending.
   */
  value: HelpTermSuffix<'report.tab.'>
  text: TextValue
  /**
   * Gets the range even when `isForPeriod` is not set; such a report is shown without any period
   * controls.
   */
  Report: ComponentType<{ range: DateRange }>
  /**
   * Without it the page has no export buttons for this report.
   */
  download?: Download
  /**
   * Shows the period controls to owners and managers, and the fixed text for today to others.
   */
  isForPeriod?: boolean
}

/** The reports, with the users who may see each. Salesmen and technicians get them without costs, and only for today. */
const tabs: Tab[] = [
  {
    value: 'profit',
    text: 'counter.tabProfit',
    Report: ProfitTab,
    download: downloads.profit,
    isForPeriod: true,
    roles: managerRoles,
  },
  { value: 'top', text: 'counter.tabTop', Report: TopSellersTab, download: downloads.top, isForPeriod: true },
  {
    value: 'estimate',
    text: 'counter.tabEstimate',
    Report: SalesForecastTab,
    download: downloads.estimate,
    roles: managerRoles,
    needs: 'devices',
  },
  {
    value: 'old',
    text: 'counter.tabOld',
    Report: StockAgeTab,
    download: downloads.oldStock,
    needs: 'devices',
  },
  { value: 'types', text: 'devx.typesTab', Report: StockTypesTab, needs: 'devices' },
  {
    value: 'prices',
    text: 'prices.tab',
    Report: PricesTab,
    isForPeriod: true,
    roles: managerRoles,
    needs: 'devices',
  },
  { value: 'books', text: 'books.tab', Report: BooksView, roles: managerRoles },
]

/**
 * Apart from `custom`, the values are passed straight to `rangeOfPreset`, so each must be a preset
 * that it knows.
 */
const periods = [
  { value: 'today', text: 'counter.today' },
  { value: 'yesterday', text: 'counter.yesterday' },
  { value: 'week', text: 'counter.last7' },
  { value: 'month', text: 'counter.thisMonth' },
  { value: 'custom', text: 'counter.fromTo' },
] as const

/** Shows one report at a time, with tabs to choose another. `initialTab`: the report that is shown at first. */
export function ReportTabs({ initialTab }: { initialTab: string }) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const [chosenTab, setChosenTab] = useState(initialTab)
  // Owners and managers start with the month. Others start with today and stay there, because the
  // controls that call `setPeriod` aren't rendered for them.
  const [period, setPeriod] = useState<(typeof periods)[number]['value']>(mayManage ? 'month' : 'today')
  // The custom dates start as the range of the month, so the date fields are filled when "custom"
  // is first chosen. They are kept while a preset is in use, and come back when the user returns
  // to "custom".
  const [customRange, setCustomRange] = useCurrentPeriodState(useState(() => rangeOfPreset('month')))
  // A preset is stored by name and turned into dates on each render, so its dates are not frozen
  // at the moment it was chosen.
  const range = period === 'custom' ? customRange : rangeOfPreset(period)
  // `useVisibilityFilter` is a hook that returns the test for one tab. It is called once, as the
  // argument of `filter`, and has to run on every render.
  const visibleTabs = tabs.filter(useVisibilityFilter())
  // An unknown or hidden tab falls back to the first visible one: a salesman who arrives with
  // `profit` gets `top`. Below, `value` is used instead of `chosenTab`, so the highlighted tab and
  // its help match the report on the screen. The `!` relies on at least one visible tab; `top` has
  // neither `roles` nor `needs`.
  const { value, Report, download, isForPeriod } =
    visibleTabs.find((tab) => tab.value === chosenTab) ?? visibleTabs[0]!
  return (
    <div className="space-y-3">
      <PageHeader
        title="counter.reportTitle"
        help="more.tile.reports"
        right={mayManage && download && <ExportButtons {...exportButtonProps(download, range)} />}
      />
      <div className="no-print space-y-3">
        <Link
          to="/reports"
          className={`choice inline-flex min-h-9 items-center gap-1.5 rounded-full px-3.5 font-semibold ${cls('sm')}`}
        >
          <LayoutGrid size={16} />
          {pick('hub.all')}
        </Link>
        {mayManage && (
          <CardList>
            <ListRow
              wrap
              icon={<ClipboardCheck size={20} />}
              title={pick('audit.title')}
              sub={pick('audit.hint')}
              onClick={() => navigate('/audit')}
              actions={<HelpButton term="audit" />}
            />
          </CardList>
        )}
        <Tabs options={visibleTabs} value={value} onChange={setChosenTab} help={`report.tab.${value}`} />
        {mayManage && isForPeriod && (
          <>
            <ChipLine chosenValue={period}>
              <HelpButton term="common.period" />
              <Tabs options={periods} value={period} onChange={setPeriod} />
            </ChipLine>
            {period === 'custom' && <PeriodDateFields value={customRange} onChange={setCustomRange} />}
          </>
        )}
        {!mayManage && isForPeriod && <Text text="counter.today" tone="muted" bold />}
      </div>
      <Report range={range} />
    </div>
  )
}
