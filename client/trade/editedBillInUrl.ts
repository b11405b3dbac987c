import { useLocation, useSearchParams } from 'react-router'

/**
 * Returns a function that puts another bill's id into the URL, after somebody else has saved a new version of the edited bill.
 */
export function useSetEditedBillInUrl() {
  const { state } = useLocation()
  const [, setParams] = useSearchParams()
  return (id: string) =>
    setParams(
      (currentParams) => {
        const newParams = new URLSearchParams(currentParams)
        newParams.set('replace', id)
        return newParams
      },
      { replace: true, state },
    )
}
