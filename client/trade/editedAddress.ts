import { useLocation, useSearchParams } from 'react-router'

/**
 * Returns a function to call after somebody else has edited the same bill. It puts the id of the new version into the URL, so
 * that a reload finds the draft again.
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
