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
import { type Change, confirm, preview } from './preview.ts'
import { readReturnRecord } from './records.ts'
import { type ReplacedReturn, readLiveReturn } from './rows.ts'
import { listSoldGoods } from './sold.ts'
import { bookPurchaseReturn } from './to-seller.ts'
import { listReturnBlockers, reverseReturn } from './void.ts'

export const returns = defineRoutes((on) => {
  const staffSave = { who: shopStaff, once: true } as const
  const staffLook = { who: shopStaff, preview: true } as const
  const managersSave = { who: ownerOrManager, once: true } as const
  const managersLook = { who: ownerOrManager, preview: true } as const

  on.post('/returns/sale/preview', staffLook, (tx, asker, request) =>
    preview(tx, asker, fromCustomer(tx, asker, request)),
  )
  on.post('/returns/sale', staffSave, (tx, asker, request) =>
    confirm(tx, asker, fromCustomer(tx, asker, request), request.preview_token),
  )
  on.post('/returns/purchase/preview', staffLook, (tx, asker, request) =>
    preview(tx, asker, toSeller(tx, asker, request)),
  )
  on.post('/returns/purchase', staffSave, (tx, asker, request) =>
    confirm(tx, asker, toSeller(tx, asker, request), request.preview_token),
  )
  on.post('/returns/:id/replace/preview', managersLook, async (tx, asker, request) =>
    preview(tx, asker, await replacing(tx, asker, request)),
  )
  on.post('/returns/:id/replace', managersSave, async (tx, asker, request) =>
    confirm(tx, asker, await replacing(tx, asker, request), request.preview_token),
  )
  on.get('/returns/:id/void-preview', managersLook, async (tx, asker, { id }) =>
    preview(tx, asker, await undoing(tx, asker, id, 'preview')),
  )
  on.post('/returns/:id/void', managersSave, async (tx, asker, { id, reason, preview_token }) => {
    await confirm(tx, asker, await undoing(tx, asker, id, reason), preview_token)
  })

  on.get('/returns/sold', { who: shopStaff }, listSoldGoods)
  on.get('/returns/:id', { who: shopStaff }, (tx, { shop }, { id }) => readReturnRecord(tx, shop, id))
  on.patch('/returns/:id', { who: ownerOrManager }, correctReason)
  on.get('/delete-check/saleReturn/:id', { who: shopStaff }, checkDelete)
  on.get('/delete-check/purchaseReturn/:id', { who: shopStaff }, checkDelete)
})

type SaleReturn = RequestTo<'POST /returns/sale'>

/** Returns the request without its reasons: editing these changes neither goods nor money, so the preview stays valid. */
function termsOf<Request extends Pick<SaleReturn, 'line_ids'>>(request: Request) {
  const wordless = { reason: undefined, reason_code: undefined, preview_token: undefined }
  return { ...request, ...wordless, line_ids: request.line_ids.toSorted() }
}

const fromCustomer = (tx: Transaction, asker: Asker, request: SaleReturn, replaces?: ReplacedReturn) =>
  ({
    kind: 'sale',
    bill_id: request.invoice_id,
    terms: termsOf(request),
    make: () => bookSaleReturn(tx, asker, request, replaces),
  }) satisfies Change

const toSeller = (tx: Transaction, asker: Asker, request: RequestTo<'POST /returns/purchase'>) =>
  ({
    kind: 'purchase',
    bill_id: request.purchase_id,
    terms: termsOf(request),
    make: () => bookPurchaseReturn(tx, asker, request),
  }) satisfies Change

/** Saves an edited return: voids the old one, and books a new one that counts on the same day. */
async function replacing(tx: Transaction, asker: Asker, request: RequestTo<'POST /returns/:id/replace'>) {
  const old = await readLiveReturn(tx, asker.shop, request.id)
  if (old.kind !== 'sale') throw new Refusal('seller_return_not_replaced')
  async function make() {
    const books = await reverseReturn(tx, asker, old, { cause: 'correction', reason: request.reason })
    return fromCustomer(tx, asker, request.sale, { ...old, books }).make()
  }
  return { ...fromCustomer(tx, asker, request.sale), old, make } satisfies Change
}

async function undoing(tx: Transaction, asker: Asker, id: string, reason: string): Promise<Change> {
  const old = await readLiveReturn(tx, asker.shop, id)
  const { kind, bill_id, no, amount_paisa } = old
  async function make() {
    await reverseReturn(tx, asker, old, { cause: 'void', reason })
    await logActivity(tx, asker, {
      action: 'void',
      entity: billKinds[kind].document,
      paper: bill_id,
      ref: no,
      amount_paisa,
    })
    return old
  }
  return { kind, bill_id, old, make }
}

async function correctReason(
  tx: Transaction,
  asker: Asker,
  { id, ...words }: RequestTo<'PATCH /returns/:id'>,
) {
  const { no, kind, bill_id } = await readLiveReturn(tx, asker.shop, id)
  if (Object.values(words).some((sent) => sent !== undefined))
    await tx.run(sql`update bill_return set ${setClause(words)} where shop_id = ${asker.shop} and id = ${id}`)
  await logActivity(tx, asker, {
    action: 'update',
    entity: billKinds[kind].document,
    paper: bill_id,
    ref: no,
  })
  return readReturnRecord(tx, asker.shop, id)
}

async function checkDelete(tx: Transaction, { shop }: Asker, { id }: { id: string }) {
  const blockers = await listReturnBlockers(tx, shop, await readLiveReturn(tx, shop, id))
  return { ok: !blockers.length, blockers }
}
