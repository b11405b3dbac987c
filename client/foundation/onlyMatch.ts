import { useEffect, useEffectEvent, useState } from 'react'

interface SearchState<Row> {
  search: string
  /** `undefined` while they are loading. */
  rows: Row[] | undefined
  /** False while `rows` are still the result of an earlier search text. */
  isUpToDate: boolean
  onChoose: (row: Row) => void
}

/**
 * Returns the function that a `SearchBox` calls for Enter. The function chooses the found row if there is only one. While the
 * search is still running, it waits for the result.
 */
export function useOnlyMatch<Row>({ search, rows, isUpToDate, onChoose }: SearchState<Row>) {
  const [submittedSearch, setSubmittedSearch] = useState<string>()
  const chooseOnlyRow = useEffectEvent(() => {
    setSubmittedSearch(undefined)
    if (submittedSearch && submittedSearch === search && rows?.length === 1) onChoose(rows[0]!)
  })
  const hasResult = submittedSearch !== undefined && isUpToDate && rows !== undefined
  useEffect(() => {
    if (hasResult) chooseOnlyRow()
  }, [hasResult])
  return () => setSubmittedSearch(search)
}
