export {
  BillActions,
  DeleteDocumentSheet,
  isPreviewStale,
  isStaleRecordError,
} from './BillActions.tsx'
export { ChangePreviewPanel } from './ChangePreviewPanel.tsx'
export { ConfirmDelete } from './ConfirmDelete.tsx'
export { blockerText, DeleteBlockers, RefusalBlockers } from './DeleteBlockers.tsx'
export { DeleteWarning } from './DeleteWarning.tsx'
export { IconAction } from './IconAction.tsx'
export { PaymentEditSheet } from './PaymentEditSheet.tsx'
export { RowActions } from './RowActions.tsx'
export { useUncachedQuery } from './uncachedQuery.ts'
