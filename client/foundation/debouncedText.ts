import { useEffect, useState } from 'react'

/** What is being typed, once the typing pauses: a search asks the server once, not for every letter. */
export function useDebouncedText(text: string, pause = 200): string {
  const [settled, setSettled] = useState(text)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), pause)
    return () => clearTimeout(timer)
  }, [text, pause])
  // An emptied field shows everything again at once.
  return text && settled
}
