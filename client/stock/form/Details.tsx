import { ChevronDown, ChevronUp } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { BoxItemRequest } from '../../../contract/stock/devices.ts'
import { type BoxItemKind, defaultGrades, warrantyGivers } from '../../../contract/stock/values.ts'
import {
  AmountField,
  BottomBar,
  Button,
  ErrorNote,
  focusInvalidField,
  type MutationState,
  NumberField,
  Section,
  SegmentedChoice,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import { AccessoriesWithDevice, type BoxItemChoices } from '../units/BoxItemsField.tsx'
import { FaultPicker } from '../units/Faults.tsx'
import { gradeLabel } from '../units/labels.ts'
import { SpecFields } from '../units/SpecFields.tsx'
import type { LineProps } from './line.ts'
import { isAskingBelowCost, isWarrantyInvalid } from './rules.ts'
import { WordChips } from './Variants.tsx'

export function PriceFields({ line, changeLine }: LineProps) {
  return (
    // Align the labels, fields and hints of both columns, even if one label needs two lines.
    <div className="grid grid-cols-2 gap-x-3 *:row-span-3 *:grid *:min-w-0 *:grid-rows-subgrid">
      <AmountField
        compact
        required
        label="purchase.cost"
        help="cost"
        value={line.cost}
        onChange={(cost) => changeLine({ cost })}
      />
      <AmountField
        compact
        data-part="stock.asking"
        label="devx.askingOpt"
        help="asking"
        hint="devx.askingOptHint"
        error={isAskingBelowCost(line) ? 'field.askingBelowCost' : undefined}
        value={line.asking_price}
        onChange={(asking_price) => changeLine({ asking_price })}
      />
    </div>
  )
}

export const ShelfField = ({ line, changeLine }: LineProps) => (
  <TextField
    label="stock.shelf"
    help="stock.shelf"
    hint="stock.shelfHint"
    maxLength={60}
    value={line.location}
    onChange={(location) => changeLine({ location })}
  />
)

export const WarrantyField = ({ line, changeLine }: LineProps) => (
  <NumberField
    data-part="stock.warranty"
    label="devx.warrantyMonths"
    help="device.warrantyMonths"
    decimals={0}
    error={isWarrantyInvalid(line) ? 'devx.warrantyBad' : undefined}
    value={line.warranty_months}
    onChange={(warranty_months) => changeLine({ warranty_months })}
  />
)

interface MoreProps {
  startsOpen?: boolean
  /** Shown below the button, whether the fields are open or not. */
  note?: TextKey | false
  children: ReactNode
}

/** Hides fields that are rarely needed behind a button. */
export function MoreDetails({ startsOpen = false, note, children }: MoreProps) {
  const [isOpen, setOpen] = useState(startsOpen)
  return (
    <>
      <div className="space-y-1">
        <Button
          type="button"
          variant="ghost"
          size="md"
          full
          aria-expanded={isOpen}
          icon={isOpen ? <ChevronUp size={18} /> : <ChevronDown size={18} />}
          text={isOpen ? 'devx.less' : 'devx.more'}
          onClick={({ currentTarget: button }) => {
            // Focus an invalid value instead of closing: a hidden field would be saved as empty.
            if (isOpen && focusInvalidField()) return
            setOpen(!isOpen)
            // The button is at the lower edge of the sheet. Scroll it up, so that the opened fields are visible.
            if (!isOpen) requestAnimationFrame(() => button.scrollIntoView?.({ block: 'center' }))
          }}
        />
        {note && <Text text={note} size="sm" tone="emerald-deep" align="center" />}
      </div>
      {isOpen && children}
    </>
  )
}

export function RarelyNeededFields({ line, changeLine, isStockEdit }: LineProps & { isStockEdit: boolean }) {
  const grades = useDeviceOptionsQuery().data?.grades ?? defaultGrades
  return (
    <>
      {!isStockEdit && <FaultPicker value={line.faults} onChange={(faults) => changeLine({ faults })} />}
      {!isStockEdit && (
        <TextField
          label="devx.modelNumber"
          help="device.modelNumber"
          dir="ltr"
          maxLength={40}
          value={line.model_number}
          onChange={(model_number) => changeLine({ model_number })}
        />
      )}
      {line.condition !== 'box_pack' && (
        <WordChips
          label="devx.grade"
          help="device.grade"
          words={grades}
          formatWord={gradeLabel}
          value={line.grade}
          onChange={(grade) => changeLine({ grade })}
        />
      )}
      <SegmentedChoice
        label="devx.warrantyBy"
        help="device.warrantyBy"
        options={warrantyGivers.map((value) => ({ value, text: `devx.by.${value}` as const }))}
        value={line.warranty_by || 'shop'}
        onChange={(warranty_by) => changeLine({ warranty_by })}
      />
      <Section title="devx.specs" help="device.specs">
        <SpecFields
          category={line.category}
          part="rest"
          value={line.specs}
          onChange={(specs) => changeLine({ specs })}
        />
      </Section>
    </>
  )
}

/** Asks which box items came with a unit, and which its seller still owes. */
export function BoxItems({ line, changeLine }: LineProps) {
  // The user's last choice for each box item. It keeps the day on which a missing item will come, even if he taps another choice
  // by mistake.
  const [lastChoices, setLastChoices] = useState<BoxItemChoices>({})
  const choices: BoxItemChoices = {}
  for (const [kind, choice] of Object.entries(lastChoices))
    choices[kind as BoxItemKind] = { ...choice, state: 'no' }
  for (const { kind, came_with, expected_at } of line.accessories) {
    choices[kind] = { state: came_with ? 'now' : 'later', date: expected_at ?? lastChoices[kind]?.date ?? '' }
  }

  function changeChoices(newChoices: BoxItemChoices) {
    setLastChoices(newChoices)
    const requestedItems = Object.entries(newChoices).flatMap(([name, { state, date }]): BoxItemRequest[] => {
      const kind = name as BoxItemKind
      if (state === 'no' || kind === 'other') return []
      if (state === 'now') return [{ kind, came_with: true, pending_from: 'none' }]
      return [{ kind, came_with: false, pending_from: 'vendor', expected_at: date || null }]
    })
    changeLine({
      accessories: [...requestedItems, ...line.accessories.filter(({ kind }) => kind === 'other')],
    })
  }
  return (
    <AccessoriesWithDevice mode="buy" category={line.category} value={choices} onChange={changeChoices} />
  )
}

/** The save button. The form is several screens long, so the bar also names the fields that still prevent saving. */
export function SaveBar({
  invalidFields,
  isExistingLine,
  requestState,
}: {
  invalidFields: TextKey[]
  isExistingLine: boolean
  requestState?: MutationState
}) {
  return (
    <BottomBar>
      <div className="w-full space-y-1.5">
        <MissingFieldsNote fields={invalidFields} />
        <ErrorNote error={requestState?.error} />
        <Button
          full
          loading={requestState?.isPending}
          text={isExistingLine ? 'common.save' : 'common.add'}
          missingField={invalidFields[0]}
        />
      </div>
    </BottomBar>
  )
}

/** Names the fields that still prevent saving. They may be a screen away from the button. */
export function MissingFieldsNote({ fields }: { fields: TextKey[] }) {
  const { ur, pick } = useUiLanguage()
  const fieldNames = fields.map(pick).join(ur ? '، ' : ', ')
  return fieldNames ? (
    <Text text={{ en: `${pick('devx.stillWanted')}: ${fieldNames}` }} size="sm" tone="muted" />
  ) : null
}
