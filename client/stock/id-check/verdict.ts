import type { VerificationResult } from '../../../contract/stock/id-check.ts'
import { buildTextKey, currentTranslator } from '../../foundation/text/translator.ts'

const missingPartKeys: Record<string, string> = {
  cnic_no: 'cnic',
  cnic_front_path: 'cnicFront',
  cnic_back_path: 'cnicBack',
  seller_photo_path: 'sellerPhoto',
}

/** Lists the missing parts of a check in words. */
export const formatMissingParts = ({ missing }: VerificationResult) =>
  missing
    .map((code) => currentTranslator()(buildTextKey('verify.', missingPartKeys[code] ?? code)))
    .join(', ')

/** A pending phone may be sold if somebody has skipped its check, but a flagged one may not. */
export const resultWithOverride = ({ result, override_reason }: VerificationResult) =>
  result === 'pending' && override_reason ? 'clear' : result

export const checkStatusTone = (status: string) =>
  status === 'flagged' ? 'bad' : status === 'clear' ? 'ok' : 'gold'
