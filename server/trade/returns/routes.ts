/*
 * Defines the routes that book, preview, replace, void and read returns, and that correct their
 * reasons. A request to book, replace or void becomes a `ReturnChange`, whose `apply` does the
 * writing only when it is called. The same builders serve the preview and the save, so the token
 * from the preview matches on saving as long as neither the request nor the data behind it has
 * changed.
 */
import { logActivity } from '../../core/activity.ts'
import { setClause, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../../core/http/requests.ts'
import { billKinds } from '../bill-kinds.ts'
import { bookSaleReturn } from './from-customer.ts'
import { checkAndApplyChange, previewChange, type ReturnChange } from './preview.ts'
import { readReturnRecord } from './records.ts'
import { describeReturn, type ReplacedReturn, readLiveReturn } from './rows.ts'
import { listSoldGoods } from './sold.ts'
import { bookPurchaseReturn } from './to-seller.ts'
import { listReturnBlockers, reverseReturn } from './void.ts'

export const returns = defineRoutes((on) => {
  const staffSaveOptions = { who: shopStaff, idempotent: true } as const
  // A preview really applies the change and counts on the rollback afterwards, so a route that
  // calls `previewChange` needs `preview: true`.
  const staffPreviewOptions = { who: shopStaff, preview: true } as const
  const managerSaveOptions = { who: ownerOrManager, idempotent: true } as const
  const managerPreviewOptions = { who: ownerOrManager, preview: true } as const

  on.post('/returns/sale/preview', staffPreviewOptions, (tx, asker, request) =>
    previewChange(tx, asker, createSaleReturnChange(tx, asker, request)),
  )
  on.post('/returns/sale', staffSaveOptions, (tx, asker, request) =>
    checkAndApplyChange(tx, asker, createSaleReturnChange(tx, asker, request), request.preview_token),
  )
  on.post('/returns/purchase/preview', staffPreviewOptions, (tx, asker, request) =>
    previewChange(tx, asker, createPurchaseReturnChange(tx, asker, request)),
  )
  on.post('/returns/purchase', staffSaveOptions, (tx, asker, request) =>
    checkAndApplyChange(tx, asker, createPurchaseReturnChange(tx, asker, request), request.preview_token),
  )
  on.post('/returns/:id/replace/preview', managerPreviewOptions, async (tx, asker, request) =>
    previewChange(tx, asker, await createReturnReplacement(tx, asker, request)),
  )
  on.post('/returns/:id/replace', managerSaveOptions, async (tx, asker, request) =>
    checkAndApplyChange(tx, asker, await createReturnReplacement(tx, asker, request), request.preview_token),
  )
  // No reason has been given yet, so 'preview' fills its place in writes that are rolled back. The
  // reason isn't part of the token, so the real one sent later doesn't make the token stale.
  on.get('/returns/:id/void-preview', managerPreviewOptions, async (tx, asker, { id }) =>
    previewChange(tx, asker, await createReturnDeletion(tx, asker, id, 'preview')),
  )
  on.post('/returns/:id/void', managerSaveOptions, async (tx, asker, { id, reason, preview_token }) => {
    // The result isn't returned to the client, because it is the return as it was read before the
    // voiding.
    await checkAndApplyChange(tx, asker, await createReturnDeletion(tx, asker, id, reason), preview_token)
  })

  on.get('/returns/sold', { who: shopStaff }, listSoldGoods)
  on.get('/returns/:id', { who: shopStaff }, (tx, { shop }, { id }) => readReturnRecord(tx, shop, id))
  on.patch('/returns/:id', { who: ownerOrManager }, correctReason)
  on.get('/delete-check/saleReturn/:id', { who: shopStaff }, checkReturnDeletion)
  on.get('/delete-check/purchaseReturn/:id', { who: shopStaff }, checkReturnDeletion)
})

type SaleReturn = RequestTo<'POST /returns/sale'>

/** Returns the request without its reasons: editing these changes neither goods nor money, so the preview stays valid. */
function withoutReasons<Request extends Pick<SaleReturn, 'line_ids'>>(request: Request) {
  // The token is cleared as well, because only the saving request carries it. The ids are sorted
  // into a copy, so choosing the same lines in another order gives the same token and leaves the
  // request untouched.
  const clearedReasons = { reason: undefined, reason_code: undefined, preview_token: undefined }
  return { ...request, ...clearedReasons, line_ids: request.line_ids.toSorted() }
}

const createSaleReturnChange = (
  tx: Transaction,
  asker: Asker,
  request: SaleReturn,
  replacedReturn?: ReplacedReturn,
) =>
  ({
    kind: 'sale',
    bill_id: request.invoice_id,
    newRequest: withoutReasons(request),
    // Books from the full request, with the reasons that `newRequest` leaves out.
    apply: () => bookSaleReturn(tx, asker, request, replacedReturn),
  }) satisfies ReturnChange

const createPurchaseReturnChange = (
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /returns/purchase'>,
) =>
  ({
    kind: 'purchase',
    bill_id: request.purchase_id,
    newRequest: withoutReasons(request),
    apply: () => bookPurchaseReturn(tx, asker, request),
  }) satisfies ReturnChange

/** Describes how an edited return is saved: the old one is voided, and a new one is booked on the same day. */
async function createReturnReplacement(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /returns/:id/replace'>,
) {
  const oldReturn = await readLiveReturn(tx, asker.shop, request.id)
  // The new return is booked through `bookSaleReturn`, so only a customer's return can be
  // replaced.
  if (oldReturn.kind !== 'sale') throw new Refusal('seller_return_not_replaced')
  async function apply() {
    const reversal = { kind: 'correction', reason: request.reason } as const
    // The reversal must come first: booking refuses units that aren't 'sold', and the old return
    // has taken its units back into stock. Its result goes on to the new journal entry.
    const reversalResult = await reverseReturn(tx, asker, oldReturn, reversal, request.sale.invoice_id)
    const replacedReturn = { ...oldReturn, reversalResult, edit_reason: request.reason }
    return createSaleReturnChange(tx, asker, request.sale, replacedReturn).apply()
  }
  // The spread supplies `kind`, `bill_id` and `newRequest`. The `apply` after it must override the
  // spread one, which would book the new return without reversing the old. `oldReturn` brings the
  // old bill into the token and the preview, even if the edit moves to another bill.
  return { ...createSaleReturnChange(tx, asker, request.sale), oldReturn, apply } satisfies ReturnChange
}

async function createReturnDeletion(
  tx: Transaction,
  asker: Asker,
  id: string,
  reason: string,
): Promise<ReturnChange> {
  const oldReturn = await readLiveReturn(tx, asker.shop, id)
  const { kind, bill_id, no, amount_paisa } = oldReturn
  async function apply() {
    await reverseReturn(tx, asker, oldReturn, { kind: 'void', reason })
    await logActivity(tx, asker, {
      action: 'void',
      entity: billKinds[kind].document,
      ref: no,
      amount_paisa,
      security: { ...describeReturn(oldReturn), reason },
    })
    // The preview uses this id to read the record, which is voided by then.
    return oldReturn
  }
  // Without `newRequest`, the preview treats the change as an undo.
  return { kind, bill_id, oldReturn, apply }
}

async function correctReason(
  tx: Transaction,
  asker: Asker,
  { id, ...reasonFields }: RequestTo<'PATCH /returns/:id'>,
) {
  const { no, kind } = await readLiveReturn(tx, asker.shop, id)
  // With no field given there is nothing to set, so the update is skipped, though the activity is
  // still logged. A null counts as a given value.
  if (Object.values(reasonFields).some((value) => value !== undefined))
    await tx.run(
      sql`update bill_return set ${setClause(reasonFields)} where shop_id = ${asker.shop} and id = ${id}`,
    )
  await logActivity(tx, asker, {
    action: 'update',
    entity: billKinds[kind].document,
    ref: no,
  })
  return readReturnRecord(tx, asker.shop, id)
}

/**
 * Serves both delete checks: the kind comes from the stored return, not from the path.
 */
async function checkReturnDeletion(tx: Transaction, { shop }: Asker, { id }: { id: string }) {
  const blockers = await listReturnBlockers(tx, shop, await readLiveReturn(tx, shop, id))
  return { ok: !blockers.length, blockers }
}
