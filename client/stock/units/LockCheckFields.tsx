import {
  type DeviceCategory,
  type LockCheck,
  lockAnswers,
  lockCheckItems,
} from '../../../contract/stock/values.ts'
import { SegmentedChoice } from '../../foundation/kit/index.ts'
import type { HelpTermSuffix } from '../../help/terms.ts'

const lockCheckHelp = (item: HelpTermSuffix<'device.lockItem.'>) => `device.lockItem.${item}` as const

/** Summarizes the answers of a lock check. The label of each result has the key `devx.lock.<state>`. */
export function lockCheckState(checks?: LockCheck | null): 'none' | 'bad' | 'ok' {
  const answers = Object.values(checks ?? {})
  if (!answers.length) return 'none'
  return answers.includes('not_cleared') ? 'bad' : 'ok'
}

interface Props {
  category: DeviceCategory
  value: LockCheck
  onChange: (checks: LockCheck) => void
}

/** Asks for each lock whether it was removed. Any of them can make a used unit worthless. */
export const LockCheckFields = ({ category, value, onChange }: Props) => (
  <div className="space-y-3">
    {lockCheckItems[category].map((item) => (
      <SegmentedChoice
        key={item}
        label={`devx.lock.${item}`}
        help={lockCheckHelp(item)}
        options={lockAnswers.map((answer) => ({ value: answer, text: `devx.lock.${answer}` as const }))}
        value={value[item] ?? 'na'}
        onChange={(answer) => onChange({ ...value, [item]: answer })}
      />
    ))}
  </div>
)
