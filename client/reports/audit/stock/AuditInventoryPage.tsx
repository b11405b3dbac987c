import { useState } from 'react'
import type { StockAgeBand } from '../../../../contract/reports/audit-goods.ts'
import { SegmentedChoice, WithHelp } from '../../../foundation/kit/index.ts'
import { AuditLayout, SectionDownload, useChoiceFromUrl } from '../frame/index.ts'
import { AgeingTab } from './AgeingTab.tsx'
import { IdChecksTab } from './IdChecksTab.tsx'
import { SummaryTab } from './SummaryTab.tsx'

const tabs = ['summary', 'ageing', 'verification'] as const
const helpTerms = {
  summary: 'audit.stock.summary',
  ageing: 'audit.stock.ageing',
  verification: 'audit.stock.idChecks',
} as const

/** Shows the units in stock: their value, how long they have been there, and their ID checks. */
export function AuditInventoryPage() {
  const [tab, chooseTab] = useChoiceFromUrl('tab', tabs)
  // The selected age band. It is stored here, so that it is still selected after the user has opened another tab.
  const [band, setBand] = useState<StockAgeBand>()
  return (
    <AuditLayout
      right={<SectionDownload sections={[tab === 'summary' ? 'inventory' : tab]} fileName="stock-audit" />}
    >
      <WithHelp help={helpTerms[tab]}>
        <SegmentedChoice
          options={tabs.map((value) => ({ value, text: `audit.inv.${value}` as const }))}
          value={tab}
          onChange={chooseTab}
        />
      </WithHelp>
      {tab === 'summary' && <SummaryTab />}
      {tab === 'ageing' && (
        <AgeingTab
          band={band}
          onBandTap={(tappedBand) => setBand(tappedBand === band ? undefined : tappedBand)}
        />
      )}
      {tab === 'verification' && <IdChecksTab />}
    </AuditLayout>
  )
}
