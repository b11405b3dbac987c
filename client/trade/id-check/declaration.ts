import { usePrinting } from '../../foundation/documents/index.ts'

/** Prints the paper that a unit's seller signs, and knows why the last try failed. */
export function usePrintDeclaration(unit: string) {
  const { start, error } = usePrinting()
  return { print: () => start(`/api/v1/devices/${unit}/verification/declaration`), error }
}
