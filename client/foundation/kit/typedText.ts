import { useRef, useState } from 'react'

/**
 * For a field that writes its value in its own way: while it has the focus, it shows what is typed, letter for letter. To change a
 * text under the fingers takes the keyboards of many phones out of step, and hides what was understood wrong.
 */
export function useTypedText(value: string) {
  const isTapped = useRef(false)
  const [typed, setTyped] = useState<{ text: string; value: string; isBegun: boolean }>()
  // What came from elsewhere meanwhile, as by a scan, takes its place.
  const now = typed?.value === value ? typed : undefined
  return {
    text: now?.text,
    /** Somebody is in the midst of it: it is too early to say what is wrong. */
    isBegun: now?.isBegun ?? false,
    tap() {
      isTapped.current = true
    },
    begin(field: HTMLInputElement, text: string) {
      // Another text undoes the marking of what is to be replaced. A tap sets its own cursor.
      if (field.value !== text) {
        field.value = text
        if (!isTapped.current) field.select()
      }
      setTyped({ text, value, isBegun: false })
    },
    keep: (field: HTMLInputElement, stored: string) =>
      setTyped(
        document.activeElement === field ? { text: field.value, value: stored, isBegun: true } : undefined,
      ),
    pause: () => setTyped((last) => last && { ...last, isBegun: false }),
    end() {
      isTapped.current = false
      setTyped(undefined)
    },
  }
}
