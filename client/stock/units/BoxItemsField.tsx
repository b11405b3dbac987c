import { useId, useState } from 'react'
import type { BoxItemKind, DeviceCategory } from '../../../contract/stock/values.ts'
import { localDate } from '../../foundation/format/index.ts'
import { DateField, SegmentedChoice, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FormBlock } from './FormBlock.tsx'

const accessoryKindsByCategory: Record<DeviceCategory, BoxItemKind[]> = {
  phone: ['box', 'charger', 'cable', 'earphones', 'airpods'],
  tablet: ['box', 'charger', 'cable', 'stylus', 'keyboard'],
  watch: ['box', 'charger', 'strap'],
  laptop: ['box', 'charger'],
}

interface Choice {
  state: 'no' | 'now' | 'later'
  /** The day on which the item will be handed over later. Empty: no day was agreed. */
  date: string
}
/** For each box item, whether it is handed over now, later or not at all. An item without a choice counts as `no`. */
export type BoxItemChoices = Partial<Record<BoxItemKind, Choice>>

interface Props {
  mode: 'buy' | 'sell'
  value: BoxItemChoices
  onChange: (choices: BoxItemChoices) => void
  category?: DeviceCategory
}

/** Asks for each box item whether it is handed over now, later or not at all. */
export function AccessoriesWithDevice({ mode, value, onChange, category = 'phone' }: Props) {
  const { pick } = useUiLanguage()
  const id = useId()
  const [initialChoices] = useState(value)
  const keySuffix = mode === 'buy' ? 'Buy' : 'Sell'
  const stateOptions = [
    { value: 'no', text: 'accx.no' },
    { value: 'now', text: `accx.now${keySuffix}` },
    { value: 'later', text: `accx.later${keySuffix}` },
  ] as const
  return (
    <FormBlock
      title={`accx.title${keySuffix}`}
      help={`device.accessories${keySuffix}`}
      hint={`accx.hint${keySuffix}`}
    >
      {accessoryKindsByCategory[category].map((kind) => {
        const choice = value[kind] ?? { state: 'no', date: '' }
        const changeChoice = (changes: Partial<Choice>) =>
          onChange({ ...value, [kind]: { ...choice, ...changes } })
        return (
          <div key={kind} className="space-y-2">
            <div className="grid grid-cols-[1fr_2.4fr] items-center gap-2">
              <Text text={`stock.acc.${kind}`} bold />
              <SegmentedChoice
                options={stateOptions.map((state) => ({
                  ...state,
                  screenReaderName: `${pick(`stock.acc.${kind}`)}: ${pick(state.text)}`,
                }))}
                value={choice.state}
                onChange={(state) => changeChoice({ state })}
              />
            </div>
            {choice.state === 'later' && (
              <DateField
                id={id + kind}
                label={`accx.when${keySuffix}`}
                // On an old bill, the day that was agreed for this item may have passed. Accept it, so that the bill can be edited.
                min={choice.date && choice.date === initialChoices[kind]?.date ? undefined : localDate()}
                value={choice.date}
                onChange={(date) => changeChoice({ date })}
              />
            )}
          </div>
        )
      })}
    </FormBlock>
  )
}
