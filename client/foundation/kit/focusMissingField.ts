import { announceToScreenReader } from '../text/screenReader.ts'

const fields = 'input:not([type=file], [readonly]), textarea, select'

/**
 * Focuses the first empty or wrong field in a part of the page. `part` is the label of a field or the `data-part` of a section.
 */
export function focusMissingField(part: string) {
  const scope = topmostScope()
  const places = [
    ...[...scope.querySelectorAll(`[data-part="${part}"]`)],
    ...[...scope.querySelectorAll(`[data-label="${part}"]`)].map((label) => label.parentElement!),
  ]
  const all = <Found extends HTMLElement>(selector: string) =>
    places.flatMap((place) =>
      place.matches(selector) ? [place as Found] : [...place.querySelectorAll<Found>(selector)],
    )
  const inputs = all<HTMLInputElement>(fields)
  const target =
    inputs.find(isWanting) ??
    inputs[0] ??
    all('button[aria-pressed], [role=radio]')[0] ??
    all('button:not([data-help])')[0]
  lead(target)
}

// Returns the topmost sheet, or else the page. Anything under a sheet can't be reached.
export const topmostScope = () => [...document.querySelectorAll('[data-sheet]')].at(-1) ?? document

/** The `pattern` of a field whose text couldn't be understood. No text matches it, so the browser doesn't submit the form. */
export const neverMatches = '(?!)'

/**
 * Moves to the first field whose text couldn't be understood. Returns false if there is none. Fields outside a form need this
 * check, because the browser doesn't check them.
 */
export function focusInvalidField(scope: ParentNode = topmostScope()): boolean {
  const field = scope.querySelector<HTMLInputElement>(`input[pattern="${neverMatches}"]`)
  if (!field) return false
  // Take the focus away first, because the field shows its error only after it has lost the focus.
  field.blur()
  lead(field)
  return true
}

function lead(target: HTMLElement | undefined) {
  target?.focus({ preventScroll: true })
  target?.scrollIntoView({ block: 'center' })
  announceToScreenReader('field.missing')
  // Highlight the field, because the focus alone is easily overlooked.
  const glow = (colour: string) => ({ outline: `3px solid ${colour}`, outlineOffset: '4px' })
  const frame = target?.closest('.rounded-control') ?? target
  frame?.animate?.([glow('var(--gold)'), glow('var(--gold)'), glow('transparent')], 1_800)
}

const isWanting = (field: HTMLInputElement, index: number) =>
  field.type === 'checkbox'
    ? index === 0 && !field.checked
    : !field.value || field.value === '0' || field.ariaInvalid === 'true'
