import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { AnswerAt, BodyAt, KnownPath } from '../../../contract/paths.ts'
import { sendRequest } from '../connection/requests.ts'

interface FreshRequest<M extends 'GET' | 'POST', Path extends string> {
  method?: M
  /** Without one nothing is asked, and nothing known. */
  url?: KnownPath<NoInfer<M>, Path> | null
  /** Of a POST. A changed body alone asks nothing anew: let `key` change with it. */
  body?: BodyAt<NoInfer<M>, NoInfer<Path>>
  key?: string
}

interface FreshAnswer<Answer> {
  data?: Answer
  error?: unknown
  loading: boolean
  /** Asks once more. Until the new answer is there, the old one stays. */
  again: () => void
}

/** What the server says right now, for as long as a sheet is open. It is never cached: money is decided by it. */
export function useFreshAnswer<Path extends string, M extends 'GET' | 'POST' = 'GET'>({
  method,
  url,
  body,
  key,
}: FreshRequest<M, Path>): FreshAnswer<AnswerAt<M, Path>> {
  type Answer = AnswerAt<M, Path>
  const [state, setState] = useState<Omit<FreshAnswer<Answer>, 'again'>>({ loading: false })
  const [round, setRound] = useState(0)
  const ask = useEffectEvent((path: string) =>
    sendRequest<Answer>(method ?? 'GET', path, method === 'POST' ? body : undefined),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: key and round are there to ask again
  useEffect(() => {
    if (!url) return setState({ loading: false })
    // An answer that comes after the next question is dropped.
    let overtaken = false
    const settle = (outcome: { data?: Answer; error?: unknown }) => {
      if (!overtaken) setState({ ...outcome, loading: false })
    }
    setState(({ data }) => ({ data, loading: true }))
    ask(url).then(
      (data) => settle({ data }),
      (error) => settle({ error }),
    )
    return () => {
      overtaken = true
    }
  }, [url, key, round])

  return { ...state, again: useCallback(() => setRound((last) => last + 1), []) }
}
