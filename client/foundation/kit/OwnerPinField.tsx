import { maxPinLength } from '../../../contract/users/secrets.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { digitsOnly } from '../format/numbers.ts'
import { TextField } from './TextField.tsx'

interface Props {
  help: HelpTerm
  /** The last try had a wrong one. */
  wasWrong: boolean
  value: string
  onChange: (pin: string) => void
  autoFocus?: boolean
}

/** Where the owner approves a price at somebody else's till. */
export const OwnerPinField = ({ wasWrong, onChange, ...rest }: Props) => (
  <TextField
    autoFocus
    dir="ltr"
    type="password"
    inputMode="numeric"
    // No browser is to offer the owner's PIN to the next salesman.
    autoComplete="one-time-code"
    maxLength={maxPinLength}
    label="confirm.ownerPin"
    error={wasWrong ? 'confirm.pinWrong' : 'confirm.pinNeeded'}
    onChange={(typed) => onChange(digitsOnly(typed))}
    {...rest}
  />
)
