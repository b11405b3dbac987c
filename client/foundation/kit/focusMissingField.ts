import { announceToScreenReader } from '../text/screenReader.ts'

const fields = 'input:not([type=file], [readonly]), textarea, select'

/**
 * Leads to what a form still wants, by the label of its field or the `data-part` of its place: there, screens away from the
 * button, the cursor stands in the first field that is empty or wrong.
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

// What lies under a sheet can't be reached.
export const topmostScope = () => [...document.querySelectorAll('[data-sheet]')].at(-1) ?? document

/** The `pattern` of a field that holds what could not be understood: nothing fits it, so the browser doesn't send its form. */
export const neverMatches = '(?!)'

/** Leads to such a field, if there is one. Without a form around it, nothing else would hold it back. */
export function focusInvalidField(scope: ParentNode = topmostScope()): boolean {
  const field = scope.querySelector<HTMLInputElement>(`input[pattern="${neverMatches}"]`)
  if (!field) return false
  // Only once it was left it says what is wrong.
  field.blur()
  lead(field)
  return true
}

function lead(target: HTMLElement | undefined) {
  target?.focus({ preventScroll: true })
  target?.scrollIntoView({ block: 'center' })
  announceToScreenReader('field.missing')
  // The focus alone is easily missed, and a button that got it by a tap elsewhere shows none. The frame may hold a unit too.
  const glow = (colour: string) => ({ outline: `3px solid ${colour}`, outlineOffset: '4px' })
  const frame = target?.closest('.rounded-control') ?? target
  frame?.animate?.([glow('var(--gold)'), glow('var(--gold)'), glow('transparent')], 1_800)
}

const isWanting = (field: HTMLInputElement, index: number) =>
  field.type === 'checkbox'
    ? index === 0 && !field.checked
    : !field.value || field.value === '0' || field.ariaInvalid === 'true'
