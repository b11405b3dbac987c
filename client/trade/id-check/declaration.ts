import { useState } from 'react'
import { printDocument } from '../../foundation/documents/index.ts'

/** Prints the paper that a unit's seller signs, and knows why the last try failed. */
export function usePrintDeclaration(unit: string) {
  const [error, setError] = useState<unknown>()
  const print = () => {
    setError(undefined)
    printDocument(`/api/v1/devices/${unit}/verification/declaration`).catch(setError)
  }
  return { print, error }
}
