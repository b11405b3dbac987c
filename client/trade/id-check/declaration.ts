import { queryString } from '../../foundation/connection/queries.ts'
import { usePrinting } from '../../foundation/documents/index.ts'

/**
 * Prints the declaration that a unit's seller signs. The last parameter names an entry in the unit's history, for the seller of
 * that time.
 */
export function usePrintDeclaration(unitId: string, historyCheckNumber: string | null = null) {
  const { start, error } = usePrinting()
  const path =
    `/api/v1/devices/${unitId}/verification/declaration${queryString({ at: historyCheckNumber })}` as const
  return { print: () => start(path), error }
}
