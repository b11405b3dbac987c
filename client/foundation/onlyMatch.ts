import { useEffect, useEffectEvent, useState } from 'react'

interface Search<Row> {
  typed: string
  /** `undefined` while they are loading. */
  rows: Row[] | undefined
  /** False while `rows` are still the result of an earlier search text. */
  isSettled: boolean
  onTake: (row: Row) => void
}

/**
 * Returns the `onTake` of a `SearchBox`, which is called by Enter. It chooses the found row if there is only one. If the search
 * is still running, it waits for the result.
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
