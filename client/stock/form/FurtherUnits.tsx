/*
 * Lets one line of the device form stand for several units that share every detail except their
 * number. Accepted numbers live in the line's `extra_ids`, while the switch, the text being typed,
 * the error and the server's answers are local state of `useFurtherUnits`. A number is cleaned,
 * checked for format and duplicates, and added to the line. An IMEI is then looked up on the
 * server, whose answer may still mark it as taken afterwards. `FurtherUnitsFields` keeps no state
 * and draws what the hook returns, so both must be given the same line.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import type { ImeiLookup } from '../../../contract/stock/devices.ts'
import { isImei, isSerial, normalizeSerial, takesImei } from '../../../contract/stock/values.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { cleanImeiInput, formatNumber, withCurrency } from '../../foundation/format/index.ts'
import {
  Badge,
  Button,
  IconButton,
  OnOffField,
  onEnter,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import type { TextKey } from '../../texts/index.ts'
import { cleanSerialInput, InBranchBadge, isImeiOrSerialTaken } from './Identity.tsx'
import { type DeviceFormLine, hasLineWithNumber, type LineProps } from './line.ts'

/**
 * Lets the user add further units with the same details, each with its own IMEI or serial number. `otherLines`: units whose numbers
 * are already used.
 */
export function useFurtherUnits(
  { line, changeLine }: LineProps,
  isOffered: boolean,
  otherLines: DeviceFormLine[],
) {
  const numbers = line.extra_ids ?? []
  // Starts switched on if the line already has further numbers, so that they are visible at once.
  // This is read only on the first render.
  const [isSwitchedOn, setSwitchedOn] = useState(numbers.length > 0)
  const [nextNumber, setNextNumber] = useState('')
  const [error, setError] = useState<TextKey>()
  const { lookups, requestLookup } = useImeiLookups()
  const hasImei = takesImei(line)
  // The switch alone isn't enough: if the form doesn't offer further units, numbers in the line
  // are neither shown nor returned.
  const isEnteringMany = isOffered && isSwitchedOn

  /** Returns why a further unit can't be saved: its number is invalid, or the shop already has this unit. */
  const findUnitError = (number: string): TextKey | undefined =>
    findImeiOrSerialError(number, line, otherLines) ??
    (isImeiOrSerialTaken(lookups[number]) ? 'many.inStock' : undefined)

  /** Adds a number to the list. Returns whether the number was accepted. */
  function addNumber(text: string): boolean {
    // Cleans the text again, although the input does so while the user types, because `add`
    // accepts any text. A serial number ` ab12cd ` becomes `AB12CD`.
    const number = hasImei ? cleanImeiInput(text) : text.trim().toUpperCase()
    if (!number) return false
    // Compares the normalized forms, so two spellings of the same number count as one, while the
    // list keeps the number as it was entered.
    const isAlreadyEntered = numbers.some(
      (existingNumber) => normalizeSerial(existingNumber) === normalizeSerial(number),
    )
    const numberError =
      findImeiOrSerialError(number, line, otherLines) ?? (isAlreadyEntered ? 'many.dup' : undefined)
    // Also runs when there is no error, which clears the message of an earlier attempt.
    setError(numberError)
    // The rejected text stays in the input so that the user can correct it. Until then,
    // `areInvalid` remains true.
    if (numberError) return false
    setNextNumber('')
    changeLine({ extra_ids: [...numbers, number] })
    // Only IMEIs are looked up. A serial number has no entry in `lookups`, so `findUnitError`
    // judges it by its format and by duplicates alone.
    if (hasImei) requestLookup(number)
    return true
  }

  // Switching off returns an empty list but leaves `extra_ids` in the line, so switching on again
  // brings the numbers back. `areInvalid` also counts text that was typed but not added, because
  // that unit would otherwise be missing from the saved line unnoticed.
  return {
    isEnteringMany,
    setSwitchedOn,
    numbers: isEnteringMany ? numbers : [],
    nextNumber,
    error,
    changeNextNumber(text: string) {
      setNextNumber(hasImei ? cleanImeiInput(text) : cleanSerialInput(text))
      // The message was about the previous text, so it goes as soon as the user types.
      setError(undefined)
    },
    add: addNumber,
    remove: (number: string) =>
      changeLine({ extra_ids: numbers.filter((existingNumber) => existingNumber !== number) }),
    findUnitError,
    lookups,
    areInvalid: isEnteringMany && (nextNumber.trim() !== '' || numbers.some(findUnitError)),
  }
}
export type FurtherUnits = ReturnType<typeof useFurtherUnits>

