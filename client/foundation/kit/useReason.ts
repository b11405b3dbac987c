import { useState } from 'react'
import { minReasonLength } from '../../../contract/reasons.ts'

/** The state of a field for the reason of a correction or deletion, with the properties for its `TextField`. */
export function useReason(minLength = minReasonLength) {
  const [value, onChange] = useState('')
  const reason = value.trim()
  return {
    reason,
    isMissing: reason.length < minLength,
    field: { label: 'common.reason', minLength, maxLength: 200, value, onChange } as const,
  }
}
