import { useEffect } from 'react'
import type { Party } from '../../contract/parties.ts'
import { type Entry, isBeingSent } from '../foundation/connection/entries.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { apiGet } from '../foundation/connection/requests.ts'

/** Hides the free money of a customer whose sale or payment still waits in the outbox, because it may be used up already. */
export function withoutUsedMoney(party: Party): Party {
  const { queue } = useOutbox.getState()
  const waits = queue.some(({ body }) => (body as { party_id?: string | null }).party_id === party.id)
  if (!waits) return party
  return { ...party, balance: Math.max(0, party.balance), bills_balance: Math.max(0, party.bills_balance) }
}

export const reloadCustomer = (chosen: Party) =>
  apiGet(`/api/v1/parties/${chosen.id}`)
    .catch(() => chosen)
    .then(withoutUsedMoney)

/**
 * Loads the customer of a draft again when its form opens, because his free money may have changed since he was chosen. Doesn't
 * load him again later: if the entry was saved but the answer was lost, his balance would already include the entry.
 */
export function useReloadCustomer(chosen: Party | null, entry: Entry, onLoaded: (party: Party) => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    if (!chosen || isBeingSent(entry)) return
    void reloadCustomer(chosen).then((party) => party.id === chosen.id && onLoaded(party))
  }, [])
}
