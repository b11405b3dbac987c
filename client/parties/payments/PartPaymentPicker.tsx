import { FieldLabel } from '../../foundation/kit/index.ts'
import { PaymentMethodPicker } from './PaymentMethodPicker.tsx'
import type { PaymentDraft } from './paymentDraft.ts'

interface Props {
  value: PaymentDraft
  onChange: (draft: PaymentDraft) => void
  /** The money that is paid now. The rest of the bill is udhaar. */
  paidAmount: number
}

/** Asks how the money was paid if a bill is only partly paid now, and the rest is udhaar. */
export function PartPaymentPicker({ value, onChange, paidAmount }: Props) {
  if (!(paidAmount > 0)) return null
  const isMethodOffered = value.method !== 'udhaar' && value.method !== 'remittance'
  return (
    <div className="rounded-card border border-line bg-surface p-3">
      <FieldLabel label="paym.partHow" help="pay.part" />
      <PaymentMethodPicker
        value={isMethodOffered ? value : { ...value, method: 'cash' }}
        onChange={onChange}
        offersUdhaar={false}
      />
    </div>
  )
}
