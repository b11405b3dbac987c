import { useState } from 'react'
import { printDocument } from './print.ts'

/** Prints documents for a button. Also returns whether a document is being prepared, and the error if it could not be printed. */
export function usePrinting() {
  const [state, setState] = useState<{ isPending: boolean; error: unknown }>({
    isPending: false,
    error: null,
  })
  const start = async (...args: Parameters<typeof printDocument>) => {
    setState({ isPending: true, error: null })
    const error = await printDocument(...args).then(
      () => null,
      (error: unknown) => error,
    )
    setState({ isPending: false, error })
  }
  return { ...state, start }
}
