import type { Paisa } from '../../contract/money.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { cancelOutdatedMessages } from '../core/messages.ts'
import { adjustSetOffs, debtsBeforeCreditUsesSql, isBillSql, saveCreditUses } from './allocations.ts'
import { type Cover, replayFreeMoney, sortByAge } from './free-money.ts'
import { type DatedRow, datedColumnsSql, toOpenAmounts } from './left-to-pay.ts'

interface OpenAmountRow extends DatedRow {
  /** The stored result of the last recount: `open_paisa` of len-den, or `covered_paisa` of a document. */
  stored_paisa: Paisa
  /** The number of a payment; empty for documents. */
  no: string
}

/**
 * Reads all open amounts of a khata, and calculates what its free money has paid. `debtsSql`: the debts as they are, or as they
 * would be before credits paid others.
 */
export async function readFreeMoney(tx: Transaction, shop: string, partyId: string, debtsSql = sql`debt`) {
  const rows = await listViaJson<OpenAmountRow>(
    tx,
    sql`
    select document_id as id,
      case when settled_paisa > amount_paisa then 'credit' when ${isBillSql} then 'bill' else 'charge' end as kind,
      case when settled_paisa <= amount_paisa then direction when direction = 'in' then 'out' else 'in' end as direction,
      abs(amount_paisa - settled_paisa) as paisa, covered_paisa as stored_paisa, '' as no, ${datedColumnsSql}
    from ${debtsSql} debt
    where shop_id = ${shop} and party_id = ${partyId} and (settled_paisa <> amount_paisa or covered_paisa > 0)
    union all
    select id, case when is_lending then 'lending' else 'payment' end, direction, amount_paisa - allocated_paisa, open_paisa, no,
      day::text, moment(at), due_date, null, 0
    from payment where shop_id = ${shop} and party_id = ${partyId} and voided_at is null and allocated_paisa < amount_paisa
    order by no, id`,
  )
  // A document comes before a payment with the same time.
  const khataAmounts = sortByAge(toOpenAmounts(rows))
  return { khataAmounts, ...replayFreeMoney(khataAmounts) }
}

/**
 * Recalculates what a party's free money and credits have paid. Everything in this folder that changes debts or payments calls
 * this function.
 */
export async function recalculateFreeMoney(tx: Transaction, shop: string, partyId: string) {
  await cancelOutdatedMessages(tx, shop, partyId)
  await adjustSetOffs(tx, shop, partyId)
  const freeMoney = await readFreeMoney(tx, shop, partyId, debtsBeforeCreditUsesSql(shop, partyId))
  const { khataAmounts, openLendings, covers, creditUses } = freeMoney
  await saveOpenLendings(tx, shop, khataAmounts, openLendings)
  if (covers.length || khataAmounts.some(({ kind, stored_paisa }) => kind !== 'lending' && stored_paisa > 0))
    await saveCovers(tx, shop, partyId, covers)
  await saveCreditUses(tx, shop, partyId, creditUses)
  return freeMoney
}

/** Saves how much of each len-den entry is still open. Writes only the entries that have changed. */
async function saveOpenLendings(
  tx: Transaction,
  shop: string,
  khataAmounts: OpenAmountRow[],
  openLendings: Map<string, Paisa>,
) {
  const changedLendings = khataAmounts.flatMap(({ id, kind, stored_paisa }) => {
    const paisa = openLendings.get(id) ?? 0
    return kind === 'lending' && paisa !== stored_paisa ? { id, paisa } : []
  })
  if (!changedLendings.length) return
  await tx.run(sql`
    update payment set open_paisa = paisa
    from jsonb_to_recordset(${JSON.stringify(changedLendings)}::jsonb) as counted (id uuid, paisa bigint)
    where shop_id = ${shop} and payment.id = counted.id`)
}

/** Writes only the covers that have changed, because a lab can have years of them. */
async function saveCovers(tx: Transaction, shop: string, partyId: string, covers: Cover[]) {
  const storedCovers = await listViaJson<Cover>(
    tx,
    sql`select document_id, payment_id, amount_paisa from cover where shop_id = ${shop} and party_id = ${partyId}`,
  )
  const coverKey = (cover: Cover) => `${cover.document_id} ${cover.payment_id} ${cover.amount_paisa}`
  const excludeCovers = (candidates: Cover[], excluded: Cover[]) => {
    const excludedKeys = new Set(excluded.map(coverKey))
    return candidates.filter((cover) => !excludedKeys.has(coverKey(cover)))
  }
  const [removedCovers, addedCovers] = [
    excludeCovers(storedCovers, covers),
    excludeCovers(covers, storedCovers),
  ]
  const documentIds = [...removedCovers, ...addedCovers].map((cover) => cover.document_id)
  if (!documentIds.length) return
  const coverTableSql = (rows: Cover[]) =>
    sql`jsonb_to_recordset(${JSON.stringify(rows)}::jsonb) as listed (document_id uuid, payment_id uuid, amount_paisa bigint)`
  await tx.run(sql`
    delete from cover using ${coverTableSql(removedCovers)}
    where shop_id = ${shop} and cover.document_id = listed.document_id and cover.payment_id = listed.payment_id`)
  await tx.run(sql`
    insert into cover (shop_id, party_id, document_id, payment_id, amount_paisa)
    select ${shop}, ${partyId}, document_id, payment_id, amount_paisa from ${coverTableSql(addedCovers)}`)
  await tx.run(sql`
    update debt set covered_paisa = (
      select coalesce(sum(amount_paisa), 0) from cover where cover.shop_id = debt.shop_id and cover.document_id = debt.document_id
    )
    where shop_id = ${shop} and document_id = any(${documentIds}::uuid[])`)
}
