import type { Party } from '../../contract/parties.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { usePartyQuery } from '../foundation/connection/reads.ts'

/**
 * Loads the balance of the chosen customer again: his free money may have been used or paid back since he was chosen. Hides that
 * money if a sale or payment of his still waits in the outbox, because it may be used up already.
 */
export function useCustomerNow(chosen: Party | null): Party | null {
  const { data, isFetchedAfterMount } = usePartyQuery(chosen?.id, { staleTime: 0 })
  const waits = useOutbox(({ queue }) =>
    queue.some(({ body }) => (body as { party_id?: string | null }).party_id === chosen?.id),
  )
  if (!chosen) return null
  // A cached answer can be older than the list from which the customer was chosen.
  const { balance } = (isFetchedAfterMount && data) || chosen
  return { ...chosen, balance: waits ? Math.max(0, balance) : balance }
}
