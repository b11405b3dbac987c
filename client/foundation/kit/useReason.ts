import { useState } from 'react'
import { minReasonLength } from '../../../contract/reasons.ts'

/** Why something is put right or taken back: what its `TextField` needs to know, and what was typed there. */
export function useReason(shortest = minReasonLength) {
  const [value, onChange] = useState('')
  const reason = value.trim()
  return {
    reason,
    isMissing: reason.length < shortest,
    field: { label: 'common.reason', minLength: shortest, maxLength: 200, value, onChange } as const,
  }
}
