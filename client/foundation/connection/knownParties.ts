import type { Party, PartyFilter } from '../../../contract/parties.ts'
import { digitsOnly } from '../format/numbers.ts'
import { activeShopKey } from './queries.ts'
import { queryCache } from './queryCache.ts'

/**
 * Looks for people in all lists that this device holds: a sale or a payment that is written down without a connection
 * needs its customer, too. Undefined when there is no list at all.
 */
export function findKnownParties({ q = '', kind, with_balance }: PartyFilter = {}): Party[] | undefined {
  const lists = queryCache.getQueryCache().findAll({ queryKey: [activeShopKey(), 'parties'] })
  // The newest last: its balances hold.
  const inOrder = lists.sort((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)
  const parties = inOrder.flatMap(({ state }) => (state.data as Party[] | undefined) ?? [])
  if (!parties.length) return undefined
  const text = q.trim().toLowerCase()
  const digits = digitsOnly(q)
  return [...new Map(parties.map((party) => [party.id, party])).values()].filter(
    ({ name, name_ur, phone, cnic, kinds, balance }) =>
      (!kind || kinds.includes(kind)) &&
      (!with_balance || balance !== 0) &&
      (name.toLowerCase().includes(text) ||
        name_ur?.includes(text) ||
        (digits && digitsOnly(`${phone} ${cnic}`).includes(digits))),
  )
}
