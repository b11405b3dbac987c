import type { Paisa } from '../../contract/money.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'

/**
 * SQL for a table that tells what is left to pay on each document: `document_id` and `left_paisa`. In all, this is never more than
 * what is owed on the khata: free money, such as an advance, covers the oldest documents first, so the newest ones are left to pay.
 * `filter`: a condition on `debt` that selects whole khatas.
 */
export const leftToPaySql = (shop: string, filter: Sql) => sql`(
  select document_id, greatest(0, least(due_paisa, owed_paisa - newer_paisa))::bigint as left_paisa
  from (
    select document_id, due_paisa, case direction when 'in' then balance_paisa else -balance_paisa end - coalesce(lent_paisa, 0) as owed_paisa,
      sum(due_paisa) over (
        partition by party_id, direction order by document_type = 'opening_balance', day desc, created_at desc, document_id desc
      ) - due_paisa as newer_paisa
    from debt join (select id as party_id, balance_paisa from party where shop_id = ${shop}) party using (party_id)
    left join (
      select party_id, direction, sum(due_paisa) as lent_paisa from debt
      where shop_id = ${shop} and document_type = 'lending' and due_paisa > 0 group by party_id, direction
    ) lending using (party_id, direction)
    where debt.shop_id = ${shop} and due_paisa > 0 and document_type not in ('payment', 'lending') and ${filter}
  ) document
)`

/** Lists what is left to pay on each document, as `leftToPaySql` does. */
export async function listLeftToPay(tx: Transaction, shop: string, filter: Sql): Promise<Map<string, Paisa>> {
  const rows = await listViaJson<{ document_id: string; left_paisa: Paisa }>(
    tx,
    sql`select * from ${leftToPaySql(shop, filter)} unpaid`,
  )
  return new Map(rows.map(({ document_id, left_paisa }) => [document_id, left_paisa]))
}

/** What is left to pay on one document. */
export async function readLeftToPay(tx: Transaction, shop: string, documentId: string): Promise<Paisa> {
  const isOnSameKhataSql = sql`debt.party_id = (select party_id from debt where shop_id = ${shop} and document_id = ${documentId})`
  return (await listLeftToPay(tx, shop, isOnSameKhataSql)).get(documentId) ?? 0
}
