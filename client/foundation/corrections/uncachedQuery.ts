import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { AnswerAt, BodyAt, KnownPath } from '../../../contract/paths.ts'
import { sendUntypedRequest } from '../connection/requests.ts'

interface FreshRequest<M extends 'GET' | 'POST', Path extends string> {
  method?: M
  /** The URL to request. Without one, nothing is requested. */
  url?: KnownPath<NoInfer<M>, Path> | null
  /** The body of a POST. To send the request again with another body, also change `key`. */
  body?: BodyAt<NoInfer<M>, NoInfer<Path>>
  key?: string
}

interface FreshAnswer<Answer> {
  data?: Answer
  error?: unknown
  loading: boolean
  /** Repeats the request. Until the new answer arrives, the old one stays. */
  again: () => void
}

/** Requests an answer when a sheet opens. It is never cached, because decisions about money depend on it. */
export function useUncachedQuery<Path extends string, M extends 'GET' | 'POST' = 'GET'>({
  method,
  url,
  body,
  key,
}: FreshRequest<M, Path>): FreshAnswer<AnswerAt<M, Path>> {
  type Answer = AnswerAt<M, Path>
  const [state, setState] = useState<Omit<FreshAnswer<Answer>, 'again'>>({ loading: false })
  const [round, setRound] = useState(0)
  const ask = useEffectEvent((path: string) =>
    sendUntypedRequest<Answer>(method ?? 'GET', path, method === 'POST' ? body : undefined),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: key and round are there to ask again
  useEffect(() => {
    if (!url) return setState({ loading: false })
    // Ignore an answer that arrives after the next request was sent.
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
