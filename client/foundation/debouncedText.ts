import { useEffect, useState } from 'react'

/** Returns the typed text once the user pauses, so that a search sends one request and not one for each letter. */
export function useDebouncedText(text: string, delayMs = 200): string {
  const [debouncedText, setDebouncedText] = useState(text)
  useEffect(() => {
    const timer = setTimeout(() => setDebouncedText(text), delayMs)
    return () => clearTimeout(timer)
  }, [text, delayMs])
  // If the field is emptied, don't wait: the whole list is shown again immediately.
  return text && debouncedText
}
