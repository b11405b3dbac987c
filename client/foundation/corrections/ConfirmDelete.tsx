import { useMutation } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { BottomSheet, Form, SaveButton, Text, TextField, useReason } from '../kit/index.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { type DeleteKind, DeleteWarning } from './DeleteWarning.tsx'

interface Props {
  open: boolean
  onClose: () => void
  title?: TextValue
  /** The name of the record that is deleted. */
  name: ReactNode
  /** Shown if there is no warning. */
  hint?: TextValue
  /** Asks for a reason. */
  reason?: boolean
  warn?: DeleteKind
  /** Deletes the record. If it throws, the sheet stays open and shows the error. */
  onConfirm: (reason: string) => Promise<unknown>
}

export const ConfirmDelete = ({ open, ...sheetProps }: Props) =>
  open ? <ConfirmSheet {...sheetProps} /> : null

function ConfirmSheet({
  onClose,
  title = 'crud.delete',
  name: recordName,
  hint = 'crud.deleteHint',
  reason: asksReason = false,
  warn: warningKind,
  onConfirm,
}: Omit<Props, 'open'>) {
  const { ur } = useUiLanguage()
  const { reason, isMissing: isReasonMissing, field: reasonFieldProps } = useReason()
  const deleteMutation = useMutation({ mutationFn: () => onConfirm(reason) })
  return (
    <BottomSheet open onClose={onClose} title={title}>
      <Form onSubmit={() => deleteMutation.mutate(undefined, { onSuccess: onClose })}>
        <div className="rounded-card border border-line bg-ground px-4 py-3 text-lg font-bold text-ink">
          <bdi className={`break-words ${ur ? 'urdu' : ''}`}>{recordName}</bdi>
        </div>
        {warningKind ? <DeleteWarning kind={warningKind} /> : <Text text={hint} tone="muted" />}
        {asksReason && (
          <TextField {...reasonFieldProps} label="crud.reason" autoFocus maxLength={undefined} />
        )}
        <SaveButton
          mutation={deleteMutation}
          variant="danger"
          text={title}
          disabled={asksReason && isReasonMissing}
        />
      </Form>
    </BottomSheet>
  )
}
