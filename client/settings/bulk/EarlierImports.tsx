/*
 * Shows past imports and lets the user take one back after a confirmation. A tap on a row's undo
 * button stores that record, which opens the dialog and supplies the id for the undo request.
 * After a successful undo, the reasons in the answer's `kept` appear in a notice above the list.
 * Each row decides from the record's own flags whether it is voided and whether it offers the
 * button.
 */
import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import type { BulkImportRecord, BulkImportResult, BulkUndoResult } from '../../../contract/bulk.ts'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDateTime, formatNumber } from '../../foundation/format/index.ts'
import {
  CardList,
  DotSeparated,
  IconButton,
  ListRow,
  LoadState,
  Notice,
  Section,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists earlier imports. The user can undo one that was wrong. */
export function EarlierImports({ lang }: { lang: DocumentLanguage }) {
  const { data: imports, error, refetch } = useShopQuery('/api/v1/bulk/imports')
  // Undefined means that the dialog is closed. The `!` in the undo path relies on this: the
  // request starts from the dialog's confirmation, and the dialog is open only while a record is
  // set.
  const [importToUndo, setImportToUndo] = useState<BulkImportRecord>()
  // Outlives the dialog, so the notice stays until the next successful undo replaces it.
  const [undoResult, setUndoResult] = useState<BulkUndoResult>()
  const undoImport = useShopMutation(
    'POST',
    () => `/api/v1/bulk/imports/${importToUndo!.id}/undo?lang=${lang}`,
    {
      // The server undoes an import row by row. For two thousand rows, this takes long.
      timeout: 30 * 60_000,
    },
  )
  // Renders nothing for an empty list, and nothing while the first load has neither data nor an
  // error. So `LoadState` below is reached only with an error. The check must stay below the
  // hooks, because React needs the same hooks on each render.
  if (imports ? !imports.length : !error) return null
  return (
    <Section title="bulk.history" help="more.bulk.history">
      {undoResult && undoResult.kept.length > 0 && (
        <Notice tone="receivable" title="bulk.someStays">
          <ul className="max-h-60 list-disc space-y-1 overflow-y-auto ps-5">
            {[...new Set(undoResult.kept)].map((reason) => (
              <li key={reason}>{reason}</li>
            ))}
          </ul>
        </Notice>
      )}
      {imports ? (
        <CardList>
          {imports.map((record) => (
            <ImportRow key={record.id} record={record} onUndo={() => setImportToUndo(record)} />
          ))}
        </CardList>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
      <ConfirmDelete
        open={importToUndo !== undefined}
        onClose={() => setImportToUndo(undefined)}
        title="bulk.takeBack"
        name={importToUndo?.file_name}
        hint="bulk.takeBackHint"
        onConfirm={async () => setUndoResult(await undoImport.mutateAsync())}
      />
    </Section>
  )
}

function ImportRow({ record, onUndo }: { record: BulkImportRecord; onUndo: () => void }) {
  const { pick } = useUiLanguage()
  const describeCreatedRecords = useCreatedRecordsText()
  const { kind, file_name, at, by, created, rows_ok, is_cut_off, taken_back_at, can_take_back } = record
  // A record can have a `taken_back_at` and still allow another undo. It then keeps its button and
  // isn't voided.
  const isFullyUndone = taken_back_at !== null && !can_take_back
  return (
    <ListRow
      wrap
      voided={isFullyUndone}
      title={<DotSeparated>{[pick(`bulk.kind.${kind}`), file_name]}</DotSeparated>}
      sub={
        <>
          <DotSeparated>
            {[
              formatDateTime(at),
              by,
              describeCreatedRecords(created) || `${formatNumber(rows_ok)} ${pick('bulk.rows')}`,
              taken_back_at && `${pick('bulk.takenBack')} \u2068${formatDateTime(taken_back_at)}\u2069`,
            ]}
          </DotSeparated>
          {is_cut_off && <Text text="bulk.cutOff" size="sm" tone="payable" />}
        </>
      }
      actions={
        can_take_back && (
          <IconButton icon={<Undo2 size={17} />} label="bulk.takeBack" tone="text-payable" onClick={onUndo} />
        )
      }
    />
  )
}

/** Returns a function that describes how many records of each kind were created. */
export function useCreatedRecordsText() {
  const { pick } = useUiLanguage()
  // Zero counts are dropped: 12 devices, 1 purchase and 0 parties give "12 phones · 1 purchase
  // bill". If no count is above zero, the result is an empty string, and `ImportRow` shows the
  // number of rows instead.
  return (created: BulkImportResult['created']) =>
    (Object.keys(created) as (keyof typeof created)[])
      .filter((name) => created[name] > 0)
      .map((name) => `${formatNumber(created[name])} ${pick(`bulk.created.${name}`, created[name])}`)
      .join(' · ')
}
