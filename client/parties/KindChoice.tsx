import { partyKinds } from '../../contract/money/books.ts'
import type { PartyKind } from '../../contract/parties.ts'
import { ChoiceCards, toggleValue } from '../foundation/kit/index.ts'

interface Props {
  value: PartyKind[]
  onChange: (kinds: PartyKind[]) => void
}

/** Chooses the kinds of a party. The same party can be a customer and a dealer. */
export const KindChoice = ({ value, onChange }: Props) => (
  <ChoiceCards
    label="party.kinds"
    help="party.kinds"
    columns={2}
    options={partyKinds.map((kind) => ({ value: kind, text: `party.${kind}` as const }))}
    value={value}
    // Save the kinds in the order of the list, whatever the order of the taps.
    onChange={(tapped) => onChange(partyKinds.filter((kind) => toggleValue(value, tapped).includes(kind)))}
  />
)
