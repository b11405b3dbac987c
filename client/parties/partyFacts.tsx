import type { Party } from '../../contract/parties.ts'
import { DotSeparated } from '../foundation/kit/index.ts'

type ContactDetails = Pick<Party, 'phone' | 'cnic' | 'city' | 'address'>

/**
 * Returns the details that distinguish a party from others of the same name: his phone number and city, or else his address or
 * CNIC.
 */
export const partyFacts = ({ phone, cnic, city, address }: ContactDetails) => {
  const phoneOrCnic = phone || (!city && !address && cnic)
  return (
    (phoneOrCnic || city || address) && (
      <DotSeparated>
        {phoneOrCnic && <span className="number whitespace-nowrap">{phoneOrCnic}</span>}
        {(!phone || !city) && address}
        {city}
      </DotSeparated>
    )
  )
}

/** Shows a party's name, with the details that distinguish him from others of the same name. */
export const PartyNameWithDetails = ({ party }: { party: Pick<Party, 'name'> & ContactDetails }) => (
  <span data-testid="named-party" className="block">
    <bdi className="font-semibold text-ink">{party.name}</bdi>
    <span className="block font-normal text-muted">{partyFacts(party)}</span>
  </span>
)
