const fieldSelector =
  'input:not([type=checkbox], [type=radio], [type=file], [type=date], [readonly], :disabled), textarea:enabled'

/** Whether the device has a mouse. Then it also has a real keyboard, and no on-screen keyboard covers the page. */
export const hasMouse = () => Boolean(globalThis.matchMedia?.('(pointer: fine)').matches)

/** Whether an element has the focus only so that screen readers read it, such as a page's heading. The user hasn't chosen it. */
export const isPassiveFocus = (focused: EventTarget | null) =>
  !focused ||
  focused === document.body ||
  (focused instanceof HTMLElement && focused.matches('h1, [data-heard]'))

/** Focuses the first field on a computer. On a phone, the keyboard would cover the form. */
export function focusFirstField(container: HTMLElement) {
  if (!hasMouse() || document.activeElement?.matches(fieldSelector)) return
  container.querySelector<HTMLElement>(fieldSelector)?.focus({ preventScroll: true })
}
