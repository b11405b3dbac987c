import { useState } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import { ApiError } from '../connection/requests.ts'
import type { MutationState } from './Form.tsx'
import { OwnerPinField } from './OwnerPinField.tsx'

/**
 * The field for the owner's PIN, for a request that may need it. Once the server has asked for the PIN, the field stays visible,
 * even after another error.
 */
export function useOwnerPin({ isPending, error }: MutationState, help: HelpTerm) {
  const [pin, setPin] = useState('')
  const [isPinRequested, setPinRequested] = useState(false)
  const errorCode = error instanceof ApiError ? error.code : undefined
  const isPinError = errorCode === 'pin_required' || errorCode === 'pin_wrong'
  if (isPinError && !isPinRequested) setPinRequested(true)
  return {
    /** Add these fields to the request. */
    approval: pin ? { approval_pin: pin } : {},
    field: isPinRequested && (
      <OwnerPinField help={help} wasPinRefused={errorCode === 'pin_wrong'} value={pin} onChange={setPin} />
    ),
    /** The state of the request for the form's button. Errors about the PIN are missing, because the PIN field shows them. */
    write: { isPending, error: isPinError ? null : error },
  }
}
