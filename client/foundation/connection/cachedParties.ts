import type { Party, PartyFilter } from '../../../contract/parties.ts'
import {
  canMatchPlace,
  goodsSearchSound,
  normalizeText,
  searchSound,
  searchWords,
  soundOf,
} from '../../../contract/search.ts'
import { digitsOnly } from '../format/numbers.ts'
import { findCachedLists } from './queries.ts'

/** Searches the cached lists of parties, for use without internet. Returns undefined if no list is cached. */
export function findCachedParties({
  q = '',
  kind,
  first,
  with_balance,
  as_written,
}: PartyFilter = {}): Party[] | undefined {
  // Several lists can contain the same party. The newest list comes last, and its balance is the one that is shown.
  const parties = findCachedLists<Party>('/api/v1/parties').flat()
  if (!parties.length) return undefined
  const words = searchWords(q)
  const searchesAddresses = canMatchPlace(q)
  const sounds = searchesAddresses ? words.map(as_written ? goodsSearchSound : searchSound) : []
  const rankMatch = (party: Party) => {
    const writtenMatches = words.map((word) => containsWord(party, word, searchesAddresses))
    if (writtenMatches.every(Boolean)) return normalizedNames(party).includes(` ${words.join(' ')} `) ? 2 : 1
    return writtenMatches.every(
      (isWritten, i) => isWritten || (sounds[i] && nameSounds(party).includes(sounds[i])),
    )
      ? 0
      : -1
  }
  const rankKind = ({ kinds }: Party) => Number(first !== undefined && kinds.includes(first))
  return [...new Map(parties.map((party) => [party.id, party])).values()]
    .filter((party) => (!kind || party.kinds.includes(kind)) && (!with_balance || party.balance !== 0))
    .map((party) => ({ party, near: rankMatch(party) }))
    .filter(({ near }) => near >= 0)
    .sort((a, b) => rankKind(b.party) - rankKind(a.party) || b.near - a.near)
    .map(({ party }) => party)
}

const normalizedNames = ({ name, name_ur }: Party) => ` ${normalizeText(`${name} ${name_ur ?? ''}`)} `
const nameSounds = ({ name, name_ur }: Party) => ` ${soundOf(`${name} ${name_ur ?? ''}`)} `

const containsWord = (
  { name, name_ur, city, address, phone, whatsapp, cnic }: Party,
  word: string,
  searchesAddresses: boolean,
) =>
  normalizeText([name, name_ur, ...(searchesAddresses ? [city, address] : [])].join(' ')).includes(word) ||
  (/^\d+$/.test(word) && [phone, whatsapp, cnic].some((number) => digitsOnly(number ?? '').includes(word)))
