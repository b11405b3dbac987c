import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { VoidableKind } from '../../../contract/corrections.ts'
import { useIsMounted } from '../connection/entries.ts'
import { queryString, refreshShopData } from '../connection/queries.ts'
import { ApiError } from '../connection/requests.ts'
import { useShopMutation } from '../connection/shopMutation.ts'
import { BottomSheet, Button, Form, SaveButton, Text, TextField, useReason } from '../kit/index.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { ChangePreviewPanel } from './ChangePreviewPanel.tsx'
import { DeleteBlockers } from './DeleteBlockers.tsx'
import { DeleteWarning } from './DeleteWarning.tsx'
import { IconAction } from './IconAction.tsx'
import { useUncachedQuery } from './uncachedQuery.ts'
import { voidRoutes } from './voidRoutes.ts'

interface Props {
  kind: VoidableKind
  id: string
  /** The document number. */
  no: string
  canDelete?: boolean
  /** The path of the edit screen, if it isn't the usual one. `null`: the document can't be edited. */
  editTo?: string | null
  /** Edits the document on the present screen instead of opening another one. */
  onEdit?: () => void
  onDone?: () => void
  /** Shows a single wide delete button with this text instead of the two icons. */
  label?: TextValue
  /** The URL that shows what the delete would change. */
  previewUrl?: `/api/v1/returns/${string}/void-preview`
}

/** The buttons to edit and delete a document. A deleted document stays, marked as voided. */
export function BillActions({ editTo, onEdit, label: wideDeleteLabel, canDelete, ...documentProps }: Props) {
  const navigate = useNavigate()
  const [isDeleting, setDeleting] = useState(false)
  const editRoute =
    editTo === undefined ? voidRoutes[documentProps.kind].editPath?.(documentProps.id) : editTo
  const startEdit = onEdit ?? (editRoute && (() => navigate(editRoute)))
  return (
    <div data-testid={`bill-actions-${documentProps.no}`} className="flex shrink-0 items-center gap-1">
      {wideDeleteLabel && (
        <Button
          type="button"
          variant="quietDanger"
          size="md"
          full
          text={wideDeleteLabel}
          data-testid="bill-delete"
          onClick={() => setDeleting(true)}
        />
      )}
      {!wideDeleteLabel && startEdit && (
        <IconAction action="edit" label="bill.edit" testid="bill-edit" onClick={startEdit} />
      )}
      {!wideDeleteLabel && canDelete && (
        <IconAction
          action="delete"
          label="bill.delete"
          testid="bill-delete"
          onClick={() => setDeleting(true)}
        />
      )}
      {isDeleting && <DeleteDocumentSheet {...documentProps} onClose={() => setDeleting(false)} />}
    </div>
  )
}

export const isPreviewStale = (error: unknown) => error instanceof ApiError && error.code === 'preview_stale'

/** Whether the error says that the record has changed since the user opened it. */
export const isStaleRecordError = (error: unknown) =>
  isPreviewStale(error) || (error instanceof ApiError && error.code === 'already_replaced')

interface SheetProps extends Pick<Props, 'kind' | 'id' | 'no' | 'onDone' | 'previewUrl'> {
  /** True if the sheet was opened on the document's own page. Its title then doesn't need the document number. */
  isOnOwnPage?: boolean
  onClose: () => void
}

export function DeleteDocumentSheet({ kind, id, no, onDone, previewUrl, isOnOwnPage, onClose }: SheetProps) {
  const { pick } = useUiLanguage()
  const { reason, isMissing: isReasonMissing, field: reasonFieldProps } = useReason()
  const [hasRecordChanged, setHasRecordChanged] = useState(false)
  const previewQuery = useUncachedQuery({ url: previewUrl, key: id })
  // With this token, the server can refuse the delete if the preview on the screen is outdated. Only returns have a preview.
  const previewTokenQuery = () => queryString({ preview_token: previewQuery.data?.token }) as ''
  const deleteMutation = useShopMutation(
    'POST',
    () => `${voidRoutes[kind].deletePath(id)}${previewTokenQuery()}`,
  )
  const isMounted = useIsMounted()

  const deleteDocument = async () => {
    try {
      await deleteMutation.mutateAsync({ reason })
      // The user may have closed this sheet while the document was being deleted. Don't close another sheet that is open now.
      if (isMounted.current) onClose()
      onDone?.()
    } catch (error) {
      // If somebody has edited the document, refresh the page, which then shows the edited document.
      if (isStaleRecordError(error)) void refreshShopData()
      if (!isPreviewStale(error)) return
      setHasRecordChanged(true)
      previewQuery.refetch()
    }
  }
  return (
    <BottomSheet
      open
      onClose={onClose}
      title={isOnOwnPage ? 'common.void' : { en: `${pick('bill.delete')} · ${no}` }}
    >
      <Form onSubmit={deleteDocument}>
        <DeleteBlockers kind={kind} id={id} onGo={onClose} />
        {previewUrl && (
          <ChangePreviewPanel
            pv={previewQuery.data}
            loading={previewQuery.loading}
            error={previewQuery.error}
            changed={hasRecordChanged}
          />
        )}
        <DeleteWarning kind={kind} />
        <TextField
          {...reasonFieldProps}
          help="void"
          placeholder={pick('bill.reasonPh')}
          autoFocus
          maxLength={300}
        />
        <Text text="bill.kept" size="sm" tone="muted" />
        <SaveButton
          mutation={{
            isPending: deleteMutation.isPending,
            error: isPreviewStale(deleteMutation.error) ? null : deleteMutation.error,
          }}
          variant="danger"
          text={isOnOwnPage ? 'common.confirm' : 'bill.deleteConfirm'}
          data-testid="bill-delete-confirm"
          disabled={isReasonMissing}
        />
      </Form>
    </BottomSheet>
  )
}
