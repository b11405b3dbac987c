import { useEffect } from 'react'
import type { Party } from '../../contract/parties.ts'
import { type Entry, isBeingSent } from '../foundation/connection/entries.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { ApiError, apiGet } from '../foundation/connection/requests.ts'

const hasLateWrite = ({ queue }: Pick<ReturnType<typeof useOutbox.getState>, 'queue'>, party: Party | null) =>
  party !== null &&
  queue.some(({ body, error }) => !error && (body as { party_id?: string | null }).party_id === party.id)

/** Hides the free money of a customer whose sale or payment still waits in the outbox, because it may be used up already. */
export function hideUncertainFreeMoney(party: Party): Party {
  if (!hasLateWrite(useOutbox.getState(), party)) return party
  return { ...party, balance: Math.max(0, party.balance), bills_balance: Math.max(0, billsBalance(party)) }
}

/** Returns the balance without len-den. A customer in a draft that release 1.1.0 has saved has only the whole balance. */
export const billsBalance = ({ balance, bills_balance }: Party) => bills_balance ?? balance

/** Whether the server has refused a sale because the customer's money on his khata has been used since he was loaded. */
export const isMoneyUsedError = (error: unknown) =>
  error instanceof ApiError && error.code === 'customer_money_used'

/** Loads the customer again. Without a connection, he stays as he was. */
export const reloadCustomer = (party: Party) =>
  apiGet(`/api/v1/parties/${party.id}`)
    .catch(() => party)
    .then(hideUncertainFreeMoney)

/**
 * Loads the customer of a draft again when its form opens, because his free money may have changed since he was chosen. Doesn't
 * load him again after the entry was sent: if it was saved but the answer was lost, his balance would already include the entry.
 */
export function useReloadCustomer(customer: Party | null, entry: Entry, onLoaded: (party: Party) => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    if (!customer || entry.wasSent || isBeingSent(entry)) return
    void reloadCustomer(customer).then((party) => party.id === customer.id && onLoaded(party))
  }, [])
  // Another tab may put a sale to the same customer into the outbox, after he was chosen here.
  const isUncertain = useOutbox((outbox) => hasLateWrite(outbox, customer))
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the outbox changes
  useEffect(() => {
    if (customer && isUncertain && !isBeingSent(entry)) onLoaded(hideUncertainFreeMoney(customer))
  }, [isUncertain])
}
