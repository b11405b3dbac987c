import { useLocation, useSearchParams } from 'react-router'
import { useIsMounted } from '../foundation/connection/entries.ts'

/**
 * Returns a function that puts another bill's id into the URL, after somebody else has saved a new version of the edited bill.
 * Does nothing if the user has left the form meanwhile: he would be taken back to it, out of the next customer's sale.
 */
export function useSetEditedBillInUrl() {
  const { state } = useLocation()
  const [, setParams] = useSearchParams()
  const isMounted = useIsMounted()
  return (id: string) =>
    isMounted.current &&
    setParams(
      (currentParams) => {
        const newParams = new URLSearchParams(currentParams)
        newParams.set('replace', id)
        return newParams
      },
      { replace: true, state },
    )
}
