import type { PartyUnitRow } from '../../../contract/reports/parties.ts'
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

export function phoneTotals(rows: PartyUnitRow[]) {
  const bought = rows.filter(({ role }) => role === 'bought_from')
  const sold = rows.filter(({ role }) => role !== 'bought_from')
  const agreed = (some: PartyUnitRow[]) => sumRupees(some.map((row) => row.agreed ?? 0))
  return {
    count: rows.length,
    bought: bought.length,
    agreedBought: agreed(bought),
    give: sumRupees(bought.map(openAmount)),
    sold: sold.length,
    agreedSold: agreed(sold),
    get: sumRupees(sold.map(openAmount)),
  }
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

export interface PhoneGroup {
  key: string
  name: string
  rows: PartyUnitRow[]
}

function groupBy(rows: PartyUnitRow[], head: (row: PartyUnitRow) => Omit<PhoneGroup, 'rows'>) {
  const groups = new Map<string, PhoneGroup>()
  for (const row of rows) {
    const { key, name } = head(row)
    groups.get(key)?.rows.push(row) ?? groups.set(key, { key, name, rows: [row] })
  }
  return [...groups.values()].sort((a, b) => a.name.localeCompare(b.name))
}

export const byBrand = (rows: PartyUnitRow[]) =>
  groupBy(rows, ({ brand_id, brand_name, label }) => {
    const [firstWord = ''] = label.split(' ')
    return { key: brand_id ?? firstWord, name: brand_name ?? firstWord }
  })

export const byModel = (rows: PartyUnitRow[]) =>
  groupBy(rows, ({ model_id, model_name, label }) => ({ key: model_id ?? label, name: model_name ?? label }))
