/*
 * Holds the sums and groupings behind the phone lists of a party. Models arrive as flat rows, each
 * with a role; one function adds them up per role and another splits them by brand or by model,
 * and the results can be fed back in, since a group carries plain model rows.
 */
import { sumOf, sumRupees } from '../../../contract/money.ts'
import type { PartyModel, PartyUnitRow } from '../../../contract/reports/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'

export const usePartyUnitsQuery = (id?: string) => useShopQuery(id ? `/api/v1/parties/${id}/units` : null)

export type PhoneRole = PartyUnitRow['role']

/** The texts and colours for phones bought from a party and phones sold to him. */
export const phoneRoleTexts = {
  bought_from: {
    direction: 'out',
    shortLabel: 'unit.boughtFromShort',
    owes: 'unit.weOwe',
    paid: 'unit.paidOut',
    unpaid: 'unit.stillToPay',
    action: 'party.pay',
    title: 'unit.payForThis',
    colour: 'text-payable',
  },
  sold_to: {
    direction: 'in',
    shortLabel: 'unit.soldToShort',
    owes: 'unit.theyOwe',
    paid: 'unit.receivedIn',
    unpaid: 'unit.stillToGet',
    action: 'party.receive',
    title: 'unit.receiveForThis',
    colour: 'text-receivable',
  },
} as const

/**
 * A returned phone owes 0 whatever its `remaining` says. Otherwise a missing amount becomes 0 and
 * a negative one is raised to 0: −200 gives 0, 5,000 stays 5,000.
 */
export const unpaidAmount = (row: PartyUnitRow) => (row.returned_at ? 0 : Math.max(0, row.remaining ?? 0))

/**
 * Both roles are present in the result even for an empty list. Missing amounts count as 0.
 */
export function phoneTotals(models: PartyModel[]) {
  const totalsOfRole = (role: PhoneRole) => {
    const modelsOfRole = models.filter((model) => model.role === role)
    return {
      count: sumOf(modelsOfRole, ({ count }) => count),
      agreed: sumRupees(modelsOfRole.map(({ agreed = 0 }) => agreed)),
      unpaid: sumRupees(modelsOfRole.map(({ open = 0 }) => open)),
    }
  }
  return { bought_from: totalsOfRole('bought_from'), sold_to: totalsOfRole('sold_to') }
}

interface PhoneGroup {
  key: string
  name: string
  models: PartyModel[]
}

function groupModels(
  models: PartyModel[],
  idField: 'brand_id' | 'model_id',
  nameField: 'brand_name' | 'model_name',
): PhoneGroup[] {
  // The map keeps one entry per id; if rows with the same id differ in name, the last name is
  // used.
  const names = new Map(models.map((model) => [model[idField], model[nameField]]))
  const groups = [...names].map(([id, name]) => ({
    key: id,
    name,
    models: models.filter((model) => model[idField] === id),
  }))
  // Sorts the array just built, so the caller's list keeps its order.
  return groups.sort((a, b) => a.name.localeCompare(b.name))
}

export const groupByBrand = (models: PartyModel[]) => groupModels(models, 'brand_id', 'brand_name')
export const groupByModel = (models: PartyModel[]) => groupModels(models, 'model_id', 'model_name')
