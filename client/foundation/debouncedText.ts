import { useEffect, useState } from 'react'

/** Returns the typed text once the user pauses, so that a search sends one request and not one for each letter. */
export function useDebouncedText(text: string, pause = 200): string {
  const [settled, setSettled] = useState(text)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), pause)
    return () => clearTimeout(timer)
  }, [text, pause])
  // If the field is emptied, don't wait: the whole list is shown again immediately.
  return text && settled
}
