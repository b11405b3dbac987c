import type { Party } from '../../contract/parties.ts'
import { Facts } from '../foundation/kit/index.ts'

type Known = Pick<Party, 'phone' | 'city' | 'address'>

/** What tells him from his namesakes, beside his name wherever money or goods go to one of them. */
export const partyFacts = ({ phone, city, address }: Known) =>
  (phone || city || address) && (
    <Facts>
      {phone && <span className="number whitespace-nowrap">{phone}</span>}
      {city || address}
    </Facts>
  )

/** With whom something is about to be saved, or was. */
export const NamedParty = ({ party }: { party: Pick<Party, 'name'> & Known }) => (
  <span data-testid="named-party" className="block">
    <bdi className="font-semibold text-ink">{party.name}</bdi>
    <span className="block font-normal text-muted">{partyFacts(party)}</span>
  </span>
)
