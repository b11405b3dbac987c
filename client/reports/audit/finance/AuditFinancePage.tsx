/*
 * Joins the four finance tabs under one frame, with the open tab kept in the URL. That one value
 * selects the view, the help text, and the section and file name of the download.
 */
import { HelpButton, SegmentedChoice } from '../../../foundation/kit/index.ts'
import { AuditLayout, SectionDownload, useChoiceFromUrl } from '../frame/index.ts'
import { CashTab } from './CashTab.tsx'
import { ExpensesTab } from './ExpensesTab.tsx'
import { ProfitTab } from './ProfitTab.tsx'
import { TaxTab } from './TaxTab.tsx'

const tabs = ['pnl', 'cash', 'expenses', 'tax'] as const
/**
 * The keys must match `tabs`, because the chosen tab is looked up here directly.
 */
const views = { pnl: ProfitTab, cash: CashTab, expenses: ExpensesTab, tax: TaxTab }

/** Shows the money of the period. Only the data of the open tab is loaded. */
export function AuditFinancePage() {
  const [tab, setTab] = useChoiceFromUrl('tab', tabs)
  // The capital letter matters: JSX would take `<view />` for an HTML element.
  const View = views[tab]
  return (
    <AuditLayout right={<SectionDownload sections={[tab]} fileName={`finance-${tab}`} />}>
      <div className="flex items-center gap-1">
        <div className="min-w-0 flex-1">
          <SegmentedChoice
            options={tabs.map((value) => ({ value, text: `audit.fin.${value}` as const }))}
            value={tab}
            onChange={setTab}
          />
        </div>
        <HelpButton term={`audit.finance.tab.${tab}`} size="sm" />
      </div>
      <View />
    </AuditLayout>
  )
}
