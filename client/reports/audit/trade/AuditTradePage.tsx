/*
 * Switches between the sales and the purchases report. The chosen tab lives in the URL, and the
 * same value selects the view, the help text, the section to download and the file name, so these
 * cannot drift apart.
 */
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { HelpButton, SegmentedChoice } from '../../../foundation/kit/index.ts'
import { AuditLayout, SectionDownload, useChoiceFromUrl } from '../frame/index.ts'
import { PurchasesView } from './PurchasesView.tsx'
import { SalesView } from './SalesView.tsx'

const tabs = ['sales', 'purchases'] as const

/** Lists the sales or purchases of the period. Only owners and managers can see purchases. */
export function AuditTradePage() {
  const mayManage = useIsOwnerOrManager()
  const [chosenTab, setTab] = useChoiceFromUrl('tab', tabs)
  // The URL can name the purchases tab for any user, so the role overrides it here. Code below
  // must use `tab` and not `chosenTab`.
  const tab = mayManage ? chosenTab : 'sales'
  return (
    <AuditLayout
      right={
        <SectionDownload sections={[tab]} fileName={tab === 'sales' ? 'sales-report' : 'purchase-report'} />
      }
    >
      {mayManage && (
        <div className="flex items-center gap-1">
          <div className="min-w-0 flex-1">
            <SegmentedChoice
              options={tabs.map((value) => ({ value, text: `audit.trade.${value}` as const }))}
              value={tab}
              onChange={setTab}
            />
          </div>
          <HelpButton term={`audit.trade.tab.${tab}`} size="sm" />
        </div>
      )}
      {tab === 'sales' ? <SalesView /> : <PurchasesView />}
    </AuditLayout>
  )
}
