import type { UseMutationResult } from '@tanstack/react-query'
import type { Dispatch, SetStateAction } from 'react'
import type { Direction, LendingEntry } from '../../../contract/money/payments.ts'
import type { Party } from '../../../contract/parties.ts'
import { type Entry, postEntry } from '../../foundation/connection/entries.ts'
import { apiPatch } from '../../foundation/connection/requests.ts'
import { PaymentEditSheet } from '../../foundation/corrections/index.ts'
import { BottomSheet } from '../../foundation/kit/index.ts'
import { PaymentForm } from '../payments/PaymentForm.tsx'
import { LendingDateSheet, VoidLendingSheet } from './LendingCorrections.tsx'

export type LendingSheet =
  | { name: 'money'; direction: Direction; amount?: number }
  | { name: 'date' | 'edit' | 'void'; entry: LendingEntry }

interface Props {
  party: Party
  /** The open sheet. */
  sheet: LendingSheet | undefined
  setSheet: Dispatch<SetStateAction<LendingSheet | undefined>>
  taskMutation: UseMutationResult<unknown, Error, () => Promise<unknown>>
}

/** The sheets that enter, change and cancel the len-den of a party. */
export function LendingSheets({ party, sheet, setSheet, taskMutation }: Props) {
  const closeSheet = () => setSheet(undefined)
  /** Closes this sheet or opens the next one, unless the user has already opened another. */
  const replaceSheet = (next?: LendingSheet) =>
    setSheet((latestSheet) => (latestSheet === sheet ? next : latestSheet))

  const saveDate = (entry: LendingEntry, date: string) =>
    taskMutation.mutate(async () => {
      await apiPatch(`/api/v1/payments/${entry.id}/due-date`, { due_date: date || null })
      replaceSheet()
    })
  const voidEntry = (
    { id, direction, amount }: LendingEntry,
    reason: string,
    formEntry: Entry,
    willReenterReversed: boolean,
  ) =>
    taskMutation.mutate(async () => {
      await postEntry(formEntry, `/api/v1/payments/${id}/void`, { reason })
      replaceSheet(
        willReenterReversed
          ? { name: 'money', direction: direction === 'in' ? 'out' : 'in', amount }
          : undefined,
      )
    })

  return (
    <>
      {sheet?.name === 'money' && (
        <BottomSheet
          open
          onClose={closeSheet}
          title={sheet.direction === 'in' ? 'lending.take' : 'lending.give'}
        >
          <PaymentForm
            party={party}
            direction={sheet.direction}
            isLending
            amount={sheet.amount}
            onDone={closeSheet}
          />
        </BottomSheet>
      )}
      {sheet?.name === 'date' && (
        <LendingDateSheet
          entry={sheet.entry}
          saveMutation={taskMutation}
          onSave={(date) => saveDate(sheet.entry, date)}
          onClose={closeSheet}
        />
      )}
      {sheet?.name === 'void' && (
        <VoidLendingSheet
          entry={sheet.entry}
          saveMutation={taskMutation}
          onVoid={(...voidArguments) => voidEntry(sheet.entry, ...voidArguments)}
          onClose={closeSheet}
        />
      )}
      <PaymentEditSheet
        p={sheet?.name === 'edit' ? { ...sheet.entry, purpose: 'lending' } : null}
        onClose={closeSheet}
      />
    </>
  )
}
