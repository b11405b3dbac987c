import type { BulkUndoResult } from '../../contract/bulk.ts'
import { deleteOpeningItem } from '../accessories/edits.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { voidExpense } from '../money/expenses.ts'
import { voidOpeningBalance } from '../money/opening-balances.ts'
import { deleteParty } from '../parties/parties.ts'
import { deleteOpeningUnit } from '../stock/changes/write-offs.ts'
import { voidPurchase } from '../trade/purchases/purchases.ts'
import { voidSale } from '../trade/sales/sales.ts'
import { type Chunk, type CreatedRecord, findProgress, processInChunks, singleRowStep } from './chunks.ts'
import { Row } from './row.ts'

/** Undoes the import of a wrong sheet. Records that were used since the import stay. */
export const undoImport = defineRoutes((on) => {
  on.post(
    '/bulk/imports/:id/undo',
    { who: ownerOrManager, needsMuchMemory: true, idempotent: true, ownTransactions: true },
    undoRecords,
  )
})

interface UndoContext {
  tx: Transaction
  asker: Asker
  id: string
  reason: string
  imported_at: Date
}

const undoByKind: Record<CreatedRecord['kind'], (context: UndoContext) => Promise<unknown>> = {
  party: deleteImportedParty,
  // Keep this party, because it existed before the import.
  known_party: async () => {},
  opening_balance: voidImportedBalance,
  item: ({ tx, asker, ...item }) => deleteOpeningItem(tx, asker, item),
  device: deleteImportedUnit,
  purchase: ({ tx, asker, ...bill }) => voidPurchase(tx, asker, bill),
  sale: ({ tx, asker, ...bill }) => voidSale(tx, asker, bill),
  expense: ({ tx, asker, ...expense }) => voidExpense(tx, asker, expense),
}

/** Deletes a phone that was imported as old stock, unless a user has deleted it and entered it again since the import. */
async function deleteImportedUnit({ tx, asker, imported_at, ...device }: UndoContext) {
  const wasEnteredAgain = await tx.find(sql`
    select from device join device_event arrival on (arrival.shop_id, device_id, seq) = (device.shop_id, device.id, device.round)
    where device.shop_id = ${asker.shop} and device.id = ${device.id} and source_type = 'opening_stock' and arrival.at > ${imported_at}`)
  if (!wasEnteredAgain) await deleteOpeningUnit(tx, asker, device)
}

/** Refuses to remove an opening balance if the party has paid or received money since. */
async function voidImportedBalance({ tx, asker, ...balance }: UndoContext) {
  const partyWithPayment = await tx.find<{ name: string }>(sql`
    select name from opening_balance opening join party on party.shop_id = opening.shop_id and party.id = party_id
    where opening.shop_id = ${asker.shop} and opening.id = ${balance.id} and opening.voided_at is null and exists (
      select from payment where payment.shop_id = party.shop_id and payment.party_id = party.id
        and payment.voided_at is null and payment.created_at > opening.created_at)`)
  if (partyWithPayment) throw new Refusal('party_dealt_with', partyWithPayment)
  await voidOpeningBalance(tx, asker, balance)
}

/** Deletes a party that the import has created. Refuses if the shop has dealt with the party, even if no money has moved yet. */
async function deleteImportedParty({ tx, asker, id }: UndoContext) {
  const isUsedInSql = (table: string, column = 'party_id') =>
    sql`exists (select from ${rawSql(table)} record where record.shop_id = party.shop_id and record.${rawSql(column)} = party.id)`
  const usedParty = await tx.find<{ name: string }>(sql`
    select name from party where shop_id = ${asker.shop} and id = ${id} and (
      exists (select from journal_entry entry where entry.shop_id = party.shop_id and party_id = party.id and not reversed)
      or ${isUsedInSql('loan')} or ${isUsedInSql('device', 'reserved_party_id')} or ${isUsedInSql('item_reservation')}
      or ${isUsedInSql('repair_job')} or ${isUsedInSql('lab_trip', 'lab_party_id')})`)
  if (usedParty) throw new Refusal('party_dealt_with', usedParty)
  await deleteParty(tx, asker, { id })
}

