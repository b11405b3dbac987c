/*
 * Serves the listing, reading, sending and undoing of transfers for the asker's active shop.
 * Sending and undoing involve two shops, so both first build a second asker for the receiving
 * shop, which succeeds only if the user is a member there, and then pass both askers on to the
 * code that moves the goods. The reads share one query, which works out direction, other shop and
 * ids from the viewing shop's side.
 */
import { pageSize } from '../../../contract/pagination.ts'
import type { Branch, BranchTransfer } from '../../../contract/stock/transfers.ts'
import {
  firstOrNotFound,
  listViaJson,
  rawSql,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../../core/http/requests.ts'
import { sendGoods, undoTransfer } from './send.ts'

/**
 * Transfers of goods between the shops of one business. Both shops see the same transfer, one as sent and the other as received.
 */
export const transfers = defineRoutes((on) => {
  on.get('/transfers', { who: shopStaff }, listTransferPage)
  on.get('/transfers/branches', { who: shopStaff }, listBranches)
  on.get('/transfers/:id', { who: shopStaff }, (tx, asker, { id }) => readTransfer(tx, asker.shop, id))

  on.post('/transfers', { who: ownerOrManager, idempotent: true }, async (tx, asker, request) =>
    sendGoods(tx, asker, await enterBranch(tx, asker, request.to_shop_id), request),
  )
  on.post(
    '/transfers/:id/undo',
    { who: ownerOrManager, idempotent: true },
    async (tx, asker, { id, reason }) => {
      // Matching shop_id to the active shop means that only the sending shop can find the transfer
      // here; the receiving shop cannot undo it from its side.
      const transfer = await tx.read<{
        no: string
        to_shop_id: string
        branch: string
        undone_by_id: string | null
      }>(sql`
      select no, to_shop_id, shop.name as branch, undone_by_id
      from branch_transfer join shop on shop.id = to_shop_id where shop_id = ${asker.shop} and branch_transfer.id = ${id}`)
      if (transfer.undone_by_id) throw new Refusal('transfer_undone', { no: transfer.no })
      const { no, to_shop_id, branch } = transfer
      const branchAsker = await enterBranch(
        tx,
        asker,
        to_shop_id,
        new Refusal('not_in_its_branch', { branch }),
      )
      return undoTransfer(tx, asker, branchAsker, { id, no }, reason)
    },
  )
})

/**
 * Leaves out the active shop, so enterBranch, which relies on this list, also refuses a transfer
 * from a shop to itself.
 */
function listBranches(tx: Transaction, { shop, business, user }: Asker) {
  return tx.list<Branch>(sql`
    select id, name, city from shop join shop_member on shop_id = shop.id
    where business_id = ${business} and user_id = ${user.id} and id <> ${shop} order by created_at, id`)
}

/**
 * Returns the asker with another of his shops as the active one. That shop needs no lock of its own, because the gate has locked
 * the whole business.
 */
async function enterBranch(
  tx: Transaction,
  asker: Asker,
  shop: string,
  refusal: Refusal = new Refusal('no_such_branch'),
): Promise<Asker> {
  if (!(await listBranches(tx, asker)).some(({ id }) => id === shop)) throw refusal
  return { ...asker, shop }
}

async function readTransfer(tx: Transaction, shop: string, id: string): Promise<BranchTransfer> {
  return firstOrNotFound(await listTransfers(tx, shop, sql`id = ${id}`))
}

/** Lists sent and received transfers together, newest first. `before` is the last transfer of the previous page. */
async function listTransferPage(tx: Transaction, { shop }: Asker, { before }: RequestTo<'GET /transfers'>) {
  // The cursor must be a transfer that this shop sent or received. Without the check below, an
  // unknown id would make the row comparison null and give an empty page that looks like the end
  // of the list.
  const lastTransferSql = sql`select at, id from branch_transfer where id = ${before} and ${shop} in (shop_id, to_shop_id)`
  if (before && !(await tx.find(lastTransferSql))) throw new Refusal('not_found')
  // Comparing the pair (at, id) matches the sort order, so transfers with the same time are
  // neither skipped nor repeated between pages.
  return listTransfers(tx, shop, before ? sql`(at, id) < (${lastTransferSql})` : sql`true`)
}

/**
 * The filter runs inside the inner select, before the limit, where only branch_transfer is in
 * scope and a bare id is unambiguous. If shop A sends to B, A reads 'out', B's name and device_id,
 * while B reads 'in', A's name and to_device_id. Lines are looked up by the sender's shop_id for
 * either viewer.
 */
const listTransfers = (tx: Transaction, shop: string, filter: Sql) =>
  listViaJson<BranchTransfer>(
    tx,
    sql`
    select transfer.id, no, case when is_sent then 'out' else 'in' end as direction, other.name as other_shop, moment(at) as at,
      note, lines, total_cost, undone_by_id as undone_by
    from (
      select * from branch_transfer where (shop_id = ${shop} or to_shop_id = ${shop}) and ${filter}
      order by at desc, id desc limit ${rawSql(String(pageSize))}
    ) transfer
    cross join lateral (select transfer.shop_id = ${shop} as is_sent) side
    join shop other on other.id = case when is_sent then to_shop_id else shop_id end
    cross join lateral (
      select rupees(sum(cost_paisa)) as total_cost, json_agg(json_build_object(
        'kind', case when device_id is null then 'item' else 'device' end,
        'device_id', case when is_sent then device_id else to_device_id end,
        'item_id', case when is_sent then item_id else to_item_id end,
        'label', label, 'qty', qty, 'cost', rupees(cost_paisa)
      ) order by position) as lines
      from branch_transfer_line where shop_id = transfer.shop_id and transfer_id = transfer.id
    ) moved
    order by transfer.at desc, transfer.id desc`,
  )
