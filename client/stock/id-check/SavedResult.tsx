import type { VerificationResult } from '../../../contract/stock/id-check.ts'
import { Badge, KeyValueRow } from '../../foundation/kit/index.ts'
import { checkStatusTone, formatMissingParts } from './verdict.ts'

export function SavedResult({ savedResult }: { savedResult: VerificationResult }) {
  const { result, missing, override_reason } = savedResult
  return (
    <div className="card px-4 py-2">
      <KeyValueRow
        k="verify.result"
        help="stock.verify.result"
        v={
          <Badge
            text={result === 'pending' ? 'verify.notChecked' : `verify.${result}`}
            tone={checkStatusTone(result)}
          />
        }
      />
      {missing.length > 0 && (
        <KeyValueRow k="verify.missing" help="stock.verify.missing" v={formatMissingParts(savedResult)} />
      )}
      {override_reason && (
        <KeyValueRow k="verify.override" help="stock.verify.override" v={override_reason} />
      )}
    </div>
  )
}
