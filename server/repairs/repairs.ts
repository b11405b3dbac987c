import type { Day } from '../../contract/days.ts'
import { toRupees } from '../../contract/money.ts'
import type { RepairJob, RepairRow } from '../../contract/repairs/repairs.ts'
import { repairStage } from '../../contract/repairs/values.ts'
import { normalizeGoodsText, rankMatch } from '../../contract/search.ts'
import { matchesGoodsSearchSql, searchWithSpellingCorrection } from '../catalogue/goods-search.ts'
import { emptySql, firstOrNotFound, listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { matchesDocumentNumberSql } from '../core/document-numbers.ts'
import type { Environment } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { nextPageSql } from '../core/pagination.ts'
import { listLeftToPay } from '../money/left-to-pay.ts'
import { billsBalancePaisaSql, partyMatchesSql, phoneOrCitySql } from '../parties/parties.ts'
import { documentNumberFromCode } from '../trade/paper/codes.ts'
import {
  belongsToRepairSql,
  billTokenSql,
  isRepairOverdueSql,
  isTripLateSql,
  partsJsonSql,
  partsTokenSql,
  repairStatusSql,
  repairsWithKhata,
  totalPaidSql,
  tripColumns,
  tripsWithLab,
} from './repair-sql.ts'
import { faultCodes } from './words.ts'

export const repairs = ({ PUBLIC_URL }: Environment) =>
  defineRoutes((on) => {
    on.get('/repairs', { who: shopStaff }, listRepairs)
    on.get('/repairs/fault-codes', { who: shopStaff }, async () => faultCodes)
    on.get('/repairs/technicians', { who: shopStaff }, (tx, { shop }) => listTechnicians(tx, shop))
    on.get('/repairs/:id', { who: shopStaff }, async (tx, asker, { id }) => ({
      ...(await readRepairDetails(tx, asker, id)),
      public_url: PUBLIC_URL ?? null,
    }))
  })

const repairRowColumns = (day: Day) => sql`repair_job.id, repair_job.no, ${repairStatusSql(day)} as status,
  ${isRepairOverdueSql(day)} as overdue, device_desc, party.name as party_name, ${phoneOrCitySql} as party_phone_or_city,
  promised_at,
  rupees(total_paisa) as total, rupees(estimate_paisa) as estimate`

async function listRepairs(tx: Transaction, { shop, day }: Asker, request: RequestTo<'GET /repairs'>) {
  const { open_only, before } = request
  const search = request.q && (await documentNumberFromCode(tx, shop, request.q))
  // Don't paginate open repairs: the screen sorts them by how long the phone has been ready, not by their date.
  const pageSql = open_only
    ? sql`repair_job.shop_id = ${shop} and closed_on is null order by day desc, repair_job.no desc`
    : await nextPageSql(tx, shop, 'repair_job', before)
  const listMatches = (q = search) =>
    listViaJson<RepairRow>(
      tx,
      sql`
      select ${repairRowColumns(day)}, (
        select json_build_object('lab_name', lab.name, 'late', ${isTripLateSql(day)}) from ${tripsWithLab}
        where ${belongsToRepairSql('trip')} and trip.status = 'at_lab'
      ) as at_lab
      from repair_job left join party on party.shop_id = repair_job.shop_id and party.id = party_id
      where ${q ? sql`(${repairMatchesSql(q)}) and` : emptySql} ${pageSql}`,
    )
  return searchWithSpellingCorrection(
    tx,
    shop,
    search,
    listMatches,
    sql`union all select coalesce(string_agg(distinct device_desc, ' '), ''), null from repair_job where shop_id = ${shop}`,
  )
}

/** Matches words of the phone, its faults and its owner in any order, or the number of the repair. */
const repairMatchesSql = (q: string) =>
  sql`${matchesDocumentNumberSql(sql`repair_job.no`, q)} or ${matchesGoodsSearchSql(q, {
    words: sql`repair_job.words`,
    codes: sql`lower(concat_ws(' ', repair_job.no, imei, replace(imei, '-', '')))`,
    otherMatchSql: (word) => {
      const faults = faultCodes.filter(({ code, en, ur }) =>
        rankMatch([word], { words: normalizeGoodsText(`${code} ${en} ${ur}`) }),
      )
      return sql`${partyMatchesSql(word.typedText)} ${faults.length ? sql`or fault_codes && ${faults.map(({ code }) => code)}::text[]` : emptySql}`
    },
  })}`

export type RepairDetails = Omit<RepairJob, 'public_url'>
type ShopAndDay = Pick<Asker, 'shop' | 'day'>

export async function readRepairDetails(
  tx: Transaction,
  shopAndDay: ShopAndDay,
  id: string,
): Promise<RepairDetails> {
  return firstOrNotFound(await listRepairDetails(tx, shopAndDay, [id]))
}

/** What the customer's earlier open repairs will take from his credit: two slips must not promise him the same money. */
const promisedPaisaSql = sql`(
  select coalesce(sum(greatest(0, coalesce(nullif(total_paisa, 0), estimate_paisa) - advance_paisa)), 0)::bigint from repair_job earlier
  where earlier.shop_id = repair_job.shop_id and earlier.party_id = repair_job.party_id and closed_on is null
    and earlier.created_at < repair_job.created_at
)`

export async function listRepairDetails(tx: Transaction, shopAndDay: ShopAndDay, ids: string[]) {
  const { shop, day } = shopAndDay
  const rows = await tx.list<Omit<RepairDetails, 'at_lab' | 'due'>>(sql`
    select ${repairRowColumns(day)}, repair_job.day, repair_job.party_id, party.phone as party_phone, device_id, imei, fault_codes,
      fault_text, received_accessories, technician_id, warranty_days, status_token, rupees(labour_paisa) as labour,
      rupees(advance_paisa) as advance, rupees(${totalPaidSql}) as paid, rupees(paid_before_reopening_paisa) as taken_before,
      rupees(least(coalesce(credit_paisa, 0), greatest(0, -balance_paisa))) as credit,
      case when closed_on is null then rupees(coalesce(least(-${billsBalancePaisaSql}, greatest(0, -${billsBalancePaisaSql} - ${promisedPaisaSql})), 0)) else 0 end as khata,
      ${partsJsonSql} as parts, ${partsTokenSql} as parts_token, ${billTokenSql} as bill_token, (
        select coalesce(json_agg(trip_row), '[]')
        from (select ${tripColumns(day)} from ${tripsWithLab} where ${belongsToRepairSql('trip')} order by trip.created_at) trip_row
      ) as trips, (
        select coalesce(json_agg(json_build_object(
          'to_status', to_status, 'note', note, 'at', moment(at),
          'user_name', coalesce((select name from app_user where id = log.user_id), '')
        ) order by seq), '[]')
        from repair_log log where ${belongsToRepairSql('log')}
      ) as status_log
    from ${repairsWithKhata} where repair_job.shop_id = ${shop} and repair_job.id = any(${ids}::uuid[])`)
  const isOfCustomerSql = sql`debt.party_id = any(${rows.flatMap((repair) => repair.party_id ?? [])}::uuid[])`
  const leftToPayByRepair = await listLeftToPay(tx, shop, isOfCustomerSql)
  return rows.map(
    (repair): RepairDetails => ({
      ...repair,
      at_lab: repair.trips.find(({ status }) => status === 'at_lab') ?? null,
      due: repairStage(repair.status) === 'given' ? toRupees(leftToPayByRepair.get(repair.id) ?? 0) : 0,
    }),
  )
}

/** Lists the shop's own technicians. Parties of the kind `technician` are labs. */
const listTechnicians = (tx: Transaction, shop: string) =>
  tx.list<{ id: string; name: string }>(sql`
    select id, name from app_user join shop_member on user_id = id
    where shop_id = ${shop} and role = 'technician' and is_active order by name, id`)

/** Refuses a user who isn't a technician of the shop. `null`: the technician is chosen later. */
export async function checkTechnician(tx: Transaction, shop: string, technicianId: string | null) {
  if (technicianId && !(await listTechnicians(tx, shop)).some(({ id }) => id === technicianId))
    throw new Refusal('not_a_technician')
}
