import type { Party, PartyFilter } from '../../../contract/parties.ts'
import {
  isLongEnoughForAddress,
  normalizeText,
  removeRespectWords,
  splitSearch,
} from '../../../contract/search.ts'
import { digitsOnly } from '../format/numbers.ts'
import { findCachedLists } from './queries.ts'

/**
 * Searches the cached lists of parties, for use without internet. Parties of `preferredKind` come first. Returns undefined if no
 * list is cached.
 */
export function findCachedParties({
  q = '',
  kind,
  first: preferredKind,
  with_balance,
}: PartyFilter = {}): Party[] | undefined {
  // Several lists can contain the same party. The newest list comes last, and its balance is the one that is shown.
  const parties = findCachedLists<Party>('/api/v1/parties').flat()
  if (!parties.length) return undefined
  const searchWords = splitSearch(removeRespectWords(q))
  const searchesAddresses = isLongEnoughForAddress(q)
  const rankKind = ({ kinds }: Party) => Number(preferredKind !== undefined && kinds.includes(preferredKind))
  return [...new Map(parties.map((party) => [party.id, party])).values()]
    .filter((party) => (!kind || party.kinds.includes(kind)) && (!with_balance || party.balance !== 0))
    .filter((party) => searchWords.every((word) => containsWord(party, word, searchesAddresses)))
    .sort((a, b) => rankKind(b) - rankKind(a))
}

const containsWord = (
  { name, name_ur, city, address, phone, whatsapp, cnic }: Party,
  word: string,
  searchesAddresses: boolean,
) =>
  normalizeText([name, name_ur, ...(searchesAddresses ? [city, address] : [])].join(' ')).includes(word) ||
  (/^\d+$/.test(word) && [phone, whatsapp, cnic].some((number) => digitsOnly(number ?? '').includes(word)))
