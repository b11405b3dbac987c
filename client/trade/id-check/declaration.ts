import { queryString } from '../../foundation/connection/queries.ts'
import { usePrinting } from '../../foundation/documents/index.ts'

/** Prints the paper that a unit's seller signs, and knows why the last try failed. An entry of its history stands for an earlier seller. */
export function usePrintDeclaration(unit: string, at?: string | null) {
  const { start, error } = usePrinting()
  return {
    print: () => start(`/api/v1/devices/${unit}/verification/declaration${queryString({ at })}`),
    error,
  }
}
