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
import { pickFrom } from './text/uiLanguage.ts'
import { onPageVisible } from './today.ts'

type PublicShop = PublicBill['shop']

interface Props<Answer> {
  /** The same function at every drawing. */
  read: (token: string) => Promise<Answer>
  /** What it is to him: "Your bill". */
  title: TextValue
  /** Said of a link that the server doesn't know. A bad connection is told as what it is. */
  gone: TextValue
  children: (answer: Answer) => ReactNode
}

/** A page that a customer opens by a link, without a sign-in, under the shop's name. Nothing of it is kept on the device. */
export function PublicLink<Answer extends { shop: PublicShop }>({
  read,
  title,
  gone,
  children,
}: Props<Answer>) {
  const { token = '' } = useParams()
  const language = useLanguage()
  const [answer, setAnswer] = useState<Answer>()
  const [error, setError] = useState<unknown>()
  const [tries, setTries] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every further try reads again
  useEffect(() => {
    let isShown = true
    setError(undefined)
    read(encodeURIComponent(token)).then(
      (found) => {
        if (!isShown) return
        speakLikeShop(found.shop.locale)
        setAnswer(found)
      },
      (failure) => isShown && setError(failure),
    )
    return () => {
      isShown = false
    }
  }, [read, token, tries])
  // Whoever comes back to the page, perhaps days later, finds how things stand now. Until then the last answer stays.
  useEffect(() => onPageVisible(() => setTries((count) => count + 1)), [])
  usePageTitle(title, answer ? nameOf(answer.shop) : 'app.name')
  const isGone = error instanceof ApiError && [400, 404, 410, 422].includes(error.status)
  return (
    <main className="mx-auto max-w-md space-y-4 p-4">
      <SegmentedChoice
        options={uiLanguages.map((value) => ({ value, text: { en: languageNames[value] } }))}
        value={language}
        onChange={switchLanguage}
      />
      {isGone && (
        <>
          <h1 className="sr-only">{pickFrom(language, title)}</h1>
          <Alert text={gone} />
        </>
      )}
      {!answer && !isGone && <LoadState error={error} retry={() => setTries(tries + 1)} />}
      {answer && !isGone && (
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

/** Only for a visitor who never chose a language. */
function speakLikeShop(locale: string) {
  const language = uiLanguages.find((one) => one === locale)
  try {
    if (language && !localStorage.getItem('locale')) switchLanguage(language)
  } catch {
    // Without storage nobody knows whether he chose.
  }
}
