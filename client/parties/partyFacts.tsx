import type { Party } from '../../contract/parties.ts'
import { Facts } from '../foundation/kit/index.ts'

type Known = Pick<Party, 'phone' | 'cnic' | 'city' | 'address'>

/**
 * What tells him from his namesakes, beside his name wherever money or goods go to one of them. Who has no number is known by
 * all of his place, since several live in Lahore, and who has no place either by his identity card.
 */
export const partyFacts = ({ phone, cnic, city, address }: Known) => {
  const number = phone || (!city && !address && cnic)
  return (
    (number || city || address) && (
      <Facts>
        {number && <span className="number whitespace-nowrap">{number}</span>}
        {(!phone || !city) && address}
        {city}
      </Facts>
    )
  )
}

/** With whom something is about to be saved, or was. */
export const NamedParty = ({ party }: { party: Pick<Party, 'name'> & Known }) => (
  <span data-testid="named-party" className="block">
    <bdi className="font-semibold text-ink">{party.name}</bdi>
    <span className="block font-normal text-muted">{partyFacts(party)}</span>
  </span>
)
