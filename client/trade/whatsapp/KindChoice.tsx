import { SegmentedChoice } from '../../foundation/kit/index.ts'
import { type EntryKind, entryKinds } from './message.ts'

const options = entryKinds.map((value) => ({ value, text: `wa.kind.${value}` as const }))

export const KindChoice = (choice: { value: EntryKind | undefined; onChange: (kind: EntryKind) => void }) => (
  <SegmentedChoice options={options} {...choice} />
)

export const personLabel = (kind: EntryKind | null) =>
  kind === 'sale' ? 'wa.f.customer' : kind === 'purchase' ? 'wa.f.from' : 'wa.f.name'
