import { imeiLength } from '../format/identity.ts'
import { digitsOnly } from '../format/numbers.ts'
import { ScanButton } from '../scan/index.ts'
import { useDigitCheck } from './CnicField.tsx'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

interface ImeiProps extends Omit<FieldProps, 'right'> {
  scan?: boolean
  /** An IMEI that a scan must not give, such as the phone's other one. */
  exclude?: string
}

export function ImeiField({
  value,
  onChange,
  error,
  scan = true,
  exclude,
  help = 'imei',
  onBlur,
  className = '',
  ...rest
}: ImeiProps) {
  const { wrong, leave } = useDigitCheck(value, imeiLength, 'field.badImei')
  return (
    <LabelledInput
      inputMode="numeric"
      // No `maxLength`: the browser would cut an IMEI that is pasted with blanks.
      {...rest}
      help={help}
      className={`number ${className}`}
      value={value}
      error={error || wrong}
      right={scan && !rest.disabled && <ScanButton onImei={onChange} exclude={exclude || undefined} />}
      onChange={(event) => onChange(digitsOnly(event.target.value).slice(0, imeiLength))}
      onBlur={(event) => {
        leave()
        onBlur?.(event)
      }}
    />
  )
}
