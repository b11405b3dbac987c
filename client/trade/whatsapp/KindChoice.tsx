import { SegmentedChoice } from '../../foundation/kit/index.ts'
import { type EntryKind, type EntryValues, entryKinds } from './message.ts'

const options = entryKinds.map((value) => ({ value, text: `wa.kind.${value}` as const }))

export const KindChoice = (choice: { value: EntryKind | undefined; onChange: (kind: EntryKind) => void }) => (
  <SegmentedChoice options={options} {...choice} />
)

const directions = [
  { value: 'out', text: 'wa.f.gave' },
  { value: 'in', text: 'wa.f.took' },
] as const

/** Chooses whether the shop has lent or borrowed. */
export const DirectionChoice = (choice: {
  value: EntryValues['lendDir']
  onChange: (direction: 'in' | 'out') => void
}) => <SegmentedChoice options={directions} {...choice} />

export const personLabel = (kind: EntryKind | null) =>
  kind === 'sale' ? 'wa.f.customer' : kind === 'purchase' ? 'wa.f.from' : 'wa.f.name'
