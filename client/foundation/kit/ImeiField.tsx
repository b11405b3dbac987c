import { cleanImeiInput, imeiLength } from '../format/identity.ts'
import { ScanButton } from '../scan/index.ts'
import { useDigitCheck } from './CnicField.tsx'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

interface ImeiProps extends Omit<FieldProps, 'right'> {
  scan?: boolean
  /** The phone's other IMEI, which a scan must not enter here. */
  exclude?: string
  /** For the phone's second IMEI. */
  isSecondImei?: boolean
}

export function ImeiField({
  value,
  onChange,
  error,
  scan = true,
  exclude: otherImei,
  isSecondImei = false,
  help = 'imei',
  onBlur,
  className = '',
  ...rest
}: ImeiProps) {
  const { lengthError, markFieldLeft } = useDigitCheck(value, imeiLength, 'field.badImei')
  return (
    <LabelledInput
      inputMode="numeric"
      // Don't set `maxLength`: the browser would cut off an IMEI that is pasted with spaces.
      {...rest}
      help={help}
      className={`number placeholder:text-sm ${className}`}
      value={value}
      error={error || lengthError}
      right={
        scan &&
        !rest.disabled && (
          <ScanButton onImei={onChange} exclude={otherImei || undefined} isSecondImei={isSecondImei} />
        )
      }
      onChange={(event) => onChange(cleanImeiInput(event.target.value))}
      onBlur={(event) => {
        markFieldLeft()
        onBlur?.(event)
      }}
    />
  )
}
