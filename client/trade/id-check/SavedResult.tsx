import type { VerificationResult } from '../../../contract/stock/id-check.ts'
import { Badge, KeyValueRow } from '../../foundation/kit/index.ts'
import { missingText, toneOf } from './verdict.ts'

export function SavedResult({ saved }: { saved: VerificationResult }) {
  const { result, missing, override_reason } = saved
  return (
    <div className="card px-4 py-2">
      <KeyValueRow
        k="verify.result"
        help="stock.verify.result"
        v={
          <Badge
            text={result === 'pending' ? 'verify.notChecked' : `verify.${result}`}
            tone={toneOf(result)}
          />
        }
      />
      {missing.length > 0 && (
        <KeyValueRow k="verify.missing" help="stock.verify.missing" v={missingText(saved)} />
      )}
      {override_reason && <KeyValueRow k="verify.overrideReason" v={override_reason} />}
    </div>
  )
}
