import { useState } from 'react'
import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import {
  DocumentButton,
  downloadFile,
  printDocument,
  withDocumentLanguage,
} from '../../../foundation/documents/index.ts'
import { BottomSheet, HelpButton, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { useAuditPeriodState } from './period.ts'

type Format = 'pdf' | 'xlsx'

/** Prints or downloads a report with the given sections of the audit, for the chosen period and in the language of the screen. */
export function useAuditReport(
  sections: readonly AuditSectionName[],
  mode: 'summary' | 'detail',
  name: string,
) {
  const { ur } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const [busy, setBusy] = useState<Format>()
  const [failed, setFailed] = useState<{ format: Format; error: unknown }>()
  const start = async (format: Format) => {
    const path =
      `/api/v1/shop-audit/report?${query}&sections=${sections.join(',')}&mode=${mode}&format=${format}${ur ? '&lang=ur' : ''}` as const
    setFailed(undefined)
    setBusy(format)
    try {
      await (format === 'pdf'
        ? printDocument(path)
        : downloadFile(withDocumentLanguage(path), `${name}.xlsx`))
    } catch (error) {
      setFailed({ format, error })
    }
    setBusy(undefined)
  }
  return { start, busy, failed, dismiss: () => setFailed(undefined) }
}

/** The buttons that print the sections of a page, or download them as a workbook. */
export function SectionDownload({ sections, name }: { sections: readonly AuditSectionName[]; name: string }) {
  const { start, busy, failed, dismiss } = useAuditReport(sections, 'detail', name)
  return (
    <div className="no-print flex items-center gap-1.5">
      <DocumentButton
        does="print"
        label="audit.rep.pdf"
        disabled={busy === 'pdf'}
        onClick={() => start('pdf')}
      />
      <DocumentButton
        does="excel"
        label="audit.rep.xlsx"
        disabled={busy === 'xlsx'}
        onClick={() => start('xlsx')}
      />
      <HelpButton term="common.download" size="sm" />
      {failed && (
        <BottomSheet open onClose={dismiss} title={`audit.rep.${failed.format}`}>
          <LoadState error={failed.error} retry={() => start(failed.format)} />
        </BottomSheet>
      )}
    </div>
  )
}
