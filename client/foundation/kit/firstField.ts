const fields =
  'input:not([type=checkbox], [type=radio], [type=file], [type=date], [readonly], :disabled), textarea:enabled'

/** At a desk typing can begin at once. On a phone the keyboard would cover what was just opened. */
export function focusFirstField(box: HTMLElement) {
  if (!globalThis.matchMedia?.('(pointer: fine)').matches || document.activeElement?.matches(fields)) return
  box.querySelector<HTMLElement>(fields)?.focus({ preventScroll: true })
}
