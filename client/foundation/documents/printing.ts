import { useState } from 'react'
import { printDocument } from './print.ts'

/** Prints documents for a button, and returns whether printing is under way and the error of the last try. */
export function usePrinting() {
  const [state, setState] = useState<{ isPending: boolean; error: unknown }>({
    isPending: false,
    error: null,
  })
  /** Prints a document. Returns whether it could be loaded. */
  const start = async (...what: Parameters<typeof printDocument>) => {
    setState({ isPending: true, error: null })
    const error = await printDocument(...what).then(
      () => null,
      (error: unknown) => error,
    )
    setState({ isPending: false, error })
    return error === null
  }
  return { ...state, start }
}
