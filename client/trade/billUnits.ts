import type { Device } from '../../contract/stock/devices.ts'
import { queryString } from '../foundation/connection/queries.ts'
import { apiGet } from '../foundation/connection/requests.ts'

/** Loads the first thousand units of a saved bill together. The returned function finds a unit by its id. */
export async function createBillUnitReader(bill_id: string): Promise<(id: string) => Promise<Device>> {
  const units = await apiGet(`/api/v1/devices${queryString({ bill_id, limit: 1000 })}`)
  const unitsById = new Map(units.map((unit) => [unit.id, unit]))
  return async (id) => unitsById.get(id) ?? apiGet(`/api/v1/devices/${id}`)
}
