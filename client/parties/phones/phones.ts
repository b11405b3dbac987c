import type { PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { type BillTarget, sumRupees } from '../payments/billTargets.ts'

export const usePartyUnitsQuery = (id?: string) => useShopQuery(id ? `/api/v1/parties/${id}/units` : null)

export type PhoneRole = PartyUnitRow['role']

/** What differs between a phone that was bought from him and one that was sold to him. */
export const roles = {
  bought_from: {
    direction: 'out',
    short: 'unit.boughtFromShort',
    owes: 'unit.weOwe',
    paid: 'unit.paidOut',
    left: 'unit.stillToPay',
    action: 'party.pay',
    title: 'unit.payForThis',
    colour: 'text-payable',
  },
  sold_to: {
    direction: 'in',
    short: 'unit.soldToShort',
    owes: 'unit.theyOwe',
    paid: 'unit.receivedIn',
    left: 'unit.stillToGet',
    action: 'party.receive',
    title: 'unit.receiveForThis',
    colour: 'text-receivable',
  },
} as const

export const openAmount = (row: PartyUnitRow) => (row.returned_at ? 0 : Math.max(0, row.remaining ?? 0))

/** Of a party, a brand or a model: how many there ever were, and the phones of bills that are still due. */
export type Phones = Pick<PartyUnits, 'models' | 'rows'>

export function phoneTotals({ models, rows }: Phones) {
  const of = (role: PhoneRole) => {
    const his = models.filter((model) => model.role === role)
    return {
      count: sumRupees(his.map(({ count }) => count)),
      returned: sumRupees(his.map(({ returned }) => returned)),
      agreed: sumRupees(his.map(({ agreed = 0 }) => agreed)),
      open: sumRupees(rows.filter((row) => row.role === role).map(openAmount)),
    }
  }
  return { bought: of('bought_from'), sold: of('sold_to') }
}

/** Oldest first: the order in which money pays them. */
export const openRows = (rows: PartyUnitRow[], role: PhoneRole) =>
  rows.filter((row) => row.role === role && openAmount(row) > 0).sort((a, b) => a.date.localeCompare(b.date))

/** Where a bill has other open phones, the money names its phone: else it would lower all of them alike. */
export function targetsOf(paid: PartyUnitRow[], all: PartyUnitRow[]): BillTarget[] {
  const chosen = new Set(paid)
  const shared = new Set(
    all.filter((row) => !chosen.has(row) && openAmount(row) > 0).map((row) => row.doc_id),
  )
  return paid.map((row) => ({
    document_type: row.doc_type,
    document_id: row.doc_id,
    document_no: row.no,
    remaining: openAmount(row),
    ...(shared.has(row.doc_id) && { device_id: row.device_id }),
  }))
}

export interface PhoneGroup extends Phones {
  key: string
  name: string
}

const groupBy =
  (key: 'brand_id' | 'model_id', name: 'brand_name' | 'model_name') =>
  ({ models, rows }: Phones): PhoneGroup[] =>
    [...new Map(models.map((model) => [model[key], model[name]]))]
      .map(([id, name]) => ({
        key: id,
        name,
        models: models.filter((model) => model[key] === id),
        rows: rows.filter((row) => row[key] === id),
      }))
      .sort((a, b) => a.name.localeCompare(b.name))

export const byBrand = groupBy('brand_id', 'brand_name')
export const byModel = groupBy('model_id', 'model_name')
