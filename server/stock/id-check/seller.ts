import type { Purchase } from '../../../contract/trade/purchases.ts'
import { emptySql, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { Round } from '../branch-rounds.ts'
import type { Unit } from '../units.ts'

/**
 * Returns whether a unit needs an ID check. Only a box-packed unit from a supplier needs none, because it had no owner before.
 */
export const needsIdCheck = (purchaseKind: Purchase['kind'], condition: Unit['condition']) =>
  !(purchaseKind === 'supplier' && condition === 'box_pack')

/**
 * Moves ID checks to the rounds that their units have after their purchase was edited. The records of skipped checks move with
 * them, and so do the events, unless the edit has shown that another phone was bought: it has a history of its own.
 */
export async function moveIdChecks(
  tx: Transaction,
  movedRounds: (Round & { to_device_id: string; to_round: number })[],
) {
  for (const table of ['id_check', 'id_check_skip', 'device_event'])
    await tx.run(sql`
      update ${rawSql(table)} moving set device_id = to_device_id, round = to_round
      from jsonb_to_recordset(${JSON.stringify(movedRounds)}::jsonb)
        as moved (shop_id uuid, device_id uuid, round int, to_device_id uuid, to_round int)
      where (moving.shop_id, moving.device_id, moving.round) = (moved.shop_id, moved.device_id, moved.round)
        ${table === 'device_event' ? sql`and type = 'verified' and moved.device_id = to_device_id` : emptySql}`)
}

/**
 * Call this after the seller of a purchase was corrected. The ID checks stay with the phones. A check that names the wrong seller
 * gets the right one, and a CNIC that was filled in from the wrong seller's khata becomes that of the right one.
 */
export const correctIdCheckSeller = (
  tx: Transaction,
  shop: string,
  { purchase, wrong: wrongSellerId, right: rightSellerId }: Record<'purchase' | 'wrong' | 'right', string>,
) =>
  tx.run(sql`
    update id_check set seller_party_id = right_seller.id,
      cnic_no = case when ${digitsSql('cnic_no')} = ${digitsSql('wrong_seller.cnic')} then right_seller.cnic else cnic_no end
    from party wrong_seller, party right_seller
    where (wrong_seller.shop_id, wrong_seller.id, right_seller.shop_id, right_seller.id) = (${shop}, ${wrongSellerId}, ${shop}, ${rightSellerId})
      and id_check.shop_id = ${shop} and coalesce(seller_party_id, ${wrongSellerId}) = ${wrongSellerId} and (device_id, round) in (
        select device_id, round from purchase_line where shop_id = ${shop} and purchase_id = ${purchase}
      )`)

const digitsSql = (column: string) => rawSql(`regexp_replace(${column}, '\\D', '', 'g')`)
