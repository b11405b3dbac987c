import { rowsAtOnce } from '../../../contract/long-lists.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { PartyModel, PartyUnitDue, PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import { readKhata } from '../../books/khata.ts'
import { listLong, noSql, rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, mayManage, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { withNames } from '../../stock/unit-sql.ts'
import { listUnitDeals, type UnitDeal } from '../../trade/unit-deals.ts'

/** The phones that were bought from a party or sold to him: how many of each model, and one by one as the list is scrolled. */
export const partyPhones = subject((on) => {
  on.get('/parties/:id/units', { who: shopStaff }, readPartyUnits)
  on.get('/parties/:id/units/rows', { who: shopStaff }, listRows)
  on.get('/parties/:id/units/due', { who: shopStaff }, listDue)
})

const isDue = sql`coalesce(debt.due_paisa, 0) > 0`
const roles = { purchase: 'bought_from', invoice: 'sold_to' } as const

async function readPartyUnits(
  tx: Transaction,
  { shop }: Asker,
  { id }: RequestTo<'GET /parties/:id/units'>,
): Promise<PartyUnits> {
  const { balance_paisa } = await readKhata(tx, shop, id)
  const bought = await listOpen(tx, shop, id, 'bought_from')
  const sold = await listOpen(tx, shop, id, 'sold_to')
  const receivable = sumOf(sold, (deal) => deal.remaining_paisa)
  const payable = sumOf(bought, (deal) => deal.remaining_paisa)
  const open = new Map<string, Paisa>()
  for (const { bill, model_id, remaining_paisa } of [...bought, ...sold]) {
    const model = roles[bill.type] + model_id
    open.set(model, (open.get(model) ?? 0) + remaining_paisa)
  }
  const models = await listModels(tx, shop, id)
  return {
    models: models.map((model) => ({ ...model, open: toRupees(open.get(model.role + model.model_id) ?? 0) })),
    receivable: toRupees(receivable),
    payable: toRupees(payable),
    other: toRupees(balance_paisa - receivable + payable),
  }
}

/** The phones on which money is still owed, oldest bill first. */
async function listOpen(tx: Transaction, shop: string, party: string, role: PartyUnitRow['role']) {
  const side = role === 'sold_to' ? 'sale' : 'purchase'
  const deals = (await listUnitDeals(tx, shop, side, sql`bill.party_id = ${party} and ${isDue}`)).filter(
    (deal) => deal.remaining_paisa > 0,
  )
  const units = await listLong<{ id: string; brand_id: string; model_id: string }>(
    tx,
    sql`
    select id, brand_id, model_id from device
    where shop_id = ${shop} and id = any(${deals.map((deal) => deal.device_id)}::uuid[])`,
  )
  const byId = new Map(units.map((unit) => [unit.id, unit]))
  return deals.map((deal) => ({ ...byId.get(deal.device_id)!, ...deal }))
}

async function listDue(
  tx: Transaction,
  asker: Asker,
  { id, role, brand_id, model_id, line_id }: RequestTo<'GET /parties/:id/units/due'>,
): Promise<PartyUnitDue[]> {
  if (role === 'bought_from' && !mayManage(asker)) return []
  const open = await listOpen(tx, asker.shop, id, role)
  const isChosen = (deal: (typeof open)[number]) =>
    (!brand_id || deal.brand_id === brand_id) &&
    (!model_id || deal.model_id === model_id) &&
    (!line_id || deal.line_id === line_id)
  const shared = new Set(open.filter((deal) => !isChosen(deal)).map(({ bill }) => bill.id))
  const dues = new Map<string, Omit<PartyUnitDue, 'remaining'> & { paisa: Paisa }>()
  for (const { bill, device_id, remaining_paisa } of open.filter(isChosen)) {
    // Else the money would lower the other phones of the bill alike.
    const named = shared.has(bill.id) && { device_id }
    const key = named ? bill.id + device_id : bill.id
    dues.set(key, {
      document_type: bill.type,
      document_id: bill.id,
      document_no: bill.no,
      ...named,
      paisa: (dues.get(key)?.paisa ?? 0) + remaining_paisa,
    })
  }
  return [...dues.values()].map(({ paisa, ...due }) => ({ ...due, remaining: toRupees(paisa) }))
}

async function listRows(
  tx: Transaction,
  asker: Asker,
  { id, model_id, before }: RequestTo<'GET /parties/:id/units/rows'>,
): Promise<PartyUnitRow[]> {
  const { shop } = asker
  // The order alone would tell a salesman what the shop still owes.
  const isFirst = mayManage(asker) ? sql`is_due` : sql`(is_due and role = 'sold_to')`
  const place = sql`${isFirst}, day, created_at, bill_id, -position, id`
  const last = sql`select ${place} from (${hisLines(shop, id)}) line where id = ${before}`
  if (before && !(await tx.find(last))) throw new Refusal('not_found')
  const lines = await tx.list<{ id: string; bill_id: string }>(sql`
    select line.id, bill_id from (${hisLines(shop, id)}) line
    where true
      ${model_id ? sql`and (select model_id from device where shop_id = ${shop} and id = device_id) = ${model_id}` : noSql}
      ${before ? sql`and (${place}) < (${last})` : noSql}
    order by ${isFirst} desc, day desc, created_at desc, bill_id desc, position, id desc limit ${rowsAtOnce}`)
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
  tx.list<Omit<PartyModel, 'open'>>(sql`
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
    role: roles[bill.type],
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
