import { SegmentedChoice } from '../../foundation/kit/index.ts'
import type { PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { type EntryKind, type EntryValues, entryKinds, entryMethods } from './message.ts'

const kindOptions = entryKinds.map((value) => ({ value, text: `wa.kind.${value}` as const }))

export const KindChoice = (choice: { value: EntryKind | undefined; onChange: (kind: EntryKind) => void }) => (
  <SegmentedChoice options={kindOptions} {...choice} />
)

const directionOptions = [
  { value: 'out', text: 'wa.f.gave' },
  { value: 'in', text: 'wa.f.took' },
] as const

/** Chooses whether the shop has lent or borrowed. */
export const DirectionChoice = (choice: {
  value: EntryValues['lendDir']
  onChange: (direction: 'in' | 'out') => void
}) => <SegmentedChoice options={directionOptions} {...choice} />

const paymentMethodOptions = [
  ...entryMethods.map((value) => ({ value, text: `wa.method.${value}` as const })),
  { value: 'udhaar', text: 'wa.f.udhaar' } as const,
]

/** Chooses how a bill was paid. */
export const PaymentChoice = (choice: {
  value: PaymentDraft['method'] | undefined
  onChange: (method: PaymentDraft['method']) => void
}) => <SegmentedChoice label="wa.f.method" options={paymentMethodOptions} {...choice} />

export const personLabel = (kind: EntryKind | null) =>
  kind === 'sale' ? 'wa.f.customer' : kind === 'purchase' ? 'wa.f.from' : 'wa.f.name'
