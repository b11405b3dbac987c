/*
 * Offers the reasons for a return as chips and turns a reason code into its text key. Chips and
 * lists use the same function for the text, so a reason reads the same everywhere it is used.
 */
import type { ReturnReason } from '../../../contract/trade/returns.ts'
import { ChoiceChips } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm } from '../../help/terms.ts'

interface ReasonProps<Code> {
  label: TextValue
  help?: HelpTerm
  codes: readonly Code[]
  value: Code | null
  onChange: (code: Code | null) => void
}

/** Chooses one reason or none. A second tap deselects it. */
export const ReturnReasonChips = <Code extends ReturnReason>({
  codes,
  value,
  onChange,
  ...chipsProps
}: ReasonProps<Code>) => (
  <ChoiceChips<Code>
    {...chipsProps}
    options={codes.map((code) => ({ value: code, text: returnReasonText(code) }))}
    value={value ?? undefined}
    onChange={(code) => onChange(code === value ? null : code)}
  />
)

/**
 * `fault` gives `ret.reason.fault`, and null gives `ret.reason.none`.
 */
export const returnReasonText = (code: ReturnReason | null): TextValue => `ret.reason.${code ?? 'none'}`
