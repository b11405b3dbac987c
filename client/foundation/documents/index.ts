export { DocLanguageToggle } from './DocLanguageToggle.tsx'
export { DocumentButton } from './DocumentButton.tsx'
export { ExportButtons, ExportChoice } from './ExportButtons.tsx'
export {
  type DocumentFile,
  fetchDocument,
  fetchDocumentFile,
  saveDocumentFile,
  shareDocumentFile,
} from './files.ts'
export { type DocumentLanguage, useDocumentLanguage, withDocumentLanguage, withQuery } from './language.ts'
export { makeDocumentPdf } from './pdf.ts'
export { usePagePreview } from './preview.ts'
export { downloadBackup, downloadFile, printDocument } from './print.ts'
export { usePrinting } from './printing.ts'
export { SharePdfPanel } from './SharePdfPanel.tsx'
export { ShareNowButton, useDocumentShare } from './share.tsx'
