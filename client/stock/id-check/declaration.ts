import { queryString } from '../../foundation/connection/queries.ts'
import { usePrinting } from '../../foundation/documents/index.ts'

/**
 * Prints the declaration that a unit's seller signs. With the number of an event in the unit's history, prints it for the seller of
 * that time.
 */
export function usePrintDeclaration(unitId: string, historyEventSeq: string | null = null) {
  const { start, error } = usePrinting()
  const path =
    `/api/v1/devices/${unitId}/verification/declaration${queryString({ at: historyEventSeq })}` as const
  return { print: () => start(path), error }
}
