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
  // The caller first waits for the server, and the user may go to another step meanwhile. So always use the newest `setBillId`: an
  // older one would take him back to the earlier step. If he has left the wizard, do nothing.
  const latestSetBillId = useRef<typeof setBillId>(setBillId)
  useLayoutEffect(() => {
    latestSetBillId.current = setBillId
    return () => {
      latestSetBillId.current = () => {}
    }
  })
  return (id: string) => latestSetBillId.current(id)
}
