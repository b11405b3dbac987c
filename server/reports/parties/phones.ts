import { rowsAtOnce } from '../../../contract/long-lists.ts'
import { sumOf, toRupees } from '../../../contract/money.ts'
import type { PartyModel, PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import { readKhata } from '../../books/khata.ts'
import { listLong, noSql, rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, mayManage, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { withNames } from '../../stock/unit-sql.ts'
import { listUnitDeals, type UnitDeal } from '../../trade/unit-deals.ts'

/** The phones that were bought from a party or sold to him: first those on which money is open, the others as they are asked for. */
export const partyPhones = subject((on) => {
  on.get('/parties/:id/units', { who: shopStaff }, readPartyUnits)
  on.get('/parties/:id/units/settled', { who: shopStaff }, listSettled)
})

const isDue = sql`coalesce(debt.due_paisa, 0) > 0`

async function readPartyUnits(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'GET /parties/:id/units'>,
): Promise<PartyUnits> {
  const { shop } = asker
  const { balance_paisa } = await readKhata(tx, shop, id)
  const open = sql`bill.party_id = ${id} and ${isDue}`
  const bought = await listUnitDeals(tx, shop, 'purchase', open)
  const sold = await listUnitDeals(tx, shop, 'sale', open)
  const receivable = sumOf(sold, (deal) => deal.remaining_paisa)
  const payable = sumOf(bought, (deal) => deal.remaining_paisa)
  const shown = mayManage(asker) ? [...bought, ...sold] : sold
  return {
    rows: await describe(tx, shop, shown.sort((a, b) => a.bill.day.localeCompare(b.bill.day)).reverse()),
    models: await listModels(tx, shop, id),
    receivable: toRupees(receivable),
    payable: toRupees(payable),
    other: toRupees(balance_paisa - receivable + payable),
  }
}

/** Newest first. Whose bill is still due stands in the answer above; but that would tell a salesman what the shop owes. */
async function listSettled(
  tx: Transaction,
  asker: Asker,
  { id, model_id, before }: RequestTo<'GET /parties/:id/units/settled'>,
): Promise<PartyUnitRow[]> {
  const { shop } = asker
  const place = sql`day, created_at, bill_id, -position, id`
  const last = sql`select ${place} from (${hisLines(shop, id)}) line where id = ${before}`
  if (before && !(await tx.find(last))) throw new Refusal('not_found')
  const lines = await tx.list<{ id: string; bill_id: string }>(sql`
    select line.id, bill_id from (${hisLines(shop, id)}) line
    where not (is_due ${mayManage(asker) ? noSql : sql`and role = 'sold_to'`})
      ${model_id ? sql`and (select model_id from device where shop_id = ${shop} and id = device_id) = ${model_id}` : noSql}
      ${before ? sql`and (${place}) < (${last})` : noSql}
    order by day desc, created_at desc, bill_id desc, position, id desc limit ${rowsAtOnce}`)
  const theirBills = sql`bill.id = any(${[...new Set(lines.map((line) => line.bill_id))]}::uuid[])`
  const deals = [
    ...(await listUnitDeals(tx, shop, 'purchase', theirBills)),
    ...(await listUnitDeals(tx, shop, 'sale', theirBills)),
  ]
  const byLine = new Map(deals.map((deal) => [deal.line_id, deal]))
  return describe(
    tx,
    shop,
    lines.map((line) => byLine.get(line.id)!),
  )
}

/** The lines of units on his live bills. */
const hisLines = (shop: string, party: string) => {
  const side = (name: 'purchase' | 'sale', role: string, agreed: string): Sql => sql`
    select ${role}::text as role, line.id, bill.id as bill_id, bill.day, bill.created_at, position, device_id, ${isDue} as is_due,
      return_id is not null as is_back, ${rawSql(agreed)} as agreed_paisa
    from ${rawSql(name)} bill
    join ${rawSql(name)}_line line on line.shop_id = bill.shop_id and line.${rawSql(name)}_id = bill.id and device_id is not null
    left join debt on debt.shop_id = bill.shop_id and debt.document_id = bill.id
    where bill.shop_id = ${shop} and bill.party_id = ${party} and bill.voided_at is null`
  return sql`${side('purchase', 'bought_from', 'landed_cost_paisa')} union all ${side('sale', 'sold_to', 'net_total_paisa')}`
}

const listModels = (tx: Transaction, shop: string, party: string) =>
  tx.list<PartyModel>(sql`
    with model_of as materialized (
      select role, model_id, count(*)::int as count, count(*) filter (where is_back)::int as returned, sum(agreed_paisa) as paisa
      from (${hisLines(shop, party)}) line join device on device.shop_id = ${shop} and device.id = device_id
      group by role, model_id
    )
    select role, brand_id, brand.name as brand_name, model_id, model.name as model_name, count, returned, rupees(paisa) as agreed
    from model_of join model on model.id = model_id join brand on brand.id = brand_id`)

type Described = Pick<
  PartyUnitRow,
  'device_id' | 'label' | 'storage_name' | 'imei1' | 'brand_id' | 'brand_name' | 'model_id' | 'model_name'
>

async function describe(tx: Transaction, shop: string, deals: UnitDeal[]): Promise<PartyUnitRow[]> {
  const units = await listLong<Described>(
    tx,
    sql`
    select device.id as device_id, concat_ws(' ', brand.name, model.name) as label, storage.name as storage_name, device.imei1,
      device.brand_id, brand.name as brand_name, device.model_id, model.name as model_name
    from device ${withNames}
    where device.shop_id = ${shop} and device.id = any(${deals.map((deal) => deal.device_id)}::uuid[])`,
  )
  const byId = new Map(units.map((unit) => [unit.device_id, unit]))
  return deals.map(({ bill, ...deal }) => ({
    ...byId.get(deal.device_id)!,
    id: deal.line_id,
    role: bill.type === 'purchase' ? 'bought_from' : 'sold_to',
    doc_type: bill.type,
    doc_id: bill.id,
    no: bill.no,
    date: bill.day,
    agreed: toRupees(deal.agreed_paisa),
    paid: toRupees(deal.paid_paisa),
    remaining: toRupees(deal.remaining_paisa),
    returned_at: deal.returned?.day ?? null,
  }))
}
