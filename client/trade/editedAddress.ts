import { useLocation, useSearchParams } from 'react-router'

/**
 * Returns a function that changes the URL after somebody else has edited the same bill: from then on, the URL names the bill that
 * has replaced it. A reload then finds the draft again.
 */
export function useEditedAddress() {
  const { state } = useLocation()
  const [, setParams] = useSearchParams()
  return (id: string) =>
    setParams(
      (current) => {
        const next = new URLSearchParams(current)
        next.set('replace', id)
        return next
      },
      { replace: true, state },
    )
}
