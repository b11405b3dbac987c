import { useMutation } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import type { KnownPath } from '../../../contract/paths.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import type { Bill, ChangeBill } from './bill.ts'
import { type Cart, counterRequest } from './cart/useCart.ts'
import { loadSaleForEdit } from './edit.ts'

/**
 * Adds the unit or the customer named in the URL to the bill, or loads the sale to edit. Returns the loading state of that sale.
 */
export function useFillFromUrl(
  bill: Bill,
  change: ChangeBill,
  { addUnits, waitFor }: Cart,
  onFilled: () => void,
) {
  const [params] = useSearchParams()
  const mayEdit = useIsOwnerOrManager()
  const [missing, setMissing] = useState(() => {
    const id = mayEdit ? params.get('replace') : null
    return bill.replaces?.id === id ? null : id
  })
  const loading = useMutation({
    mutationFn: loadSaleForEdit,
    onSuccess(loaded) {
      change(loaded)
      setMissing(null)
      onFilled()
    },
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the address counts once, when the screen opens
  useEffect(() => {
    if (missing) return loading.mutate(missing)
    const [party, unit] = ['party', 'device'].map((name) => encodeURIComponent(params.get(name) ?? ''))
    // Ignore errors, because the user can also choose the unit and the customer himself.
    const read = <Path extends string>(path: KnownPath<'GET', Path>) =>
      waitFor(apiRequest<'GET', Path>('GET', path, undefined, counterRequest))
    if (party && !bill.party && !bill.walkIn)
      read(`/api/v1/parties/${party}`).then(
        (party) => change((now) => (now.party || now.walkIn ? {} : { party })),
        ignore,
      )
    if (unit && !bill.lines.length)
      read(`/api/v1/devices/${unit}`).then((device) => addUnits([device], true), ignore)
  }, [])

  return missing ? { error: loading.error, retry: () => loading.mutate(missing) } : undefined
}

const ignore = () => {}
