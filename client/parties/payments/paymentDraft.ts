import type { PaymentDetails, PaymentMethod } from '../../../contract/ledger/payments.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { type DayOrOffset, resolveDay } from '../../foundation/today.ts'
import { remittanceCurrencies } from './paymentChoices.ts'

/** How money moves, as typed. What several methods ask for is kept when the method changes. */
export interface PaymentDraft {
  /** Udhaar: it does not move now. */
  method: PaymentMethod | 'udhaar'
  /** The bank or wallet. */
  bank: string
  /** The TID, the number of the cheque or the MTCN. */
  reference: string
  chequeDate: DayOrOffset
  currency: string
  /** The amount in that currency. */
  foreign: string
  /** Rupees for one of it. */
  rate: string
  sender: string
  service: string
  /** What the service kept, in rupees. It is only written down. */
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

/** How a saved bill was paid, as typed. Nothing is said of cash. */
export function savedPaymentDraft(saved: PaymentDetails | null): PaymentDraft {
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

/** What a request says about the method. Cash and udhaar say nothing. */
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
      // A method that is missing above would be booked as cash.
      return method satisfies never
  }
}

/** A bill on udhaar may be paid in part at once; `part` says how that part moved. */
export const billPaymentDetails = (draft: PaymentDraft, part: PaymentDraft, paidNow: number) =>
  isPartlyPaid(draft, paidNow) ? paymentDetailsOf(part) : paymentDetailsOf(draft)

export const billPaymentComplete = (draft: PaymentDraft, part: PaymentDraft, paidNow: number) =>
  paymentDraftComplete(draft) && (!isPartlyPaid(draft, paidNow) || paymentDraftComplete(part))

const isPartlyPaid = ({ method }: PaymentDraft, paidNow: number) => method === 'udhaar' && paidNow > 0
