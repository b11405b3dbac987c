import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import { pageSize } from '../../../contract/pagination.ts'
import type { PartyModel, PartyUnitDue, PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import { readKhata } from '../../books/khata.ts'
import {
  emptySql,
  listViaJson,
  rawSql,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listLeftToPay } from '../../money/left-to-pay.ts'
import { withNames } from '../../stock/unit-sql.ts'
import { listUnitDeals, type UnitDeal } from '../../trade/unit-deals.ts'

/**
 * The phones that were bought from a party or sold to him: the number of each model, and a paginated list of the single phones.
 */
export const partyPhones = defineRoutes((on) => {
  on.get('/parties/:id/units', { who: shopStaff }, readPartyUnits)
  on.get('/parties/:id/units/rows', { who: shopStaff }, listUnitRows)
  on.get('/parties/:id/units/due', { who: shopStaff }, listUnitsDue)
})

const roleByBillType = { purchase: 'bought_from', invoice: 'sold_to' } as const
const billKindByRole = { bought_from: 'purchase', sold_to: 'sale' } as const
type Role = PartyUnitRow['role']

async function readPartyUnits(
  tx: Transaction,
  { shop }: Asker,
  { id }: RequestTo<'GET /parties/:id/units'>,
): Promise<PartyUnits> {
  const { balance_paisa } = await readKhata(tx, shop, id)
  const unpaidAmounts = {
    bought_from: await listUnpaidAmounts(tx, shop, id, 'bought_from'),
    sold_to: await listUnpaidAmounts(tx, shop, id, 'sold_to'),
  }
  const sumUnpaid = (role: Role, model?: string) =>
    sumOf(unpaidAmounts[role], (unpaidAmount) =>
      !model || unpaidAmount.model_id === model ? unpaidAmount.paisa : 0,
    )
  const [receivable, payable] = [sumUnpaid('sold_to'), sumUnpaid('bought_from')]
  const models = await listModels(tx, shop, id)
  return {
    models: models.map((model) => ({ ...model, open: toRupees(sumUnpaid(model.role, model.model_id)) })),
    receivable: toRupees(receivable),
    payable: toRupees(payable),
    other: toRupees(balance_paisa - receivable + payable),
  }
}

/** What is still owed on one phone, or on all phones of a model on one bill. */
interface UnpaidAmount {
  bill: Pick<UnitDeal['bill'], 'type' | 'id' | 'no' | 'due_paisa'>
  brand_id: string
  model_id: string
  paisa: Paisa
  /** Only set if the amount is owed on a single phone. */
  line_id?: string
  device_id?: string
}

interface UnpaidBill {
  bill: UnpaidAmount['bill']
  total_paisa: Paisa
  has_return: boolean
  has_only_units: boolean
  models: { brand_id: string; model_id: string; agreed_paisa: Paisa; unreturned_paisa: Paisa }[]
}

type UnitFilter = Omit<RequestTo<'GET /parties/:id/units/due'>, 'id' | 'role'>
/** Returns a function that checks whether units are of the requested brand and model, and on the requested line of a bill. */
const createUnitFilter = (filter: UnitFilter) => (candidate: UnitFilter) =>
  (!filter.brand_id || candidate.brand_id === filter.brand_id) &&
  (!filter.model_id || candidate.model_id === filter.model_id) &&
  (!filter.line_id || candidate.line_id === filter.line_id)

/**
 * Lists what is still owed on phones, the oldest bill first. A dealer's bills can contain thousands of phones, so single phones
 * are read only if necessary. `filter`: the phones that a payment is for.
 */
async function listUnpaidAmounts(
  tx: Transaction,
  shop: string,
  party: string,
  role: Role,
  filter?: UnitFilter,
) {
  const billTable = rawSql(billKindByRole[role])
  const bills = await listViaJson<UnpaidBill>(
    tx,
    sql`
    select json_build_object('type', ${role === 'sold_to' ? 'invoice' : 'purchase'}::text, 'id', bill.id, 'no', bill.no, 'due_paisa', due_paisa) as bill,
      bill.total_paisa, sum(lot.agreed_paisa) = bill.total_paisa as has_only_units, exists (
        select from bill_return where shop_id = bill.shop_id and ${billTable}_id = bill.id and voided_at is null
      ) as has_return, json_agg(json_build_object('brand_id', brand_id, 'model_id', model_id,
        'agreed_paisa', lot.agreed_paisa, 'unreturned_paisa', lot.agreed_paisa - lot.returned_paisa)) as models
    from ${billTable} bill
    join debt on debt.shop_id = bill.shop_id and document_id = bill.id and due_paisa > 0
    join bill_model lot on lot.shop_id = bill.shop_id and bill_id = bill.id
    join model on model.id = model_id
    where bill.shop_id = ${shop} and bill.party_id = ${party} and bill.voided_at is null
      ${filter?.line_id ? sql`and bill.id = (select ${billTable}_id from ${billTable}_line where shop_id = ${shop} and id = ${filter.line_id})` : emptySql}
    group by bill.shop_id, bill.id, due_paisa order by bill.day, bill.created_at`,
  )
  const canSplitByModel = ({ models, has_only_units }: UnpaidBill) =>
    !filter ||
    (!filter.line_id &&
      (models.every(createUnitFilter(filter)) ? has_only_units : !models.some(createUnitFilter(filter))))
  const amountsByModel = bills.map((bill) => (canSplitByModel(bill) ? splitByModel(bill) : undefined))
  const unsplitBillIds = bills.filter((_, index) => !amountsByModel[index]).map(({ bill }) => bill.id)
  const phoneAmounts = unsplitBillIds.length ? await listUnpaidPhones(tx, shop, role, unsplitBillIds) : []
  return bills
    .flatMap(
      ({ bill }, index) => amountsByModel[index] ?? phoneAmounts.filter((phone) => phone.bill.id === bill.id),
    )
    .filter(({ paisa }) => paisa > 0)
}

/** Divides what is due on a bill by model. Returns `undefined` if that is only possible phone by phone. */
function splitByModel({
  bill,
  total_paisa,
  has_return,
  has_only_units,
  models,
}: UnpaidBill): UnpaidAmount[] | undefined {
  const createUnpaidAmount = ({ brand_id, model_id }: UnpaidBill['models'][number], paisa: Paisa) => [
    { bill, brand_id, model_id, paisa },
  ]
  if (bill.due_paisa === total_paisa && !has_return)
    return models.flatMap((model) => createUnpaidAmount(model, model.agreed_paisa))
  const [unreturnedModel, ...otherModels] = models.filter(({ unreturned_paisa }) => unreturned_paisa > 0)
  return unreturnedModel && !otherModels.length && has_only_units
    ? createUnpaidAmount(unreturnedModel, bill.due_paisa)
    : undefined
}

async function listUnpaidPhones(
  tx: Transaction,
  shop: string,
  role: Role,
  billIds: string[],
): Promise<UnpaidAmount[]> {
  const deals = await listUnitDeals(tx, shop, billKindByRole[role], sql`bill.id = any(${billIds}::uuid[])`)
  const unpaidDeals = deals.filter((deal) => deal.remaining_paisa > 0)
  const units = await listViaJson<{ id: string; brand_id: string; model_id: string }>(
    tx,
    sql`
    select id, brand_id, model_id from device
    where shop_id = ${shop} and id = any(${unpaidDeals.map((deal) => deal.device_id)}::uuid[])`,
  )
  const unitById = new Map(units.map(({ id, ...unit }) => [id, unit]))
  return unpaidDeals.map(({ bill, line_id, device_id, remaining_paisa }) => ({
    ...unitById.get(device_id)!,
    ...{ bill, line_id, device_id, paisa: remaining_paisa },
  }))
}

/** Lists what is left to pay on some of the party's phones, bill by bill, so that a payment can be allocated to them. */
async function listUnitsDue(
  tx: Transaction,
  asker: Asker,
  { id, role, ...filter }: RequestTo<'GET /parties/:id/units/due'>,
): Promise<PartyUnitDue[]> {
  if (role === 'bought_from' && !canManage(asker)) return []
  const unpaidAmounts = await listUnpaidAmounts(tx, asker.shop, id, role, filter)
  const selectedAmounts = unpaidAmounts.filter(createUnitFilter(filter))
  const selectedPaisaByBill = new Map<string, Paisa>()
  for (const { bill, paisa } of selectedAmounts)
    selectedPaisaByBill.set(bill.id, (selectedPaisaByBill.get(bill.id) ?? 0) + paisa)
  const dues = new Map<string, Omit<PartyUnitDue, 'remaining'> & { paisa: Paisa }>()
  for (const { bill, device_id, paisa } of selectedAmounts) {
    // If more is due on the bill than for the selected phones, include the phone's id. Otherwise the payment would also pay for the
    // other phones and for accessories.
    const unitField = selectedPaisaByBill.get(bill.id)! < bill.due_paisa && { device_id }
    const key = unitField ? `${bill.id} ${device_id}` : bill.id
    dues.set(key, {
      document_type: bill.type,
      document_id: bill.id,
      document_no: bill.no,
      ...unitField,
      paisa: (dues.get(key)?.paisa ?? 0) + paisa,
    })
  }
  const leftToPayByDocument = await listLeftToPay(tx, asker.shop, sql`debt.party_id = ${id}`)
  return [...dues.values()].map(({ paisa, ...due }) => {
    // The party's free money may already cover a part of the bill. Don't ask for that part again.
    const leftToPay = leftToPayByDocument.get(due.document_id) ?? 0
    const amountToPay = Math.min(paisa, leftToPay)
    leftToPayByDocument.set(due.document_id, leftToPay - amountToPay)
    return { ...due, remaining: toRupees(paisa), held: toRupees(paisa - amountToPay) }
  })
}

/** Lists a page of the single phones that were bought from the party or sold to him. Phones on unpaid bills come first. */
async function listUnitRows(
  tx: Transaction,
  asker: Asker,
  { id, model_id, before }: RequestTo<'GET /parties/:id/units/rows'>,
): Promise<PartyUnitRow[]> {
  const { shop } = asker
  // Purchases with an open amount come first only for owners and managers: the order alone would show a salesman what the shop
  // owes.
  const isDueFirstSql = canManage(asker) ? sql`is_due` : sql`(is_due and role = 'sold_to')`
  const billOrderSql = sql`${isDueFirstSql}, day, created_at, bill.id`
  // `-position`: the lines of a bill are in ascending order, but everything else is in descending order.
  const lineOrderSql = sql`${billOrderSql}, -position, line.id`
  const billsSql = sql`(${partyBillsSql(shop, id)}) bill`
  const lastShownLineSql = (columns: Sql) =>
    sql`select ${columns} from ${billsSql} join ${unitLinesOfBillSql(shop)} where line.id = ${before}`
  if (before && !(await tx.find(lastShownLineSql(sql`line.id`)))) throw new Refusal('not_found')
  // Read one bill more than the page has lines, because the previous page may have shown a part of the first bill.
  const pageLines = await tx.list<{ id: string; bill_id: string }>(sql`
    select line.id, bill.id as bill_id from (
      select * from ${billsSql}
      where ${model_id ? sql`exists (select from bill_model where shop_id = ${shop} and bill_id = bill.id and model_id = ${model_id})` : sql`true`}
        ${before ? sql`and (${billOrderSql}) <= (${lastShownLineSql(billOrderSql)})` : emptySql}
      order by ${isDueFirstSql} desc, day desc, created_at desc, id desc limit ${pageSize + 1}
    ) bill
    join ${unitLinesOfBillSql(shop)}
    where true
      ${model_id ? sql`and (select model_id from device where shop_id = ${shop} and id = device_id) = ${model_id}` : emptySql}
      ${before ? sql`and (${lineOrderSql}) < (${lastShownLineSql(lineOrderSql)})` : emptySql}
    order by ${isDueFirstSql} desc, day desc, created_at desc, bill.id desc, position, line.id desc limit ${pageSize}`)
  const isBillOnPageSql = sql`bill.id = any(${[...new Set(pageLines.map((line) => line.bill_id))]}::uuid[])`
  const deals = [
    ...(await listUnitDeals(tx, shop, 'purchase', isBillOnPageSql)),
    ...(await listUnitDeals(tx, shop, 'sale', isBillOnPageSql)),
  ]
  const dealByLine = new Map(deals.map((deal) => [deal.line_id, deal]))
  return describeDeals(
    tx,
    shop,
    pageLines.map((line) => dealByLine.get(line.id)!),
  )
}

/** SQL for the party's live bills that contain units. */
const partyBillsSql = (shop: string, party: string) => {
  const billsInRoleSql = (role: Role) => sql`
    select ${role}::text as role, bill.id, bill.day, bill.created_at, coalesce(due_paisa, 0) > 0 as is_due
    from ${rawSql(billKindByRole[role])} bill left join debt on debt.shop_id = bill.shop_id and document_id = bill.id
    where bill.shop_id = ${shop} and bill.party_id = ${party} and bill.voided_at is null
      and exists (select from bill_model where shop_id = bill.shop_id and bill_id = bill.id)`
  return sql`${billsInRoleSql('bought_from')} union all ${billsInRoleSql('sold_to')}`
}

/** SQL for a join: adds to each row named `bill` those of its lines that contain a unit. */
const unitLinesOfBillSql = (shop: string) => sql`lateral (
  select id, position, device_id from purchase_line where shop_id = ${shop} and purchase_id = bill.id and role = 'bought_from'
  union all
  select id, position, device_id from sale_line where shop_id = ${shop} and sale_id = bill.id and role = 'sold_to'
) line on device_id is not null`

function listModels(tx: Transaction, shop: string, party: string) {
  const lotsSql = (role: Role) => sql`
    select ${role}::text as role, lot.* from ${rawSql(billKindByRole[role])} bill
    join bill_model lot on lot.shop_id = bill.shop_id and bill_id = bill.id
    where bill.shop_id = ${shop} and party_id = ${party} and voided_at is null`
  return tx.list<Omit<PartyModel, 'open'>>(sql`
    with model_of as materialized (
      select role, model_id, sum(count)::int as count, sum(agreed_paisa) as paisa
      from (${lotsSql('bought_from')} union all ${lotsSql('sold_to')}) lot group by role, model_id
    )
    select role, brand_id, brand.name as brand_name, model_id, model.name as model_name, count, rupees(paisa) as agreed
    from model_of join model on model.id = model_id join brand on brand.id = brand_id`)
}

type UnitNames = Pick<
  PartyUnitRow,
  'device_id' | 'label' | 'storage_name' | 'imei1' | 'brand_id' | 'brand_name' | 'model_id' | 'model_name'
>

async function describeDeals(tx: Transaction, shop: string, deals: UnitDeal[]): Promise<PartyUnitRow[]> {
  const units = await listViaJson<UnitNames>(
    tx,
    sql`
    select device.id as device_id, concat_ws(' ', brand.name, model.name) as label, storage.name as storage_name, device.imei1,
      device.brand_id, brand.name as brand_name, device.model_id, model.name as model_name
    from device ${withNames}
    where device.shop_id = ${shop} and device.id = any(${deals.map((deal) => deal.device_id)}::uuid[])`,
  )
  const unitById = new Map(units.map((unit) => [unit.device_id, unit]))
  return deals.map(({ bill, ...deal }) => ({
    ...unitById.get(deal.device_id)!,
    id: deal.line_id,
    role: roleByBillType[bill.type],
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
