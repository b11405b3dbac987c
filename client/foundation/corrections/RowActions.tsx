import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { TextValue } from '../text/translator.ts'
import { ConfirmDelete } from './ConfirmDelete.tsx'
import type { DeleteKind } from './DeleteWarning.tsx'
import { IconAction } from './IconAction.tsx'

interface Props {
  /** The path of the screen that edits the record. */
  editTo?: string
  warn?: DeleteKind
  name: ReactNode
  canDelete?: boolean
  /** Asks for a reason. */
  reason?: boolean
  title?: TextValue
  onDelete: (reason: string) => Promise<unknown>
}

/** The edit and delete buttons at the end of a list row. */
export function RowActions({
  editTo,
  warn: warningKind,
  name: recordName,
  canDelete,
  reason: asksReason,
  title,
  onDelete,
}: Props) {
  const navigate = useNavigate()
  const [isConfirming, setConfirming] = useState(false)
  return (
    <div data-testid="row-actions" className="flex shrink-0 items-center gap-1">
      {editTo && (
        <IconAction action="edit" label="del.rowEdit" testid="row-edit" onClick={() => navigate(editTo)} />
      )}
      {canDelete && (
        <IconAction
          action="delete"
          label="del.rowDelete"
          testid="row-delete"
          onClick={() => setConfirming(true)}
        />
      )}
      <ConfirmDelete
        open={isConfirming}
        onClose={() => setConfirming(false)}
        title={title}
        warn={warningKind}
        reason={asksReason}
        name={recordName}
        onConfirm={onDelete}
      />
    </div>
  )
}
