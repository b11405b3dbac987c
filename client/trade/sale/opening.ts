import { useMutation } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import { newUuid } from '../../foundation/connection/keys.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { type Bill, type ChangeBill, saleLineOf } from './bill.ts'
import { loadSaleForEdit } from './edit.ts'

/** A saved sale whose place the bill will take. */
export interface SaleEdit {
  id: string
  /** Undefined until all of it has been read. */
  no: string | undefined
  error: unknown
  retry: () => void
  /** One for all tries: after a lost answer the bill is not replaced twice. */
  key: string
  end: () => void
}

/** Fills the bill with what the address names when the screen opens: a unit, a customer, or a sale to edit. */
export function useOpening(bill: Bill, change: ChangeBill, onFilled: () => void): SaleEdit | undefined {
  const [params] = useSearchParams()
  const mayEdit = useIsOwnerOrManager()
  const [id, setId] = useState(mayEdit ? params.get('replace') : null)
  const [key] = useState(newUuid)
  const loading = useMutation({
    mutationFn: loadSaleForEdit,
    onSuccess(loaded) {
      change(loaded.bill)
      onFilled()
    },
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the address counts once, when the screen opens
  useEffect(() => {
    if (id) return loading.mutate(id)
    const [party, unit] = ['party', 'device'].map((name) => encodeURIComponent(params.get(name) ?? ''))
    // Both can be picked by hand as well, so a failure needs no word.
    if (party) apiGet(`/api/v1/parties/${party}`).then((party) => change({ party }), ignore)
    if (unit && !bill.lines.length) {
      apiGet(`/api/v1/devices/${unit}`).then((device) => {
        change({ lines: [saleLineOf(device)] })
        onFilled()
      }, ignore)
    }
  }, [])

  if (!id) return
  return {
    id,
    key,
    no: loading.data?.no,
    error: loading.error,
    retry: () => loading.mutate(id),
    end: () => setId(null),
  }
}

const ignore = () => {}
