import { maxPinLength } from '../../../contract/users/secrets.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { digitsOnly } from '../format/numbers.ts'
import { TextField } from './TextField.tsx'

interface Props {
  help: HelpTerm
  /** True after the server has refused a PIN. */
  wasPinRefused: boolean
  value: string
  onChange: (pin: string) => void
}

/** The field in which the owner approves a price on somebody else's device. */
export const OwnerPinField = ({ wasPinRefused, onChange, ...rest }: Props) => (
  <TextField
    autoFocus
    dir="ltr"
    type="password"
    inputMode="numeric"
    // Keeps the browser from saving the owner's PIN and offering it to the next salesman.
    autoComplete="one-time-code"
    maxLength={maxPinLength}
    label="confirm.ownerPin"
    error={wasPinRefused ? 'confirm.pinWrong' : 'confirm.pinNeeded'}
    onChange={(text) => onChange(digitsOnly(text))}
    {...rest}
  />
)
