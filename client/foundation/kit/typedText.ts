import { type MouseEvent, useLayoutEffect, useRef, useState } from 'react'

/**
 * Shows the text of a field as the user types it, and formats it only after he has left the field. Changing it earlier confuses
 * the keyboards of many phones.
 */
export function useTypedText(value: string) {
  const [typingState, setTypingState] = useState<{ text: string; value: string; isTyping: boolean }>()
  // A new value from elsewhere, for example from a scan, replaces the typed text.
  const currentTyping = typingState?.value === value ? typingState : undefined
  const editedField = useRef<HTMLInputElement>(null)
  const wasPressed = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only if the value has changed, and not while the user is typing
  useLayoutEffect(() => {
    if (typingState && !currentTyping) editedField.current?.select()
  }, [value])
  return {
    text: currentTyping?.text,
    /** True while the user is typing. It is then too early to report errors. */
    isTyping: currentTyping?.isTyping ?? false,
    /** Selects the whole number, so that typing replaces it. A second tap places the cursor, for example to add a missing zero. */
    startEditing(field: HTMLInputElement, text: string) {
      if (field.value !== text) field.value = text
      field.select()
      editedField.current = field
      setTypingState({ text, value, isTyping: false })
    },
    /**
     * If the app has moved the focus here, for example to the count of a new line, the first click keeps the number selected. The
     * browser would place the cursor, and "3" would make 13 out of 1.
     */
    keepSelectionAtFirstPress(event: MouseEvent<HTMLInputElement>) {
      const { selectionStart, selectionEnd, value: text } = event.currentTarget
      const isSelected =
        document.activeElement === event.currentTarget && selectionStart === 0 && selectionEnd === text.length
      if (isSelected && !wasPressed.current) event.preventDefault()
      wasPressed.current = true
    },
    /** A touch screen itself keeps the selection at the first tap. If we prevented that tap, the cursor would need a third one. */
    leaveTapsToBrowser() {
      wasPressed.current = true
    },
    storeText: (field: HTMLInputElement, parsedValue: string) =>
      setTypingState(
        document.activeElement === field
          ? { text: field.value, value: parsedValue, isTyping: true }
          : undefined,
      ),
    allowErrors: () => setTypingState((previous) => previous && { ...previous, isTyping: false }),
    stopEditing() {
      wasPressed.current = false
      setTypingState(undefined)
    },
  }
}
