import { useLayoutEffect, useRef } from 'react'
import { useLocation, useSearchParams } from 'react-router'

/**
 * Returns a function that puts another bill's id into the URL, after somebody else has saved a new version of the edited bill.
 * Call it in the wizard, not in one of its steps: the user may go to another step while the bill is being loaded.
 */
export function useSetEditedBillInUrl() {
  const { state } = useLocation()
  const [, setParams] = useSearchParams()
  const setBillId = (id: string) =>
    setParams(
      (currentParams) => {
        const newParams = new URLSearchParams(currentParams)
        newParams.set('replace', id)
        return newParams
      },
      { replace: true, state },
    )
  // The bill arrives later. Use the latest `setBillId` then, because the old one would lead back to the step of that time. Do
  // nothing if the user has left the wizard: he would be taken back to it, out of the next customer's sale.
  const latestSetBillId = useRef<typeof setBillId>(setBillId)
  useLayoutEffect(() => {
    latestSetBillId.current = setBillId
    return () => {
      latestSetBillId.current = () => {}
    }
  })
  return (id: string) => latestSetBillId.current(id)
}
