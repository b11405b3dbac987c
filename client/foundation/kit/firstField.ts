const fields =
  'input:not([type=checkbox], [type=radio], [type=file], [type=date], [readonly], :disabled), textarea:enabled'

/** With a mouse comes a keyboard that covers nothing. */
export const hasMouse = () => Boolean(globalThis.matchMedia?.('(pointer: fine)').matches)

/** Nobody chose it: after a move the page's heading has the focus, a wizard's step, or what came in the place of a row (focusFallback.ts), only to be heard. */
export const isPassiveFocus = (focused: EventTarget | null) =>
  !focused ||
  focused === document.body ||
  (focused instanceof HTMLElement && focused.matches('h1, [data-heard]'))

/** At a desk typing can begin at once. On a phone the keyboard would cover what was just opened. */
export function focusFirstField(box: HTMLElement) {
  if (!hasMouse() || document.activeElement?.matches(fields)) return
  box.querySelector<HTMLElement>(fields)?.focus({ preventScroll: true })
}
