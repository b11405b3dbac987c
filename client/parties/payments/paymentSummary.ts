/*
 * Joins the method's name, its details and the reference into one line, and drops missing parts,
 * so that no separator is left dangling.
 */
import type { PaymentDetails } from '../../../contract/money/payments.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import { buildTextKey, translator } from '../../foundation/text/translator.ts'

/** Describes on one line how a bill was paid. */
export function paymentSummary(payment: PaymentDetails): string {
  // For an online payment, the second entry is `false`, which the filter below removes.
  const details =
    payment.method === 'remittance'
      ? [
          `${formatNumber(payment.foreign_amount)} ${payment.currency} × ${payment.rate}`,
          payment.service,
          payment.sender_name,
        ]
      : [payment.bank, payment.method === 'cheque' && payment.cheque_date && formatDate(payment.cheque_date)]
  return [translator.lookup(buildTextKey('paym.', payment.method)), ...details, payment.reference]
    .filter(Boolean)
    .join(' · ')
}
