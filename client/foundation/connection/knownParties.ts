import type { Party, PartyFilter } from '../../../contract/parties.ts'
import { folded, mayNamePlace, searchWords } from '../../../contract/search.ts'
import { digitsOnly } from '../format/numbers.ts'
import { findLists } from './queries.ts'

/**
 * Looks for people in all lists that this device holds: a sale or a payment that is written down without a connection
 * needs its customer, too. Undefined when there is no list at all.
 */
export function findKnownParties({
  q = '',
  kind,
  first,
  with_balance,
}: PartyFilter = {}): Party[] | undefined {
  // The newest last: its balances hold.
  const parties = findLists<Party>('/api/v1/parties').flat()
  if (!parties.length) return undefined
  const words = searchWords(q)
  const found = [...new Map(parties.map((party) => [party.id, party])).values()].filter(
    (party) =>
      (!kind || party.kinds.includes(kind)) &&
      (!with_balance || party.balance !== 0) &&
      words.every((word) => holds(party, word, mayNamePlace(q))),
  )
  const isFirst = ({ kinds }: Party) => Number(first !== undefined && kinds.includes(first))
  return found.sort((one, other) => isFirst(other) - isFirst(one))
}

const holds = (
  { name, name_ur, city, address, phone, whatsapp, cnic }: Party,
  word: string,
  inPlaces: boolean,
) =>
  folded([name, name_ur, ...(inPlaces ? [city, address] : [])].join(' ')).includes(word) ||
  (/^\d+$/.test(word) && [phone, whatsapp, cnic].some((number) => digitsOnly(number ?? '').includes(word)))
