import { usePrinting } from '../../foundation/documents/index.ts'

/** Prints the declaration that a unit's seller signs. */
export function usePrintDeclaration(unitId: string) {
  const { start, error } = usePrinting()
  return { print: () => start(`/api/v1/devices/${unitId}/verification/declaration`), error }
}
