/*
 * Exports sections of the audit as a PDF for printing or as an XLSX workbook. `useAuditReport`
 * builds the request from the period in the URL and keeps track of the running format and the last
 * failure. `SectionDownload` connects it to two buttons, and shows a failure in a sheet from which
 * the same export can be repeated.
 */
import { FileSpreadsheet, Printer } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import { downloadFile, printDocument } from '../../../foundation/documents/index.ts'
import { BottomSheet, HelpButton, IconButton, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { useAuditPeriodState } from './period.ts'

type Format = 'pdf' | 'xlsx'

/** Prints or downloads a report with the given sections of the audit, for the chosen period and in the language of the screen. */
export function useAuditReport(
  sections: readonly AuditSectionName[],
  mode: 'summary' | 'detail',
  fileName: string,
) {
  const { ur } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const [busyFormat, setBusyFormat] = useState<Format>()
  const [failure, setFailure] = useState<{ format: Format; error: unknown }>()
  const exportReport = async (format: Format) => {
    // `query` already contains the preset and any dates. Several sections are joined by commas, as
    // in `sections=a,b`, and `lang` is added only for Urdu.
    const path =
      `/api/v1/shop-audit/report?${query}&sections=${sections.join(',')}&mode=${mode}&format=${format}${ur ? '&lang=ur' : ''}` as const
    // Removes an earlier failure first, which closes the sheet before a retry starts.
    setFailure(undefined)
    setBusyFormat(format)
    try {
      // `fileName` is used only for the workbook and must not include the extension.
      await (format === 'pdf' ? printDocument(path) : downloadFile(path, `${fileName}.xlsx`))
    } catch (error) {
      // The format is stored with the error, so that the sheet can show the right title and retry
      // the same export.
      setFailure({ format, error })
    }
    // Also runs after a failure, because the error is caught above and not thrown again. Otherwise
    // the XLSX button would stay disabled.
    setBusyFormat(undefined)
  }
  return { exportReport, busyFormat, failure, dismiss: () => setFailure(undefined) }
}

/** The buttons that print the sections of a page, or download them as a workbook. */
export function SectionDownload({
  sections,
  fileName,
}: {
  sections: readonly AuditSectionName[]
  fileName: string
}) {
  const { exportReport, busyFormat, failure, dismiss } = useAuditReport(sections, 'detail', fileName)
  return (
    <div className="no-print flex items-center gap-1.5">
      <RoundButton icon={<Printer size={20} />} label="audit.rep.pdf" onClick={() => exportReport('pdf')} />
      <RoundButton
        icon={<FileSpreadsheet size={20} />}
        label="audit.rep.xlsx"
        disabled={busyFormat === 'xlsx'}
        onClick={() => exportReport('xlsx')}
      />
      <HelpButton term="common.download" size="sm" />
      {failure && (
        <BottomSheet open onClose={dismiss} title={`audit.rep.${failure.format}`}>
          <LoadState error={failure.error} retry={() => exportReport(failure.format)} />
        </BottomSheet>
      )}
    </div>
  )
}

/**
 * `tone` comes after the spread, so it takes precedence over one from the caller.
 */
const RoundButton = (buttonProps: ComponentProps<typeof IconButton>) => (
  <IconButton {...buttonProps} tone="rounded-full! border border-line bg-surface" />
)
