import { sumOf, toRupees } from '../../../contract/money.ts'
import type { PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import { readKhata } from '../../books/khata.ts'
import { listLong, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { withNames } from '../../stock/unit-sql.ts'
import { listUnitDeals, type UnitDeal } from '../../trade/unit-deals.ts'

/** Every phone that was bought from a party or sold to him, with what is still owed on it. */
export const partyPhones = subject((on) => {
  on.get('/parties/:id/units', { who: shopStaff }, readPartyUnits)
})

async function readPartyUnits(
  tx: Transaction,
  { shop }: Asker,
  { id }: RequestTo<'GET /parties/:id/units'>,
): Promise<PartyUnits> {
  const { balance_paisa } = await readKhata(tx, shop, id)
  const bought = await listUnitDeals(tx, shop, 'purchase', sql`bill.party_id = ${id}`)
  const sold = await listUnitDeals(tx, shop, 'sale', sql`bill.party_id = ${id}`)
  const deals = [...bought, ...sold].sort((a, b) => a.bill.day.localeCompare(b.bill.day)).reverse()
  const units = await describeUnits(tx, shop, deals)
  const receivable = sumOf(sold, (deal) => deal.remaining_paisa)
  const payable = sumOf(bought, (deal) => deal.remaining_paisa)
  return {
    rows: deals.map(({ bill, ...deal }) => ({
      ...units.get(deal.device_id)!,
      role: bill.type === 'purchase' ? 'bought_from' : 'sold_to',
      doc_type: bill.type,
      doc_id: bill.id,
      no: bill.no,
      date: bill.day,
      agreed: toRupees(deal.agreed_paisa),
      paid: toRupees(deal.paid_paisa),
      remaining: toRupees(deal.remaining_paisa),
      returned_at: deal.returned?.day ?? null,
    })),
    receivable: toRupees(receivable),
    payable: toRupees(payable),
    other: toRupees(balance_paisa - receivable + payable),
  }
}

type Described = Pick<
  PartyUnitRow,
  'device_id' | 'label' | 'storage_name' | 'imei1' | 'brand_id' | 'brand_name' | 'model_id' | 'model_name'
>

async function describeUnits(tx: Transaction, shop: string, deals: UnitDeal[]) {
  const units = await listLong<Described>(
    tx,
    sql`
    select device.id as device_id, concat_ws(' ', brand.name, model.name) as label, storage.name as storage_name, device.imei1,
      device.brand_id, brand.name as brand_name, device.model_id, model.name as model_name
    from device ${withNames}
    where device.shop_id = ${shop} and device.id = any(${deals.map((deal) => deal.device_id)}::uuid[])`,
  )
  return new Map(units.map((unit) => [unit.device_id, unit]))
}
