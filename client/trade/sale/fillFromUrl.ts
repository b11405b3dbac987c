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
 * Fills the bill with what the address names when the screen opens: a unit, a customer, or a sale to edit. What was entered
 * before a reload stays. While a sale to edit is not there yet, it says how the loading stands.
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
    // Both can be picked by hand as well, so a failure needs no word. What was picked meanwhile stays: they join it.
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
