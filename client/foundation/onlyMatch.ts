import { useEffect, useEffectEvent, useState } from 'react'

interface Search<Row> {
  typed: string
  /** Undefined until they have come. */
  rows: Row[] | undefined
  /** The rows answer what is typed, not what stood there before. */
  isSettled: boolean
  onTake: (row: Row) => void
}

/** The `onTake` of a `SearchBox`: Enter takes what was found, where that is one alone, also when it has yet to come. */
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
