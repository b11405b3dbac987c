import type { Party, PartyFilter } from '../../../contract/parties.ts'
import {
  canNamePlace,
  folded,
  goodsSearchSound,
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
  const inPlaces = canNamePlace(q)
  const sounds = inPlaces ? words.map(as_written ? goodsSearchSound : searchSound) : []
  const nearness = (party: Party) => {
    const isWritten = words.map((word) => holds(party, word, inPlaces))
    if (isWritten.every(Boolean)) return namesOf(party).includes(` ${words.join(' ')} `) ? 2 : 1
    return isWritten.every((written, i) => written || (sounds[i] && soundsOf(party).includes(sounds[i])))
      ? 0
      : -1
  }
  const isFirst = ({ kinds }: Party) => Number(first !== undefined && kinds.includes(first))
  return [...new Map(parties.map((party) => [party.id, party])).values()]
    .filter((party) => (!kind || party.kinds.includes(kind)) && (!with_balance || party.balance !== 0))
    .map((party) => ({ party, near: nearness(party) }))
    .filter(({ near }) => near >= 0)
    .sort((one, other) => isFirst(other.party) - isFirst(one.party) || other.near - one.near)
    .map(({ party }) => party)
}

const namesOf = ({ name, name_ur }: Party) => ` ${folded(`${name} ${name_ur ?? ''}`)} `
const soundsOf = ({ name, name_ur }: Party) => ` ${soundOf(`${name} ${name_ur ?? ''}`)} `

const holds = (
  { name, name_ur, city, address, phone, whatsapp, cnic }: Party,
  word: string,
  inPlaces: boolean,
) =>
  folded([name, name_ur, ...(inPlaces ? [city, address] : [])].join(' ')).includes(word) ||
  (/^\d+$/.test(word) && [phone, whatsapp, cnic].some((number) => digitsOnly(number ?? '').includes(word)))
