import { useState } from 'react'
import { printDocument } from './print.ts'

/** `printDocument` for a button: whether it is under way, and why the last try failed. */
export function usePrinting() {
  const [state, setState] = useState<{ isPending: boolean; error: unknown }>({
    isPending: false,
    error: null,
  })
  /** Answers whether the page came. */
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
