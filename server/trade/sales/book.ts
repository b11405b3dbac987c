import { randomUUID } from 'node:crypto'
import { toRupeesOrNull } from '../../../contract/money.ts'
import { savePlannedMoves } from '../../accessories/moves.ts'
import { type Line, postEntry } from '../../books/ledger.ts'
import type { Transaction } from '../../core/database/database.ts'
import { nextNumber } from '../../core/document-numbers.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { handOverBoxItems } from '../../stock/box-items.ts'
import { recordUnitEvents } from '../../stock/moves.ts'
import { recordSkippedChecks } from '../../stock/skipped-checks.ts'
import type { BookedBill } from '../after-bills.ts'
import { accountOfBill } from '../bills.ts'
import { carriedGoods } from '../carried-returns.ts'
import { goodsLines, saleEntry } from '../entries.ts'
import { type CheckedSale, checkSale, type NewSale, type SaleOptions } from './check.ts'
import { boxItemsOf, isUnchecked, saveSale } from './save.ts'

export async function nextSaleNumber(tx: Transaction, shop: string) {
  const { invoice_prefix } = await readShopSettings(tx, shop)
  return nextNumber(tx, shop, 'invoice', invoice_prefix.toUpperCase() || 'INV')
}

/** Books a sale with its goods, its money and the customer's khata. Every sale is booked here. */
export async function bookSale(
  tx: Transaction,
  asker: Asker,
  request: NewSale,
  options: SaleOptions = {},
): Promise<BookedBill> {
  const sale = await checkSale(tx, asker, request, options)
  const named = options.document ?? { id: randomUUID(), no: await nextSaleNumber(tx, asker.shop) }
  const { day, party, totals, paid } = sale
  const cause = { document: { type: 'invoice', ...named }, day, party } as const

  const handed = await handOver(tx, asker, sale, cause)
  const goods = [...handed, ...carriedGoods('out', options.replaces?.carried)]
  const cash = await accountOfBill(tx, asker, paid, request, options)
  const replaces = options.replaces?.books
  await postEntry(
    tx,
    asker,
    { type: 'invoice', ...cause, replaces },
    saleEntry({ party, cash, goods, totals, paid }),
  )
  return saveSale(tx, asker, sale, { ...cause.document, cash }, options)
}

interface Cause {
  document: { type: 'invoice'; id: string; no: string }
  day: string
  party: string | null
}

/** Takes the goods out of stock. Returns the journal lines. */
async function handOver(
  tx: Transaction,
  asker: Asker,
  { units: lines, pieces, approved, request, edited }: CheckedSale,
  cause: Cause,
): Promise<Line[]> {
  await recordUnitEvents(
    tx,
    asker,
    lines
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
          approved_by: approved.ofRevision?.name,
        },
      })),
  )
  await recordUnitEvents(
    tx,
    asker,
    lines.map((line) => ({
      ...cause,
      unit: line.unit,
      type: 'sold',
      // Save a changed asking price with the event, so that deleting the sale restores the old price.
      changes: line.asking_paisa === line.unit.asking_paisa ? {} : { asking_paisa: line.asking_paisa },
      amount_paisa: line.price_paisa,
      data: {
        reason: isUnchecked(line) ? request.override_reason : undefined,
        approved_by: approved.ofBill?.name,
      },
    })),
  )
  // An edit with the same reason doesn't record the skipped ID check again.
  const passed = edited?.override_reason === request.override_reason ? edited?.lines : []
  const unchecked = lines.flatMap((line) =>
    isUnchecked(line) && !passed?.some((sold) => sold.device_id === line.device_id) ? line.device_id : [],
  )
  if (unchecked.length) await recordSkippedChecks(tx, asker, unchecked, request.override_reason!)
  await handOverBoxItems(
    tx,
    asker.shop,
    lines.map((line) => ({ id: line.unit.id, round: line.unit.round, ...boxItemsOf(line) })),
  )
  const moved = await savePlannedMoves(tx, asker, { ...cause, reason: 'sale' }, pieces)
  const units = lines.map(({ unit }) => unit)
  return goodsLines('out', units, moved)
}
