import { useLocation, useSearchParams } from 'react-router'

/**
 * Returns a function that puts another bill's id into the URL, after somebody else has saved a new version of the edited bill.
 */
export function useSetEditedBillInUrl() {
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
