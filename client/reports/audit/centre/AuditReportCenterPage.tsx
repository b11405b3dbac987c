import { FileSpreadsheet, FileText, Printer } from 'lucide-react'
import { useState } from 'react'
import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import { ExportButtons } from '../../../foundation/documents/index.ts'
import {
  Button,
  Card,
  CardList,
  ChoiceChips,
  Column,
  Columns,
  InlineButton,
  ListRow,
  LoadState,
  Section,
  SegmentedChoice,
  toggleValue,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { useVisibilityFilter } from '../../../foundation/visibility.ts'
import { exportButtonProps } from '../../hub/downloads.ts'
import {
  AuditLayout,
  MutedLine,
  useAuditDaysQuery,
  useAuditPeriodState,
  useAuditReport,
} from '../frame/index.ts'
import { auditReportSections, individualExports } from './availableReports.ts'

/** Offers documents for the accountant: the full audit as one report, and each report separately. */
export const AuditReportCenterPage = () => (
  <AuditLayout>
    <Columns>
      <Column>
        <FullReport />
      </Column>
      <Column>
        <IndividualReports />
      </Column>
    </Columns>
  </AuditLayout>
)

function FullReport() {
  const { pick } = useUiLanguage()
  const isVisible = useVisibilityFilter()
  const visibleSections = (Object.keys(auditReportSections) as AuditSectionName[]).filter((name) =>
    isVisible(auditReportSections[name]),
  )
  const [chosenSections, setChosenSections] = useState<AuditSectionName[]>(visibleSections)
  const [mode, setMode] = useState<'summary' | 'detail'>('summary')
  const { exportReport, busyFormat, failure } = useAuditReport(chosenSections, mode, 'shop-audit')
  const areAllChosen = visibleSections.every((name) => chosenSections.includes(name))
  return (
    <Card testid="full-report" icon={<FileText />} title="audit.rep.full" help="audit.reports.full">
      <MutedLine>{pick('audit.rep.fullHint')}</MutedLine>
      <ChoiceChips
        options={visibleSections.map((name) => ({
          value: name,
          text: `audit.rep.s.${name}` as const,
          help: `audit.reports.s.${name}`,
        }))}
        value={chosenSections}
        onChange={(name) => setChosenSections(toggleValue(chosenSections, name))}
      >
        <InlineButton
          text={areAllChosen ? 'audit.rep.onlySummary' : 'common.all'}
          onClick={() => setChosenSections(areAllChosen ? ['summary'] : visibleSections)}
        />
      </ChoiceChips>
      <WithHelp help="audit.reports.mode">
        <SegmentedChoice
          options={[
            { value: 'summary', text: 'audit.rep.modeSummary' },
            { value: 'detail', text: 'audit.rep.modeDetail' },
          ]}
          value={mode}
          onChange={setMode}
        />
      </WithHelp>
      <div className="grid grid-cols-2 gap-2.5">
        <Button
          type="button"
          size="md"
          text="audit.rep.pdf"
          icon={<Printer size={20} />}
          disabled={!chosenSections.length}
          loading={busyFormat === 'pdf'}
          onClick={() => exportReport('pdf')}
        />
        <Button
          type="button"
          size="md"
          variant="secondary"
          text="audit.rep.xlsx"
          icon={<FileSpreadsheet size={20} />}
          disabled={!chosenSections.length}
          loading={busyFormat === 'xlsx'}
          onClick={() => exportReport('xlsx')}
        />
      </div>
      {failure && chosenSections.length > 0 && (
        <LoadState error={failure.error} retry={() => exportReport(failure.format)} />
      )}
      <MutedLine>{pick('audit.rep.footer')}</MutedLine>
    </Card>
  )
}

function IndividualReports() {
  const { pick } = useUiLanguage()
  const visibleExports = individualExports.filter(useVisibilityFilter())
  const { period } = useAuditPeriodState()
  const { data } = useAuditDaysQuery()
  const customPeriod = period.preset === 'custom' ? period : undefined
  const dateRange = data ? { from: data.date_from, to: data.date_to } : customPeriod
  if (!visibleExports.length) return null
  return (
    <Section title="audit.rep.individual" help="audit.reports.individual">
      <MutedLine>{pick('audit.rep.individualHint')}</MutedLine>
      <div data-testid="individual-reports">
        <CardList>
          {visibleExports.map((report) => (
            <ListRow
              key={report.key}
              wrap
              title={pick(`audit.rep.i.${report.key}`)}
              sub={'isForPeriod' in report && pick('audit.rep.forPeriod')}
              actions={
                <span className="pe-2">
                  <ExportButtons compact {...exportButtonProps(report, dateRange)} />
                </span>
              }
            />
          ))}
        </CardList>
      </div>
    </Section>
  )
}
