import type { ReactNode } from 'react'
import type { Party } from '../../contract/parties.ts'
import { ListRow, PartyBalance } from '../foundation/kit/index.ts'
import { partyFacts } from './partyFacts.tsx'

interface Props {
  party: Party
  onClick: () => void
  /** Shown instead of the balance. */
  right?: ReactNode
  actions?: ReactNode
}

/** A party in a list, with the details that distinguish him from others of the same name. */
export const PartyRow = ({ party, right = <PartyBalance value={party.balance} />, ...row }: Props) => (
  <ListRow wrap title={party.name} sub={partyFacts(party)} right={right} {...row} />
)
