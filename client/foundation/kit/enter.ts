import type { KeyboardEvent } from 'react'

/** The `onKeyDown` of a field whose Enter does something of its own, instead of sending the form around it. */
export const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  act()
}
