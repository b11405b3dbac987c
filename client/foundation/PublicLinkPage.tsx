import { type ReactNode, useEffect, useState } from 'react'
import { useParams } from 'react-router'
import type { PublicBill } from '../../contract/trade/bills.ts'
import { ApiError } from './connection/requests.ts'
import { Alert, LoadState, SegmentedChoice, Text } from './kit/index.ts'
import { usePageTitle } from './pageTitle.ts'
import {
  languageNames,
  nameOf,
  switchLanguage,
  type TextValue,
  uiLanguages,
  useLanguage,
} from './text/translator.ts'
import { pickInLanguage } from './text/uiLanguage.ts'
import { onPageVisible } from './today.ts'

type PublicShop = PublicBill['shop']

interface Props<Answer> {
  /** Loads the page's data. Define it outside the component, because each new function starts a new request. */
  loadAnswer: (token: string) => Promise<Answer>
  /** The title for the customer: "Your bill". */
  title: TextValue
  /** The message for a link that the server doesn't know. */
  notFoundText: TextValue
  children: (answer: Answer) => ReactNode
}

/** A page that a customer opens from a link, without signing in. It shows the shop's name, and saves no data on the device. */
export function PublicLinkPage<Answer extends { shop: PublicShop }>({
  loadAnswer,
  title,
  notFoundText,
  children,
}: Props<Answer>) {
  const { token = '' } = useParams()
  const language = useLanguage()
  const [answer, setAnswer] = useState<Answer>()
  const [error, setError] = useState<unknown>()
  const [requestCount, setRequestCount] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new try repeats the request
  useEffect(() => {
    let isCurrent = true
    setError(undefined)
    loadAnswer(encodeURIComponent(token)).then(
      (loadedAnswer) => {
        if (!isCurrent) return
        switchToShopLanguage(loadedAnswer.shop.locale)
        setAnswer(loadedAnswer)
      },
      (failure) => isCurrent && setError(failure),
    )
    return () => {
      isCurrent = false
    }
  }, [loadAnswer, token, requestCount])
  // Load the data again when the customer returns to the page, perhaps days later.
  useEffect(() => onPageVisible(() => setRequestCount((count) => count + 1)), [])
  usePageTitle(title, answer ? nameOf(answer.shop) : 'app.name')
  const isLinkInvalid = error instanceof ApiError && [400, 404, 410, 422].includes(error.status)
  return (
    <main className="mx-auto max-w-md space-y-4 p-4">
      <SegmentedChoice
        options={uiLanguages.map((value) => ({ value, text: { en: languageNames[value] } }))}
        value={language}
        onChange={switchLanguage}
      />
      {isLinkInvalid && (
        <>
          <h1 className="sr-only">{pickInLanguage(language, title)}</h1>
          <Alert text={notFoundText} />
        </>
      )}
      {!answer && !isLinkInvalid && (
        <LoadState error={error} retry={() => setRequestCount(requestCount + 1)} />
      )}
      {answer && !isLinkInvalid && (
        <>
          <header>
            <h1>
              <Text text={nameOf(answer.shop)} size="xl" align="center" bold />
            </h1>
            {answer.shop.city && <Text text={{ en: answer.shop.city }} align="center" tone="muted" />}
          </header>
          {children(answer)}
        </>
      )}
    </main>
  )
}

/** Switches to the shop's language, unless the visitor has chosen one himself. */
function switchToShopLanguage(locale: string) {
  const language = uiLanguages.find((candidate) => candidate === locale)
  try {
    if (language && !localStorage.getItem('locale')) switchLanguage(language)
  } catch {
    // Without local storage, the visitor's choice is unknown, so don't change the language.
  }
}
