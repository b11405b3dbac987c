import { useState } from 'react'
import type { LendingEntry } from '../../../contract/money/payments.ts'
import { type Entry, useEntry } from '../../foundation/connection/entries.ts'
import { DeleteWarning } from '../../foundation/corrections/index.ts'
import {
  BottomSheet,
  Button,
  DateField,
  ErrorNote,
  Form,
  type MutationState,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../../foundation/kit/index.ts'
import { directionLabel, EntryNumberAndDate, LendingAmount } from './LendingEntries.tsx'

interface Props {
  entry: LendingEntry
  saveMutation: MutationState
  onClose: () => void
}

/** Changes the day on which the money of a len-den is due. An empty field means that no day was agreed. */
export function LendingDateSheet({
  entry,
  saveMutation,
  onSave,
  onClose,
}: Props & { onSave: (date: string) => void }) {
  const [date, setDate] = useState(entry.due_date ?? '')
  return (
    <BottomSheet open onClose={onClose} title="lending.changeDate">
      <Form onSubmit={() => onSave(date)}>
        <DateField label="lending.dueDate" help="lending.dueDate" value={date} onChange={setDate} />
        <SaveButton mutation={saveMutation} text="lending.saveDate" />
      </Form>
    </BottomSheet>
  )
}

interface VoidProps extends Props {
  /** `willReenterReversed`: the user will enter the amount again, in the other direction. */
  onVoid: (reason: string, formEntry: Entry, willReenterReversed: boolean) => void
}

/** Voids a len-den entry with a reason. The first button also opens the form for the same amount in the other direction. */
export function VoidLendingSheet({ entry, saveMutation, onVoid, onClose }: VoidProps) {
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason()
  const formEntry = useEntry()
  const buttonProps = {
    type: 'button',
    full: true,
    loading: saveMutation.isPending,
    disabled: isReasonMissing,
  } as const
  return (
    <BottomSheet open onClose={onClose} title="lending.cancelTitle">
      <div className="space-y-4">
        <div className="flex items-center gap-3 rounded-card border border-line bg-ground px-4 py-3">
          <div className="min-w-0 flex-1">
            <Text text={directionLabel(entry)} bold />
            <p className="mt-1 text-xs text-muted">
              <EntryNumberAndDate entry={entry} />
            </p>
          </div>
          <LendingAmount entry={entry} />
        </div>
        <DeleteWarning kind="lending" />
        <Text text="lending.cancelHint" size="sm" tone="muted" />
        <TextField {...reasonField} help="lending.cancel" />
        <ErrorNote error={saveMutation.error} />
        <div className="space-y-2">
          <Button
            {...buttonProps}
            text={entry.direction === 'in' ? 'lending.cancelAsGive' : 'lending.cancelAsTake'}
            onClick={() => onVoid(reason, formEntry, true)}
          />
          <Button
            {...buttonProps}
            variant="secondary"
            text="lending.cancelOnly"
            onClick={() => onVoid(reason, formEntry, false)}
          />
        </div>
      </div>
    </BottomSheet>
  )
}
