import type { DeleteBlocker } from '../../../contract/corrections.ts'
import type { Reversal } from '../../books/ledger.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readLeftToPay } from '../../money/left-to-pay.ts'
import { undoBoxItemHandovers } from '../../stock/box-items.ts'
import { listMovedUnits } from '../../stock/moves.ts'
import { formatUnitName } from '../../stock/units.ts'
import { idOfPaymentSavedWithSaleSql } from '../bill-sql.ts'
import {
  createReturnedLaterCheck,
  type LiveBill,
  listBillBlockers,
  type ReverseBillOptions,
  readLiveBill,
  reverseBill,
} from '../bills.ts'

/**
 * Reverses a sale to delete or replace it. Refuses if other records depend on the sale. In the result, `reversalResult` is what the
 * journal entries of a new version need.
 */
export async function reverseSale(
  tx: Transaction,
  asker: Asker,
  id: string,
  reversal: Reversal,
  options: ReverseBillOptions = {},
) {
  const sale = await readLiveBill(tx, asker.shop, 'sale', id)
  const blockers = await listSaleBlockers(tx, asker.shop, sale, reversal.kind === 'correction')
  const reversalResult = await reverseBill(tx, asker, 'sale', sale, reversal, { ...options, blockers })
  const units = await tx.list<{ device_id: string }>(sql`
    select device_id from sale_line where shop_id = ${asker.shop} and sale_id = ${id} and device_id is not null and return_id is null`)
  await undoBoxItemHandovers(
    tx,
    asker.shop,
    units.map((line) => line.device_id),
  )
  return { ...sale, reversalResult }
}

export async function listSaleBlockers(
  tx: Transaction,
  shop: string,
  sale: LiveBill,
  isForEdit = false,
): Promise<DeleteBlocker[]> {
  const isUnpaid = (await readLeftToPay(tx, shop, sale.id)) > 0
  const saleBlockers = await tx.list<DeleteBlocker>(sql`
    select 'has_installments' as code, null as ref, null::float8 as amount, '/installments/' || id as "to"
    from installment_plan where shop_id = ${shop} and sale_id = ${sale.id} and cancelled_at is null and ${isUnpaid}
    union all
    -- Payments that were saved with the sale are documents of their own, and must be deleted first. An edit corrects the advance.
    select 'later_payment', payment.no,
      rupees(amount_paisa), '/payments?id=' || payment.id
    from sale join payment on payment.shop_id = sale.shop_id and (
      payment.id = ${idOfPaymentSavedWithSaleSql('change_payment_id')} or payment.id = ${idOfPaymentSavedWithSaleSql('advance_payment_id')} and not ${isForEdit}
    )
    where sale.shop_id = ${shop} and sale.id = ${sale.id}`)
  const wasReturnedLater = await createReturnedLaterCheck(tx, shop, 'sale', sale.id)
  const unitBlockers = (await listMovedUnits(tx, shop, sale.id))
    .filter(({ later_move }) => later_move)
    // Returned units don't prevent an edit. For a deletion, `listBillBlockers` already lists their return.
    .filter((move) => !wasReturnedLater(move) || (!isForEdit && move.later_move?.type !== 'sale_return'))
    .map(
      ({ unit }): DeleteBlocker => ({
        code: 'moved_after_sale',
        phone: formatUnitName(unit),
        to: `/stock/${unit.id}`,
      }),
    )
  return [...(await listBillBlockers(tx, shop, 'sale', sale, isForEdit)), ...saleBlockers, ...unitBlockers]
}
