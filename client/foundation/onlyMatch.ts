import { useEffect, useEffectEvent, useState } from 'react'

interface Search<Row> {
  typed: string
  /** `undefined` while they are loading. */
  rows: Row[] | undefined
  /** Whether the rows are the result for the typed text, and not for an earlier one. */
  isSettled: boolean
  onTake: (row: Row) => void
}

/**
 * Returns the `onTake` of a `SearchBox`: Enter chooses the found row if it is the only one. If the search is still running, the
 * row is chosen when it arrives.
 */
export function useOnlyMatch<Row>({ typed, rows, isSettled, onTake }: Search<Row>) {
  const [asked, setAsked] = useState<string>()
  const answer = useEffectEvent(() => {
    setAsked(undefined)
    if (asked && asked === typed && rows?.length === 1) onTake(rows[0]!)
  })
  const isAnswered = asked !== undefined && isSettled && rows !== undefined
  useEffect(() => {
    if (isAnswered) answer()
  }, [isAnswered])
  return () => setAsked(typed)
}
