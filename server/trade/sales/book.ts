import { randomUUID } from 'node:crypto'
import { toRupeesOrNull } from '../../../contract/money.ts'
import { savePlannedMoves } from '../../accessories/moves.ts'
import { type JournalLine, postEntry } from '../../books/ledger.ts'
import type { Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { handOverBoxItems } from '../../stock/box-items.ts'
import { applyUnitEvents } from '../../stock/moves.ts'
import { recordSkippedIdChecks } from '../../stock/skipped-checks.ts'
import type { BookedBill } from '../after-bills.ts'
import { chooseCashAccount } from '../bills.ts'
import { carriedGoodsEntryLines } from '../carried-returns.ts'
import { goodsEntryLines, saleEntryLines } from '../entries.ts'
import { type CheckedSale, checkSale, type NewSale, type SaleOptions } from './check.ts'
import { isIdCheckSkipped, saveSale, splitBoxItems } from './save.ts'

export async function allocateSaleNumber(tx: Transaction, shop: string) {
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
  const idAndNumber = options.document ?? { id: randomUUID(), no: await allocateSaleNumber(tx, asker.shop) }
  const { day, party, totals, paid } = sale
  const documentAndParty = { document: { type: 'invoice', ...idAndNumber }, day, party } as const

  const soldGoods = await removeGoodsFromStock(tx, asker, sale, documentAndParty)
  const goodsLines = [...soldGoods, ...carriedGoodsEntryLines('out', options.replacedBill?.carriedReturns)]
  const cashAccountId = await chooseCashAccount(tx, asker, paid, request, options)
  const reversalResult = options.replacedBill?.reversalResult
  await postEntry(
    tx,
    asker,
    { type: 'invoice', ...documentAndParty, replaces: reversalResult },
    saleEntryLines({ party, cashAccountId, goodsLines, totals, paid }),
  )
  return saveSale(tx, asker, sale, { ...documentAndParty.document, cashAccountId }, options)
}

interface DocumentAndParty {
  document: { type: 'invoice'; id: string; no: string }
  day: string
  party: string | null
}

/** Takes the goods out of stock. Returns the journal lines. */
async function removeGoodsFromStock(
  tx: Transaction,
  asker: Asker,
  { units: unitLines, plannedMoves: movePlan, approvals, request, edited: previousSale }: CheckedSale,
  documentAndParty: DocumentAndParty,
): Promise<JournalLine[]> {
  await applyUnitEvents(
    tx,
    asker,
    unitLines
      .filter(({ unit, asking_paisa }) => asking_paisa !== unit.asking_paisa)
      .map(({ unit, asking_paisa, asking_reason: reason }) => ({
        ...documentAndParty,
        unit,
        type: 'price_changed',
        isRepeated: previousSale?.lines.some(
          ({ device_id, terms }) => device_id === unit.id && terms.min_price_paisa === asking_paisa,
        ),
        data: {
          from: toRupeesOrNull(unit.asking_paisa),
          to: toRupeesOrNull(asking_paisa),
          source: 'checkout',
          reason,
          approved_by: approvals.askingPriceApprover?.name,
        },
      })),
  )
  await applyUnitEvents(
    tx,
    asker,
    unitLines.map((line) => ({
      ...documentAndParty,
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
  const linesRecordedBeforeEdit =
    previousSale?.override_reason === request.override_reason ? previousSale?.lines : []
  const uncheckedUnits = unitLines.flatMap((line) =>
    isIdCheckSkipped(line) &&
    !linesRecordedBeforeEdit?.some((recordedLine) => recordedLine.device_id === line.device_id)
      ? line.unit
      : [],
  )
  if (uncheckedUnits.length) await recordSkippedIdChecks(tx, asker, uncheckedUnits, request.override_reason!)
  await handOverBoxItems(
    tx,
    asker.shop,
    unitLines.map((line) => ({ id: line.unit.id, round: line.unit.round, ...splitBoxItems(line) })),
  )
  const itemMoves = await savePlannedMoves(tx, asker, { ...documentAndParty, reason: 'sale' }, movePlan)
  const units = unitLines.map(({ unit }) => unit)
  return goodsEntryLines('out', units, itemMoves)
}
