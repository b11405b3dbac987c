import type { Purchase } from '../../../contract/trade/purchases.ts'
import { rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { isRound, type Round, roundsOf } from '../branch-rounds.ts'
import type { Unit } from '../units.ts'

/*
 * An ID check is one man's. It follows him when his purchase is entered anew or his name is put right. Where the number on the card
 * says that it was another man's, it stays behind in the history.
 */

/** Whether the row `id_check`, made for the party `wrong`, is not that of whom the purchase names now. */
export const isAnothers = (wrong: Sql, right: string | null) => sql`coalesce((
  select regexp_replace(id_check.cnic_no, '\\D', '', 'g') <> regexp_replace(cnic, '\\D', '', 'g')
  from party
  where party.shop_id = id_check.shop_id and party.id = ${right} and party.id <> ${wrong}
    and coalesce(id_check.seller_party_id, ${wrong}) = ${wrong}
), false)`

/** Whether a unit that comes with such a purchase needs an ID check. Only a dealer's sealed box has no owner before it. */
export const needsCheck = (kind: Purchase['kind'], condition: Unit['condition']) =>
  !(kind === 'supplier' && condition === 'box_pack')

export interface Moved extends Round {
  to_round: number
  /** Whom the purchase named, and whom it names now. */
  was: string | null
  is: string | null
}

/** Into the rounds that the same purchase has begun anew. Branches find them there. */
export async function moveChecks(tx: Transaction, rounds: Moved[]) {
  if (!rounds.length) return
  const moved = sql`jsonb_to_recordset(${JSON.stringify(rounds)}::jsonb) as moved (shop_id uuid, device_id uuid, round int, to_round int, was uuid, "is" uuid)`
  const isMoved = (table: string) =>
    rawSql(
      `(${table}.shop_id, ${table}.device_id, ${table}.round) = (moved.shop_id, moved.device_id, moved.round)`,
    )
  await tx.run(sql`
    update id_check set round = to_round, seller_party_id = case seller_party_id when was then "is" else seller_party_id end
    from ${moved} where ${isMoved('id_check')}`)
  await tx.run(sql`update id_check_skip set round = to_round from ${moved} where ${isMoved('id_check_skip')}`)
  await tx.run(sql`
    update device_event set round = to_round from ${moved} where ${isMoved('device_event')} and type = 'verified'`)
  await tx.run(sql`
    update branch_round set home_round = to_round, round = case when ${isMoved('branch_round')} then to_round else branch_round.round end
    from ${moved} where (home_shop_id, home_device_id, home_round) = (moved.shop_id, moved.device_id, moved.round)`)
}

/** The purchase of these units had named the wrong seller. Call it once their history says so. */
export async function correctSellerOfChecks(
  tx: Transaction,
  shop: string,
  { purchase, wrong, right }: Record<'purchase' | 'wrong' | 'right', string>,
) {
  const bought = await tx.list<Round & { corrected: number; is_anothers: boolean }>(sql`
    select shop_id, device_id, round, ${isAnothers(sql`${wrong}::uuid`, right)} as is_anothers, (
      select max(seq) from device_event event
      where event.shop_id = id_check.shop_id and event.device_id = id_check.device_id and document_id = ${purchase} and type = 'corrected'
    ) as corrected
    from purchase_line join id_check using (shop_id, device_id, round) where shop_id = ${shop} and purchase_id = ${purchase}`)
  for (const { corrected, is_anothers, ...home } of bought) {
    const ofHome = isRound(home)
    if (!is_anothers) {
      await tx.run(
        sql`update id_check set seller_party_id = ${right} where ${ofHome} and seller_party_id = ${wrong}`,
      )
      continue
    }
    // The entry that tells of the correction leads to it.
    await tx.run(sql`
      update id_check set round = ${corrected}, seller_party_id = coalesce(seller_party_id, ${wrong}) where ${ofHome}`)
    await tx.run(sql`update device_event set round = ${corrected} where ${ofHome} and type = 'verified'`)
    const everywhere = sql`(shop_id, device_id, round) in (select * from ${roundsOf(home)} its)`
    await tx.run(sql`update id_check_skip set round = null where ${everywhere}`)
    await tx.run(sql`
      update device set verification_status = 'pending'
      where (shop_id, id, round) in (select * from ${roundsOf(home)} its) and verification_status = 'clear'`)
  }
}
