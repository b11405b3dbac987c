import type { PaymentDetails, PaymentMethod } from '../../../contract/money/payments.ts'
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

/**
 * An empty payment. `chequeDate: 0` means today: a number counts the days from today. For money from abroad, `foreign` is the
 * amount in `currency`, and `service` the company that transfers it.
 */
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
export function paymentDraftFromDetails(details: PaymentDetails | null): PaymentDraft {
  if (!details) return newPaymentDraft()
  const draft = { ...newPaymentDraft(details.method), reference: details.reference ?? '' }
  if (details.method !== 'remittance')
    return {
      ...draft,
      bank: details.bank,
      ...(details.method === 'cheque' && { chequeDate: details.cheque_date ?? '' }),
    }
  return {
    ...draft,
    currency: details.currency,
    foreign: String(details.foreign_amount),
    rate: String(details.rate),
    sender: details.sender_name,
    service: details.service ?? '',
    fee: details.fee ? String(details.fee) : '',
    status: details.status ?? '',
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
  const typedReference = draft.reference.trim()
  const reference = typedReference ? { reference: typedReference } : {}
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
 * Returns the payment details of a bill. If only a part is paid now and the rest is udhaar, `partDraft` contains the details of
 * the paid part.
 */
export const billPaymentDetails = (draft: PaymentDraft, partDraft: PaymentDraft, paidNow: number) =>
  isPartlyPaid(draft, paidNow) ? paymentDetailsOf(partDraft) : paymentDetailsOf(draft)

export const billPaymentComplete = (draft: PaymentDraft, partDraft: PaymentDraft, paidNow: number) =>
  paymentDraftComplete(draft) && (!isPartlyPaid(draft, paidNow) || paymentDraftComplete(partDraft))

const isPartlyPaid = ({ method }: PaymentDraft, paidNow: number) => method === 'udhaar' && paidNow > 0
