/*
 * Offers a list or report as a file to save or share, and lets it be printed. A tap on one of the
 * two buttons sets `mode`, which opens a sheet with a row for each allowed format. A row builds
 * the path with format and language, then gives `share.run` the way to create the file and a
 * fallback. The `share` object holds the running action, which disables the rows, and is passed on
 * to `ShareNowButton`. Printing goes round `share.run` and uses `share` just to show an error.
 */
import { FileSpreadsheet, FileText, type LucideIcon, Printer, Sheet } from 'lucide-react'
import { useState } from 'react'
import type { DocumentFormat } from '../../../contract/documents.ts'
import type { TextKey } from '../../texts/index.ts'
import { BottomSheet } from '../kit/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { DocLanguageToggle } from './DocLanguageToggle.tsx'
import { DocumentButton } from './DocumentButton.tsx'
import { type DocumentFile, type DocumentRequest, fetchDocumentFile } from './files.ts'
import { withDocumentLanguage, withQuery } from './language.ts'
import { makeDocumentPdf } from './pdf.ts'
import { downloadFile, printDocument } from './print.ts'
import { ShareNowButton, useDocumentShare } from './share.tsx'

/**
 * Thermal and A4 are left out, so a caller can't offer them here.
 */
type Format = Exclude<DocumentFormat, 'thermal' | 'a4'>
type Mode = 'download' | 'share'

/**
 * `name` has no extension: `exportAs` appends the format, so "expenses" becomes "expenses.xlsx".
 */
interface Props extends DocumentRequest {
  /**
   * Limits which rows appear; their order comes from `formatChoices`, not from this list.
   */
  formats?: Format[]
  /** Small square buttons without texts. */
  compact?: boolean
}

/** The buttons to save, share or print a list or report. */
export function ExportButtons({ path, formats = ['pdf', 'xlsx', 'csv'], compact = false, name }: Props) {
  // One state answers two questions: null means that the sheet is closed, and a value says what a
  // tap on a format does.
  const [mode, setMode] = useState<Mode | null>(null)
  const share = useDocumentShare(name)
  // The reset comes first, so that an error or a waiting file from the last use doesn't show up in
  // the newly opened sheet.
  const openSheet = (newMode: Mode) => {
    share.reset()
    setMode(newMode)
  }

  // Built at the moment of the tap, so a language chosen in the open sheet counts. For example,
  // `?date_from=2026-01-01` becomes `?date_from=2026-01-01&format=xlsx&lang=en`.
  const exportPath = (format: Format) => withDocumentLanguage(withQuery(path, `format=${format}`))
  const exportAs = (format: Format) => {
    const formatPath = exportPath(format)
    const fileName = `${name}.${format}`
    // `format` names the running action, and the row with the same format shows as busy. `mode` is
    // null just while the sheet is closed, so the default mainly satisfies the type.
    const runExport = (createFile: () => Promise<DocumentFile>, fallback: () => Promise<unknown>) =>
      share.run(format, mode ?? 'download', createFile, fallback)
    // A PDF is made by `makeDocumentPdf` and falls back to printing, while the other formats are
    // fetched as finished files and fall back to a plain download.
    if (format === 'pdf')
      runExport(
        () => makeDocumentPdf(formatPath, name),
        () => printDocument(formatPath),
      )
    else
      runExport(
        () => fetchDocumentFile(formatPath, fileName),
        () => downloadFile(formatPath, fileName),
      )
  }
  // Printing uses the PDF variant of the path, and closes the sheet before the document loads.
  const print = () => {
    setMode(null)
    // If the page can't be loaded, the print window closes itself, so show the error in this panel.
    printDocument(exportPath('pdf')).catch((error) => {
      // Sets `mode` directly, because `openSheet` would reset the error that was just stored.
      // Download mode is the one that contains the print row.
      share.showError(error)
      setMode('download')
    })
  }

  return (
    <div className="no-print flex gap-2">
      <DocumentButton action="download" compact={compact} onClick={() => openSheet('download')} />
      <DocumentButton action="share" compact={compact} onClick={() => openSheet('share')} />
      <BottomSheet
        open={mode !== null}
        onClose={() => setMode(null)}
        title={mode === 'share' ? 'docShare.shareTitle' : 'counter.downloadTitle'}
      >
        <div className="space-y-3">
          <DocLanguageToggle path={path} />
          {formatChoices
            .filter(({ format }) => formats.includes(format))
            .map(({ format, ...choiceProps }) => (
              <ExportChoice
                key={format}
                {...choiceProps}
                busy={share.runningAction === format}
                disabled={share.runningAction !== null}
                onClick={() => exportAs(format)}
              />
            ))}
          {mode === 'download' && (
            <ExportChoice
              icon={Printer}
              tone="bg-ground text-ink"
              title="common.print"
              hint="docShare.printHint"
              disabled={share.runningAction !== null}
              onClick={print}
            />
          )}
          <ShareNowButton share={share} />
        </div>
      </BottomSheet>
    </div>
  )
}

/**
 * The order here is the order of the rows on screen. The constant may stand below the component
 * because it is read during rendering, after the module has loaded.
 */
const formatChoices: { format: Format; icon: LucideIcon; tone: string; title: TextKey; hint: TextKey }[] = [
  {
    format: 'pdf',
    icon: FileText,
    tone: 'bg-payable-tint text-payable',
    title: 'counter.pdf',
    hint: 'counter.pdfHint',
  },
  {
    format: 'xlsx',
    icon: FileSpreadsheet,
    tone: 'bg-emerald-tint text-emerald-deep',
    title: 'counter.excel',
    hint: 'counter.excelHint',
  },
  { format: 'csv', icon: Sheet, tone: 'bg-buy-tint text-buy', title: 'counter.csv', hint: 'counter.csvHint' },
]

interface ChoiceProps {
  icon: LucideIcon
  /** The classes for the background and colour of the icon. */
  tone: string
  title: TextKey
  /**
   * Gives way to the "making" text while `busy` is set.
   */
  hint: TextKey
  /** This choice is being carried out. */
  busy?: boolean
  /**
   * Set on all rows while any action runs, so a second export can't start beside the first.
   */
  disabled?: boolean
  onClick: () => void
}

function ExportChoice({
  icon: Icon,
  tone,
  title,
  hint,
  busy = false,
  disabled = false,
  onClick,
}: ChoiceProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      disabled={disabled}
      aria-busy={busy || undefined}
      onClick={onClick}
      className="flex min-h-18 w-full items-center gap-3 rounded-card border border-line bg-surface px-3 py-2 text-start transition enabled:hover:shade active:scale-[0.985] disabled:scale-100 disabled:opacity-50"
    >
      <span className={`flex size-12 shrink-0 items-center justify-center rounded-control ${tone}`}>
        <Icon size={24} />
      </span>
      <span className="min-w-0">
        <span className={`block ${cls('lg')} leading-snug font-bold`}>{pick(title)}</span>
        <span className={`block ${cls('sm')} text-muted`}>{pick(busy ? 'docShare.making' : hint)}</span>
      </span>
    </button>
  )
}
