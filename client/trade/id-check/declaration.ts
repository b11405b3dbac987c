import { queryString } from '../../foundation/connection/queries.ts'
import { usePrinting } from '../../foundation/documents/index.ts'

/**
 * Prints the declaration that a unit's seller signs. `eventId`: the event of an earlier purchase, to print that seller's
 * declaration.
 */
export function usePrintDeclaration(unitId: string, eventId?: string | null) {
  const { start, error } = usePrinting()
  return {
    print: () => start(`/api/v1/devices/${unitId}/verification/declaration${queryString({ at: eventId })}`),
    error,
  }
}
