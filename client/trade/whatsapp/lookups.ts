import { useQueries, useQuery } from '@tanstack/react-query'
import type { Party } from '../../../contract/parties.ts'
import { nameContainsWords, nameSoundsLike, removeRespectWords } from '../../../contract/search.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { queryString, shopKey } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { phoneForApi } from '../../foundation/format/index.ts'
import type { ParsedEntry } from './parse.ts'

/*
 * Finds the person and the phones of a message. If a lookup fails, the result is the same as if nothing was found: the user can
 * choose them by hand.
 */

const messageQueryOptions = { gcTime: 0, networkMode: 'always', meta: { isTransient: true } } as const
const returnNull = () => null

/** `null`: nobody was found. `undefined`: the search is still running. */
export function usePartyInMessage({ phone, person }: ParsedEntry): Party | null | undefined {
  const shop = useSession(shopKey)
  return useQuery({
    queryKey: [shop, 'message-party', phone, person],
    queryFn: () => findParty(phone, person),
    ...messageQueryOptions,
  }).data
}

async function findParty(phone?: string, name?: string) {
  const phoneOwner = (phone && (await apiGet(`/api/v1/parties/by-phone/${phone}`).catch(returnNull))) || null
  if (!name) return phoneOwner
  const plainName = removeRespectWords(name)
  const isNamed = (party: Party) =>
    [name, plainName].some(
      (spelling) => nameSoundsLike(party, spelling) || nameContainsWords(party, spelling),
    )
  // If the number belongs to somebody else than the name, the user chooses.
  if (phoneOwner) return isNamed(phoneOwner) ? phoneOwner : null
  const people =
    (await apiGet(`/api/v1/parties${queryString({ q: plainName.slice(0, 60) })}`).catch(returnNull)) ?? []
  return findOnlyMatch(people, people.some((party) => nameSoundsLike(party, name)) ? name : plainName, phone)
}

/** Finds a person by name. Returns `null` in case of doubt, so that the money isn't booked on the wrong khata. */
export function findOnlyMatch(people: Party[], name: string, phone?: string): Party | null {
  const namesakes = people.filter((party) => nameSoundsLike(party, name))
  const [match, secondMatch] = namesakes.length
    ? namesakes
    : people.filter((party) => nameContainsWords(party, name))
  if (!match || secondMatch || !nameContainsWords(match, name)) return null
  const partyNumbers = [match.phone, match.whatsapp].flatMap((number) => (number ? phoneForApi(number) : []))
  return !phone || !partyNumbers.length || partyNumbers.includes(phoneForApi(phone)) ? match : null
}

/** Returns the unit of each IMEI, in the same order. `null`: there is none. `undefined`: the search is still running. */
export function useUnitsInMessage(imeis: string[]): (Device | null | undefined)[] {
  const shop = useSession(shopKey)
  const queries = imeis.map((imei) => ({
    queryKey: [shop, 'message-unit', imei],
    queryFn: () => findUnit(imei),
    ...messageQueryOptions,
  }))
  return useQueries({ queries }).map(({ data }) => data)
}

async function findUnit(imei: string) {
  const units = (await apiGet(`/api/v1/devices?q=${imei}`).catch(returnNull)) ?? []
  const exactMatches = units.filter(({ imei1, imei2 }) => imei1 === imei || imei2 === imei)
  return exactMatches.find(isInStock) ?? exactMatches[0] ?? null
}

export const isInStock = ({ status }: Device) => status === 'in_stock' || status === 'faulty'

/** Removes duplicates, because a message may contain both IMEIs of a phone. */
export const filterUnitsInStock = (units: (Device | null | undefined)[]) => [
  ...new Map(units.flatMap((unit) => (unit && isInStock(unit) ? [[unit.id, unit] as const] : []))).values(),
]
