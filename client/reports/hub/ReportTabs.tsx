import { ClipboardCheck, LayoutGrid } from 'lucide-react'
import { type ComponentType, useState } from 'react'
import { Link, useNavigate } from 'react-router'
import { useAskedPeriod } from '../../foundation/askedPeriod.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { CardList, HelpButton, ListRow, PageHeader, Tabs, Text } from '../../foundation/kit/index.ts'
import { type DateRange, PeriodPicker, rangeOfPreset, useMovingPeriod } from '../../foundation/periods.tsx'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpUnder } from '../../help/terms.ts'
import { BooksView } from '../books/BooksView.tsx'
import { type Download, downloads } from './reportCatalogue.ts'
import { PricesTab } from './tabs/PricesTab.tsx'
import { ProfitTab } from './tabs/ProfitTab.tsx'
import { EstimateTab, TopTab } from './tabs/SalesTabs.tsx'
import { OldStockTab, TypesTab } from './tabs/StockTabs.tsx'

interface Tab {
  value: HelpUnder<'report.tab.'>
  text: TextValue
  Body: ComponentType<{ range: DateRange }>
  download?: Download
  isDated?: boolean
  /** The server answers salesmen and technicians too: without cost, and of today. */
  forStaff?: boolean
  /** It tells of phones and laptops alone. */
  ofUnits?: boolean
}

const tabs: Tab[] = [
  { value: 'profit', text: 'counter.tabProfit', Body: ProfitTab, download: downloads.profit, isDated: true },
  {
    value: 'top',
    text: 'counter.tabTop',
    Body: TopTab,
    download: downloads.top,
    isDated: true,
    forStaff: true,
  },
  { value: 'estimate', text: 'counter.tabEstimate', Body: EstimateTab, download: downloads.estimate },
  {
    value: 'old',
    text: 'counter.tabOld',
    Body: OldStockTab,
    download: downloads.oldStock,
    forStaff: true,
    ofUnits: true,
  },
  { value: 'types', text: 'devx.typesTab', Body: TypesTab, forStaff: true, ofUnits: true },
  { value: 'prices', text: 'prices.tab', Body: PricesTab, isDated: true, ofUnits: true },
  { value: 'books', text: 'books.tab', Body: BooksView },
]

/** Seven reports behind one choice. The address only says which comes `first`, and on which days. */
export function ReportTabs({ first }: { first: string }) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const [chosen, setChosen] = useState(first)
  const asked = useAskedPeriod()
  const [range, setRange] = useMovingPeriod(
    useState(() => asked ?? rangeOfPreset(mayManage ? 'month' : 'today')),
  )
  const { devices } = useTradeLines()
  const offered = tabs.filter((tab) => (mayManage || tab.forStaff) && (devices || !tab.ofUnits))
  const { value, Body, download, isDated } = offered.find((tab) => tab.value === chosen) ?? offered[0]!
  return (
    <div className="space-y-3">
      <PageHeader
        title="counter.reportTitle"
        help="more.tile.reports"
        right={mayManage && download && <ExportButtons path={download.path(range)} name={download.name} />}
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
              whole
              icon={<ClipboardCheck size={20} />}
              title={pick('audit.title')}
              sub={pick('audit.hint')}
              onClick={() => navigate('/audit')}
              actions={<HelpButton term="audit" />}
            />
          </CardList>
        )}
        <Tabs options={offered} value={value} onChange={setChosen} help={`report.tab.${value}`} />
        {mayManage && (
          // Hidden, not gone: it remembers that own dates were chosen.
          <div hidden={!isDated}>
            <PeriodPicker size="sm" value={range} onChange={setRange} weekText="counter.last7" />
          </div>
        )}
        {!mayManage && isDated && <Text text="counter.today" tone="muted" bold />}
      </div>
      <Body range={range} />
    </div>
  )
}
