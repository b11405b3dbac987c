import { announceToScreenReader } from '../text/screenReader.ts'
import { blockTapsBriefly } from './sheetStack.ts'

const fieldSelector = 'input:not([type=file], [readonly]), textarea, select'

/**
 * Focuses the first empty or wrong field in a part of the page. `part` is the label of a field or the `data-part` of a section.
 */
export function focusMissingField(part: string) {
  const scope = findTopmostScope()
  const sections = [
    ...[...scope.querySelectorAll(`[data-part="${part}"]`)],
    ...[...scope.querySelectorAll(`[data-label="${part}"]`)].map((label) => label.parentElement!),
  ]
  const findInSections = <Found extends HTMLElement>(selector: string) =>
    sections.flatMap((section) =>
      section.matches(selector) ? [section as Found] : [...section.querySelectorAll<Found>(selector)],
    )
  const inputs = findInSections<HTMLInputElement>(fieldSelector)
  const target =
    inputs.find(isMissingOrWrong) ??
    inputs[0] ??
    findInSections('button[aria-pressed], [role=radio]')[0] ??
    findInSections('button:not([data-help])')[0]
  focusAndHighlight(target)
}

// Returns the topmost sheet, or else the page. Anything under a sheet can't be reached.
export const findTopmostScope = () => [...document.querySelectorAll('[data-sheet]')].at(-1) ?? document

/** The `pattern` of a field whose text couldn't be understood. No text matches it, so the browser doesn't submit the form. */
export const invalidFieldPattern = '(?!)'

/**
 * Moves to the first field whose text couldn't be understood. Returns false if there is none. Fields outside a form need this
 * check, because the browser doesn't check them.
 */
export function focusInvalidField(scope: ParentNode = findTopmostScope()): boolean {
  const field = scope.querySelector<HTMLInputElement>(`input[pattern="${invalidFieldPattern}"]`)
  if (!field) return false
  // Take the focus away first, because the field shows its error only after it has lost the focus.
  field.blur()
  focusAndHighlight(field)
  return true
}

function focusAndHighlight(target: HTMLElement | null | undefined) {
  target?.focus({ preventScroll: true })
  target?.scrollIntoView({ block: 'center' })
  // The page has moved under the finger, so ignore a second tap. It could choose a customer from the list that is there now.
  blockTapsBriefly()
  announceToScreenReader('field.missing')
  // Highlight the element, because the focus alone is easily overlooked.
  const outlineStyle = (colour: string) => ({ outline: `3px solid ${colour}`, outlineOffset: '4px' })
  const highlightedElement = target?.closest('.rounded-control') ?? target
  highlightedElement?.animate?.(
    [outlineStyle('var(--gold)'), outlineStyle('var(--gold)'), outlineStyle('transparent')],
    1_800,
  )
}

// A checkbox that must be checked is the first field of its part. All other checkboxes may stay unchecked.
const isMissingOrWrong = (field: HTMLInputElement, index: number) =>
  field.type === 'checkbox'
    ? index === 0 && !field.checked
    : !field.value || field.value === '0' || field.ariaInvalid === 'true'
