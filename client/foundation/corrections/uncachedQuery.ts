import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { AnswerAt, BodyAt, KnownPath } from '../../../contract/paths.ts'
import { sendUntypedRequest } from '../connection/requests.ts'

interface UncachedRequest<Method extends 'GET' | 'POST', Path extends string> {
  method?: Method
  /** The URL to request. Without one, nothing is requested. */
  url?: KnownPath<NoInfer<Method>, Path> | null
  /** The body of a POST. To send the request again with another body, also change `key`. */
  body?: BodyAt<NoInfer<Method>, NoInfer<Path>>
  key?: string
}

interface UncachedResult<Answer> {
  data?: Answer
  error?: unknown
  loading: boolean
  /** Repeats the request. Until the new answer arrives, the old one stays. */
  refetch: () => void
}

/** Requests an answer when a sheet opens. It is never cached, because decisions about money depend on it. */
export function useUncachedQuery<Path extends string, Method extends 'GET' | 'POST' = 'GET'>({
  method,
  url,
  body,
  key,
}: UncachedRequest<Method, Path>): UncachedResult<AnswerAt<Method, Path>> {
  type Answer = AnswerAt<Method, Path>
  const [state, setState] = useState<Omit<UncachedResult<Answer>, 'refetch'>>({ loading: false })
  const [requestCount, setRequestCount] = useState(0)
  const sendRequest = useEffectEvent((path: string) =>
    sendUntypedRequest<Answer>(method ?? 'GET', path, method === 'POST' ? body : undefined),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: `key` and `requestCount` only repeat the request
  useEffect(() => {
    if (!url) return setState({ loading: false })
    // Ignore an answer that arrives after the next request was sent.
    let isOutdated = false
    const showOutcome = (outcome: { data?: Answer; error?: unknown }) => {
      if (!isOutdated) setState({ ...outcome, loading: false })
    }
    setState(({ data }) => ({ data, loading: true }))
    sendRequest(url).then(
      (data) => showOutcome({ data }),
      (error) => showOutcome({ error }),
    )
    return () => {
      isOutdated = true
    }
  }, [url, key, requestCount])

  return { ...state, refetch: useCallback(() => setRequestCount((count) => count + 1), []) }
}
