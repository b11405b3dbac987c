import { randomUUID } from 'node:crypto'
import { toRupeesOrNull } from '../../../contract/money.ts'
import { savePlannedMoves } from '../../accessories/moves.ts'
import { type JournalLine, postEntry } from '../../books/ledger.ts'
import type { Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { handOverBoxItems } from '../../stock/box-items.ts'
import { recordUnitEvents } from '../../stock/moves.ts'
import { recordSkippedIdChecks } from '../../stock/skipped-checks.ts'
import type { BookedBill } from '../after-bills.ts'
import { chooseCashAccount } from '../bills.ts'
import { carriedGoodsLines } from '../carried-returns.ts'
import { goodsEntryLines, saleEntryLines } from '../entries.ts'
import { type CheckedSale, checkSale, type NewSale, type SaleOptions } from './check.ts'
import { isIdCheckSkipped, saveSale, splitBoxItems } from './save.ts'

export async function nextSaleNumber(tx: Transaction, shop: string) {
  const { invoice_prefix } = await readShopSettings(tx, shop)
  return allocateDocumentNumber(tx, shop, 'invoice', invoice_prefix.toUpperCase() || 'INV')
}

/** Books a sale with its goods, its money and the customer's khata. Every sale is booked here. */
export async function bookSale(
  tx: Transaction,
  asker: Asker,
  request: NewSale,
  options: SaleOptions = {},
): Promise<BookedBill> {
  const sale = await checkSale(tx, asker, request, options)
  const idAndNumber = options.document ?? { id: randomUUID(), no: await nextSaleNumber(tx, asker.shop) }
  const { day, party, totals, paid } = sale
  const cause = { document: { type: 'invoice', ...idAndNumber }, day, party } as const

  const soldGoods = await removeGoodsFromStock(tx, asker, sale, cause)
  const goods = [...soldGoods, ...carriedGoodsLines('out', options.replaces?.carried)]
  const cash = await chooseCashAccount(tx, asker, paid, request, options)
  const replacedBooks = options.replaces?.books
  await postEntry(
    tx,
    asker,
    { type: 'invoice', ...cause, replaces: replacedBooks },
    saleEntryLines({ party, cash, goods, totals, paid }),
  )
  return saveSale(tx, asker, sale, { ...cause.document, cash }, options)
}

interface Cause {
  document: { type: 'invoice'; id: string; no: string }
  day: string
  party: string | null
}

/** Takes the goods out of stock. Returns the journal lines. */
async function removeGoodsFromStock(
  tx: Transaction,
  asker: Asker,
  { units: unitLines, plannedMoves, approvals, request, edited: previousSale }: CheckedSale,
  cause: Cause,
): Promise<JournalLine[]> {
  await recordUnitEvents(
    tx,
    asker,
    unitLines
      .filter(({ unit, asking_paisa }) => asking_paisa !== unit.asking_paisa)
      .map(({ unit, asking_paisa, asking_reason: reason }) => ({
        ...cause,
        unit,
        type: 'price_changed',
        data: {
          from: toRupeesOrNull(unit.asking_paisa),
          to: toRupeesOrNull(asking_paisa),
          source: 'checkout',
          reason,
          approved_by: approvals.revisionApprover?.name,
        },
      })),
  )
  await recordUnitEvents(
    tx,
    asker,
    unitLines.map((line) => ({
      ...cause,
      unit: line.unit,
      type: 'sold',
      // Save a changed asking price with the event, so that deleting the sale restores the old price.
      changes: line.asking_paisa === line.unit.asking_paisa ? {} : { asking_paisa: line.asking_paisa },
      amount_paisa: line.price_paisa,
      data: {
        reason: isIdCheckSkipped(line) ? request.override_reason : undefined,
        approved_by: approvals.billApprover?.name,
      },
    })),
  )
  // An edit with the same reason doesn't record the skipped ID check again.
  const recordedLines = previousSale?.override_reason === request.override_reason ? previousSale?.lines : []
  const uncheckedUnitIds = unitLines.flatMap((line) =>
    isIdCheckSkipped(line) &&
    !recordedLines?.some((recordedLine) => recordedLine.device_id === line.device_id)
      ? line.device_id
      : [],
  )
  if (uncheckedUnitIds.length)
    await recordSkippedIdChecks(tx, asker, uncheckedUnitIds, request.override_reason!)
  await handOverBoxItems(
    tx,
    asker.shop,
    unitLines.map((line) => ({ id: line.unit.id, round: line.unit.round, ...splitBoxItems(line) })),
  )
  const itemMoves = await savePlannedMoves(tx, asker, { ...cause, reason: 'sale' }, plannedMoves)
  const units = unitLines.map(({ unit }) => unit)
  return goodsEntryLines('out', units, itemMoves)
}
