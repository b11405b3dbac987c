import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import type { Unit } from './units.ts'

/*
 * Each branch has its own record of a unit, with its own rounds. The ID check is saved only once, with the round in which the
 * business bought the unit.
 */

export interface Round {
  shop_id: string
  device_id: string
  round: number
}

export const matchesRoundSql = ({ shop_id, device_id, round }: Round) =>
  sql`(shop_id, device_id, round) = (${shop_id}, ${device_id}, ${round})`

/** Finds the round in which the business bought the unit. If the unit was never in another branch, this is `round` itself. */
export async function findHomeRound(tx: Transaction, round: Round): Promise<Round> {
  const home = await tx.find<Round>(sql`
    select home_shop_id as shop_id, home_device_id as device_id, home_round as round from branch_round
    where ${matchesRoundSql(round)}`)
  return home ?? round
}

/** SQL for the rounds of this unit in all shops, given the round in which it was bought. */
export const roundsInAllShopsSql = ({ shop_id, device_id, round }: Round) => sql`(
  select ${shop_id}::uuid as shop_id, ${device_id}::uuid as device_id, ${round}::int as round
  union
  select shop_id, device_id, round from branch_round
  where (home_shop_id, home_device_id, home_round) = (${shop_id}, ${device_id}, ${round})
)`

/**
 * An edited purchase gives its units new rounds in the home shop. Updates the branches' records, which refer to the old rounds.
 */
export async function moveHomeRounds(tx: Transaction, movedRounds: (Round & { to_round: number })[]) {
  if (!movedRounds.length) return
  await tx.run(sql`
    update branch_round record set home_round = to_round,
      round = case when (record.shop_id, record.device_id, record.round) = (moved.shop_id, moved.device_id, moved.round) then to_round else record.round end
    from jsonb_to_recordset(${JSON.stringify(movedRounds)}::jsonb) as moved (shop_id uuid, device_id uuid, round int, to_round int)
    where (home_shop_id, home_device_id, home_round) = (moved.shop_id, moved.device_id, moved.round)`)
}

/** Links the records that units get in branch `to` with the records that they had in `from`. */
export const linkBranchRounds = (
  tx: Transaction,
  from: Asker,
  to: Asker,
  units: { sentUnit: Unit; receivedUnit: Unit }[],
) =>
  tx.run(sql`
    with sent as (
      select * from jsonb_to_recordset(${JSON.stringify(
        units.map(({ sentUnit, receivedUnit }) => ({
          ...{ id: sentUnit.id, round: sentUnit.round },
          ...{ received_id: receivedUnit.id, received_round: receivedUnit.round },
        })),
      )}::jsonb) as sent (id uuid, round int, received_id uuid, received_round int)
    ),
    home as (
      select sent.*, coalesce(home_shop_id, ${from.shop}) as home_shop_id, coalesce(home_device_id, id) as home_device_id,
        coalesce(home_round, sent.round) as home_round
      from sent left join branch_round on (shop_id, device_id, branch_round.round) = (${from.shop}, id, sent.round)
    )
    insert into branch_round
    select ${to.shop}::uuid, received_id, received_round, home_shop_id, home_device_id, home_round from home
    union all
    select home_shop_id, home_device_id, home_round, home_shop_id, home_device_id, home_round from home
    on conflict do nothing`)
