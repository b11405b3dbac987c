import { useEffect, useState } from 'react'

/** What is being typed, once the typing pauses: a search asks the server once, not for every letter. */
export function useSettledText(text: string): string {
  const [settled, setSettled] = useState(text)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), 200)
    return () => clearTimeout(timer)
  }, [text])
  // An emptied field shows everything again at once.
  return text && settled
}
