import { sql } from '../core/database/database.ts'
import { checkBooks } from './books.ts'
import { readLedger } from './goods.ts'
import { type TestShop, testApp } from './shop.ts'

/** Reads everything that a bill or a return changes. Tests check that it is the same again after the bill was undone. */
export async function readTradeState(shop: string) {
  await checkBooks(shop)
  const { database } = await testApp()
  const rows = await database.snapshot((tx) =>
    tx.list<{ row: unknown[] }>(sql`
      with state (id, row) as (
        select id, jsonb_build_array(imei1, status, cost_paisa, current_party_id, came_in_at, round) from device
        where shop_id = ${shop} and status <> 'removed'
        union all
        select device_id, jsonb_build_array(kind, given_at_sale, owed_to_buyer, promised_at) from device_accessory
        where shop_id = ${shop} and (device_id, round) in (select id, round from device where shop_id = ${shop} and status <> 'removed')
        union all
        select id, jsonb_build_array(name, qty, value_paisa) from item where shop_id = ${shop}
        union all
        select id, jsonb_build_array('batch', qty_left, value_left_paisa) from item_batch where shop_id = ${shop}
        union all
        select id, jsonb_build_array(name, balance_paisa) from cash_account where shop_id = ${shop}
        union all
        select id, jsonb_build_array(name, balance_paisa) from party where shop_id = ${shop}
        union all
        select document_id, jsonb_build_array(document_no, due_paisa, credit_paisa) from debt where shop_id = ${shop}
        union all
        select id, jsonb_build_array(no, returned_paisa, is_fully_returned) from sale where shop_id = ${shop} and voided_at is null
        union all
        select id, jsonb_build_array(no, returned_paisa) from purchase where shop_id = ${shop} and voided_at is null
      )
      select row from state order by id, row`),
  )
  return { ledger: await readLedger(shop), rows: rows.map(({ row }) => row.join(' ')) }
}

/**
 * Reads the figures of a bill, and all other figures of the shop that it affects. Fields that every edit changes are left out.
 */
export async function readFigures({ id, owner }: TestShop, kind: 'sale' | 'purchase', billId: string) {
  const get = async (path: string) => (await owner.get(path)).body
  await readTradeState(id)
  const { lines, id: _, no, purchased_at, at, replaced_by, ...figures } = await get(`/${kind}s/${billId}`)
  const { items, ...day } = await get('/reports/day')
  return {
    figures: { ...figures, party_id: null, priced_by: null, bill_token: null },
    ledger: await readLedger(id),
    khata: (await get(`/parties/${figures.party_id}`)).balance,
    accounts: (await get('/ledger/accounts')).map((account: { balance: number }) => account.balance),
    stock: await get('/devices/stock-status'),
    profit: await get('/reports/profit-loss'),
    returns: (await get('/returns/report'))[kind].totals,
    day,
  }
}
