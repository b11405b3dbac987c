import type { PaymentDetails, PaymentMethod } from '../../../contract/ledger/payments.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { type DayOrOffset, resolveDay } from '../../foundation/today.ts'
import { remittanceCurrencies } from './paymentChoices.ts'

/** The payment details as typed. If the user changes the method, the values of shared fields stay. */
export interface PaymentDraft {
  /** `udhaar`: no money is paid now. */
  method: PaymentMethod | 'udhaar'
  /** The bank or wallet. */
  bank: string
  /** The transaction id, the cheque number, or the control number of a remittance (MTCN). */
  reference: string
  chequeDate: DayOrOffset
  currency: string
  /** The amount in the foreign currency. */
  foreign: string
  /** The price of one unit of the foreign currency, in rupees. */
  rate: string
  sender: string
  service: string
  /** The fee of the transfer service, in rupees. It is recorded, but not booked. */
  fee: string
  status: 'pending' | 'received' | 'settled' | ''
}

export const newPaymentDraft = (method: PaymentDraft['method'] = 'cash'): PaymentDraft => ({
  method,
  bank: '',
  reference: '',
  chequeDate: 0,
  currency: 'SAR',
  foreign: '',
  rate: '',
  sender: '',
  service: '',
  fee: '',
  status: '',
})

/** Converts the payment details of a saved bill into a draft. `null`: the bill was paid in cash. */
export function paymentDraftFromDetails(saved: PaymentDetails | null): PaymentDraft {
  if (!saved) return newPaymentDraft()
  const draft = { ...newPaymentDraft(saved.method), reference: saved.reference ?? '' }
  if (saved.method !== 'remittance')
    return {
      ...draft,
      bank: saved.bank,
      ...(saved.method === 'cheque' && { chequeDate: saved.cheque_date ?? '' }),
    }
  return {
    ...draft,
    currency: saved.currency,
    foreign: String(saved.foreign_amount),
    rate: String(saved.rate),
    sender: saved.sender_name,
    service: saved.service ?? '',
    fee: saved.fee ? String(saved.fee) : '',
    status: saved.status ?? '',
  }
}

export const remittanceRupees = ({ foreign, rate }: PaymentDraft) =>
  toRupees(toPaisa(Number(foreign) * Number(rate)))

export function paymentDraftComplete(draft: PaymentDraft): boolean {
  const { method, bank, reference, foreign, rate, sender } = draft
  switch (method) {
    case 'cash':
    case 'udhaar':
      return true
    case 'online':
      return bank !== ''
    case 'cheque':
      return bank !== '' && reference.trim() !== ''
    case 'remittance':
      return Number(foreign) > 0 && Number(rate) > 0 && sender.trim() !== ''
  }
}

/** Converts a draft into the payment details of a request. Returns `undefined` for cash and udhaar, which have none. */
export function paymentDetailsOf(draft: PaymentDraft): PaymentDetails | undefined {
  const { method, bank, currency, service, status } = draft
  const chequeDate = resolveDay(draft.chequeDate)
  const typed = draft.reference.trim()
  const reference = typed ? { reference: typed } : {}
  switch (method) {
    case 'cash':
    case 'udhaar':
      return undefined
    case 'online':
      return { method, bank, ...reference }
    case 'cheque':
      return { method, bank, ...reference, ...(chequeDate && { cheque_date: chequeDate }) }
    case 'remittance':
      return {
        method,
        currency,
        country: remittanceCurrencies.find(({ code }) => code === currency)!.country.en,
        foreign_amount: Number(draft.foreign),
        rate: Number(draft.rate),
        sender_name: draft.sender.trim(),
        ...(service && { service }),
        ...reference,
        ...(Number(draft.fee) > 0 && { fee: Number(draft.fee) }),
        ...(status && { status }),
      }
    default:
      // Fails the type check if a payment method has no `case` above.
      return method satisfies never
  }
}

/**
 * Returns the payment details of a bill. If only a part is paid now and the rest is udhaar, `part` contains the details of the
 * paid part.
 */
export const billPaymentDetails = (draft: PaymentDraft, part: PaymentDraft, paidNow: number) =>
  isPartlyPaid(draft, paidNow) ? paymentDetailsOf(part) : paymentDetailsOf(draft)

export const billPaymentComplete = (draft: PaymentDraft, part: PaymentDraft, paidNow: number) =>
  paymentDraftComplete(draft) && (!isPartlyPaid(draft, paidNow) || paymentDraftComplete(part))

const isPartlyPaid = ({ method }: PaymentDraft, paidNow: number) => method === 'udhaar' && paidNow > 0
