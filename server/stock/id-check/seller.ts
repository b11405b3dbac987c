import type { Purchase } from '../../../contract/trade/purchases.ts'
import { rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { matchesRoundSql, type Round, roundsInAllShopsSql } from '../branch-rounds.ts'
import type { Unit } from '../units.ts'

/* If the seller of a purchase is corrected, an ID check of the wrong person no longer counts. It stays in the unit's history. */

/** SQL that is true if a row of `id_check` was made for the wrong seller: its CNIC isn't that of the party `rightSeller`. */
export const isOfWrongSellerSql = (wrongSeller: Sql, rightSeller: string | null) => sql`coalesce((
  select regexp_replace(id_check.cnic_no, '\\D', '', 'g') <> regexp_replace(cnic, '\\D', '', 'g')
  from party
  where party.shop_id = id_check.shop_id and party.id = ${rightSeller} and party.id <> ${wrongSeller}
    and coalesce(id_check.seller_party_id, ${wrongSeller}) = ${wrongSeller}
), false)`

/**
 * Returns whether a unit needs an ID check. Only a box-packed unit from a supplier needs none, because it had no owner before.
 */
export const needsIdCheck = (kind: Purchase['kind'], condition: Unit['condition']) =>
  !(kind === 'supplier' && condition === 'box_pack')

export interface MovedIdCheck extends Round {
  to_round: number
  /** The seller whom the purchase named before, and the one whom it names now. */
  was: string | null
  is: string | null
}

/**
 * Moves ID checks to another round of the same phone, for example after its purchase was edited. Their events and the records of
 * skipped checks move with them.
 */
export async function moveIdChecks(tx: Transaction, movedChecks: MovedIdCheck[]) {
  if (!movedChecks.length) return
  const movedRowsSql = sql`jsonb_to_recordset(${JSON.stringify(movedChecks)}::jsonb) as moved (shop_id uuid, device_id uuid, round int, to_round int, was uuid, "is" uuid)`
  const isMovedSql = (table: string) =>
    rawSql(
      `(${table}.shop_id, ${table}.device_id, ${table}.round) = (moved.shop_id, moved.device_id, moved.round)`,
    )
  await tx.run(sql`
    update id_check set round = to_round, seller_party_id = case seller_party_id when was then "is" else seller_party_id end
    from ${movedRowsSql} where ${isMovedSql('id_check')}`)
  await tx.run(
    sql`update id_check_skip set round = to_round from ${movedRowsSql} where ${isMovedSql('id_check_skip')}`,
  )
  await tx.run(sql`
    update device_event set round = to_round from ${movedRowsSql} where ${isMovedSql('device_event')} and type = 'verified'`)
}

/**
 * Call this after the seller of a purchase was corrected and the correction is in the units' history. An ID check with another
 * person's CNIC moves into that history, and any other check gets the right seller.
 */
export async function correctIdCheckSeller(
  tx: Transaction,
  shop: string,
  { purchase, wrong: wrongSeller, right: rightSeller }: Record<'purchase' | 'wrong' | 'right', string>,
) {
  const correctionEventsSql = sql`
    select seq from device_event event
    where event.shop_id = line.shop_id and event.device_id = line.device_id and document_id = ${purchase} and type = 'corrected'`
  const boughtRounds = await tx.list<Round & Record<'has_check' | 'is_anothers', boolean> & Corrections>(sql`
    select line.shop_id, line.device_id, line.round, id_check.round is not null as has_check,
      ${isOfWrongSellerSql(sql`${wrongSeller}::uuid`, rightSeller)} as is_anothers, (select max(seq) from (${correctionEventsSql}) latest) as corrected, (
        select max(round) from id_check his
        where his.shop_id = line.shop_id and his.device_id = line.device_id and seller_party_id = ${rightSeller} and round in (${correctionEventsSql})
      ) as his_own
    from purchase_line line left join id_check using (shop_id, device_id, round)
    where line.shop_id = ${shop} and purchase_id = ${purchase} and line.device_id is not null`)
  for (const { has_check, is_anothers, corrected, his_own, ...homeRound } of boughtRounds) {
    const isHomeRoundSql = matchesRoundSql(homeRound)
    if (is_anothers) {
      await tx.run(
        sql`update id_check set seller_party_id = ${wrongSeller} where ${isHomeRoundSql} and seller_party_id is null`,
      )
      await moveIdChecks(tx, [{ ...homeRound, to_round: corrected, was: wrongSeller, is: wrongSeller }])
      await resetBranchIdChecks(tx, homeRound)
    } else
      await tx.run(
        sql`update id_check set seller_party_id = ${rightSeller} where ${isHomeRoundSql} and seller_party_id = ${wrongSeller}`,
      )
    if (his_own && (is_anothers || !has_check)) {
      await moveIdChecks(tx, [
        { ...homeRound, round: his_own, to_round: homeRound.round, was: rightSeller, is: rightSeller },
      ])
      await tx.run(sql`
        update device set verification_status = 'clear'
        where ${isRoundInAnyShopSql(homeRound, 'id')} and verification_status = 'pending' and (
          exists (select from id_check where ${isHomeRoundSql} and result = 'clear') or exists (select from id_check_skip where ${isHomeRoundSql})
        )`)
    }
  }
}

interface Corrections {
  /**
   * The `seq` of the history event for this correction. The wrong seller's ID check is kept under this number instead of its
   * round.
   */
  corrected: number
  /**
   * If an earlier correction had replaced the right seller, his ID check was saved under the number of that correction. `null`:
   * there is no such check.
   */
  his_own: number | null
}

const isRoundInAnyShopSql = (homeRound: Round, device: 'id' | 'device_id') =>
  sql`(shop_id, ${rawSql(device)}, round) in (select * from ${roundsInAllShopsSql(homeRound)} its)`

/**
 * After the seller of a phone was corrected, requires a new ID check in all branches. They may have skipped the check because of
 * the wrong seller.
 */
export async function resetBranchIdChecks(tx: Transaction, homeRound: Round) {
  await tx.run(sql`
    update id_check_skip set round = null where ${isRoundInAnyShopSql(homeRound, 'device_id')} and not ${matchesRoundSql(homeRound)}`)
  await tx.run(sql`
    update device set verification_status = 'pending' where ${isRoundInAnyShopSql(homeRound, 'id')} and verification_status = 'clear'`)
}
