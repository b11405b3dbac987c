/*
 * Collects the numbers of further units that share one form line, so that their details are
 * entered once. The hook holds the switch, the text being typed, its error and the IMEI lookups,
 * while the accepted numbers come from `line.extra_ids`. A number is cleaned and checked before it
 * is accepted. For an IMEI a lookup then runs in the background, and its answer can still mark a
 * listed piece as flawed. `ManyPieces` keeps no state of its own: it draws the hook's result,
 * which it gets as a prop.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import type { ImeiLookup } from '../../../contract/stock/devices.ts'
import { isImei, isSerial, serialKey, takesImei } from '../../../contract/stock/values.ts'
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
import { InBranchBadge, isNumberTaken, typedSerial } from './Identity.tsx'
import { type DeviceFormLine, hasNumber, type LineProps } from './line.ts'

/**
 * Lets the user add further pieces with the same details, each with its own number. `others`: units whose numbers are already
 * used.
 */
export function useManyPieces({ line, change }: LineProps, offered: boolean, others: DeviceFormLine[]) {
  const numbers = line.extra_ids ?? []
  // Starts on if the line already has further numbers. This is only the initial value: later
  // changes to the list don't move the switch.
  const [switched, setSwitched] = useState(numbers.length > 0)
  const [next, setNext] = useState('')
  const [error, setError] = useState<TextKey>()
  // Keyed by number. An entry is missing for a serial number, a lookup that is still running and
  // one that failed. None of these counts as a flaw.
  const [known, setKnown] = useState<Record<string, ImeiLookup>>({})
  const hasImei = takesImei(line)
  const on = offered && switched

  // Include the second IMEI. Both are printed on the box, and the scanner may read either of them.
  const ownNumbers = (hasImei ? [line.imei1, line.imei2] : [line.serial]).map(serialKey)

  /** Returns why an IMEI or serial number is invalid. */
  function faultOf(number: string): TextKey | undefined {
    // The format is checked first, so a malformed number is reported as such and not as a
    // duplicate.
    if (hasImei ? !isImei(number) : !isSerial(number)) return hasImei ? 'field.badImei' : 'devx.serialBad'
    if (ownNumbers.includes(serialKey(number)) || hasNumber(others, number)) return 'many.dup'
  }
  /** Returns why a piece can't be saved: its number is invalid, or the shop already has this unit. */
  function flawOf(number: string): TextKey | undefined {
    const { device } = known[number] ?? {}
    return (
      faultOf(number) ??
      (device && isNumberTaken(known[number]) ? `stock.status.${device.status}` : undefined)
    )
  }

  /** Adds a number to the list. Returns whether the number was accepted. */
  function add(text: string): boolean {
    // Serial numbers are stored trimmed and in upper case: " r58x " becomes "R58X".
    const number = hasImei ? cleanImeiInput(text) : text.trim().toUpperCase()
    if (!number) return false
    // This check can't move into `faultOf`: `flawOf` runs that on numbers that are already listed,
    // and each would then be a duplicate of itself.
    const isListed = numbers.some((listed) => serialKey(listed) === serialKey(number))
    const fault = faultOf(number) ?? (isListed ? 'many.dup' : undefined)
    // Also clears the previous error if the number is fine. After a fault, `next` keeps its text,
    // so the user can correct it.
    setError(fault)
    if (fault) return false
    setNext('')
    change({ extra_ids: [...numbers, number] })
    if (!hasImei) return true
    // Not awaited, so the next box can be scanned at once. Answers may arrive in any order, hence
    // each is merged into the latest state.
    apiGet(`/api/v1/devices/imei/${number}`).then(
      (lookup) => setKnown((others) => ({ ...others, [number]: lookup })),
      // Ignore an error: the server checks the number again when the piece is saved.
      () => {},
    )
    return true
  }

  // `numbers` is empty while the switch is off, but switching off doesn't touch `extra_ids`, so
  // the list returns when it is switched on again. `areBad` is also true while text is left in the
  // input, since that number isn't in the list yet.
  return {
    on,
    setSwitched,
    numbers: on ? numbers : [],
    next,
    error,
    type(text: string) {
      setNext(hasImei ? cleanImeiInput(text) : typedSerial(text))
      setError(undefined)
    },
    add,
    remove: (number: string) => change({ extra_ids: numbers.filter((other) => other !== number) }),
    flawOf,
    known,
    areBad: on && (next.trim() !== '' || numbers.some(flawOf)),
  }
}
export type Pieces = ReturnType<typeof useManyPieces>

export function ManyPieces({ line, pieces }: { line: LineProps['line']; pieces: Pieces }) {
  const hasImei = takesImei(line)
  // The first unit counts too: two further numbers at a cost of 40000 give 3 pieces and a total of
  // 120000. An empty cost counts as 0.
  const n = pieces.numbers.length + 1
  const total = withCurrency(formatNumber(Number(line.cost) * n))
  return (
    <div className="space-y-3">
      <OnOffField text="many.toggle" help="many.pieces" value={pieces.on} onChange={pieces.setSwitched} />
      {pieces.on && (
        <div className="space-y-3 rounded-control bg-ground p-3">
          <Text text={line.category === 'phone' ? 'many.hintPhone' : 'many.hint'} size="sm" tone="muted" />
          {/* Show the count above the list, so that it is still visible after fifty scanned boxes. */}
          <div aria-live="polite">
            <Text text={withValues('many.count', { n, total })} bold />
          </div>
          <TextField
            name="next"
            label={hasImei ? 'many.next' : 'many.nextSerial'}
            dir="ltr"
            autoComplete="off"
            inputMode={hasImei ? 'numeric' : 'text'}
            className="number"
            error={pieces.error}
            value={pieces.next}
            onChange={pieces.type}
            onKeyDown={onEnter(() => pieces.add(pieces.next))}
            right={
              <Button
                type="button"
                variant="secondary"
                size="md"
                text="common.add"
                className="shrink-0 px-3!"
                disabled={!pieces.next.trim()}
                onClick={() => pieces.add(pieces.next)}
              />
            }
          />
          <ol className="space-y-1.5 empty:hidden">
            {pieces.numbers.map((number, place) => {
              // Worked out anew on each render, so a listed piece is also marked if the first unit
              // later gets the same number.
              const flaw = pieces.flawOf(number)
              return (
                <li
                  key={number}
                  className={`flex items-center gap-2 rounded-control border bg-surface ps-3 ${flaw ? 'border-payable' : 'border-line'}`}
                >
                  <span className="number w-5 shrink-0 text-xs text-muted">{place + 2}</span>
                  <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 py-1 *:max-w-full">
                    <span className="number font-semibold break-all">{number}</span>
                    {flaw && <Badge tone="bad" text={flaw} />}
                    <InBranchBadge lookup={pieces.known[number]} />
                  </span>
                  <IconButton
                    icon={<X size={18} />}
                    label="purchase.remove"
                    onClick={() => pieces.remove(number)}
                  />
                </li>
              )
            })}
          </ol>
        </div>
      )}
    </div>
  )
}
