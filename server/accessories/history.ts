import type { ItemBatch, ItemTimelineEntry } from '../../contract/accessories/changes.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, canManage, defineRoutes, ownerOrManager, shopStaff } from '../core/http/requests.ts'
import { isManualAdjustmentSql } from './adjustments.ts'
import { readItem } from './items.ts'

export const history = defineRoutes((on) => {
  on.get('/accessories/:id/batches', { who: ownerOrManager }, (tx, asker, { id }) =>
    listBatches(tx, asker.shop, id),
  )
  on.get('/accessories/:id/timeline', { who: shopStaff }, (tx, asker, { id }) => listTimeline(tx, asker, id))
})

/** Lists an item's batches, newest first. */
async function listBatches(tx: Transaction, shop: string, id: string) {
  await readItem(tx, shop, id)
  return tx.list<ItemBatch>(sql`
    select batch.id, source, party.name as party_name, batch_ref, day as date, pack_unit, pack_qty, qty_in, qty_left,
      rupees(round(value_in_paisa::numeric / qty_in)::bigint) as unit_cost
    from item_batch batch left join party on party.shop_id = batch.shop_id and party.id = party_id
    where batch.shop_id = ${shop} and item_id = ${id}
    order by coalesce(original_seq, seq) desc, seq desc`)
}

/** Lists all changes of an item's count and prices, newest first. */
async function listTimeline(tx: Transaction, asker: Asker, id: string) {
  const { shop } = asker
  await readItem(tx, shop, id)
  const rows = await listViaJson<{ entry: ItemTimelineEntry }>(
    tx,
    sql`
    with billed as (
      select movement_id, net_total_paisa as paisa from sale_line where shop_id = ${shop} and item_id = ${id}
      union all
      select movement_id, net_cost_paisa from purchase_line where shop_id = ${shop} and item_id = ${id}
    ),
    entry as (
      -- Sort by the order of entry, not by date: otherwise the counts after each movement would jump up and down.
      select max(movement.at) over (order by movement.seq) as sort_time, movement.seq, 0 as rank, json_build_object(
        'kind', 'move', 'at', moment(movement.at), 'id', case when movement.reason <> 'adjust' or ${isManualAdjustmentSql} then movement.id end,
        'reason', movement.reason, 'qty_delta', qty_delta, 'qty_after', qty_after,
        'unit_cost', rupees(nullif(round(movement.value_paisa::numeric / qty_delta)::bigint, 0)),
        'party_name', (select name from party where party.shop_id = movement.shop_id and party.id = movement.party_id),
        'doc_no', movement.document_no, 'document_type', movement.document_type, 'document_id', movement.document_id,
        'amount', rupees(billed.paisa),
        'remaining', (
          select rupees(due_paisa) from debt
          where debt.shop_id = movement.shop_id and debt.document_id = movement.document_id and billed.paisa is not null
        )
      ) as entry
      from item_movement movement left join billed on billed.movement_id = movement.id
      -- Leave out movements of 0 pieces: they only correct a cost.
      where movement.shop_id = ${shop} and movement.item_id = ${id} and qty_delta <> 0
      union all
      select at, seq, 1, json_build_object(
        'kind', 'price', 'at', moment(at), 'field', field, 'old', rupees(old_paisa), 'new', rupees(new_paisa)
      )
      from item_price_change
      where shop_id = ${shop} and item_id = ${id} and (${canManage(asker)} or field not in ('avg_cost', 'min_price'))
    )
    select entry.entry from entry order by sort_time desc, rank desc, seq desc`,
  )
  return rows.map(({ entry }) => entry)
}
