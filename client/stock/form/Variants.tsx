/*
 * Shows the inputs for size, memory, colour and, on Apple devices, region and SIM type, chosen by
 * the line's category and brand. The inputs keep no copy of the line: they read from it and report
 * changes through `changeLine`. Switching category only changes which inputs appear and doesn't
 * clear the values of the others; `deviceLinePayload` later leaves out those that don't apply.
 * `WordChips` is the shared control for picking one word, with an empty string for no choice.
 */
import type { ReactNode } from 'react'
import { isApple, takesImei } from '../../../contract/stock/values.ts'
import { ChoiceChips, NumberField, QuickAdd } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import { appleSimTypes, simTypeLabel } from '../units/labels.ts'
import { SpecFields } from '../units/SpecFields.tsx'
import { ColourField, RamField, StorageField } from './Catalogue.tsx'
import type { LineProps } from './line.ts'

/** The fields that distinguish two units of the same model. */
export function VariantFields(props: LineProps) {
  const { line, changeLine } = props
  // Undefined until the query has data. Until then no regions are suggested, while SIM types fall
  // back to `appleSimTypes`.
  const options = useDeviceOptionsQuery().data
  return (
    <>
      {line.category === 'laptop' && (
        <SpecFields
          category="laptop"
          part="common"
          value={line.specs}
          onChange={(specs) => changeLine({ specs })}
        />
      )}
      {line.category === 'watch' ? (
        <WatchSize {...props} />
      ) : (
        <div className="grid grid-cols-2 gap-3">
          <StorageField {...props} />
          <RamField {...props} />
        </div>
      )}
      <ColourField {...props} />
      {isApple(line) && line.category !== 'laptop' && (
        <AppleVariantFields
          region={line.region_code}
          simType={line.sim_type}
          showSim={takesImei(line)}
          regionOptions={options?.region_codes ?? []}
          simOptions={options?.sim_types ?? appleSimTypes}
          onRegion={(region_code) => changeLine({ region_code })}
          onSim={(sim_type) => changeLine({ sim_type })}
        />
      )}
    </>
  )
}

/**
 * Case sizes in millimetres that get a chip. Any other size goes into the number field.
 */
const watchSizes = [38, 40, 41, 42, 44, 45, 46, 49]

/**
 * Edits `size_mm` through two controls, of which at most one shows a value.
 */
function WatchSize({ line, changeLine }: LineProps) {
  const sizes = watchSizes.map(String)
  // With "44" the 44mm chip is selected and the number field is empty; with "43" it is the other
  // way round. Typing 44 into the field therefore empties it and selects the chip.
  const isCommonSize = sizes.includes(line.size_mm)
  const onChange = (size_mm: string) => changeLine({ size_mm })
  return (
    <>
      <WordChips
        label="devx.size"
        help="device.watchSize"
        words={sizes}
        formatWord={(size) => `${size}mm`}
        value={isCommonSize ? line.size_mm : ''}
        onChange={onChange}
      />
      <NumberField
        label="devx.sizeOther"
        decimals={0}
        maxLength={2}
        value={isCommonSize ? '' : line.size_mm}
        onChange={onChange}
      />
    </>
  )
}

interface AppleProps {
  /**
   * An empty string if no region is chosen. A code that isn't in `regionOptions` is fine and gets
   * its own chip.
   */
  region: string
  simType: string
  /**
   * False for a unit that takes no IMEI, for which `deviceLinePayload` drops the SIM type as well.
   */
  showSim: boolean
  regionOptions: readonly string[]
  simOptions: readonly string[]
  /**
   * Also called with an empty string, when the user taps the selected chip again.
   */
  onRegion: (code: string) => void
  onSim: (type: string) => void
}

function AppleVariantFields({
  region,
  simType,
  showSim,
  regionOptions,
  simOptions,
  onRegion,
  onSim,
}: AppleProps) {
  // Takes the limit and returns the check for `QuickAdd`. The limit is inclusive: with 12, a
  // region of 12 characters passes, while 13 characters or an empty text don't. Regions are put in
  // upper case when added, so "ll/a" selects an existing "LL/A" chip instead of adding a second
  // one. SIM types are kept as typed.
  const createLengthCheck = (maxLength: number) => (word: string) => word !== '' && word.length <= maxLength
  return (
    <>
      <WordChips
        label="devx.region"
        help="device.region"
        words={regionOptions}
        value={region}
        onChange={onRegion}
      >
        <QuickAdd
          label="devx.newOption"
          placeholder="devx.regionPh"
          valid={createLengthCheck(12)}
          onAdd={(code) => onRegion(code.toUpperCase())}
        />
      </WordChips>
      {showSim && (
        <WordChips
          label="devx.simTypeLabel"
          help="device.simType"
          words={simOptions}
          formatWord={simTypeLabel}
          value={simType}
          onChange={onSim}
        >
          <QuickAdd
            label="devx.newOption"
            placeholder="devx.simTypePh"
            valid={createLengthCheck(30)}
            onAdd={onSim}
          />
        </WordChips>
      )}
    </>
  )
}

/**
 * `label`, `help` and `children` go to `ChoiceChips` unchanged; the others are adapted first.
 */
interface WordProps {
  label?: TextValue
  help?: HelpTerm
  words: readonly string[]
  /**
   * Changes only the text on the chip. `value` and `onChange` use the plain word, such as "44" for
   * "44mm".
   */
  formatWord?: (word: string) => string
  value: string
  onChange: (word: string) => void
  children?: ReactNode
}

/** Chooses one word or none: a second tap on a chip clears it. A word that isn't in `words` gets a chip of its own. */
export const WordChips = ({ words, formatWord = String, value, onChange, ...chipsProps }: WordProps) => (
  <ChoiceChips
    {...chipsProps}
    options={[...new Set([...words, value])]
      .filter(Boolean)
      .map((word) => ({ value: word, text: { en: formatWord(word) } }))}
    value={value}
    onChange={(word) => onChange(word === value ? '' : word)}
  />
)
