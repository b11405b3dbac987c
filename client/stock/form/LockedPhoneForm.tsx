import { Lock } from 'lucide-react'
import { useState } from 'react'
import { lockTypes } from '../../../contract/stock/values.ts'
import { digitsOnly } from '../../foundation/format/index.ts'
import { Form, ImeiField, Notice, SegmentedChoice, Text } from '../../foundation/kit/index.ts'
import { BrandAndModel, ColourField, RamField, StorageField } from './Catalogue.tsx'
import { MoreDetails, PriceFields, SaveBar, ShelfField } from './Details.tsx'
import { SerialField } from './Identity.tsx'
import { type DeviceFormLine, hasLineWithNumber, type LineProps } from './line.ts'
import { isImeiInvalid, listInvalidLockedFields } from './rules.ts'

interface Props {
  initialLine: DeviceFormLine
  /** True if the user edits a unit that is already on the purchase. */
  isExistingLine?: boolean
  /** The other units on the purchase, to find a number that was entered twice. */
  otherLines?: DeviceFormLine[]
  onSave: (line: DeviceFormLine) => void
}

/**
 * The form for a phone that is locked to an account. Shops buy such phones for their parts, or to sell them locked. Often not
 * even the IMEI can be read.
 */
export function LockedPhoneForm({ initialLine, isExistingLine = false, otherLines = [], onSave }: Props) {
  const [line, setLine] = useState<DeviceFormLine>({
    ...initialLine,
    lock_type: initialLine.lock_type ?? 'icloud',
    imei1: digitsOnly(initialLine.imei1),
    imei2: '',
    condition: 'used',
    pta_status: 'unknown',
    warranty_months: '0',
    lock_checks: {},
    lock_checked: false,
  })
  const changeLine: LineProps['changeLine'] = (changes) => setLine((line) => ({ ...line, ...changes }))
  const lineProps = { line, changeLine }
  const isDuplicate = hasLineWithNumber(otherLines, line.imei1 || line.serial)
  const invalidFields = listInvalidLockedFields(line, isDuplicate)
  return (
    <Form onSubmit={() => invalidFields.length === 0 && onSave(line)} focus={false}>
      <Notice icon={<Lock size={18} />}>
        <Text text="locked.hint" tone="inherit" />
      </Notice>
      <SegmentedChoice
        label="locked.which"
        help="locked.lock"
        options={lockTypes.map((value) => ({ value, text: `locked.type.${value}` as const }))}
        value={line.lock_type}
        onChange={(lock_type) => changeLine({ lock_type })}
      />
      <BrandAndModel {...lineProps} isLockedPhone />
      <div className="grid grid-cols-2 gap-3">
        <StorageField {...lineProps} />
        <ColourField {...lineProps} />
      </div>
      <PriceFields {...lineProps} />
      <MoreDetails startsOpen={Boolean(initialLine.imei1 || initialLine.serial)}>
        <ImeiField
          label="locked.imei"
          hint="locked.imeiHint"
          error={isImeiInvalid(line) ? 'locked.imeiBad' : isDuplicate && line.imei1 ? 'many.dup' : undefined}
          value={line.imei1}
          onChange={(imei1) => changeLine({ imei1 })}
        />
        <SerialField {...lineProps} {...(isDuplicate && !line.imei1 && { error: 'many.dup' })} />
        <RamField {...lineProps} />
        <ShelfField {...lineProps} />
      </MoreDetails>
      <SaveBar invalidFields={invalidFields} isExistingLine={isExistingLine} />
    </Form>
  )
}
