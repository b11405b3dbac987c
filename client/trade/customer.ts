import { type Rupees, roundDownRupees, subtractRupees } from '../../contract/money.ts'
import type { Party } from '../../contract/parties.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'
import { ApiError, apiGet } from '../foundation/connection/requests.ts'

/**
 * Returns the customer's free money, which can pay a new bill. It is the negative part of `bills_balance`. While an entry of this
 * customer waits in the outbox, returns 0, because that entry may have used up the money.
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