/** Returns why this IMEI or serial number can't be added to the line, which may contain several units with the same details. */
function findImeiOrSerialError(
  number: string,
  line: DeviceFormLine,
  otherLines: DeviceFormLine[],
): TextKey | undefined {
  // Doesn't compare with the line's `extra_ids`. `findUnitError` calls this for numbers that are
  // already in that list, and each would be reported as a duplicate of itself. `addNumber` makes
  // that comparison separately.
  const hasImei = takesImei(line)
  if (hasImei ? !isImei(number) : !isSerial(number)) return hasImei ? 'field.badImei' : 'devx.serialBad'
  // Include the second IMEI. Both are printed on the box, and the scanner may read either of them.
  const ownNumbers = (hasImei ? [line.imei1, line.imei2] : [line.serial]).map(normalizeSerial)
  if (ownNumbers.includes(normalizeSerial(number)) || hasLineWithNumber(otherLines, number)) return 'many.dup'
}

/** Asks the server what it knows about the IMEIs of the further units. */
function useImeiLookups() {
  // Keyed by IMEI. A missing entry means that there is no answer, and such a number isn't treated
  // as taken.
  const [lookups, setLookups] = useState<Record<string, ImeiLookup>>({})
  function requestLookup(imei: string) {
    // Answers can arrive in any order, so each is merged into the latest state. Spreading
    // `lookups` from this render could drop an answer that came in meanwhile.
    apiGet(`/api/v1/devices/imei/${imei}`).then(
      (lookup) => setLookups((previousLookups) => ({ ...previousLookups, [imei]: lookup })),
      // Ignore an error: the server checks the number again when the unit is saved.
      () => {},
    )
  }
  return { lookups, requestLookup }
}

export function FurtherUnitsFields({
  line,
  furtherUnits,
}: {
  line: LineProps['line']
  furtherUnits: FurtherUnits
}) {
  const hasImei = takesImei(line)
  // Adds the line's own unit, whose number isn't in the list: two further numbers make three
  // units.
  const unitCount = furtherUnits.numbers.length + 1
  // The cost is text in the form and applies to each unit, so `1500` with one further number gives
  // 3,000. An empty cost counts as 0.
  const total = withCurrency(formatNumber(Number(line.cost) * unitCount))
  return (
    <div className="space-y-3">
      <OnOffField
        text="many.toggle"
        help="many.pieces"
        value={furtherUnits.isEnteringMany}
        onChange={furtherUnits.setSwitchedOn}
      />
      {furtherUnits.isEnteringMany && (
        <div className="space-y-3 rounded-control bg-ground p-3">
          <Text text={line.category === 'phone' ? 'many.hintPhone' : 'many.hint'} size="sm" tone="muted" />
          <TextField
            name="next"
            label={hasImei ? 'many.next' : 'many.nextSerial'}
            dir="ltr"
            autoComplete="off"
            inputMode={hasImei ? 'numeric' : 'text'}
            className="number"
            error={furtherUnits.error}
            value={furtherUnits.nextNumber}
            onChange={furtherUnits.changeNextNumber}
            onKeyDown={onEnter(() => furtherUnits.add(furtherUnits.nextNumber))}
            right={
              <Button
                type="button"
                variant="secondary"
                size="md"
                text="common.add"
                className="shrink-0 px-3!"
                disabled={!furtherUnits.nextNumber.trim()}
                onClick={() => furtherUnits.add(furtherUnits.nextNumber)}
              />
            }
          />
          <ol className="space-y-1.5 empty:hidden">
            {furtherUnits.numbers.map((number, index) => {
              // Checked on each render, so an accepted number can turn invalid later, for example
              // when the server's answer arrives or the user enters the same number as the line's
              // own IMEI. The list counts from 2 because the line's own unit is the first.
              const unitError = furtherUnits.findUnitError(number)
              return (
                <li
                  key={number}
                  className={`flex items-center gap-2 rounded-control border bg-surface ps-3 ${unitError ? 'border-payable' : 'border-line'}`}
                >
                  <span className="number w-5 shrink-0 text-xs text-muted">{index + 2}</span>
                  <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 py-1 *:max-w-full">
                    <span className="number font-semibold break-all">{number}</span>
                    {unitError && <Badge tone="bad" text={unitError} />}
                    <InBranchBadge lookup={furtherUnits.lookups[number]} />
                  </span>
                  <IconButton
                    icon={<X size={18} />}
                    label="purchase.remove"
                    onClick={() => furtherUnits.remove(number)}
                  />
                </li>
              )
            })}
          </ol>
          <div aria-live="polite">
            <Text text={withValues('many.count', { n: unitCount, total })} bold />
          </div>
        </div>
      )}
    </div>
  )
}