/** True if somebody has already deleted the record himself. */
const isAlreadyDeleted = (error: unknown) =>
  error instanceof Refusal && ['already_voided', 'not_found'].includes(error.body.code)

interface SavedRecord extends CreatedRecord {
  position: string
}

/**
 * Undoes all records of an import. Each record is treated as a row of a sheet: if it can't be undone, `processInChunks` rolls back
 * only this record, and collects the reason.
 */
async function undoRecords(
  database: Database,
  asker: Asker,
  { id, lang }: RequestTo<'POST /bulk/imports/:id/undo'>,
): Promise<BulkUndoResult> {
  if (findProgress(asker.shop)) throw new Refusal('in_progress')
  // Send no messages about the bills that are undone.
  asker.isImporting = true
  const { file_name, imported_at, records } = await database.transaction(async (tx) => {
    // Mark an import that was cut off as complete: it can't be continued any more, because its records are being removed.
    const importRow = await tx.read<{ file_name: string; imported_at: Date }>(sql`
      update bulk_import set is_complete = true, run_id = null where shop_id = ${asker.shop} and id = ${id} returning file_name, at as imported_at`)
    await logActivity(tx, asker, { action: 'delete', entity: 'bulk_import', ref: importRow.file_name })
    // Remove the last record first, for example a sale before its customer.
    const records = await tx.list<SavedRecord>(sql`
      select position::text, kind, record_id as id from bulk_import_record
      where shop_id = ${asker.shop} and import_id = ${id} order by bulk_import_record.position desc`)
    return { ...importRow, records }
  })

  const recordsByRow = new Map<Row, SavedRecord[]>()
  for (const [index, record] of records.entries()) {
    // A person and his opening balance are removed together, or both stay.
    const hasOpeningBalance = record.kind.endsWith('party') && records[index - 1]?.kind === 'opening_balance'
    if (hasOpeningBalance) [...recordsByRow.values()].at(-1)!.push(record)
    else recordsByRow.set(new Row(index, {}, [], {}), [record])
  }
  const context = { reason: `Import ${file_name}`, imported_at }
  const steps = [...recordsByRow].map(([row, rowRecords]) =>
    singleRowStep(row, async ({ tx, asker }) => {
      for (const { kind, id } of rowRecords)
        await undoByKind[kind]({ tx, asker, id, ...context }).catch((error) => {
          if (!isAlreadyDeleted(error)) throw error
        })
    }),
  )

  const answer: BulkUndoResult = { taken_back: 0, kept: [] }
  const finishChunk = async ({ tx }: Chunk, rows: Row[], isLast: boolean) => {
    const undoneRecords = rows.filter((row) => row.isValid).flatMap((row) => recordsByRow.get(row)!)
    await tx.run(sql`
      delete from bulk_import_record
      where shop_id = ${asker.shop} and import_id = ${id} and position = any(${undoneRecords.map(({ position }) => position)}::bigint[])`)
    if (!isLast) return
    const [undoneRows, remainingRows] = [true, false].map((isValid) =>
      [...recordsByRow.keys()].filter((row) => row.isValid === isValid),
    )
    answer.taken_back = undoneRows!.length
    answer.kept = remainingRows!.flatMap(({ messages }) => messages.map((message) => message[lang]))
    if (answer.taken_back)
      await tx.run(
        sql`update bulk_import set taken_back_at = ${asker.at} where shop_id = ${asker.shop} and id = ${id}`,
      )
    await asker.saveAnswer?.(tx, answer)
  }
  const options = { create_catalogue: false, allow_below_cost: false, skip_errors: true }
  await processInChunks(database, { asker, options, steps, finishChunk })
  return answer
}
