import type { ReactNode } from 'react'
import type { Party } from '../../contract/parties.ts'
import { ListRow, PartyBalance } from '../foundation/kit/index.ts'
import { partyFacts } from './partyFacts.tsx'

interface Props {
  party: Party
  onClick: () => void
  /** In place of his balance. */
  right?: ReactNode
  actions?: ReactNode
}

/** A person in a list, told from his namesakes. */
export const PartyRow = ({ party, right = <PartyBalance value={party.balance} />, ...row }: Props) => (
  <ListRow whole title={party.name} sub={partyFacts(party)} right={right} {...row} />
)
