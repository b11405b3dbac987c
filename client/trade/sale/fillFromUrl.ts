import { useMutation } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import type { KnownPath } from '../../../contract/paths.ts'
import type { Entry } from '../../foundation/connection/entries.ts'
import { useOutbox } from '../../foundation/connection/outbox.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { permissionsFor } from '../../foundation/connection/sendOutbox.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { type Cart, shortTimeout } from './cart/useCart.ts'
import { type ChangeSaleDraft, hasLines, type SaleDraft } from './draft.ts'
import { loadSaleForEdit } from './edit.ts'
import { type ResumedSale, reopenWaitingSale } from './held/resume.ts'

/**
 * Adds the unit or the customer named in the URL to the bill, or loads the sale to edit. Returns the loading state of that sale.
 */
export function useFillFromUrl(
  draft: SaleDraft,
  changeDraft: ChangeSaleDraft,
  { addUnits, trackLookup }: Cart,
  onFilled: () => void,
) {
  const [params] = useSearchParams()
  const mayEdit = useIsOwnerOrManager()
  const [unloadedSaleId, setUnloadedSaleId] = useState(() =>
    mayEdit && !draft.replaces ? params.get('replace') : null,
  )
  const loadMutation = useMutation({
    mutationFn: loadSaleForEdit,
    onSuccess(loadedDraft) {
      changeDraft(loadedDraft)
      setUnloadedSaleId(null)
      onFilled()
    },
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the URL is read only once, when the screen opens
  useEffect(() => {
    if (unloadedSaleId) return loadMutation.mutate(unloadedSaleId)
    const [partyId, unitId] = ['party', 'device'].map((name) => encodeURIComponent(params.get(name) ?? ''))
    // Ignore errors, because the user can also choose the unit and the customer himself.
    const readRecord = <Path extends string>(path: KnownPath<'GET', Path>) =>
      trackLookup(apiRequest<'GET', Path>('GET', path, undefined, shortTimeout))
    if (partyId && !draft.party && !draft.walkIn)
      readRecord(`/api/v1/parties/${partyId}`).then(
        (party) => changeDraft((latestDraft) => (latestDraft.party || latestDraft.walkIn ? {} : { party })),
        ignoreError,
      )
    if (unitId && !draft.lines.length)
      readRecord(`/api/v1/devices/${unitId}`).then((device) => addUnits([device], true), ignoreError)
  }, [])

  return unloadedSaleId
    ? { error: loadMutation.error, retry: () => loadMutation.mutate(unloadedSaleId) }
    : undefined
}

const ignoreError = () => {}

/**
 * Finds the refused sale in the outbox that the URL names, and opens it in the form if that is empty: after a reload, the form
 * already contains the sale. The sale keeps its idempotency key, so that it is booked only once, and leaves the outbox when it is
 * saved.
 */
export function useReopenWaitingSale(draft: SaleDraft, entry: Entry, onOpened: (sale: ResumedSale) => void) {
  const [params] = useSearchParams()
  const [waitingItem, setWaitingItem] = useState(() =>
    useOutbox
      .getState()
      .queue.find(
        (waitingItem) =>
          waitingItem.id === params.get('waiting') && !hasLines(draft) && permissionsFor(waitingItem).maySend,
      ),
  )
  const openMutation = useMutation({
    mutationFn: () => reopenWaitingSale(waitingItem!.form as SaleDraft),
    onSuccess(sale) {
      entry.key = waitingItem!.id
      setWaitingItem(undefined)
      onOpened(sale)
    },
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => void (waitingItem && openMutation.mutate()), [])
  return waitingItem && { error: openMutation.error, retry: () => openMutation.mutate() }
}
