import type { PartyKind } from '../../contract/parties.ts'
import { ChoiceCards, toggled } from '../foundation/kit/index.ts'

const kinds: PartyKind[] = ['customer', 'supplier', 'shop', 'technician']

interface Props {
  value: PartyKind[]
  onChange: (kinds: PartyKind[]) => void
}

/** What a person is to the shop: often more than one thing. */
export const KindChoice = ({ value, onChange }: Props) => (
  <ChoiceCards
    label="party.kinds"
    help="party.kinds"
    columns={2}
    options={kinds.map((kind) => ({ value: kind, text: `party.${kind}` as const }))}
    value={value}
    // In the order of the list, whatever the order of the taps.
    onChange={(tapped) => onChange(kinds.filter((kind) => toggled(value, tapped).includes(kind)))}
  />
)
