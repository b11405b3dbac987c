import { type Rupees, roundDownRupees, subtractRupees } from '../../contract/money.ts'
import type { Party } from '../../contract/parties.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { ApiError, apiGet } from '../foundation/connection/requests.ts'

/**
 * Returns the customer's money on his khata that can pay a new bill. While one of his entries waits in the outbox, it is 0, because
 * that entry may have used it up.
 */
export function findUsableFreeMoney(party: Party): Rupees {
  const hasWaitingEntry = useOutbox
    .getState()
    .queue.some(({ body, error }) => !error && (body as { party_id?: string | null }).party_id === party.id)
  return hasWaitingEntry ? 0 : roundDownRupees(subtractRupees(0, party.bills_balance))
}

/** Loads the customer again if the server has refused a bill because his money was used up meanwhile. */
export async function reloadPartyIfFreeMoneySpent(
  error: unknown,
  party: Party | null,
  onLoaded: (party: Party) => void,
) {
  if (party && error instanceof ApiError && error.code === 'customer_money_used')
    await apiGet(`/api/v1/parties/${party.id}`).then(onLoaded, () => {})
}
