import { useState } from 'react'
import { printDocument } from './print.ts'

/** `printDocument` for a button: whether it is under way, and why the last try failed. */
export function usePrinting() {
  const [state, setState] = useState<{ isPending: boolean; error: unknown }>({
    isPending: false,
    error: null,
  })
  const start = (...what: Parameters<typeof printDocument>) => {
    setState({ isPending: true, error: null })
    printDocument(...what).then(
      () => setState({ isPending: false, error: null }),
      (error) => setState({ isPending: false, error }),
    )
  }
  return { ...state, start }
}
